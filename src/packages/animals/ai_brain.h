#pragma once

#include "engine/asset.h"
#include "engine/component.h"

/// The state machine of an animal's AI: a brain plays one state at a time.
namespace tessary::engine {

class AIBrain;
class AIControl;
class AnimalController;

/// The base class of AI states. All brains share one state asset, so it holds no per-animal data; its work runs as a
/// routine of the brain.
struct AIState : Asset {
    static const ClassInfo& Class();

    /// Runs until the brain plays another state, which it may see to itself.
    virtual Routine Run(Ref<AIBrain> brain) = 0;
};

/// Runs the AI states of an animal. Put it on the animal's object or on a descendant.
class AIBrain : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnStart() override;
    void OnDisabled() override;

    /// Ends the state that plays and runs this one to its first wait, also when it is the same. None only ends. The
    /// dead play nothing; a brain that is not active begins when it is.
    void Play(const Ref<AIState>& state);
    const Ref<AIState>& Playing() const { return playing_; }

    /// Of the same animal; none when it has none.
    Ref<AnimalController> Animal() const;
    Ref<AIControl> Control() const;

    Ref<AIState> startState;  ///< played in its first frame unless another one is, and when the animal gets up again
    Ref<Transform> target;    ///< of the running state: a foe, food

private:
    Ref<AIState> playing_;
    RoutineHandle routine_;
    uint64_t plays_ = 0;
};

/// Stands still, and keeps the target.
struct StopState : AIState {
    static const ClassInfo& Class();
    Routine Run(Ref<AIBrain> brain) override;
};

/// Walks to the target of the AI control, and from a way point on to the next.
struct PatrolState : AIState {
    static const ClassInfo& Class();
    Routine Run(Ref<AIBrain> brain) override;
};

}  // namespace tessary::engine
