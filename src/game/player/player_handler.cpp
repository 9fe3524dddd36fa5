/*
 * Describes the player service to the engine and gives its commands empty bodies. The description
 * ties each command's name and argument names to a method; since the methods are virtual, a call
 * through it reaches the override of a derived class.
 */
#include "game/player/player_handler.h"

#include "engine/describe.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {

const engine::ClassInfo& PlayerHandler::Class() {
    using Self = PlayerHandler;
    // The strings after a command's name are its arguments in the order of declaration, so a
    // change to a signature must be repeated here.
    static const engine::ClassInfo info =
        engine::Describe<Self, Component>("PlayerHandler")
            .Field<&Self::isReady>("isReady")
            .Method<&Self::KillGrovlin>("KillGrovlin", "grovlin")
            .Method<&Self::RelocateCompanion>("RelocateCompanion", "trainer")
            .Method<&Self::PlayerLogin>("PlayerLogin", "trainer", "email", "password")
            .Method<&Self::SpawnCompanion>("SpawnCompanion", "trainer")
            .Method<&Self::PickItem>("PickItem", "playerSync", "itemSync")
            .Method<&Self::DropItem>("DropItem", "playerSync", "itemId")
            .Method<&Self::BuyItem>("BuyItem", "playerSync", "itemId", "itemName", "spentCoins", "amount")
            .Method<&Self::UpdateGrovlinStats>("UpdateGrovlinStats", "gvl")
            .Method<&Self::UpdateQuestVariable>("UpdateQuestVariable", "playerSync", "variable", "value")
            .Method<&Self::AbandonCompanionAuthority>("AbandonCompanionAuthority", "playerSync", "companionSync")
            .Method<&Self::AddGvlExp>("AddGvlExp", "gvlSync", "level", "expYield", "isWild");
    return info;
}

// These bodies let the class be created without overrides; a command that ends in one of them has
// no effect.
void PlayerHandler::KillGrovlin(engine::Ref<engine::SceneObject>) {}
void PlayerHandler::RelocateCompanion(engine::Ref<engine::SceneObject>) {}
void PlayerHandler::PlayerLogin(engine::Ref<engine::SceneObject>, const std::string&, const std::string&) {}
void PlayerHandler::SpawnCompanion(engine::Ref<engine::SceneObject>) {}
// Either object may be none, so an override must test both before it uses them.
void PlayerHandler::PickItem(engine::Ref<TessarySync>, engine::Ref<TessarySync>) {}
void PlayerHandler::DropItem(engine::Ref<TessarySync>, const std::string&) {}
// The coins spent come before the amount. Both are int32_t, so swapped arguments would still
// compile.
void PlayerHandler::BuyItem(engine::Ref<TessarySync>, const std::string&, const std::string&, int32_t, int32_t) {}
void PlayerHandler::UpdateGrovlinStats(engine::Ref<engine::SceneObject>) {}
void PlayerHandler::UpdateQuestVariable(engine::Ref<TessarySync>, const std::string&, const std::string&) {}
void PlayerHandler::AbandonCompanionAuthority(engine::Ref<TessarySync>, engine::Ref<TessarySync>) {}
void PlayerHandler::AddGvlExp(engine::Ref<TessarySync>, int32_t, int32_t, bool) {}

}  // namespace tessary::game
