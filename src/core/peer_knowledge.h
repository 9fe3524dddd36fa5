#pragma once

#include <bitset>

#include "core/component_changes.h"
#include "core/entity_map.h"

namespace tessary {

/// Tracks which entities and components the peer is known to have: those that it acknowledged and those that it sent.
/// This decides whether a removal needs to be sent.
class PeerKnowledge {
public:
    bool Knows(Entity entity) const { return components_.Contains(entity); }
    bool Knows(Entity entity, uint32_t componentType) const {
        const ComponentTypes* types = components_.Find(entity);
        return types && componentType < types->size() && (*types)[componentType];
    }

    void Add(Entity entity) { components_[entity]; }
    /// Records that the peer has the entity with these changes.
    void Add(Entity entity, const ComponentChanges& changes) {
        ComponentTypes& types = components_[entity];
        for (const ComponentRecord& record : changes.Updates()) types[record.GetComponentType()] = true;
        for (const uint32_t type : changes.Destroys())
            if (type < types.size()) types[type] = false;
    }
    void Remove(Entity entity) { components_.Remove(entity); }
    void Clear() { components_.Clear(); }

private:
    using ComponentTypes = std::bitset<maxComponentTypes>;
    EntityMap<ComponentTypes> components_;
};

}  // namespace tessary
