/*
 * Describes the commands that reach the holder of a trainer and gives them default bodies. Notify
 * writes to the console and the others do nothing; all are virtual, so a derived class can act on
 * them. During a sign-in the player service sends the items, then the quest variables and then
 * LoginSuccess, or LoginError if it fails.
 */
#include "game/player/trainer.h"

#include "engine/describe.h"
#include "foundation/log/console.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {

const engine::ClassInfo& MPlayerController::Class() {
    using Self = MPlayerController;
    // The registered names differ from the C++ ones in places: the class has a longer, qualified
    // name, and the last argument of LoginSuccess is "_address". The argument names follow the
    // order of declaration.
    static const engine::ClassInfo info =
        engine::Describe<Self, Component>("Harvell.Controller.AI.MPlayerController")
            .Method<&Self::AssignCompanion>("AssignCompanion", "companion")
            .Method<&Self::LoginError>("LoginError", "errorStr")
            .Method<&Self::CompanionDied>("CompanionDied", "spawnPoint")
            .Method<&Self::NewDamageEvent>("NewDamageEvent", "syncObj", "damage", "isCritical")
            .Method<&Self::SetBattleUI>("SetBattleUI")
            .Method<&Self::Notify>("Notify", "text")
            .Method<&Self::SetQuestVariable>("SetQuestVariable", "key", "value")
            .Method<&Self::TakeItemSuccess>("TakeItemSuccess", "itemId", "itemName", "amount", "uiAlert")
            .Method<&Self::ClearBattleUI>("ClearBattleUI", "avoidEvents")
            .Method<&Self::AddStat>("AddStat", "syncObj", "statName", "value", "localGvl")
            .Method<&Self::RemoveStat>("RemoveStat", "syncObj", "statName", "value", "localGvl")
            .Method<&Self::UpdateCompanionExp>("UpdateCompanionExp", "exp", "newLevel")
            .Method<&Self::SendFloatingSpheresToCompanionExpUI>("SendFloatingSpheresToCompanionExpUI", "from")
            .Method<&Self::SendBattleMoveNotification>("SendBattleMoveNotification", "type", "gvlName", "moveName")
            .Method<&Self::LoginSuccess>("LoginSuccess", "posStr", "username", "_address");
    return info;
}

// The text comes from a sender, so it is made valid UTF-8 before it reaches the console.
void MPlayerController::Notify(const std::string& text) { EngineConsole::Log(ToValidUtf8(text)); }

void MPlayerController::AssignCompanion(engine::Ref<engine::SceneObject>) {}
// After a failed sign-in, this receives the message of the exception that ended it.
void MPlayerController::LoginError(const std::string&) {}
void MPlayerController::CompanionDied(const Vector3&) {}
void MPlayerController::NewDamageEvent(engine::Ref<TessarySync>, float, bool) {}
void MPlayerController::SetBattleUI() {}
void MPlayerController::SetQuestVariable(const std::string&, const std::string&) {}
// At sign-in this arrives once for each item in the record, with an empty name and without an
// alert, so an override must work from the id.
void MPlayerController::TakeItemSuccess(const std::string&, const std::string&, int32_t, bool) {}
void MPlayerController::ClearBattleUI(bool) {}
// AddStat and RemoveStat take the same arguments, and both of their objects may be none.
void MPlayerController::AddStat(engine::Ref<TessarySync>, const std::string&, float, engine::Ref<engine::SceneObject>) {
}
void MPlayerController::RemoveStat(engine::Ref<TessarySync>, const std::string&, float,
                                   engine::Ref<engine::SceneObject>) {}
void MPlayerController::UpdateCompanionExp(int32_t, bool) {}
void MPlayerController::SendFloatingSpheresToCompanionExpUI(engine::Ref<TessarySync>) {}
void MPlayerController::SendBattleMoveNotification(const std::string&, const std::string&, const std::string&) {}
// The position is text such as "420,1.98,465", which GvlSerializer reads back. The address is
// "0x0" if the account has none.
void MPlayerController::LoginSuccess(const std::string&, const std::string&, const std::string&) {}

}  // namespace tessary::game
