/*
 * Mirrors bodies and colliders as actors in simulations, one for each scene with its own physics
 * and one shared by the rest. A step plans the actors from the components, applies requested moves
 * and forces, simulates, writes the results to the transforms and raises trigger events. Each
 * entry remembers the transform that its actor last matched, so a move by anything else shows up
 * as a difference. Components that come or go only set a flag, and the next step or raycast sorts
 * the lists.
 */
#include "engine_extras/physics/physics.h"

#include <algorithm>
#include <cmath>

#include "engine/engine.h"
#include "engine_extras/physics/simulation.h"
#include "engine_extras/physics/trigger_events.h"
#include "engine_extras/run_after_step.h"

namespace tessary::engine {
namespace {

using Kind = ActorPlan::Kind;

// Beyond these limits the library's arithmetic overflows, and such a body would corrupt every body that it touches.
constexpr float farthest = 1e9f, largest = 1e5f, smallest = 1e-3f, fastest = 1e4f, lightest = 1e-4f, heaviest = 1e9f;

/// Also false for not-a-number.
bool IsWithin(const Vector3& v, float bound) {
    return std::abs(v.x) <= bound && std::abs(v.y) <= bound && std::abs(v.z) <= bound;
}

bool IsUsable(const Place& place, float bound = farthest) {
    // The rotation need not have length 1, but a zero or not-a-number quaternion fails these
    // comparisons.
    const float square = glm::dot(place.rotation, place.rotation);
    return IsWithin(place.position, bound) && square > 1e-6f && square < 1e6f;
}

bool HasOwnWorld(const Scene& scene) {
    constexpr auto spaces = static_cast<int32_t>(PhysicsSpace::Flat) | static_cast<int32_t>(PhysicsSpace::Solid);
    // The two bits together are 3, so a mode with either of them gives the scene its own world.
    return (scene.LocalPhysicsMode() & spaces) != 0;
}

bool HasListeners(const Collider& trigger) { return trigger.onEntered.HasHandlers() || trigger.onLeft.HasHandlers(); }

Place PlaceOf(const Transform& transform) { return {transform.Position(), transform.Rotation()}; }

const Transform* ParentOf(const Transform& transform) { return transform.Parent().OrNull(); }

size_t DepthOf(const Transform& transform) { return ParentOf(transform) ? 1 + DepthOf(*ParentOf(transform)) : 0; }

/// Describes the collider relative to its own transform or a parent. It uses only local values. World values contain
/// rounding errors that change while the body moves, so every step would create a new shape.
ActorPart PartOf(Collider& collider, const Transform& root) {
    ActorPart part{collider, collider.shape, collider.size, {collider.center}, collider.Heights()};
    bool isBelowRoot = true;
    for (const Transform* above = &collider.GetTransform(); above; above = ParentOf(*above)) {
        // Position and rotation stop below the root, but scales are applied all the way up. If a
        // child at (1, 0, 0) sits under a root of scale 2, its part ends at (2, 0, 0), without the
        // root's own position.
        isBelowRoot &= above != &root;
        part.size *= above->LocalScale();
        part.place.position *= above->LocalScale();
        if (!isBelowRoot) continue;
        part.place.position = above->LocalPosition() + above->LocalRotation() * part.place.position;
        part.place.rotation = above->LocalRotation() * part.place.rotation;
    }
    // Mirroring by a negative scale would otherwise give a negative size.
    part.size = glm::abs(part.size);
    return part;
}

}  // namespace

struct Physics::World {
    Scene scene;                        ///< the invalid scene for the shared world
    std::optional<PhysicsSpace> space;  ///< the space whose bodies move; none for all
    Simulation simulation;
};

/// The state that Physics keeps for a body or a collider. A collider that is part of a body has no actor of its own.
struct Physics::Entry {
    /// Updates the actor to match the plan and the transform.
    void Follow(const Component& owner);
    void Complain(const Component& owner, std::string_view what);

