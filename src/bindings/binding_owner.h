#pragma once

#include "bindings/value_types.h"
#include "foundation/net/entity.h"

namespace tessary {

class Logger;
namespace engine {
class Component;
class SceneObject;
}  // namespace engine

/// The interface through which bindings use their networked object. TessarySync implements it, and so do test doubles.
class BindingOwner {
public:
    virtual const std::string& ObjectName() const = 0;
    virtual Logger GetLogger() const = 0;
    virtual bool HasInputAuthority() const = 0;
    /// Returns the TessarySync on an object, or null.
    virtual engine::Component* SyncOn(const engine::SceneObject& object) const = 0;
    /// Returns the TessarySync of an entity, or null if this peer has no object for it.
    virtual engine::Component* SyncOf(Entity entity) const = 0;
    /// Returns the entity of a TessarySync, or the invalid one.
    virtual Entity EntityOf(const engine::Component& sync) const = 0;

    /// Returns the TessarySync to which a reference of this kind refers, or null if its target is not networked.
    engine::Component* SyncBehind(engine::Object* target, ReferenceKind kind) const;
    // Convert a reference to the id that is sent for it, and back.
    Entity MapToEntityId(engine::Object* target, ReferenceKind kind) const;
    engine::Object* MapToOrvelObject(Entity entity, ReferenceKind kind) const;

protected:
    ~BindingOwner() = default;
};

}  // namespace tessary
