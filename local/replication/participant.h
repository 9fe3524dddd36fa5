#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/incoming/in_connection.h"
#include "local/replication/client_view.h"

namespace tessary::local {

/// A client in a room: its connection, its rights and its queries. It receives the client's messages and passes them on
/// to the room, with the room's entity ids. Everything that goes the other way is in its view.
class Participant final : private IReceivedDataHandler {
public:
    Participant(Room& room, std::unique_ptr<ClientConnection> connection, std::shared_ptr<IDateTimeProvider> clock);

    tessary::ClientID ClientID() const { return connection_->ClientID(); }
    ClientConnection& Connection() { return *connection_; }
    ClientView& View() { return view_; }
    const ClientView& View() const { return view_; }
    Entity connectionEntity;               ///< represents the client in the room
    bool isSimulatorOrHost = false;        ///< whether it may act as the game server
    size_t madeCount = 0;                  ///< entities it created that still exist, with any owner
    std::optional<RateLimiter> allowance;  ///< for PlayerRules; set when a player is first charged

    void HandlePacket(PooledInStream packet);
    void HandlePayloads(std::vector<PooledInStream>& payloads);
    /// Sends pending changes and commands, in at most one packet.
    void Update(AbsoluteSimulationFrame frame);

    /// Which entities the client wants to receive, according to the queries on its own entities. The room updates this.
    struct Interest {
        struct Area {
            Vector3d center;
            double radius;
        };
        EntitySet queries;              ///< the client's entities that have queries
        std::vector<Area> areas;        ///< empty if the client receives entities from everywhere
        std::vector<std::string> tags;  ///< which it receives in addition to those in the areas
        bool isGlobal = false;          ///< whether it also receives global entities and other clients
        bool isStale = true;            ///< whether the selection of entities must be updated
    };
    Interest interest;
    bool isLiveQuerySynced = false, isGlobalQuerySynced = false;  ///< whether that was sent to the client

private:
    void HandleSimulationFrame(AbsoluteSimulationFrame) override {}
    void HandleEntityUpdate(IncomingEntityUpdate& update) override;
    void HandleCommand(CommandRecord& command) override;
    void HandlePacketProcessed(uint32_t) override {}

    void Announce(Entity clientId);
    void StopWaitingForMissing();
    void ChangeAuthority();

    Room& room_;
    std::unique_ptr<ClientConnection> connection_;
    std::shared_ptr<IDateTimeProvider> clock_;
    ClientView view_;
    EntitySet missing_;  // by the client's ids; messages waited for them at the last check
    DateTime lastMissingCheck_;
    EntitySet announced_;  // by the client's ids; it has referred to them but not created them yet
    InConnection in_;
    std::vector<PooledInStream> payloads_;          // scratch
    std::vector<CommandRecord> authorityChanges_;   // from the current packet, the newest first
    std::vector<CommandRecord> authorityRequests_;  // and refusals, since the last update
};

}  // namespace tessary::local
