/*
 * Runs the parts of which effects are made. A timed emitter creates batches of objects and hands
 * each its owner and targets right after creating it, so these fields must be set before the first
 * batch. Created objects that have a mover then fly to their target on their own. Two further
 * parts strip marks from a template and push a rigid body.
 */
#include "game/creatures/effect_parts.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/physics/rigidbody.h"
#include "game/creatures/owner.h"
#include "packages/animals/attack_trigger.h"
#include "packages/dice.h"

namespace tessary::game {

const engine::ClassInfo& GvlExtras::Class() {
    static const engine::ClassInfo info = engine::Describe<GvlExtras, Component>("GvlExtras")
                                              .Field<&GvlExtras::delay>("delay")
                                              .Field<&GvlExtras::delay2>("delay2")
                                              .Field<&GvlExtras::addPosition>("addPosition")
                                              .Field<&GvlExtras::destroyAfter>("destroyAfter");
    return info;
}

const engine::ClassInfo& GvlMultiObjectMake::Class() {
    using Self = GvlMultiObjectMake;
    // The field target is not described here, unlike owner and moveTarget, so code has to assign
    // it.
    static const engine::ClassInfo info = engine::Describe<Self, Component>("GvlMultiObjectMake")
                                              .Field<&Self::templates>("templates")
                                              .Field<&Self::moveTarget>("moveTarget")
                                              .Field<&Self::owner>("owner")
                                              .Field<&Self::m_startDelay>("m_startDelay")
                                              .Field<&Self::m_makeCount>("m_makeCount")
                                              .Field<&Self::m_makeDelay>("m_makeDelay")
                                              .Field<&Self::m_randomPos>("m_randomPos")
                                              .Field<&Self::m_randomRot>("m_randomRot");
    return info;
}

void GvlMultiObjectMake::OnStart() { startedAt_ = lastBatchAt_ = GetEngine().clock.Time(); }

void GvlMultiObjectMake::OnUpdate() {
    const double now = GetEngine().clock.Time();
    // At most one batch is made per frame, and a long frame is not made up for. A count of 0 makes
    // none.
    if (batches_ >= m_makeCount || now <= startedAt_ + m_startDelay || now <= lastBatchAt_ + m_makeDelay) return;
    lastBatchAt_ = now;
    ++batches_;
    MakeBatch();
}

void GvlMultiObjectMake::MakeBatch() {
    // The offsets are drawn once per batch, so all its objects share one place and rotation. The
    // random rotation is multiplied on the right and therefore turns around the emitter's own
    // axes.
    const engine::Placement placement{GetTransform().Position() + Jitter(m_randomPos),
                                      GetTransform().Rotation() * engine::FromEulerAngles(Jitter(m_randomRot)),
                                      GetTransform()};
    for (const engine::Ref<engine::SceneObject>& source : templates) {
        if (!source) continue;
        engine::SceneObject& made = engine::Instantiate(source, placement);
        const auto mark = made.Get<Owner>(engine::Where::Children, engine::Inactive::Include);
        if (mark && owner) mark->owner = owner;
        // Every trigger in the object is aimed, while only the first Owner mark found is set. An
        // owner that was never assigned has the id 0, and then the triggers keep the settings of
        // their template.
        for (const auto& trigger :
             made.GetAll<engine::AttackTrigger>(engine::Where::Children, engine::Inactive::Include))
            if (owner.InstanceId() != 0) trigger->Aim(owner, target);  // even if the owner has been destroyed
        // Without a moveTarget, the mover keeps the target from its template.
        if (const auto mover = made.Get<MoveToTarget>(); mover && moveTarget) mover->target = moveTarget;
    }
}

// Maps a number from 0 to 1 onto -1 to 1 for each axis: 0.75 becomes 0.5, which a range of 2 turns
// into an offset of 1. The braces guarantee that x, y and z are drawn in this order.
Vector3 GvlMultiObjectMake::Jitter(const Vector3& range) const {
    const auto chance = [&] { return static_cast<float>(GetEngine().Get<engine::Dice>().NextDouble() * 2 - 1); };
    return range * Vector3{chance(), chance(), chance()};
}

const engine::ClassInfo& MoveToTarget::Class() {
    static const engine::ClassInfo info = engine::Describe<MoveToTarget, Component>("MoveToTarget")
                                              .Field<&MoveToTarget::target>("target")
                                              .Field<&MoveToTarget::speed>("speed");
    return info;
}

void MoveToTarget::OnUpdate() {
    // Without a target it stays where it is; nothing here destroys it.
    if (!target) return;
    const Vector3 way = target->Position() - GetTransform().Position();
    // The step is capped at the remaining distance, so that it does not overshoot and swing back.
    // At speed 10, a frame of 0.1 seconds allows 1 metre, but with 0.4 metres left it moves 0.4.
    const float step = std::min(speed * GetEngine().clock.DeltaTime(), glm::length(way));
    GetTransform().SetPosition(GetTransform().Position() + engine::Normalized(way) * step);
}

const engine::ClassInfo& DeleteComponents::Class() {
    static const engine::ClassInfo info = engine::Describe<DeleteComponents, Component>("DeleteComponents")
                                              .Field<&DeleteComponents::cleanedTemplate>("cleanedTemplate");
    return info;
}

void DeleteComponents::OnStart() {
    if (!cleanedTemplate) return;
    // The marks go at once and not at the end of the frame, so a copy made later in the same frame
    // no longer carries them.
    for (const engine::Ref<Owner>& mark : cleanedTemplate->GetAll<Owner>()) engine::DestroyNow(mark);
}

const engine::ClassInfo& PhysicsApplier::Class() {
    static const engine::ClassInfo info = engine::Describe<PhysicsApplier, Component>("PhysicsApplier")
                                              .Method<&PhysicsApplier::ApplyForceX>("ApplyForceX", "amount")
                                              .Method<&PhysicsApplier::ApplyForceY>("ApplyForceY", "amount")
                                              .Method<&PhysicsApplier::ApplyForceZ>("ApplyForceZ", "amount");
    return info;
}

void PhysicsApplier::Apply(const Vector3& force) {
    // On an object without a rigid body the event has no effect.
    if (const auto body = GetObject().Get<engine::Rigidbody>()) body->AddForce(force);
}

}  // namespace tessary::game
