#pragma once

#include <coroutine>
#include <cstdint>
#include <exception>
#include <memory>
#include <type_traits>
#include <utility>

/// A routine is a coroutine that runs over many frames:
///
///     Routine Door::OpenSlowly() {
///         for (; angle < 90; ++angle) co_await NextFrame();
///         co_await Seconds(5);
///         Close();
///     }
///
/// A component starts it with StartRoutine(OpenSlowly()). Write it as a method or a function that takes its parameters
/// by value, because the captures of a lambda are invalid after the first wait. Let a condition capture them by
/// reference: GCC 12 corrupts memory if a lambda in a co_await expression captures a text or a task by value.
namespace tessary::engine {

class Clock;

/// What a routine waits for. The engine checks it each time it reaches the step, at DelayedTasks from the next frame
/// on.
class RoutineWait {
public:
    /// The place in the frame where the routine continues.
    enum class Step { DelayedTasks, DelayedFixedWork, EndOfFrame };

    explicit RoutineWait(Step step = Step::DelayedTasks) : step(step) {}
    virtual ~RoutineWait() = default;
    virtual void Begin(const Clock&) {}
    virtual bool IsOver(const Clock&) { return true; }

    const Step step;
};

struct NextFrame : RoutineWait {};
/// Waits for the end of the next fixed step.
struct NextFixedStep : RoutineWait {
    NextFixedStep() : RoutineWait(Step::DelayedFixedWork) {}
};
/// Waits for the end of this frame, after drawing.
struct EndOfFrame : RoutineWait {
    EndOfFrame() : RoutineWait(Step::EndOfFrame) {}
};
/// Waits for a number of seconds in scaled time. 0 waits for the next frame.
class Seconds : public RoutineWait {
public:
    explicit Seconds(double seconds) : due_(seconds) {}
    void Begin(const Clock& clock) override;
    bool IsOver(const Clock& clock) override;

private:
    double due_;
};
/// Waits for a number of seconds in real time.
class RealSeconds : public RoutineWait {
public:
    explicit RealSeconds(double seconds) : due_(seconds) {}
    void Begin(const Clock& clock) override;
    bool IsOver(const Clock& clock) override;

private:
    double due_;
};
/// Waits until the condition returns true.
template <class Condition>
class Until : public RoutineWait {
public:
    explicit Until(Condition condition) : condition_(std::move(condition)) {}
    bool IsOver(const Clock&) override { return condition_(); }

private:
    Condition condition_;
};

/// A routine that has not been started yet. Besides a RoutineWait, it can await anything that has IsDone(), such as
/// another routine or a scene load.
class Routine {
public:
    struct promise_type;
    using Frame = std::coroutine_handle<promise_type>;

    Routine(Routine&& other) noexcept : frame_(std::exchange(other.frame_, nullptr)) {}
    Routine& operator=(Routine&& other) noexcept {
        std::swap(frame_, other.frame_);
        return *this;
    }
    ~Routine() {
        if (frame_) frame_.destroy();
    }

private:
    friend class Routines;
    explicit Routine(Frame frame) : frame_(frame) {}
    Frame frame_;
};

struct Routine::promise_type {
    RoutineWait* wait = nullptr;  ///< stored in the coroutine's own frame while it waits
    std::exception_ptr failure;

    template <class Wait>
    struct Awaiter {
        Wait wait;
        bool await_ready() const noexcept { return false; }
        void await_suspend(Frame frame) noexcept { frame.promise().wait = &wait; }
        void await_resume() const noexcept {}
    };
    template <class T>
    auto await_transform(T awaited) {
        if constexpr (std::is_base_of_v<RoutineWait, T>) {
            return Awaiter<T>{std::move(awaited)};
        } else {
            auto isDone = [operation = std::move(awaited)] { return operation.IsDone(); };
            return Awaiter<Until<decltype(isDone)>>{Until(std::move(isDone))};
        }
    }

    Routine get_return_object() { return Routine(Frame::from_promise(*this)); }
    std::suspend_always initial_suspend() noexcept { return {}; }
    std::suspend_always final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { failure = std::current_exception(); }
};

/// A routine that was started. A default handle counts as done.
class RoutineHandle {
public:
    RoutineHandle() = default;
    /// Whether the routine has ended, was stopped or has failed.
    bool IsDone() const;
    /// Stops the routine. Does nothing if it is done. If the routine stops itself, it ends at its next wait.
    void Stop();

private:
    friend class Routines;
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace tessary::engine
