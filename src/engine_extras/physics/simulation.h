#pragma once

#include <memory>
#include <vector>

#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/ray_hit.h"

/// Wraps the physics library in plain values that are independent of scenes and transforms. Only Physics uses it, and
/// passes only numbers that are finite and within bounds.
namespace tessary::engine {

struct Place {
    Vector3 position{0, 0, 0};
    Quaternion rotation{1, 0, 0, 0};
    friend bool operator==(const Place&, const Place&) = default;
};

/// One collider of an actor: its scaled shape, and its placement relative to the actor.
struct ActorPart {
    Ref<Collider> collider;
    ColliderShape shape;
    Vector3 size;
    Place place;
    std::shared_ptr<const HeightGrid> heights;
    friend bool operator==(const ActorPart&, const ActorPart&) = default;
};

/// The constant properties of an actor. If the plan changes, a new actor is created.
struct ActorPlan {
    enum class Kind { Dynamic, Kinematic, Static, Trigger } kind = Kind::Static;
    int64_t bodyId = 0;  ///< the body with which it moves; 0 for static scenery
    float mass = 0;
    bool usesGravity = false, isRotationFrozen = false, isFlat = false;
    std::vector<ActorPart> parts;
    friend bool operator==(const ActorPlan&, const ActorPlan&) = default;
};

struct Touch {
    Ref<Collider> trigger, other;
};

/// One physics world. It must outlive its actors.
class Simulation {
public:
    Simulation();
    ~Simulation();

    void Step(float seconds);
    RayHit CastRay(const Vector3& from, const Vector3& to) const;

private:
    friend class Actor;
    struct Library;
    std::unique_ptr<Library> library_;
};

/// An actor is a body with its colliders, or a collider on its own. It stays in its simulation until it is destroyed.
class Actor {
public:
    Actor(Simulation& simulation, const ActorPlan& plan, const Place& place);
    ~Actor();

    const ActorPlan& Plan() const { return plan_; }
    bool IsIn(const Simulation& simulation) const { return &simulation == &simulation_; }
    bool IsAwake() const;

    Place GetPlace() const;
    void Teleport(const Place& place);
    /// Moves a kinematic actor in the next step. Bodies that it touches are affected by its speed.
    void Carry(const Place& place);

    Vector3 Velocity() const;
    Vector3 Spin() const;
    void SetMotion(const Vector3& velocity, const Vector3& spin);

    /// Appends the colliders that a trigger overlaps now.
    void FindTouches(std::vector<Touch>& touches) const;

private:
    struct Library;
    void WakeNeighbours();

    Simulation& simulation_;
    const ActorPlan plan_;
    std::unique_ptr<Library> library_;
};

}  // namespace tessary::engine
