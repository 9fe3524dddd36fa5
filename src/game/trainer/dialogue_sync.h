#pragma once

#include <string>
#include <vector>

#include "game/trainer/conditions.h"

namespace tessary::engine {
class Dialogue;
}

namespace tessary::game {

class MPlayerController;

inline constexpr std::string_view mainProgressVariable = "main.progress";

/// Connects the story to the game; a player's scene has one. It registers the game's functions with Lua, sends changes
/// of variables and quests to the player service, announces quests, and evaluates the scene's conditions.
class GvlDialogueSync : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;
    void OnStart() override;

    /// Starts to send changes and to evaluate conditions. Call it only after the player service has sent the stored
    /// values.
    void TrackQuestVariables();
    /// Stops both, and cancels the delayed events of conditions.
    void PauseTracking();
    /// Sends a change to the player service. The name is the key in the record, which begins with "var#" or "quest#".
    void OnVariableChanged(const std::string& variable, const std::string& value);
    void OnQuestStateChange(const std::string& title);
    void ExecuteConditions();

    /// The conversation must check that the player has enough coins.
    void BuyItem(const std::string& id, const std::string& name, int32_t price, int32_t amount);
    void UpdateQuestState(const std::string& title, const std::string& state);
    void PlaySequence(const std::string& sequence);
    void DebugLog(const std::string& text);
    void RunLuaCode(const std::string& luaCode);

    engine::Ref<engine::SceneObject> player;  ///< the trainer of this client
    std::vector<Condition> conditions;        ///< its own conditions, which are evaluated before those of the observers
    bool active = false;                      ///< whether it sends changes and evaluates conditions

private:
    /// A list of conditions. Code may change it at any time, so nothing may refer to its elements.
    struct Watched {
        engine::Ref<Component> owner;
        const std::vector<Condition>* conditions;
    };

    engine::Dialogue& Story() const;
    engine::Ref<MPlayerController> Trainer() const;
    void RegisterFunctions();
    void MoveToTarget(const std::string& objectName, const std::string& targetName) const;
    int32_t GetCompanionLevel() const;
    engine::Routine RaiseLater(Watched watched, size_t index, bool holds);

    std::vector<Watched> watched_;
    uint32_t pauses_ = 0;
    bool isEvaluating_ = false;
};

}  // namespace tessary::game
