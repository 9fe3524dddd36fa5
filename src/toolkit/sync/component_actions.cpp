/*
 * Describes the component actions to the engine by class name and fields, and implements their
 * reactions to gaining or losing state authority. OnAuthority and OnRemote hold the shared
 * decision, while virtual Target and SetKinematic methods pick the engine type to change. Each
 * Class method builds its description on the first call and returns the same object afterwards.
 * RegisterComponentActions hands these descriptions to the engine.
 */
#include "toolkit/sync/component_actions.h"

#include "engine/describe.h"
#include "engine_extras/looks/renderer.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/rigidbody.h"
#include "engine_extras/physics/rigidbody_2d.h"
#include "foundation/log/log.h"

namespace tessary {
namespace {

// Turns a mismatch between action and component into an exception that names both classes, so a
// wrong entry in a content file does not pass silently.
template <class T>
T& ComponentAs(engine::Component& component) {
    if (T* const found = dynamic_cast<T*>(&component)) return *found;
    throw InvalidCastException(Format("A {0} is no {1}", component.GetClass().fullName, T::Class().fullName));
}

/// Returns the description of an action without settings of its own.
template <class Action, class Base>
const engine::ClassInfo& PlainActionClass() {
    // Each Action and Base pair has its own static. The name comes from the C++ type, for example
    // Tessary.Toolkit.DisableBehaviourComponentAction, so renaming the type also changes the name
    // that content files must use.
    static const engine::ClassInfo info =
        engine::Describe<Action, Base>(Format("Tessary.Toolkit.{0}", TypeName<Action>()));
    return info;
}

}  // namespace

const engine::ClassInfo& ComponentAction::Class() {
    static const engine::ClassInfo info = engine::Describe<ComponentAction>("Tessary.Toolkit.ComponentAction")
                                              .Field<&ComponentAction::component>("component");
    return info;
}

const engine::ClassInfo& DisableBehaviourComponentAction::Class() {
    return PlainActionClass<DisableBehaviourComponentAction, ComponentAction>();
}

const engine::ClassInfo& DisableColliderComponentAction::Class() {
    return PlainActionClass<DisableColliderComponentAction, DisableBehaviourComponentAction>();
}

const engine::ClassInfo& DisableRendererComponentAction::Class() {
    return PlainActionClass<DisableRendererComponentAction, DisableBehaviourComponentAction>();
}

// The inherited OnAuthority and OnRemote call this before SetEnabled, so a component of another
// class throws before anything is changed.
engine::Component& DisableColliderComponentAction::Target() const { return ComponentAs<engine::Collider>(*component); }
engine::Component& DisableRendererComponentAction::Target() const { return ComponentAs<engine::Renderer>(*component); }

const engine::ClassInfo& KinematicComponentAction::Class() {
    using Action = KinematicComponentAction;
    static const engine::ClassInfo info =
        engine::Describe<Action, ComponentAction>("Tessary.Toolkit.KinematicComponentAction")
            .Field<&Action::enableOnRemote>("enableOnRemote")
            .FormerName("setOnRemote")
            .Field<&Action::disableOnAuthority>("disableOnAuthority")
            .FormerName("resetOnAuthority");
    return info;
}

// The two flags work independently. With enableOnRemote true and disableOnAuthority false, a body
// turns kinematic on losing authority and stays so when authority returns.
void KinematicComponentAction::OnAuthority() {
    if (disableOnAuthority) SetKinematic(false);
}

void KinematicComponentAction::OnRemote() {
    if (enableOnRemote) SetKinematic(true);
}

const engine::ClassInfo& KinematicRigidbodyComponentAction::Class() {
    return PlainActionClass<KinematicRigidbodyComponentAction, KinematicComponentAction>();
}

void KinematicRigidbodyComponentAction::SetKinematic(bool isKinematic) {
    // The cast gives null for a missing component as well as for another class, and both are
    // ignored.
    if (auto* const body = dynamic_cast<engine::Rigidbody*>(component.OrNull())) body->isKinematic = isKinematic;
}

const engine::ClassInfo& KinematicRigidbody2DComponentAction::Class() {
    return PlainActionClass<KinematicRigidbody2DComponentAction, KinematicComponentAction>();
}

void KinematicRigidbody2DComponentAction::SetKinematic(bool isKinematic) {
    // The previous body type is not remembered: false sets Dynamic, whatever the type was before.
    if (auto* const body = dynamic_cast<engine::Rigidbody2D*>(component.OrNull()))
        body->bodyType = isKinematic ? engine::BodyType::Kinematic : engine::BodyType::Dynamic;
}

const engine::ClassInfo& MaterialRendererComponentAction::Class() {
    using Action = MaterialRendererComponentAction;
    static const engine::ClassInfo info =
        engine::Describe<Action, ComponentAction>("Tessary.Toolkit.MaterialRendererComponentAction")
            .Field<&Action::authority>("authority")
            .Field<&Action::remote>("remote");
    return info;
}

// Unlike the kinematic actions, this throws if the component is not a renderer.
void MaterialRendererComponentAction::OnAuthority() {
    ComponentAs<engine::Renderer>(*component).SetMaterial(authority);
}
void MaterialRendererComponentAction::OnRemote() { ComponentAs<engine::Renderer>(*component).SetMaterial(remote); }

// Lists the classes that can be created; KinematicComponentAction is absent because its
// SetKinematic is pure virtual.
void RegisterComponentActions() {
    engine::RegisterClasses({&DisableBehaviourComponentAction::Class(), &DisableColliderComponentAction::Class(),
                             &DisableRendererComponentAction::Class(), &KinematicRigidbodyComponentAction::Class(),
                             &KinematicRigidbody2DComponentAction::Class(), &MaterialRendererComponentAction::Class()});
}

}  // namespace tessary
