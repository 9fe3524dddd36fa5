#pragma once

#include <span>
#include <vector>

#include "core/entity_map.h"
#include "core/entity_update.h"

namespace tessary {

/// Decides which waiting updates can be applied now. An update can be applied if every entity that it refers to is
/// either known or arrives in an update that can itself be applied. It considers all channels at once.
class ReferenceResolver {
public:
    explicit ReferenceResolver(const EntitySet& knownEntities) : known_(knownEntities) {}

    void Start();
    void Add(const IncomingEntityUpdate& update);
    /// Reports an update that has to wait for the create of its entity.
    void AddPartial(Entity entity) {
        missing_.push_back(entity);
        unresolvable_.Add(entity);
    }
    /// Reports that the entity was destroyed. The resolver remembers this for a while, even after the next Start.
    void AddEnded(Entity entity, DestroyReason reason);
    void Resolve();
    void Clear();

    bool IsKnown(Entity entity) const { return known_.Contains(entity); }
    /// Whether the update of this entity has to wait for another one.
    bool IsUnresolvable(Entity entity) const { return unresolvable_.Contains(entity); }
    /// Whether the entity is known, or has a create that can be applied.
    bool IsKnownOrResolvable(Entity entity) const {
        return IsKnown(entity) || (created_.Contains(entity) && !IsUnresolvable(entity));
    }
    /// Whether the entity was destroyed, so that nothing should wait for it.
    bool HasEnded(Entity entity) const { return ended_.Contains(entity) || endedEarlier_.Contains(entity); }
    /// Whether the entity was destroyed and will not return, unlike one that has only left a live query.
    bool IsGone(Entity entity) const {
        const DestroyReason* reason = ended_.Find(entity);
        if (!reason) reason = endedEarlier_.Find(entity);
        return reason && *reason != DestroyReason::QueryMoved;
    }
    /// Returns the missing entities for which data is waiting, some of them more than once.
    std::span<const Entity> Missing() const { return missing_; }

private:
    struct Reference {
        Entity to;
        Entity from;
    };
    void MarkUnresolvable(Entity entity);

    const EntitySet& known_;
    EntitySet created_;  // their creates are waiting
    EntitySet unresolvable_;
    EntityMap<DestroyReason> ended_, endedEarlier_;
    std::vector<Reference> references_;  // Resolve sorts them by target
    std::vector<Entity> missing_;
    std::vector<Entity> toSpread_;  // unresolvable and unknown: updates that refer to them must wait too
};

}  // namespace tessary
