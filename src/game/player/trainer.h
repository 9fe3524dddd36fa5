#pragma once

#include <string>

#include "engine/scene_object.h"

namespace tessary {
class TessarySync;
}

namespace tessary::game {

/// The figure of one player. His own client holds it and hears what the player service and the creatures tell him;
/// everybody else has a copy.
class MPlayerController : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    // Commands. Any object may arrive as none.

    virtual void AssignCompanion(engine::Ref<engine::SceneObject> companion);
    virtual void LoginError(const std::string& errorStr);
    virtual void CompanionDied(const Vector3& spawnPoint);
    virtual void NewDamageEvent(engine::Ref<TessarySync> syncObj, float damage, bool isCritical);
    virtual void SetBattleUI();
    virtual void Notify(const std::string& text);
    virtual void SetQuestVariable(const std::string& key, const std::string& value);
    virtual void TakeItemSuccess(const std::string& itemId, const std::string& itemName, int32_t amount, bool uiAlert);
    virtual void ClearBattleUI(bool avoidEvents);
    virtual void AddStat(engine::Ref<TessarySync> syncObj, const std::string& statName, float value,
                         engine::Ref<engine::SceneObject> localGvl);
    virtual void RemoveStat(engine::Ref<TessarySync> syncObj, const std::string& statName, float value,
                            engine::Ref<engine::SceneObject> localGvl);
    virtual void UpdateCompanionExp(int32_t exp, bool newLevel);
    virtual void SendFloatingSpheresToCompanionExpUI(engine::Ref<TessarySync> from);
    virtual void SendBattleMoveNotification(const std::string& type, const std::string& gvlName,
                                            const std::string& moveName);
    virtual void LoginSuccess(const std::string& posStr, const std::string& username, const std::string& address);
};

}  // namespace tessary::game
