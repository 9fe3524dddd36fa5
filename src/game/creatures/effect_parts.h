#pragma once

#include "engine/scene_object.h"

/// The small components from which the effects of moves are built.
namespace tessary::game {

/// Settings on an effect's template that control how a creature spawns the effect. Times are in seconds.
struct GvlExtras : engine::Component {
    static const engine::ClassInfo& Class();

    float delay = 0;   ///< the time until the effect appears
    float delay2 = 0;  ///< the time until Transport moves the creature
    Vector3 addPosition{0, 0, 0};
    float destroyAfter = 0;  ///< the lifetime; 0 means 7
};

/// Creates batches of child objects, each batch with a small random offset.
class GvlMultiObjectMake : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnStart() override;
    void OnUpdate() override;

    std::vector<engine::Ref<engine::SceneObject>> templates;  ///< the objects of one batch
    engine::Ref<engine::Transform> moveTarget;                ///< the target for objects with a MoveToTarget
    engine::Ref<engine::SceneObject> owner;
    engine::Ref<engine::SceneObject> target;  ///< the owner's target, the only object that the created ones can hit
    float m_startDelay = 0;
    int32_t m_makeCount = 0;
    float m_makeDelay = 0;
    Vector3 m_randomPos{0, 0, 0}, m_randomRot{0, 0, 0};  ///< the largest offsets, in metres and degrees

private:
    void MakeBatch();
    Vector3 Jitter(const Vector3& range) const;

    double startedAt_ = 0, lastBatchAt_ = 0;
    int32_t batches_ = 0;
};

/// Flies straight at its target.
struct MoveToTarget : engine::Component {
    static const engine::ClassInfo& Class();
    void OnUpdate() override;

    engine::Ref<engine::Transform> target;
    float speed = 10;
};

/// Removes the Owner components from a template when it starts.
struct DeleteComponents : engine::Component {
    static const engine::ClassInfo& Class();
    void OnStart() override;

    engine::Ref<engine::SceneObject> cleanedTemplate;
};

/// Lets the events of a template push the rigid body of its object.
class PhysicsApplier : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    void ApplyForceX(int32_t amount) { Apply({amount, 0, 0}); }
    void ApplyForceY(int32_t amount) { Apply({0, amount, 0}); }
    void ApplyForceZ(int32_t amount) { Apply({0, 0, amount}); }

private:
    void Apply(const Vector3& force);
};

}  // namespace tessary::game
