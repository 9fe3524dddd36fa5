#pragma once

#include <memory>
#include <vector>

#include "engine/scene.h"
#include "engine_extras/physics/body.h"
#include "engine_extras/physics/ray_hit.h"

/// Physics simulates the bodies of one engine: engine.Get<Physics>(). It is created when the first body or collider is
/// enabled, so it needs no set-up, and an engine without bodies or colliders has no physics.
namespace tessary::engine {

class TriggerEvents;
struct Place;

/// All scenes share one physics world, which advances in each fixed step. A scene that was loaded with a local physics
/// mode has its own world, which advances only when Simulate is called.
///
/// Each step reads the transforms and members, simulates, writes the dynamic bodies back, and then raises the trigger
/// events. Callers therefore need not report changes. A body or collider with a non-finite or extremely large value is
/// skipped until the value is corrected, and is reported to the console once.
class Physics {
public:
    explicit Physics(Engine& engine);
    ~Physics();

    /// Simulates one step, of at most the clock's MaximumDeltaTime, for the 2D or the 3D bodies of a scene with its own
    /// world. The other bodies do not move. Does nothing for any other scene. Throws if called from a trigger event.
    void Simulate(const Scene& scene, PhysicsSpace space, double seconds);

    /// Finds the first collider between two points in the world of a scene, by default the shared one. Ignores triggers
    /// and a collider in which the ray begins. Colliders that have moved since the last step may still be found at
    /// their old place.
    RayHit CastRay(const Vector3& from, const Vector3& to, const Scene& scene = {});
    Ref<Collider> Raycast(const Vector3& from, const Vector3& to, const Scene& scene = {}) {
        return CastRay(from, to, scene).collider;
    }

private:
    friend class Body;
    friend class Collider;
    struct World;
    struct Entry;
    template <class T>
    struct EntryOf;

    void Join(Body& body);
    void Join(Collider& collider);
    void NoteLeaving() { hasMembershipChanged_ = true; }

    World& WorldOf(const Scene& scene);
    void Step(World& world, float seconds);

    // From the scenes to the worlds:
    void TakeOver();
    void DropLeavers();
    void Plan(EntryOf<Body>& entry);
    void Plan(EntryOf<Collider>& entry);
    EntryOf<Body>* FindBody(const Transform& transform);
    void Drive(EntryOf<Body>& entry, float seconds);
    void Move(EntryOf<Body>& entry, const Place& goal);
    void Accelerate(EntryOf<Body>& entry, const Vector3& change);

    // From the worlds to the scenes:
    void WriteBack(const World& world);
    void WriteBack(EntryOf<Body>& entry);
    void RaiseEvents(const World& world);

    Engine& engine_;
    std::vector<std::unique_ptr<World>> worlds_;  ///< declared before the entries, because those have actors in them
    std::vector<EntryOf<Body>> bodies_;
    std::vector<EntryOf<Collider>> colliders_;
    std::vector<std::pair<const Transform*, size_t>> bodiesByTransform_;  ///< sorted
    std::vector<std::pair<size_t, size_t>> bodiesByDepth_;                ///< used only within WriteBack
    std::unique_ptr<TriggerEvents> events_;
    bool hasMembershipChanged_ = false;
    bool isRaising_ = false;
};

}  // namespace tessary::engine
