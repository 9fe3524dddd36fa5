#include "engine_extras/physics/simulation.h"

#include <BulletCollision/CollisionShapes/btHeightfieldTerrainShape.h>
#include <btBulletDynamicsCommon.h>

#include <algorithm>

#include "engine_extras/physics/height_grid.h"

namespace tessary::engine {
namespace {

using Kind = ActorPlan::Kind;

constexpr float gravity = -9.81f;
constexpr float friction = 0.8f;       ///< with the library's default, things slide down gentle slopes
constexpr float spinDamping = 0.05f;   ///< without it, a ball would roll for ever
constexpr float restingSpeed = 0.05f;  ///< the library's default would stop a body that moves at walking speed
/// The exact test against the ground visits every triangle under a trigger, which takes too long beyond this size.
constexpr float largestExactTrigger = 50;

btVector3 ToLibrary(const Vector3& v) { return {v.x, v.y, v.z}; }
Vector3 FromLibrary(const btVector3& v) { return {v.x(), v.y(), v.z()}; }
btTransform ToLibrary(const Place& place) {
    const Quaternion& q = place.rotation;
    return btTransform(btQuaternion(q.x, q.y, q.z, q.w), ToLibrary(place.position));
}

std::unique_ptr<btCollisionShape> MakeGround(const HeightGrid& grid) {
    // The library puts the middle of the two bounds at the origin.
    const float bound = std::max(std::ranges::max(grid.values), -std::ranges::min(grid.values)) + 1;
    return std::make_unique<btHeightfieldTerrainShape>(grid.columns, grid.rows, grid.values.data(), -bound, bound, 1,
                                                       false);
}

std::unique_ptr<btCollisionShape> MakeShape(const ActorPart& part) {
    if (part.heights) return MakeGround(*part.heights);
    const Vector3 half = part.size / 2.0f;
    const float radius = std::max(half.x, half.z);
    switch (part.shape) {
        case ColliderShape::Sphere:
            return std::make_unique<btSphereShape>(std::max(radius, half.y));
        case ColliderShape::Capsule:
            return std::make_unique<btCapsuleShape>(radius, 2 * std::max(half.y - radius, 0.0f));
        default:
            return std::make_unique<btBoxShape>(ToLibrary(half));
    }
}

Actor& ActorOf(const btCollisionObject& object) { return *static_cast<Actor*>(object.getUserPointer()); }

/// Calls visit(other) for all other objects whose bounds overlap those of the object.
template <class Visit>
void VisitNeighbours(btCollisionWorld& world, const btCollisionObject& object, Visit visit) {
    struct Visitor : btBroadphaseAabbCallback {
        Visitor(const btBroadphaseProxy& self, Visit& visit) : self(self), visit(visit) {}
        bool process(const btBroadphaseProxy* proxy) override {
            if (proxy != &self) visit(*static_cast<btCollisionObject*>(proxy->m_clientObject));
            return true;
        }
        const btBroadphaseProxy& self;
        Visit& visit;
    } visitor(*object.getBroadphaseHandle(), visit);
    world.getBroadphase()->aabbTest(visitor.self.m_aabbMin, visitor.self.m_aabbMax, visitor);
}

bool Overlap(btCollisionWorld& world, btCollisionObject& a, btCollisionObject& b) {
    struct Result : btCollisionWorld::ContactResultCallback {
        btScalar addSingleResult(btManifoldPoint& point, const btCollisionObjectWrapper*, int, int,
                                 const btCollisionObjectWrapper*, int, int) override {
            isOverlapping |= point.getDistance() <= 0;
            return 0;
        }
        bool isOverlapping = false;
    } result;
    world.contactPairTest(&a, &b, result);
    return result.isOverlapping;
}

/// Finds the nearest part of an actor that a ray hits. It tests boxes itself, because the library misses large ones if
/// the ray begins close to them.
struct NearestPart : btCollisionWorld::ClosestRayResultCallback {
    using ClosestRayResultCallback::ClosestRayResultCallback;
    bool needsCollision(btBroadphaseProxy* proxy) const override {
        if (!ClosestRayResultCallback::needsCollision(proxy)) return false;
        const auto& object = *static_cast<const btCollisionObject*>(proxy->m_clientObject);
        if (object.getCollisionShape()->getShapeType() != BOX_SHAPE_PROXYTYPE) return true;
        TestBox(object);
        return false;
    }
    void TestBox(const btCollisionObject& object) const {
        const btVector3 corner = static_cast<const btBoxShape&>(*object.getCollisionShape()).getHalfExtentsWithMargin();
        const btTransform toBox = object.getWorldTransform().inverse();
        btScalar share = box.m_hitFraction;
        btVector3 inwards(0, 0, 0);  // it stays 0 if the ray begins in the box
        if (btRayAabb(toBox * m_rayFromWorld, toBox * m_rayToWorld, -corner, corner, share, inwards) &&
            !inwards.isZero())
            box = {&object, nullptr, -inwards, share};
    }
    void AddNearestBox() {
        if (box.m_collisionObject && box.m_hitFraction <= m_closestHitFraction) addSingleResult(box, false);
    }
    btScalar addSingleResult(btCollisionWorld::LocalRayResult& result, bool isNormalInWorld) override {
        const bool hasParts = result.m_collisionObject->getCollisionShape()->isCompound();
        const btCollisionWorld::LocalShapeInfo* const info = result.m_localShapeInfo;
        part = hasParts && info && info->m_shapePart < 0 ? info->m_triangleIndex
                                                         : 0;  // for a terrain, this index is that of a triangle
        return ClosestRayResultCallback::addSingleResult(result, isNormalInWorld);
    }
    int part = 0;
    mutable btCollisionWorld::LocalRayResult box{nullptr, nullptr, {0, 0, 0}, 1};  ///< the nearest hit of a box
};

}  // namespace

struct Simulation::Library {
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    btSequentialImpulseConstraintSolver solver;
    btDiscreteDynamicsWorld world{&dispatcher, &broadphase, &solver, &configuration};
};

Simulation::Simulation() : library_(std::make_unique<Library>()) {
    library_->world.setForceUpdateAllAabbs(false);  // static and sleeping objects are updated when they are moved
}

Simulation::~Simulation() = default;

void Simulation::Step(float seconds) { library_->world.stepSimulation(seconds, 0); }

RayHit Simulation::CastRay(const Vector3& from, const Vector3& to) const {
    NearestPart nearest(ToLibrary(from), ToLibrary(to));
    library_->world.rayTest(nearest.m_rayFromWorld, nearest.m_rayToWorld, nearest);
    nearest.AddNearestBox();
    if (!nearest.hasHit()) return {};
    return {ActorOf(*nearest.m_collisionObject).Plan().parts[nearest.part].collider,
            FromLibrary(nearest.m_hitPointWorld), FromLibrary(nearest.m_hitNormalWorld)};
}

/// The library's objects for one actor. The origin of a body is its centre of mass, for which we use the middle of the
/// parts.
struct Actor::Library {
    explicit Library(const std::vector<ActorPart>& parts);
    btCollisionShape& Shape() const { return whole ? *whole : *shapes.front(); }
    btTransform CentreAt(const Place& place) const { return ToLibrary(place) * centre; }
    btTransform PlaceOf(const ActorPart& part) const {
        return body.getWorldTransform() * centre.inverseTimes(ToLibrary(part.place));
    }
    void MakeDynamic(const ActorPlan& plan);

