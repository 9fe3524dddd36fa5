#include "engine/object.h"

#include <deque>
#include <mutex>
#include <vector>

#include "engine/describe.h"
#include "engine/lifecycle.h"

namespace tessary::engine {
namespace {

/// Never freed: a Ref may ask at any time, also while the process ends.
struct LifePlaces {
    std::mutex lock;
    std::deque<LifePlace> all;
    std::vector<LifePlace*> free;
    int64_t lastInstanceId = 0;

    static LifePlaces& Instance() {
        static LifePlaces& places = *new LifePlaces;
        return places;
    }
};

LifePlace* TakePlace() {
    LifePlaces& places = LifePlaces::Instance();
    const std::lock_guard guard(places.lock);
    if (places.free.empty()) places.free.push_back(&places.all.emplace_back());
    LifePlace* const place = places.free.back();
    places.free.pop_back();
    place->instanceId = ++places.lastInstanceId;
    return place;
}

}  // namespace

const ClassInfo& Object::Class() {
    static const ClassInfo info = Describe<Object>("OrvelEngine.Object").Property<&Object::Name>("name");
    return info;
}

Object::Object() : life_(TakePlace()), instanceId_(life_->instanceId) {}

Object::~Object() { EndLife(); }

void Object::EndLife() {
    if (!IsAlive()) return;
    LifePlaces& places = LifePlaces::Instance();
    const std::lock_guard guard(places.lock);
    life_->instanceId = 0;
    places.free.push_back(life_);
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

std::unique_lock<std::mutex> Object::LockNames() {
    static std::mutex& lock = *new std::mutex;  // one for all objects: names change rarely
    return std::unique_lock(lock);
}

void Object::ChangeName(std::string& name, std::string newName) {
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
