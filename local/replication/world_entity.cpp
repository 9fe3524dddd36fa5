/*
 * Keeps an entity's component state together with a record of who changed which fields and when,
 * and works out where the entity is in the world. Apply is the way in for changes; it also
 * refreshes what is derived from the state, such as the position and whether there is a parent.
 * The link component and the parent pointer are separate: the link can outlive the parent, and the
 * placement saved by LoseParent then takes its place. The two ChangesTo methods only build
 * changes, which take effect once they are applied.
 */
#include "local/replication/world_entity.h"

#include <limits>

#include "schema/registry.h"

namespace tessary::local {
namespace {

constexpr auto positionField = FindField<Vector3>("WorldPosition", "value");
constexpr auto rotationField = FindField<Quaternion>("WorldOrientation", "value");
constexpr auto scaleField = FindField<Vector3>("GenericScale", "value");
constexpr auto linkField = FindField<Entity>("ConnectedEntity", "value");
constexpr auto linkPosition = FindField<Vector3>("ConnectedEntity", "pos");
constexpr auto linkRotation = FindField<Quaternion>("ConnectedEntity", "rot");
constexpr auto linkScale = FindField<Vector3>("ConnectedEntity", "scale");
constexpr auto fromGroupField = FindField<bool>("AssetId", "isFromGroup");
constexpr uint32_t globalMark = FindComponent("Global").id;

}  // namespace

void WorldEntity::Apply(ComponentChanges& changes, const Vector3d& origin, ClientID sender, uint64_t time) {
    // This runs backwards because Drop shortens the list that is being walked.
    for (size_t i = changes.Destroys().size(); i-- > 0;)
        if (const uint32_t type = changes.Destroys()[i]; !state_.Contains(type)) changes.Drop(type);
    lastChange_ = time;
    for (const uint32_t type : changes.Destroys()) {
        state_.Drop(type);
        // Old entries would otherwise count for a component of the same type that is added later.
        std::erase_if(changes_, [&](const Change& change) { return change.componentType == type; });
    }
    for (const ComponentRecord& record : changes.Updates()) {
        state_.Update(record);
        const uint32_t type = record.GetComponentType(), fields = record.FieldsMask;
        // The new change takes its fields away from older entries, which are erased once empty. If
        // an entry has mask 3 and an update has mask 2, the old entry keeps 1 and the new one gets
        // 2. This keeps the list from growing with every update.
        std::erase_if(changes_,
                      [&](Change& change) { return change.componentType == type && (change.fields &= ~fields) == 0; });
        changes_.push_back({time, type, fields, sender});
    }
    isGlobal = state_.Contains(globalMark);
    // This must be known before the position is read. A sender at origin 1000 that writes 5 means
    // 1005 in the world, but with a parent the 5 is relative and stays as it is.
    hasParent_ = LinkedEntity().IsValid();
    if (const auto value = changes.TryGet(positionField))
        position = Vector3d(*value) + (HasParent() ? Vector3d() : origin);
}

Entity WorldEntity::LinkedEntity() const { return state_.TryGet(linkField).value_or(Entity::InvalidAbsolute); }
bool WorldEntity::IsLinkBroken() const { return !parent_ && state_.Contains(linkField.type->id); }
bool WorldEntity::IsFromGroup() const { return !isConnection && state_.TryGet(fromGroupField).value_or(false); }

void WorldEntity::SetParent(WorldEntity* parent) {
    if (parent_) parent_->children_.Remove(id);
    parent_ = parent;
    if (parent_) parent_->children_.Add(id);
}

// Needs a parent. Its placement must be read before SetParent clears the pointer. The link stays
// in the state, so HasParent remains true.
void WorldEntity::LoseParent() {
    endedParent_ = parent_->PlaceInWorld();
    SetParent(nullptr);
}

const Vector3d& WorldEntity::TopPosition() const {
    const WorldEntity* top = this;
    for (int depth = 0; top->parent_ && depth < MaxDepth; ++depth) top = top->parent_;
    return top->HasParent() ? top->endedParent_.position : top->position;
}

WorldEntity::Place WorldEntity::PlaceInWorld(int depth) const {
    const Place neutral;
    const Place own{position, state_.TryGet(rotationField).value_or(neutral.rotation),
                    state_.TryGet(scaleField).value_or(neutral.scale)};
    // The depth limit also ends the recursion when links form a cycle.
    if (!HasParent() || depth == MaxDepth) return own;

    // The object may be attached to a transform below the parent entity. The link contains the placement of that
    // transform.
    const Place above = parent_ ? parent_->PlaceInWorld(depth + 1) : endedParent_;
    const Quaternion rotation = state_.TryGet(linkRotation).value_or(neutral.rotation) * above.rotation;
    const Vector3 scale = above.scale + state_.TryGet(linkScale).value_or(Vector3(0));
    const Vector3 way = state_.TryGet(linkPosition).value_or(Vector3(0)) + rotation * (scale * ClampToFloats(position));
    // With an unrotated parent at x = 10 with scale 2, no offsets in the link and an own x of 3,
    // the result is x = 10 + 2 * 3 = 16.
    const Place place{above.position + Vector3d(way), rotation * own.rotation, scale * own.scale};
    return place.position.IsWithinRange(std::numeric_limits<float>::max()) ? place : own;
}

ComponentChanges WorldEntity::ChangesToUnlink() const {
    ComponentChanges changes;
    changes.Remove(linkField.type->id);
    const auto write = [&]<class T>(FieldRef<T> field, const T& value) {
        // Only components that the entity already has are written, so unlinking adds none.
        if (!state_.Contains(field.type->id)) return;
        ComponentRecord record(static_cast<const ComponentType&>(*field.type));
        record.Set(field, value, AbsoluteSimulationFrame::Invalid);
        record.StoppedMask = record.FieldsMask;
        changes.Update(std::move(record));
    };
    const Place place = PlaceInWorld();
    // This position is already absolute, so these changes must be applied with a zero origin.
    write(positionField, ClampToFloats(place.position));
    write(rotationField, place.rotation);
    write(scaleField, place.scale);
    return changes;
}

ComponentChanges WorldEntity::ChangesToLeaveGroup() const {
    ComponentRecord record(static_cast<const ComponentType&>(*fromGroupField.type));
    record.Set(fromGroupField, false, AbsoluteSimulationFrame::Invalid);
    ComponentChanges changes;
    changes.Update(std::move(record));
    return changes;
}

}  // namespace tessary::local
