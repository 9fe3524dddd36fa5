#pragma once

#include <memory>
#include <vector>

#include "engine/scene.h"
#include "engine_extras/physics/body.h"
#include "engine_extras/physics/ray_hit.h"

/// Moves the bodies of one engine: engine.Get<Physics>(). The first body or collider that is enabled asks for it, so
/// nobody has to start it, and an engine without them has none.
namespace tessary::engine {

class TriggerEvents;
struct Place;

/// All scenes share one world, which moves in each fixed step. A scene that was loaded with a local physics mode has
/// its own, which moves only by Simulate.
///
/// A step reads transforms and members anew, simulates, writes the dynamic bodies back, and then raises the events of
/// triggers. So nobody tells it of changes. What has a number that is not finite or absurdly large is left out until
/// that is mended; the console is told once.
class Physics {
public:
    explicit Physics(Engine& engine);
    ~Physics();

    /// One step, of at most the clock's MaximumDeltaTime, for the 2D or the 3D bodies of a scene with a world of its
    /// own; the others stand still. Nothing for any other scene. Throws within a trigger's event.
    void Simulate(const Scene& scene, PhysicsSpace space, double seconds);

    /// The first collider between two points in the world of that scene, by default the shared one. Triggers do not
    /// count, nor does a collider in which the ray begins. What was moved since the last step may still be found at its
    /// old place.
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

    // From the scenes to the worlds.
    void TakeOver();
    void DropLeavers();
    void Plan(EntryOf<Body>& entry);
    void Plan(EntryOf<Collider>& entry);
    EntryOf<Body>* FindBody(const Transform& transform);
    void Drive(EntryOf<Body>& entry, float seconds);
    void Move(EntryOf<Body>& entry, const Place& goal);
    void Accelerate(EntryOf<Body>& entry, const Vector3& change);

    // And back.
    void WriteBack(const World& world);
    void WriteBack(EntryOf<Body>& entry);
    void RaiseEvents(const World& world);

    Engine& engine_;
    std::vector<std::unique_ptr<World>> worlds_;  ///< they outlive the entries, whose actors are in them
    std::vector<EntryOf<Body>> bodies_;
    std::vector<EntryOf<Collider>> colliders_;
    std::vector<std::pair<const Transform*, size_t>> bodiesByTransform_;  ///< sorted
    std::vector<std::pair<size_t, size_t>> bodiesByDepth_;                ///< only within WriteBack
    std::unique_ptr<TriggerEvents> events_;
    bool hasMembershipChanged_ = false;
    bool isRaising_ = false;
};

}  // namespace tessary::engine
