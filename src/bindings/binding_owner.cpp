#include "bindings/binding_owner.h"

#include "engine/scene_object.h"
#include "engine_extras/screen/rectangle.h"

namespace tessary {

engine::Component* BindingOwner::SyncBehind(engine::Object* target, ReferenceKind kind) const {
    if (!target) return nullptr;
    if (kind == ReferenceKind::SceneObject) return SyncOn(*static_cast<engine::SceneObject*>(target));
    auto* const component = static_cast<engine::Component*>(target);
    return kind == ReferenceKind::Sync ? component : SyncOn(component->GetObject());
}

Entity BindingOwner::MapToEntityId(engine::Object* target, ReferenceKind kind) const {
    const engine::Component* sync = SyncBehind(target, kind);
    return sync ? EntityOf(*sync) : Entity::InvalidRelative;
}

engine::Object* BindingOwner::MapToOrvelObject(Entity entity, ReferenceKind kind) const {
    engine::Component* const sync = entity.IsValid() ? SyncOf(entity) : nullptr;
    if (!sync) return nullptr;
    if (kind == ReferenceKind::SceneObject) return &sync->GetObject();
    if (kind == ReferenceKind::Transform) return &sync->GetTransform();
    if (kind == ReferenceKind::Rectangle) return sync->GetObject().Get<engine::Rectangle>().OrNull();
    return sync;
}

}  // namespace tessary
