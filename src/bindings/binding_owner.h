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
    /// The TessarySync on that object; null when it has none.
    virtual engine::Component* SyncOn(const engine::SceneObject& object) const = 0;
    /// The TessarySync of that entity; null while it has none here.
    virtual engine::Component* SyncOf(Entity entity) const = 0;
    /// The entity of a TessarySync; invalid while it has none.
    virtual Entity EntityOf(const engine::Component& sync) const = 0;

    /// The TessarySync that a reference of this kind stands for; null for none and for what is not networked.
    engine::Component* SyncBehind(engine::Object* target, ReferenceKind kind) const;
    /// The id in which a reference travels, and the way back.
    Entity MapToEntityId(engine::Object* target, ReferenceKind kind) const;
    engine::Object* MapToOrvelObject(Entity entity, ReferenceKind kind) const;

protected:
    ~BindingOwner() = default;
};

}  // namespace tessary
