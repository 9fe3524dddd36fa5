/*
 * Gathers the registrations of the packages, the toolkit extras and the game's own folders behind
 * one call. It keeps no flag of its own, so a second call is harmless only as long as each
 * function called here accepts repetition.
 */
#include "game/classes.h"

#include "engine/class_info.h"
#include "game/creatures/grovlin_controller.h"
#include "game/items/grovlin_item.h"
#include "game/screen/classes.h"
#include "game/service/player_handler.h"
#include "game/trainer/trainer.h"
#include "game/world/classes.h"
#include "packages/classes.h"
#include "toolkit_extras/queries/tessary_query.h"
#include "toolkit_extras/world_dialog/world_dialog.h"

namespace tessary::game {

void RegisterGameClasses() {
    engine::RegisterPackageClasses();
    RegisterQueryClasses();
    RegisterWorldDialogClasses();
    RegisterScreenClasses();
    RegisterWorldClasses();
    engine::RegisterClasses({&PlayerHandler::Class(), &MPlayerController::Class(), &GrovlinItem::Class()});
    RegisterCreatureClasses();
}

}  // namespace tessary::game
