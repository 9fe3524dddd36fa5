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

/// The use of something that does not exist, or does not exist any more.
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
    /// Unique in the process and never used again.
    int64_t InstanceId() const { return instanceId_; }
    virtual const std::string& Name() const = 0;

    bool IsAlive() const final { return life_->instanceId.load(std::memory_order_relaxed) == instanceId_; }
    /// "Lamb (OrvelEngine.GameObject)". Any thread may ask, also after the destruction.
    std::string ToString() const override;
    LogContext AsLogContext() const { return weak_from_this(); }

    /// For the engine itself. Like GetEngine it fails in a constructor, when the object belongs to no engine yet.
    Lifecycle& GetLifecycle() const;

protected:
    Object();
    ~Object() override;
    /// Held by ToString, and by code that changes or frees the source of a name, because other threads may be reading
    /// the name for their log lines.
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
    std::shared_ptr<Object> self_;   ///< from creation to destruction: that long the object lives without help
    bool isDestroyPending_ = false;  ///< to be destroyed at the end of this frame
    bool isDying_ = false;           ///< its destruction is running
};

/// A weak reference to an engine object, or to an interface that a component implements. Once the object is destroyed,
/// the reference tests false and equals null, and dereferencing it throws. It never keeps the object alive.
template <class T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}            // NOLINT: none
    Ref(T& target) : Ref(&target) {}  // NOLINT: a reference is written as the object itself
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
    /// Stays readable after the destruction; 0 for a reference that never named anything.
    int64_t InstanceId() const { return instanceId_; }

    friend bool operator==(const Ref& a, const Ref& b) { return a.instanceId_ == b.instanceId_ || (!a && !b); }

private:
    template <class U>
    friend class Ref;

    T* target_ = nullptr;
    const LifePlace* life_ = nullptr;
    int64_t instanceId_ = 0;
};

/// Destroys a scene object with all below it, a component or an asset at the end of the running frame, or so many
/// scaled seconds later. A negative delay means none, an infinite one never. What is gone already stays gone.
void Destroy(const Ref<Object>& target, double delay = 0);
/// Destroys at once; the callbacks of the target run before this returns.
void DestroyNow(const Ref<Object>& target);

/// Keeps the memory of an object for code that goes on after the object's destruction, such as a task that disposes it.
template <std::derived_from<Object> T>
std::shared_ptr<T> KeepMemory(T& object) {
    return std::static_pointer_cast<T>(object.shared_from_this());
}

}  // namespace tessary::engine

/// As keys, references compare by the object they were made for, whether it lives or not.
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
