/*
 * Runs coroutines for components and resumes them when their waits are over. Start takes over the
 * coroutine frame and runs it to its first wait at once; after that, Run continues the routines
 * whose wait belongs to the given step. The engine's list, the owner's list and the handles share
 * one state. Ending a routine destroys its frame but not that state, so a handle can still tell
 * that it is done.
 */
#include "engine/routines.h"

#include <functional>

#include "engine/clock.h"
#include "engine/component.h"
#include "engine/guarded_call.h"

namespace tessary::engine {

struct RoutineHandle::State {
    Routine::Frame frame;
    Component* owner;
    int64_t waitingSince = 0;  ///< frame count
    bool isRunning = false;
    bool isStopped = false;

    State(Routine::Frame frame, Component& owner) : frame(frame), owner(&owner) {}
    State(const State&) = delete;
    ~State() { End(); }

    void End() {
        if (!frame) return;
        const CallbackScope scope(owner->GetLifecycle());  // the destructors of its variables run here
        // The member is cleared first, so a variable's destructor that calls Stop finds the
        // routine done and does not destroy the frame twice.
        std::exchange(frame, nullptr).destroy();
    }

    /// Runs the routine to its next wait, unless it is still waiting.
    void Continue(const Clock& clock) {
        isRunning = true;
        try {
            // Null on the first run, because the coroutine is suspended before its body.
            RoutineWait* const wait = frame.promise().wait;
            if ((!wait || wait->IsOver(clock)) && !isStopped) {  // the condition may have stopped the routine
                frame.resume();
                if (frame.promise().failure) std::rethrow_exception(frame.promise().failure);
                waitingSince = clock.FrameCount();
                if (!frame.done()) frame.promise().wait->Begin(clock);
            }
        } catch (...) {
            ReportFailure(*owner, "A routine");
            isStopped = true;
        }
        isRunning = false;
        if (isStopped || frame.done()) End();
    }
};

bool RoutineHandle::IsDone() const { return !state_ || !state_->frame || state_->isStopped; }

void RoutineHandle::Stop() {
    if (IsDone()) return;
    state_->isStopped = true;
    // A coroutine may be destroyed only while suspended, so a running one is just marked, and
    // Continue ends it.
    if (!state_->isRunning) state_->End();
}

// Turns the duration into a due time, so it must run once per wait: 5 seconds begun at time 12 are
// over at 17.
void Seconds::Begin(const Clock& clock) { due_ += clock.Time(); }
bool Seconds::IsOver(const Clock& clock) {
    return !(clock.Time() < due_);  // also over if the time is not-a-number
}
void RealSeconds::Begin(const Clock& clock) { due_ += clock.FrameUnscaledTime(); }
bool RealSeconds::IsOver(const Clock& clock) { return !(clock.FrameUnscaledTime() < due_); }

RoutineHandle Routines::Start(Component& owner, Routine routine) {
    const CallbackScope scope(owner.GetLifecycle());
    RoutineHandle handle;
    handle.state_ = std::make_shared<RoutineHandle::State>(std::exchange(routine.frame_, nullptr), owner);
    routines_.push_back(handle.state_);
    std::vector<RoutineHandle>& owned = owner.routines_;
    // Drops finished handles only when the vector would have to grow, so starting short routines
    // one after another reuses the same room.
    if (owned.size() == owned.capacity()) std::erase_if(owned, std::mem_fn(&RoutineHandle::IsDone));
    owned.push_back(handle);
    handle.state_->Continue(clock_);
    return handle;
}

void Routines::StopAll(Component& owner) {
    // The list is emptied first, because code that runs while a routine ends may change it.
    for (RoutineHandle& routine : std::exchange(owner.routines_, {})) routine.Stop();
}

void Routines::Run(RoutineWait::Step step) {
    const size_t count = routines_.size();
    bool hasEnded = false;
    for (size_t i = 0; i < count; ++i) {
        // A copy, because a routine that starts another may make the vector move its elements.
        // Those added during the loop lie beyond count and are left for a later call.
        const std::shared_ptr<RoutineHandle::State> routine = routines_[i];
        // A wait that began in frame 7 is first checked here in frame 8; the other steps may end a
        // wait in the frame in which it began.
        const bool isNew = step == RoutineWait::Step::DelayedTasks && routine->waitingSince == clock_.FrameCount();
        if (routine->frame && !isNew && routine->frame.promise().wait->step == step) routine->Continue(clock_);
        hasEnded |= !routine->frame;
    }
    if (hasEnded) std::erase_if(routines_, [](const auto& routine) { return !routine->frame; });
}

}  // namespace tessary::engine
