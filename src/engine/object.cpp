/*
 * Gives each object a slot and a number that together show whether it is alive, and passes
 * requests for destruction to the object's Lifecycle. The constructor takes a slot from the
 * thread's free list and writes a new number into it. Ending the life writes 0, so a Ref whose
 * number no longer matches tests false.
 */
#include "engine/object.h"

#include <deque>
#include <mutex>

#include "engine/describe.h"
#include "engine/lifecycle.h"

namespace tessary::engine {
namespace {

/// Each thread has its own list, so that engines on different threads need no lock.
thread_local LifePlace* firstFreePlace = nullptr;

void FreePlace(LifePlace& place) {
    place.instanceId.store(0, std::memory_order_relaxed);
    place.nextFree = std::exchange(firstFreePlace, &place);
}

void MakePlaces() {
    static auto& lock = *new std::mutex;
    // A deque, because growing at the end leaves the earlier slots at the addresses that objects
    // and Refs hold.
    static auto& all =
        *new std::deque<LifePlace>;  // never freed, because a Ref may be checked during the exit of the process
    const std::lock_guard guard(lock);
    for (int i = 0; i < 64; ++i) FreePlace(all.emplace_back());
}

int64_t NewInstanceId() {
    constexpr int64_t batch = 1024;
    static std::atomic<int64_t> handedOut{0};
    thread_local int64_t last = 0;
    // True on a thread's first call and after each used-up batch. The first batch gives 1 to 1024
    // and the next 1025 to 2048, so no object gets 0, the mark of a free slot.
    if (last % batch == 0) last = handedOut.fetch_add(batch, std::memory_order_relaxed);
    return ++last;
}

LifePlace* TakePlace() {
    if (!firstFreePlace) MakePlaces();
    LifePlace* const place = std::exchange(firstFreePlace, firstFreePlace->nextFree);
    place->instanceId.store(NewInstanceId(), std::memory_order_relaxed);
    return place;
}

}  // namespace

CallbackScope::CallbackScope(Lifecycle& lifecycle) : depth_(++lifecycle.callbackDepth_) {}

const ClassInfo& Object::Class() {
    static const ClassInfo info = Describe<Object>("OrvelEngine.Object").Property<&Object::Name>("name");
    return info;
}

Object::Object() : life_(TakePlace()), instanceId_(life_->instanceId) {}

Object::~Object() { EndLife(); }

void Object::EndLife() {
    // Without the check, a second call would free a slot that may already belong to another
    // object.
    if (IsAlive()) FreePlace(*life_);
}

Lifecycle& Object::GetLifecycle() const {
    if (lifecycle_) return *lifecycle_;
    throw InvalidOperationException("An object belongs to no engine before its constructor has ended.");
}

Engine& Object::GetEngine() const { return GetLifecycle().engine; }

std::string Object::ToString() const {
    const auto lock = LockNames();
    return Format(IsAlive() ? "{0} ({1})" : "{0} ({1}, destroyed)", Name(), class_ ? class_->fullName : "new");
}

// The mutex is not recursive, so code that holds it must not call ToString or ChangeName.
std::unique_lock<std::mutex> Object::LockNames() {
    static std::mutex& lock = *new std::mutex;  // one for all objects: names change rarely
    return std::unique_lock(lock);
}

void Object::ChangeName(std::string& name, std::string newName) {
    if (name == newName) return;
    const auto lock = LockNames();
    name.swap(newName);
}

void Destroy(const Ref<Object>& target, double delay) {
    if (target) target->GetLifecycle().Destroy(*target, delay);
}

void DestroyNow(const Ref<Object>& target) {
    if (target) target->GetLifecycle().DestroyNow(*target);
}

}  // namespace tessary::engine