    World* world = nullptr;  ///< null while it should have no actor
    ActorPlan plan;
    std::unique_ptr<Actor> actor;
    Place place;  ///< the transform at the last moment when the actor matched it
    bool hasComplained = false;
};

template <class T>
struct Physics::EntryOf : Entry {
    Ref<T> owner;
};

void Physics::Entry::Follow(const Component& owner) {
    // This also removes the actor of a collider that has become part of a body.
    if (!world) return actor.reset();
    const Place now = PlaceOf(owner.GetTransform());
    if (!IsUsable(now)) {
        Complain(owner, "place");
        actor.reset();
        return;
    }

    // A changed plan, such as another mass or part, or a change of world needs a new actor. If
    // only the transform differs from the remembered place, the present actor is moved.
    if (!actor || !actor->IsIn(world->simulation) || actor->Plan() != plan) {
        actor = std::make_unique<Actor>(world->simulation, plan, now);
    } else if (now != place) {
        actor->Teleport(now);
    }
    place = now;
}

void Physics::Entry::Complain(const Component& owner, std::string_view what) {
    // One flag covers all reasons: an entry that has warned about its mass stays silent about its
    // force. Otherwise a bad value would log a warning in every step.
    if (std::exchange(hasComplained, true)) return;
    const std::string text = Format("Physics cannot use the {0} of {1}: not finite, or out of bounds", what, owner);
    EngineConsole::Write({ConsoleEntryType::Warning, text, owner.AsLogContext()});
}

Physics::Physics(Engine& engine) : engine_(engine), events_(std::make_unique<TriggerEvents>()) {
    // Only the shared world advances with the fixed time step. Worlds of single scenes advance
    // through Simulate.
    const auto step = [this] { Step(WorldOf({}), static_cast<float>(engine_.clock.FixedTimeStep())); };
    RunAfterStep(engine, FrameSteps::FixedUpdate, FrameSteps::Physics, {"MoveBodies", step});
}

Physics::~Physics() = default;

void Physics::Join(Body& body) {
    // A body that is disabled and enabled again before the next cleanup is still listed, and the
    // flag prevents a second entry.
    if (!std::exchange(body.isListed_, true)) bodies_.emplace_back().owner = body;
    hasMembershipChanged_ = true;
}

void Physics::Join(Collider& collider) {
    if (!std::exchange(collider.isListed_, true)) colliders_.emplace_back().owner = collider;
    hasMembershipChanged_ = true;
}

void Physics::Simulate(const Scene& scene, PhysicsSpace space, double seconds) {
    // Handlers run inside Raise, and a nested step would begin and raise new events in the middle
    // of it.
    if (isRaising_) throw InvalidOperationException("Physics cannot be stepped within a trigger's event.");
    // Written this way, the last test also turns away not-a-number.
    if (!scene.IsValid() || !HasOwnWorld(scene) || !(seconds > 0)) return;
    World& world = WorldOf(scene);
    // Must be set before Step, because planning reads it to decide which bodies move.
    world.space = space;
    Step(world, static_cast<float>(std::min(seconds, engine_.clock.MaximumDeltaTime())));
}

RayHit Physics::CastRay(const Vector3& from, const Vector3& to, const Scene& scene) {
    if (!IsWithin(from, farthest) || !IsWithin(to, farthest) || Approximately(from, to)) return {};
    // Without new or leaving members, the ray meets the actors as they were last placed. A
    // transform changed since then counts only after the next step.
    if (hasMembershipChanged_) TakeOver();
    return WorldOf(scene).simulation.CastRay(from, to);
}

Physics::World& Physics::WorldOf(const Scene& scene) {
    static const Scene shared;
    const Scene& key = HasOwnWorld(scene) ? scene : shared;
    for (const auto& world : worlds_)
        if (world->scene == key) return *world;
    // Entries keep pointers to their world, so each world has its own allocation and stays put
    // when the list grows.
    worlds_.push_back(std::make_unique<World>());
    worlds_.back()->scene = key;
    return *worlds_.back();
}

void Physics::Step(World& world, float seconds) {
    TakeOver();
    // Not in TakeOver, which a raycast may call in the middle of a step. The world of an unloaded scene has no actors
    // left.
    std::erase_if(worlds_, [](const auto& each) { return each->scene != Scene() && !each->scene.IsValid(); });
    // Requests to bodies of other worlds stay pending until their own world is stepped.
    for (EntryOf<Body>& entry : bodies_)
        if (entry.world == &world) Drive(entry, seconds);
    world.simulation.Step(seconds);
    WriteBack(world);
    RaiseEvents(world);
}

void Physics::TakeOver() {
    // Leavers go first, because everything below dereferences the owners. Planning a body empties
    // its parts and planning the colliders fills them again, so the bodies' actors can follow only
    // at the end, when their plans are complete.
    if (std::exchange(hasMembershipChanged_, false)) DropLeavers();
    for (EntryOf<Body>& entry : bodies_) Plan(entry);
    for (EntryOf<Collider>& entry : colliders_) {
        Plan(entry);
        entry.Follow(*entry.owner);
    }
    for (EntryOf<Body>& entry : bodies_) entry.Follow(*entry.owner);
}

void Physics::DropLeavers() {
    const auto hasLeft = [](const auto& entry) {
        // Clearing the mark of an inactive component lets a later Join list it again. One that was
        // reactivated in the meantime keeps its entry and actor.
        if (entry.owner) entry.owner->isListed_ = entry.owner->IsActive();
        return !entry.owner || !entry.owner->isListed_;
    };
    std::erase_if(bodies_, hasLeft);
    std::erase_if(colliders_, hasLeft);
    // Holds indices into `bodies_`, which erasing shifts, so it is rebuilt each time. Sorting by
    // transform address allows the binary search in FindBody.
    bodiesByTransform_.clear();
    for (size_t i = 0; i < bodies_.size(); ++i) bodiesByTransform_.emplace_back(&bodies_[i].owner->GetTransform(), i);
    std::ranges::sort(bodiesByTransform_);
}

/// Plans the actor of a body. Its parts are added later, when the colliders are planned.
void Physics::Plan(EntryOf<Body>& entry) {
    const Body& body = *entry.owner;
    entry.world = &WorldOf(body.GetObject().GetScene());
    // In a world stepped for Flat, a dynamic Solid body is planned as kinematic and stands still.
    // While the world has no chosen space, each body is compared with its own, so all dynamic ones
    // move.
    const bool isMoving = body.Type() == BodyType::Dynamic && entry.world->space.value_or(body.Space()) == body.Space();
    const bool isStatic = body.Type() == BodyType::Static;
    ActorPlan& plan = entry.plan;
    plan.kind = isMoving ? Kind::Dynamic : isStatic ? Kind::Static : Kind::Kinematic;
    // A static body gets the same id as scenery without a body.
    plan.bodyId = isStatic ? 0 : body.InstanceId();
    plan.mass = body.mass;
    plan.usesGravity = body.usesGravity;
    plan.isRotationFrozen = body.isRotationFrozen;
    plan.isFlat = body.Space() == PhysicsSpace::Flat;
    plan.parts.clear();
    // Not-a-number fails both comparisons and so counts as a bad mass. Without a world the body
    // gets no actor, and its solid colliders, being parts of its plan, vanish from the simulation
    // with it.
    if (body.mass >= lightest && body.mass <= heaviest) return;
    entry.Complain(body, "mass");
    entry.world = nullptr;
}

void Physics::Plan(EntryOf<Collider>& entry) {
    Collider& collider = *entry.owner;
    EntryOf<Body>* const body = FindBody(collider.GetTransform());
    // A trigger keeps an actor of its own even on a body, and only takes over the body's id.
    const bool isPartOfBody = body && !collider.isTrigger;
    ActorPart part = PartOf(collider, isPartOfBody ? body->owner->GetTransform() : collider.GetTransform());
    // Stays null for a rejected collider and for a part of a body, so that Follow drops any actor
    // left from before.
    entry.world = nullptr;
    if (!IsWithin(part.size, largest) || !IsUsable(part.place, largest)) return entry.Complain(collider, "shape");
    // A side of length 0 becomes 0.001.
    part.size = glm::max(part.size, smallest);
    if (isPartOfBody) return body->plan.parts.push_back(part);

    entry.world = &WorldOf(collider.GetObject().GetScene());
    entry.plan.kind = collider.isTrigger ? Kind::Trigger : Kind::Static;
    entry.plan.bodyId = body ? body->plan.bodyId : 0;
    entry.plan.parts.assign(1, part);
}

Physics::EntryOf<Body>* Physics::FindBody(const Transform& transform) {
    for (const Transform* above = &transform; above; above = ParentOf(*above)) {
        // Index 0 makes this pair the smallest for its transform, so the search lands on the
        // transform's entry if there is one. Walking upwards finds the nearest body first.
        const auto found = std::ranges::lower_bound(bodiesByTransform_, std::pair(above, size_t{0}));
        if (found != bodiesByTransform_.end() && found->first == above) return &bodies_[found->second];
    }
    return nullptr;
}

/// Applies the requests that a body has received since its last step.
void Physics::Drive(EntryOf<Body>& entry, float seconds) {
    Body& body = *entry.owner;
    // Leaves the requests in place until the body's own space is stepped.
    if (entry.world->space.value_or(body.Space()) != body.Space()) return;
    // Taking and clearing the requests together makes each force count for one step only.
    const Body::Asked asked = std::exchange(body.asked_, {});
    if (asked.position || asked.rotation) {
        const Place now = PlaceOf(body.GetTransform());
        Move(entry, {asked.position.value_or(now.position), asked.rotation.value_or(now.rotation)});
    }
    if (entry.plan.kind != Kind::Dynamic) {
        // A body that becomes dynamic later thus starts at rest, not with an old velocity.
        body.velocity_ = body.spin_ = {0, 0, 0};
    } else if (entry.actor) {
        // A force of 10 on a mass of 2 adds a velocity of 0.1 in a step of 0.02 seconds.
        Accelerate(entry, asked.force * (seconds / body.mass));
    }
}

void Physics::Move(EntryOf<Body>& entry, const Place& goal) {
    if (!IsUsable(goal)) return entry.Complain(*entry.owner, "move");
    Transform& transform = entry.owner->GetTransform();
    transform.SetPosition(goal.position);
    transform.SetRotation(goal.rotation);
    if (entry.actor && entry.plan.kind == Kind::Kinematic) {
        entry.actor->Carry(goal);
        // The place is read back because a parent's transform can round it, and Follow compares
        // exactly. Without this update, Follow would teleport the actor that is already being
        // carried.
        entry.place = PlaceOf(transform);
    } else {
        entry.Follow(*entry.owner);
    }
}

void Physics::Accelerate(EntryOf<Body>& entry, const Vector3& change) {
    Body& body = *entry.owner;
    // Velocity is a plain member that can hold anything by now, so an unusable value falls back to
    // the actor's own.
    if (!IsWithin(body.velocity_, farthest)) {
        entry.Complain(body, "velocity");
        body.velocity_ = entry.actor->Velocity();
    }
    // A change that is too large is dropped as a whole, and the body keeps its velocity.
    if (IsWithin(change, fastest)) {
        body.velocity_ += change;
    } else {
        entry.Complain(body, "force");
    }
    body.velocity_ = glm::clamp(body.velocity_, -fastest, fastest);
    // WriteBack copied both values from the actor, so a difference means that a force or other
    // code has changed them since.
    if (body.velocity_ != entry.actor->Velocity() || body.spin_ != entry.actor->Spin())
        entry.actor->SetMotion(body.velocity_, body.spin_);
}

/// Writes the simulated placements to the transforms. Parents come first, because moving them also moves their
/// children.
void Physics::WriteBack(const World& world) {
    bodiesByDepth_.clear();
    for (size_t i = 0; i < bodies_.size(); ++i) {
        EntryOf<Body>& entry = bodies_[i];
        if (entry.world != &world || !entry.actor || entry.plan.kind != Kind::Dynamic) continue;
        // A body without a parent has depth 0 and can be written at once. The others wait until
        // they are sorted, so that a body at depth 1 is written before one at depth 2 below it.
        if (const size_t depth = DepthOf(entry.owner->GetTransform())) {
            bodiesByDepth_.emplace_back(depth, i);
        } else {
            WriteBack(entry);
        }
    }
    std::ranges::sort(bodiesByDepth_);
    for (const auto& [depth, index] : bodiesByDepth_) WriteBack(bodies_[index]);
}

void Physics::WriteBack(EntryOf<Body>& entry) {
    Body& body = *entry.owner;
    body.velocity_ = entry.actor->Velocity();
    body.spin_ = entry.actor->Spin();
    // For a sleeping body, only the motion is copied, and its transform keeps its value.
    if (!entry.actor->IsAwake()) return;
    const Place place = entry.actor->GetPlace();
    if (!IsUsable(place) || !IsWithin(body.velocity_, farthest) || !IsWithin(body.spin_, farthest)) {
        entry.Complain(body, "motion");
        body.velocity_ = body.spin_ = {0, 0, 0};
        return entry.actor.reset();  // the next step creates it again at its old place
    }
    Transform& transform = body.GetTransform();
    transform.SetPosition(place.position);
    transform.SetRotation(place.rotation);
    // Remembers the transform as it reads after rounding. Otherwise the next Follow could mistake
    // this write for a move from outside.
    entry.place = PlaceOf(transform);
}

void Physics::RaiseEvents(const World& world) {
    const auto isTriggerHere = [&](const Entry& entry) {
        return entry.world == &world && entry.plan.kind == Kind::Trigger;
    };
    // The condition picks out triggers of other worlds, which this step does not search for
    // touches.
    std::vector<Touch>& touches =
        events_->BeginStep([&](const Collider& trigger) { return &WorldOf(trigger.GetObject().GetScene()) != &world; });
    for (EntryOf<Collider>& entry : colliders_)
        if (isTriggerHere(entry)) entry.Follow(*entry.owner);  // its body may have moved
    // A separate loop, so that all triggers stand at their new places before the first search.
    for (const EntryOf<Collider>& entry : colliders_)
        if (isTriggerHere(entry) && entry.actor && HasListeners(*entry.owner)) entry.actor->FindTouches(touches);
    // Handlers may enable colliders, which Join appends to `colliders_`, so events are raised only
    // after the loops over that list.
    isRaising_ = true;
    events_->Raise();
    isRaising_ = false;
}

}  // namespace tessary::engine
