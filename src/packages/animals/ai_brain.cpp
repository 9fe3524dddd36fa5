/*
 * Runs one state at a time as a routine of an animal's brain, and defines the states for standing
 * still and patrolling. Every change of state goes through Play, which stops the old routine
 * before it starts the new one. Since either step may call Play again, plays_ tells an outer call
 * that it has been overtaken. Disabling stops the routine but keeps playing_, so that enabling
 * starts that state afresh.
 */
#include "packages/animals/ai_brain.h"

#include "engine/describe.h"
#include "engine/scene_object.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"

namespace tessary::engine {

const ClassInfo& AIState::Class() {
    static const ClassInfo info = Describe<AIState, Asset>("OrvelEngine.AIState");
    return info;
}

const ClassInfo& AIBrain::Class() {
    static const ClassInfo info = Describe<AIBrain, Component>("OrvelEngine.AIBrain")
                                      .Field<&AIBrain::startState>("startState")
                                      .Field<&AIBrain::target>("target")
                                      .Method<&AIBrain::Play>("Play", "state");
    return info;
}

void AIBrain::OnEnabled() {
    if (playing_) Play(playing_);
}

// Not in OnWake, because the code that creates a creature continues to set it up after that.
void AIBrain::OnStart() {
    if (!playing_) Play(startState);
}

void AIBrain::OnDisabled() {
    // Makes a Play that is still under way stop the routine it has started instead of keeping it.
    ++plays_;
    routine_.Stop();
}

void AIBrain::Play(const Ref<AIState>& state) {
    const Ref<AnimalController> animal = Animal();
    // A copy, because state may refer to playing_ itself, as in OnEnabled.
    const Ref<AIState> wanted = animal && animal->IsDead() ? nullptr : state;
    const uint64_t play = ++plays_;
    playing_ = wanted;
    // Empties routine_ before stopping, so that a nested Play does not find the old handle.
    std::exchange(routine_, {}).Stop();
    if (play != plays_) return;  // the old state has started another one during its destruction
    if (const Ref<AIControl> control = wanted ? nullptr : Control()) control->Stop();
    if (!wanted || !IsActive()) return;

    RoutineHandle started = StartRoutine(wanted->Run(*this));
    // If play is 4 and Play was called again during the start, plays_ is 5 and routine_ belongs to
    // the newer call.
    if (play == plays_) {
        routine_ = std::move(started);
    } else {
        started.Stop();
    }
}

Ref<AnimalController> AIBrain::Animal() const {
    return GetObject().Get<AnimalController>(Where::Parents, Inactive::Include);
}

Ref<AIControl> AIBrain::Control() const { return AIControl::Of(GetObject()); }

const ClassInfo& StopState::Class() {
    static const ClassInfo info = Describe<StopState, AIState>("OrvelEngine.StopState");
    return info;
}

Routine StopState::Run(Ref<AIBrain> brain) {
    if (const Ref<AIControl> control = brain->Control()) control->Stop();
    co_return;
}

const ClassInfo& PatrolState::Class() {
    static const ClassInfo info = Describe<PatrolState, AIState>("OrvelEngine.PatrolState");
    return info;
}

Routine PatrolState::Run(Ref<AIBrain> brain) {
    const Ref<AIControl> control = brain->Control();
    Ref<Transform> goal = control ? control->target : nullptr;
    while (control && goal) {
        control->SetTarget(goal, true);
        // SetTarget has cleared the last arrival, so this waits for a new one. It also ends when
        // control or goal is gone.
        co_await Until([&] { return !control || !goal || control->HasArrived(); });
        const Ref<WayPoint> point = goal ? goal->GetObject().Get<WayPoint>() : nullptr;
        if (!point) break;
        // Copied before the wait, during which the way point may be destroyed.
        const Ref<Transform> next = point->next;
        co_await Seconds(point->waitSeconds);
        if (control && control->target != goal) break;  // other code has changed the target
        goal = next;
    }
}

}  // namespace tessary::engine
