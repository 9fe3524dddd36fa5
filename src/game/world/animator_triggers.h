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

/// For a networked animal that is no creature. Lets its copies play the same transitions as the original.
class Tessary_AnimatorTriggers : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnStart() override;
    void OnUpdate() override;

    // Listeners, which read none of their arguments.
    void HandleStateOn(engine::Ref<engine::Object>, bool, int64_t);
    void HandleModeOn(engine::Ref<engine::Object>, bool, int64_t);

    /// With input authority, tells the other copies. That needs a template which binds the command.
    void SetInputAxis(const Vector2& input);
    void SetInputAxisTrigger(const Vector2& input);

    engine::Ref<TessarySync> tessarySync;
    engine::Ref<engine::Animator> animator;
    engine::Ref<engine::AnimalController> animal;

private:
    TriggerReplay replay_;
};

}  // namespace tessary::game
