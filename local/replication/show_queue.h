#pragma once

#include <deque>
#include <map>
#include <optional>

#include "local/replication/world_entity.h"

namespace tessary::local {

/// The queue of entities that a client should have but has not been sent yet. Their creators take turns, so a client
/// that creates thousands does not delay the entities of others.
class ShowQueue {
public:
    void Add(const WorldEntity& entity) { byMaker_[entity.maker].push_back(entity.id); }
    /// Adds the entity at the front. It also keeps its earlier place.
    void AddInFront(const WorldEntity& entity) { byMaker_[entity.maker].push_front(entity.id); }

    /// Returns the next entity, which may no longer exist.
    std::optional<Entity> Take() {
        if (byMaker_.empty()) return std::nullopt;
        auto next = byMaker_.upper_bound(lastMaker_);
        if (next == byMaker_.end()) next = byMaker_.begin();
        lastMaker_ = next->first;
        const Entity entity = next->second.front();
        next->second.pop_front();
        if (next->second.empty()) byMaker_.erase(next);
        return entity;
    }

private:
    std::map<ClientID, std::deque<Entity>> byMaker_;  // no queue in it is empty
    ClientID lastMaker_;
};

}  // namespace tessary::local
