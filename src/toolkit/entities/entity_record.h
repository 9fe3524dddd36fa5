#pragma once

#include <array>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "core/entity_update.h"
#include "engine/walked_list.h"
#include "schema/record/command_record.h"
#include "toolkit/entities/network_entity_state.h"

namespace tessary {

/// The entities manager's private record of one entity.
struct EntityRecord {
    enum class Phase : uint8_t {
        Declined,  ///< gets no object on this peer; received data is dropped
        Arrived,   ///< its template is loading, or its parent has no object yet
        Waiting,   ///< an object may bind to it
        Bound,
        Released,  ///< its object has unbound from it; received updates are dropped
    };

    explicit EntityRecord(Entity entity) : entity(entity) {}
    bool IsBound() const { return phase == Phase::Bound; }
    bool AwaitsObject() const { return phase == Phase::Arrived || phase == Phase::Waiting; }

    const Entity entity;
    Phase phase = Phase::Declined;
    std::shared_ptr<NetworkEntityState> state;  ///< null while declined or released
    std::string assetId;                        ///< the template id of a received entity

    // Stored until its object has applied them, in this order.
    std::shared_ptr<IncomingEntityUpdate> creation;
    std::vector<IncomingEntityUpdate> updates;
    std::vector<std::pair<CommandRecord, MessageTarget>> commands;

    std::vector<std::weak_ptr<EntityRecord>> children;  ///< the entities that wait for its object or its end

    engine::ListPlace amongBound, amongSenders;
    std::array<engine::ListPlace, 3> inLoops;
};

/// A command to an entity whose object has ended on this peer, or a later one to this entity. It waits for a moment,
/// because the server shows entities again, with the same id, after a change of scene.
struct LateCommand {
    static constexpr double SecondsToLive = 5;
    Entity entity;
    CommandRecord command;
    MessageTarget target;
    double expires;
};

}  // namespace tessary
