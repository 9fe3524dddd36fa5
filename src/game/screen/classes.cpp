/*
 * Hands the class descriptions of the screen and story components to the engine in one call, so a
 * new component of this kind needs an entry in one of these lists.
 */
#include "game/screen/classes.h"

#include "engine/class_info.h"
#include "game/screen/battle_screen.h"
#include "game/screen/chest_controller.h"
#include "game/screen/effects.h"
#include "game/screen/inventory_manager.h"
#include "game/screen/move_banners.h"
#include "game/screen/notifications.h"
#include "game/screen/touch_controls.h"
#include "game/trainer/dialogue_sync.h"

namespace tessary::game {

void RegisterScreenClasses() {
    engine::RegisterClasses(
        {&GvlDialogueSync::Class(), &GvlConditionObserver::Class(), &GvlGeneralConditions::Class()});
    // ChestItem has a Class() too but is not listed: it is no component, just the element type of
    // ChestItems::items.
    engine::RegisterClasses({&BattleScreen::Class(), &BattleNotificationsManager::Class(), &ChestController::Class(),
                             &ChestItems::Class(), &InventoryManager::Class()});
    engine::RegisterClasses({&Notifications::Class(), &NotificationManager::Class(), &GvlUsableManager::Class(),
                             &TouchStick::Class(), &TouchControls::Class()});
    engine::RegisterClasses({&RectTransformLerp::Class(), &ImageFadeOverTime::Class(), &ButtonClickEffect::Class(),
                             &GlidingBar::Class(), &ApplicationFPS60::Class(), &DebugToggle::Class()});
}

}  // namespace tessary::game
