/*
 * Registers the camera, animal and dialogue classes in one call, after the extra classes that they
 * build on. Each Class() function called here supplies the description that is registered.
 */
#include "packages/classes.h"

#include "engine/class_info.h"
#include "engine_extras/classes.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/animal_input.h"
#include "packages/animals/attack_trigger.h"
#include "packages/animals/runtime_set.h"
#include "packages/animals/tags.h"
#include "packages/animals/thrower.h"
#include "packages/camera_rig.h"
#include "packages/dialogue/conversation.h"
#include "packages/dialogue/dialogue_database.h"
#include "packages/dialogue/dialogue_screen.h"
#include "packages/dialogue/dialogue_system.h"
#include "packages/dialogue/selector.h"

namespace tessary::engine {

// A new component or asset of these packages has to be added to one of the lists. Plain values
// such as Stat, CameraView and Response, which are described without a base class, are not listed.
void RegisterPackageClasses() {
    // Some classes below refer to extra ones: RuntimeSetTrigger requires a Collider, and
    // Conversation has a Sprite.
    RegisterExtraClasses();
    RegisterClasses({&CameraRig::Class(), &CameraTarget::Class()});
    RegisterClasses({&AnimalController::Class(), &AnimalInput::Class(), &AIControl::Class(), &WayPoint::Class(),
                     &AIBrain::Class(), &StopState::Class(), &PatrolState::Class(), &Stats::Class(),
                     &Damageable::Class(), &AttackTrigger::Class(), &Thrower::Class(), &Tag::Class(), &Tags::Class(),
                     &RuntimeSet::Class(), &RuntimeSetTrigger::Class()});
    RegisterClasses({&Conversation::Class(), &DialogueDatabase::Class(), &DialogueSystem::Class(),
                     &QuestIndicator::Class(), &Usable::Class(), &Selector::Class(), &SpeechPanel::Class(),
                     &QuestTracker::Class(), &SequenceScreen::Class()});
}

}  // namespace tessary::engine
