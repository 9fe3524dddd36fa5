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

    /// The behaviour. It ends when the brain plays another state, which the routine may do itself.
    virtual Routine Run(Ref<AIBrain> brain) = 0;
};

/// Runs the AI states of an animal. Put it on the animal's object or on a descendant.
class AIBrain : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnStart() override;
    void OnDisabled() override;

    /// Ends the current state and starts this one, even if it is the same. Without a state, only ends the current one.
    /// A dead animal plays no state. An inactive brain starts when it becomes active.
    void Play(const Ref<AIState>& state);
    const Ref<AIState>& Playing() const { return playing_; }

    /// Returns the controller of the same animal, or none.
    Ref<AnimalController> Animal() const;
    Ref<AIControl> Control() const;

    Ref<AIState> startState;  ///< played in the first frame if no other state is, and after the animal has been revived
    Ref<Transform> target;    ///< the target of the running state, such as a foe or food

private:
    Ref<AIState> playing_;
    RoutineHandle routine_;
    uint64_t plays_ = 0;
};

/// Makes the animal stand still. Keeps its target.
struct StopState : AIState {
    static const ClassInfo& Class();
    Routine Run(Ref<AIBrain> brain) override;
};

/// Makes the animal walk to the target of its AI control, and from one way point to the next.
struct PatrolState : AIState {
    static const ClassInfo& Class();
    Routine Run(Ref<AIBrain> brain) override;
};

}  // namespace tessary::engine
