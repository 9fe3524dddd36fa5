#include "local/replication/world_entity.h"

#include "schema/definition.h"
#include "schema/registry.h"

namespace tessary::local {
namespace {

constexpr auto positionField = FindField<Vector3>("WorldPosition", "value");

}  // namespace

void WorldEntity::Apply(ComponentChanges& changes, const Vector3d& origin, ClientID sender, uint64_t time) {
    for (size_t i = changes.Destroys().size(); i-- > 0;)
        if (const uint32_t type = changes.Destroys()[i]; !state_.Contains(type)) changes.Drop(type);
    lastChange_ = time;
    for (const uint32_t type : changes.Destroys()) {
        state_.Drop(type);
        std::erase_if(changes_, [&](const Change& change) { return change.componentType == type; });
    }
    for (const ComponentRecord& record : changes.Updates()) {
        state_.Update(record);
        const uint32_t type = record.GetComponentType(), fields = record.FieldsMask;
        std::erase_if(changes_,
                      [&](Change& change) { return change.componentType == type && (change.fields &= ~fields) == 0; });
        changes_.push_back({time, type, fields, sender});
    }
    if (const auto value = changes.TryGet(positionField))
        position = Vector3d(value->x, value->y, value->z) + (HasParent() ? Vector3d() : origin);
}

bool WorldEntity::HasParent() const {
    const ComponentRecord* link = state_.Find(FindComponent("ConnectedEntity").id);
    return link && Definition::ExtractConnectedEntityID(*link).IsValid();
}

}  // namespace tessary::local