    btTransform centre = btTransform::getIdentity();        ///< relative to the actor
    std::vector<std::unique_ptr<btCollisionShape>> shapes;  ///< by part
    std::unique_ptr<btCollisionShape> whole;                ///< the compound shape; null if the only part needs none
    btRigidBody body{0, nullptr, nullptr};
};

Actor::Library::Library(const std::vector<ActorPart>& parts) {
    for (const ActorPart& part : parts) {
        shapes.push_back(MakeShape(part));
        centre.getOrigin() += ToLibrary(part.place.position) / static_cast<float>(parts.size());
    }
    if (parts.empty()) {
        whole = std::make_unique<btEmptyShape>();
    } else if (parts.size() > 1 || parts.front().place.rotation != Place().rotation) {
        auto compound = std::make_unique<btCompoundShape>(false);
        for (size_t i = 0; i < parts.size(); ++i)
            compound->addChildShape(centre.inverseTimes(ToLibrary(parts[i].place)), shapes[i].get());
        whole = std::move(compound);
    }
    body.setCollisionShape(&Shape());
    body.setFlags(body.getFlags() | BT_DISABLE_WORLD_GRAVITY);
    body.setSleepingThresholds(restingSpeed, restingSpeed);
    body.setFriction(friction);
}

void Actor::Library::MakeDynamic(const ActorPlan& plan) {
    btVector3 inertia(plan.mass, plan.mass, plan.mass);
    if (!shapes.empty()) Shape().calculateLocalInertia(plan.mass, inertia);
    const btVector3 turning = plan.isRotationFrozen ? btVector3(0, 0, 0) : btVector3(!plan.isFlat, !plan.isFlat, 1);
    body.setLinearFactor(btVector3(1, 1, !plan.isFlat));
    body.setAngularFactor(turning);
    body.setMassProps(plan.mass, inertia);
    body.updateInertiaTensor();
    body.setGravity({0, plan.usesGravity ? gravity : 0, 0});
    body.setDamping(0, spinDamping);
    if (plan.isFlat)
        body.setFlags(BT_DISABLE_WORLD_GRAVITY);  // also switches off the gyroscopic force, which would tilt it
}

Actor::Actor(Simulation& simulation, const ActorPlan& plan, const Place& place)
    : simulation_(simulation), plan_(plan), library_(std::make_unique<Library>(plan.parts)) {
    btRigidBody& body = library_->body;
    body.setUserPointer(this);
    body.setCenterOfMassTransform(library_->CentreAt(place));
    if (plan.kind == Kind::Dynamic) library_->MakeDynamic(plan);
    if (plan.kind == Kind::Kinematic) body.setCollisionFlags(btCollisionObject::CF_KINEMATIC_OBJECT);

    // Triggers take part in no collision or raycast. They search for overlaps themselves.
    const int group = plan.kind == Kind::Dynamic ? btBroadphaseProxy::DefaultFilter : btBroadphaseProxy::StaticFilter;
    const int meets = plan.kind == Kind::Dynamic ? btBroadphaseProxy::AllFilter : btBroadphaseProxy::DefaultFilter;
    const bool isSolid = plan.kind != Kind::Trigger && !plan.parts.empty();
    simulation_.library_->world.addRigidBody(&body, group, isSolid ? meets : 0);
    WakeNeighbours();
}

Actor::~Actor() {
    WakeNeighbours();
    simulation_.library_->world.removeRigidBody(&library_->body);
}

bool Actor::IsAwake() const { return library_->body.isActive(); }

Place Actor::GetPlace() const {
    const btTransform& centre = library_->body.getWorldTransform();
    const btQuaternion q = centre.getRotation();
    return {FromLibrary(centre * -library_->centre.getOrigin()), Quaternion(q.w(), q.x(), q.y(), q.z())};
}

void Actor::Teleport(const Place& place) {
    btRigidBody& body = library_->body;
    WakeNeighbours();
    body.setWorldTransform(library_->CentreAt(place));
    body.setInterpolationWorldTransform(body.getWorldTransform());
    body.updateInertiaTensor();
    if (!body.isStaticObject()) body.activate(true);
    simulation_.library_->world.updateSingleAabb(&body);
    WakeNeighbours();
}

void Actor::Carry(const Place& place) {
    WakeNeighbours();
    library_->body.setWorldTransform(library_->CentreAt(place));
    library_->body.activate(true);
}

Vector3 Actor::Velocity() const { return FromLibrary(library_->body.getLinearVelocity()); }

Vector3 Actor::Spin() const { return FromLibrary(library_->body.getAngularVelocity()); }

void Actor::SetMotion(const Vector3& velocity, const Vector3& spin) {
    btRigidBody& body = library_->body;
    body.setLinearVelocity(ToLibrary(velocity) * body.getLinearFactor());
    body.setAngularVelocity(ToLibrary(spin) * body.getAngularFactor());
    body.activate();
}

void Actor::FindTouches(std::vector<Touch>& touches) const {
    btCollisionWorld& world = simulation_.library_->world;
    const ActorPart& trigger = plan_.parts.front();
    const bool isHuge = std::max({trigger.size.x, trigger.size.y, trigger.size.z}) > largestExactTrigger;
    VisitNeighbours(world, library_->body, [&](const btCollisionObject& neighbour) {
        const Actor& other = ActorOf(neighbour);
        if (other.plan_.bodyId == plan_.bodyId) return;  // the same body, or scenery on both sides
        for (size_t i = 0; i < other.plan_.parts.size(); ++i) {
            btCollisionObject part;
            part.setCollisionShape(other.library_->shapes[i].get());
            part.setWorldTransform(other.library_->PlaceOf(other.plan_.parts[i]));
            if ((isHuge && other.plan_.parts[i].heights) || Overlap(world, library_->body, part))
                touches.push_back({trigger.collider, other.plan_.parts[i].collider});
        }
    });
}

/// Wakes the sleeping bodies that touch this actor. Otherwise they would stay in the air after its removal.
void Actor::WakeNeighbours() {
    if (plan_.kind == Kind::Trigger) return;
    VisitNeighbours(simulation_.library_->world, library_->body,
                    [](const btCollisionObject& neighbour) { neighbour.activate(); });
}

}  // namespace tessary::engine
