#pragma once

#include <vector>

#include "core/component_changes.h"
#include "core/entity_map.h"

namespace tessary {

/// Decides which of the waiting updates can be applied now: those whose references all lead to entities that are known
/// or arrive with updates that can be applied themselves. Works over all channels at once.
class ReferenceResolver {
public:
    explicit ReferenceResolver(const EntitySet& knownEntities) : known_(knownEntities) {}

    void Start();
    void Add(const IncomingEntityUpdate& update);
    void Resolve();

    bool IsKnown(Entity entity) const { return known_.Contains(entity); }
    /// The entity has an update that can be applied.
    bool IsResolvable(Entity entity) const { return waiting_.Contains(entity) && !unresolvable_.Contains(entity); }
    bool IsKnownOrResolvable(Entity entity) const { return IsKnown(entity) || IsResolvable(entity); }

private:
    struct Reference {
        Entity to;
        Entity from;
    };
    void MarkUnresolvable(Entity entity);

    const EntitySet& known_;
    EntitySet waiting_;
    EntitySet unresolvable_;
    std::vector<Reference> references_;  // by the entity that they lead to
    std::vector<Entity> toSpread_;       // unresolvable and unknown: whoever refers to them has to wait too
};

}  // namespace tessary
