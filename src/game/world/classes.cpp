/*
 * Passes the engine pointers to the class descriptions of the world components, in four batches.
 * DrawGrass and the grass and cone components build theirs in a local static, so those pointers
 * stay valid until the program ends.
 */
#include "game/world/classes.h"

#include "engine/class_info.h"
#include "game/world/animator_triggers.h"
#include "game/world/avatar_colors.h"
#include "game/world/avatar_room.h"
#include "game/world/background_music.h"
#include "game/world/camera_input.h"
#include "game/world/cones.h"
#include "game/world/draw_grass.h"
#include "game/world/grass.h"
#include "game/world/grass_tile.h"
#include "game/world/land.h"
#include "game/world/sun_controller.h"
#include "game/world/tree_controller.h"

namespace tessary::game {

void RegisterWorldClasses() {
    using engine::RegisterClasses;
    // GrassRenderer is abstract and is not listed itself. The two grass renderers in this batch
    // name it as the base in their own descriptions.
    RegisterClasses({&Land::Class(), &TreeController::Class(), &InstancedIndirectGrassRenderer::Class(),
                     &Near_InstancedIndirectGrassRenderer::Class(), &InstancedIndirectGrassPosDefine::Class(),
                     &DrawGrass::Class()});
    RegisterClasses({&TransformFrustrumInvoker::Class(), &FrustrumDetector::Class(), &Tessary_AnimatorTriggers::Class(),
                     &CameraInputMapper::Class()});
    RegisterClasses({&SunController::Class(), &NightMusic::Class(), &GvlBackgroundMusic::Class()});
    RegisterClasses({&CameraMover::Class(), &SelectedToggle::Class(), &HighlightButton::Class(),
                     &CharacterColor::Class(), &ColorManager::Class()});
}

}  // namespace tessary::game
