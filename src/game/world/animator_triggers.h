#pragma once

#include "engine/scene_object.h"
#include "game/world/trigger_replay.h"

namespace tessary {
class TessarySync;
}
namespace tessary::engine {
class AnimalController;
}  // namespace tessary::engine

namespace tessary::game {

/// Makes the remote copies of a networked animal play the same animator transitions as the original. Use it for animals
/// that are not creatures.
class Tessary_AnimatorTriggers : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnStart() override;
    void OnUpdate() override;

    // Listeners, which ignore their arguments.
    void HandleStateOn(engine::Ref<engine::Object>, bool, int64_t);
    void HandleModeOn(engine::Ref<engine::Object>, bool, int64_t);

    // Targets for the events of content. They have no effect, because remote copies follow the replicated parameters.
    void StateOn() {}
    void StateOnTrigger() {}
    void ModeOn() {}
    void ModeOnTrigger() {}

    /// If this peer has input authority, sends the input to the others. The template must bind the command.
    void SetInputAxis(const Vector2& input);
    void SetInputAxisTrigger(const Vector2& input);

    engine::Ref<TessarySync> tessarySync;
    engine::Ref<engine::Animator> animator;
    engine::Ref<engine::AnimalController> animal;

private:
    TriggerReplay replay_;
};

}  // namespace tessary::game
