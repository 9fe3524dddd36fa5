#pragma once

#include "engine/component.h"

/// Component actions change a component, without game code, when this peer gains or loses state authority over its
/// object. The TessarySync owns and runs its actions. In a content file:
///
///     "componentActions": [{"class": "Tessary.Toolkit.DisableBehaviourComponentAction", "component": "Lamb:Walker"}]
namespace tessary {

namespace engine {
class Material;
}

class ComponentAction {
public:
    static const engine::ClassInfo& Class();
    virtual ~ComponentAction() = default;

    // Called only while the component exists.
    virtual void OnAuthority() {}
    virtual void OnRemote() {}

    engine::Ref<engine::Component> component;
};

// These disable the component on remote copies. The last two throw if it is not a collider or a renderer.

class DisableBehaviourComponentAction : public ComponentAction {
public:
    static const engine::ClassInfo& Class();
    void OnAuthority() override { Target().SetEnabled(true); }
    void OnRemote() override { Target().SetEnabled(false); }

private:
    virtual engine::Component& Target() const { return *component; }
};

class DisableColliderComponentAction : public DisableBehaviourComponentAction {
public:
    static const engine::ClassInfo& Class();

private:
    engine::Component& Target() const override;
};

class DisableRendererComponentAction : public DisableBehaviourComponentAction {
public:
    static const engine::ClassInfo& Class();

private:
    engine::Component& Target() const override;
};

// These make the body of a remote copy kinematic, so that it is moved by received updates, not by physics. They ignore
// components of other classes.

class KinematicComponentAction : public ComponentAction {
public:
    static const engine::ClassInfo& Class();
    void OnAuthority() override;
    void OnRemote() override;

    bool enableOnRemote = true;
    bool disableOnAuthority = true;

private:
    virtual void SetKinematic(bool isKinematic) = 0;
};

class KinematicRigidbodyComponentAction final : public KinematicComponentAction {
public:
    static const engine::ClassInfo& Class();

private:
    void SetKinematic(bool isKinematic) override;
};

class KinematicRigidbody2DComponentAction final : public KinematicComponentAction {
public:
    static const engine::ClassInfo& Class();

private:
    void SetKinematic(bool isKinematic) override;
};

/// Sets a renderer's first material to show whether this peer has authority over the object.
class MaterialRendererComponentAction : public ComponentAction {
public:
    static const engine::ClassInfo& Class();
    void OnAuthority() override;
    void OnRemote() override;

    engine::Ref<engine::Material> authority, remote;
};

void RegisterComponentActions();

}  // namespace tessary
