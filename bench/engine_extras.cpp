/*
 * Measures physics steps, triggers, ray casts and animator parameters. BareLibraryStep and
 * PhysicsStep put the same bodies in the same places, once straight into Bullet and once through
 * the engine, and let them settle before timing. Benchmarks that count Bullet's allocations
 * replace its allocator before they build a world. The three parameter benchmarks each make 500 *
 * 20 = 10,000 additions per iteration and differ in how they reach the numbers.
 */
#include <btBulletDynamicsCommon.h>

#include <cstdlib>
#include <deque>

#include "bench/support.h"
#include "engine/engine.h"
#include "engine_extras/looks/animator.h"
#include "engine_extras/looks/terrain.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/physics.h"
#include "engine_extras/physics/rigidbody.h"

namespace {

using namespace tessary;
using namespace tessary::engine;

// The bodies are 1000 boxes and as many balls. Settling takes 200 * 0.02 = 4 simulated seconds.
constexpr int bodyCount = 1000, settlingSteps = 200, measuredSteps = 500;
// Serves as both the fixed step and the length of a frame, so that a frame holds one physics step.
constexpr float step = 0.02f;

/// The library does not use operator new.
void CountAllocationsOfLibrary() {
    // The setting is global to the process. It has to be made before Bullet allocates anything, or
    // memory from the old allocator would go to the new free function.
    btAlignedAllocSetCustom(
        [](size_t size) {
            ++allocationCount;
            return std::malloc(size);
        },
        std::free);
}

/// Boxes rest on the floor; the balls fall beside it, for ever.
Vector3 PlaceOf(int i, bool isResting) { return {i % 32 * 2 + (isResting ? 0 : 200), 0.5f, i / 32 * 2}; }

void BareLibraryStep(benchmark::State& state) {
    CountAllocationsOfLibrary();
    btBoxShape floor({100, 0.5f, 100}), box({0.5f, 0.5f, 0.5f});
    btSphereShape ball(0.5f);
    // The world keeps pointers to the bodies, and a deque does not move its elements as it grows
    // at the end. Shapes, bodies and helpers are declared before the world because its destructor
    // still uses them.
    std::deque<btRigidBody> bodies;
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher(&configuration);
    btDbvtBroadphase broadphase;
    btSequentialImpulseConstraintSolver solver;
    btDiscreteDynamicsWorld world(&dispatcher, &broadphase, &solver, &configuration);
    // Sleeping bodies then keep their bounds instead of having them computed again in every step.
    world.setForceUpdateAllAabbs(false);
    const auto add = [&](float mass, btCollisionShape& shape, const Vector3& at) {
        // A solid cube of edge 1 has the inertia m * (1 + 1) / 12 = m / 6. A mass of 0 makes the
        // body static, as the floor needs.
        btRigidBody& body = bodies.emplace_back(mass, nullptr, &shape, btVector3(mass, mass, mass) / 6);
        body.setCenterOfMassTransform(btTransform(btQuaternion::getIdentity(), {at.x, at.y, at.z}));
        world.addRigidBody(&body);
    };
    add(0, floor, {0, -0.5f, 0});
    // Box 33 stands at (2, 0.5, 2), its underside level with the top of the floor at 0. Ball 33
    // starts at x = 202, well past the floor's edge at 100.
    for (int i = 0; i < bodyCount; ++i) {
        add(1, box, PlaceOf(i, true));
        add(1, ball, PlaceOf(i, false));
    }
    // With 0 substeps Bullet makes exactly one step of the given length, without interpolation.
    for (int i = 0; i < settlingSteps; ++i) world.stepSimulation(step, 0);

    AllocationCounter allocations(state);
    for (auto _ : state) world.stepSimulation(step, 0);
}
BENCHMARK(BareLibraryStep)->Iterations(measuredSteps)->Unit(benchmark::kMicrosecond);

Collider& AddCollider(Engine& engine, const Vector3& position) {
    SceneObject& object = engine.Create("Thing");
    object.GetTransform().SetPosition(position);
    return object.Add<Collider>();
}

Collider& AddTrigger(Engine& engine, const Vector3& position, bool hasListener) {
    Collider& trigger = AddCollider(engine, position);
    trigger.isTrigger = true;
    if (hasListener) trigger.Listen(trigger.onEntered, [](const Ref<Collider>&) {});
    return trigger;
}

void Fill(Engine& engine) {
    // Full edge lengths, where Bullet's own box takes halves: this is the floor of 100, 0.5, 100
    // in BareLibraryStep.
    AddCollider(engine, {0, -0.5f, 0}).size = {200, 1, 200};
    for (int i = 0; i < bodyCount; ++i) {
        for (const bool isResting : {true, false}) {
            Collider& collider = AddCollider(engine, PlaceOf(i, isResting));
            collider.shape = isResting ? ColliderShape::Box : ColliderShape::Sphere;
            collider.GetObject().Add<Rigidbody>();
        }
    }
}

/// A whole frame with one fixed step. The argument is the number of triggers, in each of which a box rests.
void PhysicsStep(benchmark::State& state) {
    CountAllocationsOfLibrary();
    Engine engine({.fixedTimeStep = step});
    Fill(engine);
    // Shifted by 0.3 along each axis: the first trigger is centred at (0.3, 0.8, 0.3), over the
    // box at (0, 0.5, 0).
    for (int i = 0; i < state.range(0); ++i) AddTrigger(engine, PlaceOf(i, true) + 0.3f, /*hasListener*/ true);
    for (int i = 0; i < settlingSteps; ++i) engine.RunFrame(step);

    AllocationCounter allocations(state);
    for (auto _ : state) engine.RunFrame(step);
}
BENCHMARK(PhysicsStep)->Arg(0)->Arg(100)->Iterations(measuredSteps)->Unit(benchmark::kMicrosecond);

/// A frame with capsules like those of the trainers, which all stand on one spot of a terrain.
void TriggersOnOneSpot(benchmark::State& state, int count, float scale, bool haveListeners) {
    CountAllocationsOfLibrary();
    Engine engine({.fixedTimeStep = step});
    engine.Create("Ground").Add<Terrain>().size = {400, 1, 400};
    for (int i = 0; i < count; ++i) {
        // A hundred triggers are spread over 0.099 m, far less than their width, so each overlaps
        // all the others.
        Collider& trigger = AddTrigger(engine, {0.001f * static_cast<float>(i), 0.7f, 0}, haveListeners);
        trigger.shape = ColliderShape::Capsule;
        // The height gives the benchmarks their names: 1.5 * 30 = 45 m and 1.5 * 5000 = 7500 m.
        trigger.size = Vector3(0.6f, 1.5f, 0.6f) * scale;
        // A kinematic body is not moved by gravity, so the capsules stay on their spot and need no
        // settling.
        trigger.GetObject().Add<Rigidbody>().isKinematic = true;
    }
    for (int i = 0; i < 3; ++i) engine.RunFrame(step);

    AllocationCounter allocations(state);
    for (auto _ : state) engine.RunFrame(step);
}
BENCHMARK_CAPTURE(TriggersOnOneSpot, hundredWithListeners, 100, 1, true)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(TriggersOnOneSpot, hundredWithoutListeners, 100, 1, false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(TriggersOnOneSpot, oneOf45Metres, 1, 30, true)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(TriggersOnOneSpot, oneOf7500Metres, 1, 5000, true)->Unit(benchmark::kMicrosecond);

void RayToTheGround(benchmark::State& state) {
    Engine engine;
    Fill(engine);
    engine.RunFrame(2 * step);
    Physics& physics = engine.Get<Physics>();
    // Boxes stand at even coordinates and reach 0.5 to each side, so at x = z = 21 the ray passes
    // between them and meets the floor. This first cast is not timed.
    physics.CastRay({21, 2, 21}, {21, -1, 21});
    AllocationCounter allocations(state);
    for (auto _ : state) benchmark::DoNotOptimize(physics.CastRay({21, 2, 21}, {21, -1, 21}));
}
BENCHMARK(RayToTheGround);

constexpr int animatorCount = 500, parameterCount = 20;

void BarePlainMembers(benchmark::State& state) {
    std::vector<std::unique_ptr<std::array<float, parameterCount>>> objects(animatorCount);
    for (auto& object : objects) object = std::make_unique<std::array<float, parameterCount>>();
    for (auto _ : state)
        for (const auto& object : objects)
            for (float& member : *object) {
                member += 1;
                // Makes the compiler store each sum before the next, so that it cannot merge the
                // additions or do several at once.
                benchmark::ClobberMemory();
            }
}
BENCHMARK(BarePlainMembers)->Unit(benchmark::kMicrosecond);

struct Animators {
    Animators() {
        for (int i = 0; i < parameterCount; ++i) hashes.push_back(HashName(ToText(i)));
        for (int i = 0; i < animatorCount; ++i) {
            all.push_back(&engine.Create("Lamb").Add<Animator>());
            for (int j = 0; j < parameterCount; ++j) all.back()->Add<float>(ToText(j));
        }
    }
    Engine engine;
    std::vector<int32_t> hashes;
    std::vector<Animator*> all;
};

void ParametersByHash(benchmark::State& state) {
    const Animators animators;
    AllocationCounter allocations(state);
    // Two look-ups for each addition, one to read and one to write.
    for (auto _ : state)
        for (Animator* animator : animators.all)
            for (const int32_t hash : animators.hashes) animator->Set(hash, animator->Get<float>(hash) + 1);
}
BENCHMARK(ParametersByHash)->Unit(benchmark::kMicrosecond);

/// As synced members do it.
void ParametersByPlace(benchmark::State& state) {
    const Animators animators;
    std::vector<float*> places;
    // The look-ups happen once, outside the timed loop. No parameter is added afterwards that
    // could move the numbers these pointers lead to.
    for (Animator* animator : animators.all)
        for (const int32_t hash : animators.hashes) places.push_back(animator->Find<float>(hash));
    AllocationCounter allocations(state);
    for (auto _ : state)
        for (float* place : places) {
            *place += 1;
            benchmark::ClobberMemory();
        }
}
BENCHMARK(ParametersByPlace)->Unit(benchmark::kMicrosecond);

}  // namespace
