#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "foundation/errors.h"
#include "foundation/log/console.h"
#include "foundation/type_name.h"

/// Object is the base class of everything that the engine owns, and Ref is the weak reference that other code holds.
namespace tessary::engine {

struct ClassInfo;
class Engine;
class Lifecycle;

/// Reports the use of an object that does not exist or has been destroyed.
TESSARY_EXCEPTION(MissingObjectException, InvalidOperationException);

/// The slot in which a Ref checks whether its object is alive. Slots are reused but never freed, so the check is always
/// safe.
struct LifePlace {
    std::atomic<int64_t> instanceId{0};
    LifePlace* nextFree = nullptr;
};

/// Marks a scope in which the engine runs game code. No frame can start during it, because the end of that frame would
/// free objects that are in use.
class CallbackScope {
public:
    explicit CallbackScope(Lifecycle& lifecycle);
    CallbackScope(const CallbackScope&) = delete;
    ~CallbackScope() { --depth_; }

private:
    int& depth_;
};

/// The base class of scene objects, components and assets. The engine creates and destroys the object; other code holds
/// a Ref to it. The memory of an object destroyed in a frame stays valid until the frame ends, so a plain reference is
/// safe for the duration of a callback.
class Object : public LogContextObject, public std::enable_shared_from_this<Object> {
public:
    static const ClassInfo& Class();
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    Engine& GetEngine() const;
    const ClassInfo& GetClass() const { return *class_; }
    /// Unique in the process, and never reused.
    int64_t InstanceId() const { return instanceId_; }
    virtual const std::string& Name() const = 0;

    bool IsAlive() const final { return life_->instanceId.load(std::memory_order_relaxed) == instanceId_; }
    /// Returns name and class, as in "Lamb (OrvelEngine.GameObject)". Thread-safe, and allowed after the destruction.
    std::string ToString() const override;
    LogContext AsLogContext() const { return weak_from_this(); }

    /// For the engine itself. Like GetEngine, it throws in a constructor, where the object has no engine yet.
    Lifecycle& GetLifecycle() const;

protected:
    Object();
    ~Object() override;
    /// Locks all names. ToString holds this lock, and so must code that changes or frees a name, because other threads
    /// may read it for their log lines.
    static std::unique_lock<std::mutex> LockNames();
    static void ChangeName(std::string& name, std::string newName);

private:
    friend class Lifecycle;
    friend class Component;
    friend class SceneObject;
    template <class T>
    friend class Ref;
    void EndLife();

    LifePlace* life_;
    int64_t instanceId_;
    Lifecycle* lifecycle_ = nullptr;
    const ClassInfo* class_ = nullptr;
    std::shared_ptr<Object> self_;   ///< set from creation to destruction, and keeps the object alive in between
    bool isDestroyPending_ = false;  ///< it will be destroyed at the end of this frame
    bool isDying_ = false;           ///< its destruction is running
};

/// A weak reference to an engine object, or to an interface that a component implements. Once the object is destroyed,
/// the reference tests false and equals null, and dereferencing it throws. It never keeps the object alive.
template <class T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}            // NOLINT: none
    Ref(T& target) : Ref(&target) {}  // NOLINT: callers pass the object itself
    Ref(T* target) {                  // NOLINT
        if (!target) return;
        const Object* object = nullptr;
        if constexpr (std::derived_from<T, Object>) {
            object = target;
        } else {
            object = &dynamic_cast<const Object&>(*target);
        }
        target_ = target;
        life_ = object->life_;
        instanceId_ = object->instanceId_;
    }
    template <class U>
    requires(!std::same_as<U, T> && std::convertible_to<U*, T*>) Ref(const Ref<U>& other)  // NOLINT
        : target_(other ? static_cast<T*>(other.target_) : nullptr),
          life_(other.life_),
          instanceId_(other.instanceId_) {}

    explicit operator bool() const { return life_ && life_->instanceId.load(std::memory_order_relaxed) == instanceId_; }
    T& operator*() const { return *operator->(); }
    T* operator->() const {
        if (*this) return target_;
        throw MissingObjectException(Format(instanceId_ ? "The {0} was destroyed" : "There is no {0}", TypeName<T>()));
    }
    T* OrNull() const { return *this ? target_ : nullptr; }
    /// Stays the same after the destruction. 0 if the reference has never referred to an object.
    int64_t InstanceId() const { return instanceId_; }

    friend bool operator==(const Ref& a, const Ref& b) { return a.instanceId_ == b.instanceId_ || (!a && !b); }

private:
    template <class U>
    friend class Ref;

    T* target_ = nullptr;
    const LifePlace* life_ = nullptr;
    int64_t instanceId_ = 0;
};

/// Destroys a scene object with its children, a component or an asset at the end of the running frame, or after a delay
/// in scaled seconds. A negative delay counts as 0, and an infinite one means never. Does nothing if the target has
/// already been destroyed.
void Destroy(const Ref<Object>& target, double delay = 0);
/// Destroys the target at once. Its callbacks run before this returns.
void DestroyNow(const Ref<Object>& target);

/// Keeps the memory of an object for code that continues after its destruction, such as a task that disposes it.
template <std::derived_from<Object> T>
std::shared_ptr<T> KeepMemory(T& object) {
    return std::static_pointer_cast<T>(object.shared_from_this());
}

}  // namespace tessary::engine

/// Hashed containers identify a reference by the object for which it was created, even if that has been destroyed.
template <class T>
struct std::hash<tessary::engine::Ref<T>> {
    size_t operator()(const tessary::engine::Ref<T>& ref) const noexcept {
        return std::hash<int64_t>()(ref.InstanceId());
    }
};
template <class T>
struct std::equal_to<tessary::engine::Ref<T>> {
    bool operator()(const tessary::engine::Ref<T>& a, const tessary::engine::Ref<T>& b) const {
        return a.InstanceId() == b.InstanceId();
    }
};
