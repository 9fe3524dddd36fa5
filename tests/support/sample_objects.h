#pragma once

#include <map>

#include "bindings/binding_owner.h"
#include "bindings/synced_members.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "foundation/log/log.h"

/// Networked objects without a network, for the tests and the benchmark of the bindings.
namespace tessary::sample {

/// Replaces TessarySync. The test defines which entities exist.
class Sync : public engine::Component, public BindingOwner {
public:
    static const engine::ClassInfo& Class();
    using Entities = std::map<uint16_t, engine::Ref<Sync>>;

    const std::string& ObjectName() const override { return Name(); }
    Logger GetLogger() const override { return logger; }
    bool HasInputAuthority() const override { return hasInputAuthority; }
    Component* SyncOn(const engine::SceneObject& object) const override { return object.Get<Sync>().OrNull(); }
    // Looks up by index alone. An index that is not in the map yields null, but also adds an empty
    // entry to it.
    Component* SyncOf(Entity id) const override { return entities ? (*entities)[id.Index].OrNull() : nullptr; }
    // The component must be a Sync of this class, since the cast does not check it.
    Entity EntityOf(const Component& sync) const override { return static_cast<const Sync&>(sync).entity; }

    Vector3 Position() const { return GetTransform().Position(); }
    void SetPosition(const Vector3& value) { GetTransform().SetPosition(value); }
    Quaternion Rotation() const { return GetTransform().Rotation(); }
    void SetRotation(const Quaternion& value) { GetTransform().SetRotation(value); }
    Vector3 Scale() const { return GetTransform().LocalScale(); }
    void SetScale(const Vector3& value) { GetTransform().SetLocalScale(value); }

    BindingList bindings;
    // Must stay declared after bindings, which it receives by reference, because members are
    // initialized in the order of declaration.
    SyncedMembers members{bindings, *this};
    Entity entity;
    Entities* entities = nullptr;
    bool hasInputAuthority = false;
    Logger logger = Log::GetLogger("Sync");
};

inline const engine::ClassInfo& Sync::Class() {
    // The description is built once, on the first call. It uses the class name from TypeUtils, so
    // that a lookup by that name finds this class.
    static const engine::ClassInfo info = engine::Describe<Sync, Component>(TypeUtils::SyncClassName)
                                              .Field<&Sync::bindings>("bindings")
                                              .Property<&Sync::Position, &Sync::SetPosition>("tessaryPosition")
                                              .Mark(PlacementPart::Position)
                                              .Property<&Sync::Rotation, &Sync::SetRotation>("tessaryRotation")
                                              .Mark(PlacementPart::Rotation)
                                              .Property<&Sync::Scale, &Sync::SetScale>("tessaryLocalScale")
                                              .Mark(PlacementPart::Scale);
    return info;
}

}  // namespace tessary::sample
