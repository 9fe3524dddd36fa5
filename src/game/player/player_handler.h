#pragma once

#include <string>

#include "engine/scene_object.h"

namespace tessary {
class TessarySync;
}

namespace tessary::game {

/// The player service. It stands in the scene of the game server, which keeps what lasts of each player; clients have a
/// copy, to which they address their requests.
class PlayerHandler : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    bool isReady = false;  ///< synced, as is whether the component is enabled

    // Commands. The sender holds the first object that each names. Any object may arrive as none.

    virtual void KillGrovlin(engine::Ref<engine::SceneObject> grovlin);
    virtual void RelocateCompanion(engine::Ref<engine::SceneObject> trainer);
    virtual void PlayerLogin(engine::Ref<engine::SceneObject> trainer, const std::string& email,
                             const std::string& password);
    virtual void SpawnCompanion(engine::Ref<engine::SceneObject> trainer);
    virtual void PickItem(engine::Ref<TessarySync> playerSync, engine::Ref<TessarySync> itemSync);
    virtual void DropItem(engine::Ref<TessarySync> playerSync, const std::string& itemId);
    virtual void BuyItem(engine::Ref<TessarySync> playerSync, const std::string& itemId, const std::string& itemName,
                         int32_t spentCoins, int32_t amount);
    virtual void UpdateGrovlinStats(engine::Ref<engine::SceneObject> gvl);
    virtual void UpdateQuestVariable(engine::Ref<TessarySync> playerSync, const std::string& variable,
                                     const std::string& value);
    virtual void AbandonCompanionAuthority(engine::Ref<TessarySync> playerSync, engine::Ref<TessarySync> companionSync);
    virtual void AddGvlExp(engine::Ref<TessarySync> gvlSync, int32_t level, int32_t expYield, bool isWild);
};

}  // namespace tessary::game
