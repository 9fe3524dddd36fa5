#pragma once

#include <vector>

#include "engine/object.h"
#include "engine/routine.h"
#include "engine/walked_list.h"
#include "foundation/event.h"
#include "foundation/tasks/task.h"

namespace tessary::engine {

class SceneObject;
class Transform;

/// A component gives a scene object its behaviour. To write one, derive from this class, override the callbacks that
/// you need, and describe the class (see describe.h):
///
///     class Spinner : public engine::Component {
///     public:
///         static const engine::ClassInfo& Class();
///         void OnUpdate() override;
///         float speed = 90;
///     };
///
/// The engine creates, calls and destroys components. If a callback throws, the engine reports the exception and
/// continues with the next callback.
class Component : public Object {
public:
    static const ClassInfo& Class();

    // The life of a component, in this order. Classes with a lower execution order come first, others follow the
    // hierarchy.
    virtual void OnWake() {}     ///< once, when its object first becomes active, even if the component is disabled
    virtual void OnEnabled() {}  ///< when it is enabled and its object active; the first time, directly after OnWake
    virtual void OnStart() {}    ///< once, before its first fixed or frame update
    virtual void OnFixedUpdate() {}  ///< in every fixed step: none, one or several in a frame
    virtual void OnUpdate() {}       ///< once a frame
    virtual void OnLateUpdate() {}   ///< once a frame, after all updates and routines
    virtual void OnDisabled() {}     ///< when it is disabled, or its object becomes inactive or is being destroyed
    virtual void OnDestroyed() {}    ///< once, if it has ever woken; it counts as alive until this returns
    virtual void OnQuit() {}         ///< once, when the game ends, before anything is destroyed

    /// Returns the component's object, even after the destruction. Do not call it in a constructor.
    SceneObject& GetObject() const;
    Transform& GetTransform() const;
    const std::string& Name() const override;  ///< the object's name

    bool IsEnabled() const { return isEnabled_; }
    /// Runs the callbacks before it returns. Does nothing if the value does not change.
    void SetEnabled(bool enabled);
    /// Whether the component is enabled and its object is active in its scene.
    bool IsActive() const;

    /// Starts a routine, which runs to its first wait at once. It ends when this component is destroyed or its object
    /// is deactivated.
    RoutineHandle StartRoutine(Routine routine);

    /// Subscribes to an event until this component is destroyed.
    template <class... Args, class Handler>
    void Listen(Event<Args...>& event, Handler handler) {
        hasWork_ = true;
        subscriptions_.Listen(event, [self = Ref<Component>(*this), handler](Args... args) mutable {
            if (!self) return;
            const CallbackScope scope(self->GetLifecycle());
            handler(args...);
        });
    }
    /// The owner of tasks that must not outlive this component. Begin such a task with
    /// "co_await OwnedBy(GetTaskOwner())".
    TaskOwner& GetTaskOwner() {
        hasWork_ = true;
        return tasks_;
    }

private:
    friend class Lifecycle;
    friend class SceneObject;
    friend class ComponentSteps;
    friend class Routines;

    /// Whether it may wake, be enabled or start. False while the component or its object waits for destruction.
    bool MayBegin() const;

    SceneObject* object_ = nullptr;
    std::shared_ptr<Object> objectMemory_;  ///< keeps the object's memory after the component's destruction

    bool isEnabled_ = true;  ///< as set by SetEnabled
    enum class WakeState : uint8_t { Asleep, Waking, Awake, Failed } wakeState_ = WakeState::Asleep;
    bool isRunning_ = false;  ///< between OnEnabled and OnDisabled
    bool hasStarted_ = false;
    enum class DestroyedCall : uint8_t { Pending, Running, Over };
    DestroyedCall destroyedCall_ = DestroyedCall::Pending;  ///< its OnDestroyed
    bool hasWork_ = false;                                  ///< routines, handlers or tasks, which may have ended
    ListPlace placeInWaiting_, placesInSteps_[3];           ///< in the lists of ComponentSteps

    std::vector<RoutineHandle> routines_;  ///< some may have ended
    Subscriptions subscriptions_;
    TaskOwner tasks_;
};

}  // namespace tessary::engine
