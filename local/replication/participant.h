#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "core/incoming/in_connection.h"
#include "core/outgoing/out_connection.h"
#include "local/replication/client_connection.h"
#include "local/replication/command_queue.h"
#include "local/replication/entity_names.h"
#include "local/replication/quota.h"
#include "local/replication/show_queue.h"
#include "local/replication/world_entity.h"

namespace tessary::local {

class Room;

/// A client in a room: its connection, the state that was sent to it, and its queries. It translates between the room's
/// entities and the client's entity ids and origin.
class Participant final : private IReceivedDataHandler {
public:
    Participant(Room& room, std::unique_ptr<ClientConnection> connection, std::shared_ptr<IDateTimeProvider> clock,
                const Logger& logger);

    tessary::ClientID ClientID() const { return connection_->ClientID(); }
    ClientConnection& Connection() { return *connection_; }
    const EntityNames& Names() const { return names_; }
    Entity connectionEntity;               ///< represents the client in the room
    bool isSimulatorOrHost = false;        ///< whether it may act as the game server
    size_t madeCount = 0;                  ///< entities it created that still exist, with any owner
    std::optional<RateLimiter> allowance;  ///< for PlayerRules; set when a player is first charged

    /// Logs a fault of the client or its connection, unless there are too many.
    void WarnThrottled(Warning warning, std::string_view text, Logger::Args args);

    void HandlePacket(PooledInStream packet);
    void HandlePayloads(std::vector<PooledInStream>& payloads);
    /// Sends pending changes and commands, in at most one packet.
    void Update(AbsoluteSimulationFrame frame);

    // The room reports its entities with these.

    /// Whether the client has the entity or will receive it.
    bool Sees(Entity entity) const { return visible_.Contains(entity); }
    /// Whether the client has acknowledged that it has state authority over the entity.
    bool KnowsThatItHolds(Entity entity);
    size_t VisibleCount() const { return visible_.Count(); }
    Entity VisibleAt(size_t position) const { return visible_.At(position).entity; }
    /// Sends the entity as soon as a packet has space.
    void Show(const WorldEntity& entity);
    /// Sends all components of an entity that has left its group, because its object may have been destroyed with the
    /// group. Does nothing for the owner, whose values are newer.
    void TellAll(const WorldEntity& entity);
    void RemoveComponents(Entity entity, std::span<const uint32_t> componentTypes);
    /// Sends the entity's authority and orphan flag after a change. A loss of authority is sent at once. A gain is sent
    /// only after the client has acknowledged all other changes of the entity, so that a new owner has the last values
    /// of the previous one.
    void UpdateMeta(const WorldEntity& entity);
    /// Answers a client that has given up this authority. It waits for a record without the authority, even if it will
    /// keep it.
    void AnswerTransfer(const WorldEntity& entity, AuthorityType given);
    void Hide(Entity entity, DestroyReason reason);
    /// Sends the entities again to a client that has lost its objects because it has changed its scene, except
    /// connections that have no parent. Entities over which it has state authority are sent when it has lost that.
    void ShowAllAgain();
    /// Records that the client has these components, because it has sent them. `lastChange` is the time of the entity's
    /// previous change.
    void RememberComponents(const WorldEntity& entity, const ComponentChanges& changes, uint64_t lastChange);

    /// The commands for the client, with the room's ids. They wait until the client has their entities.
    CommandQueue commands;

    /// Returns the origin of the client's positions.
    const Vector3d& FloatingOrigin() const { return origin_; }

    /// Which entities the client wants to receive, according to the queries on its own entities. The room updates this.
    struct Interest {
        EntitySet queries;      ///< the client's entities that have queries
        bool hasArea = false;   ///< false if the client receives entities from everywhere
        bool isGlobal = false;  ///< whether it also receives global entities and other clients
        bool isStale = true;    ///< whether the selection of entities must be updated
    };
    Interest interest;

    /// Stores which entities the client sees now, unless a sync is already in progress.
    void StartSync();
    /// Whether the client has received all entities that StartSync has stored.
    bool IsSynced();
    void EndSync() { awaited_.reset(); }
    bool isLiveQuerySynced = false, isGlobalQuerySynced = false;  ///< whether that was sent to the client

private:
    struct Visible {
        const WorldEntity* entity = nullptr;
        uint64_t sentVersion = 0;                       // the last change that was sent
        AuthorityType authority = AuthorityType::None;  // as sent to the client
        bool isShown = false, isHurried = false;
        bool isToShowAgain = false;  // to be sent again once the client has lost state authority
    };

    void HandleSimulationFrame(AbsoluteSimulationFrame) override {}
    void HandleEntityUpdate(IncomingEntityUpdate& update) override;
    void HandleCommand(CommandRecord& command) override;
    void HandlePacketProcessed(uint32_t) override {}

    void Announce(Entity clientId);
    void StopWaitingForMissing();
    void DescribeEntity(EntityMeta& meta) const;
    void AddForClient(const ComponentRecord& record, uint32_t fields, const WorldEntity& entity);
    void AddReferences(const WorldEntity& entity, const std::function<bool(Entity)>& isChosen);
    void AdoptFloatingOrigin(const Vector3d& origin);
    void OnPacketSent(const PacketSentDebugInfo& packet);
    Visible* FindShown(Entity entity);
    bool HasArrived(Entity entity) const;
    void ShowFirst(Entity entity);
    void ShowAgain(const WorldEntity& entity);
    void ShowWaiting();
    void RenewReferences();
    void GrantAuthority();
    void TakeChanges();
    void TakeChangesOf(Visible& visible);
    bool IsReadyFor(const CommandRecord& command);
    std::optional<uint32_t> TrySend(const CommandRecord& command);

    Room& room_;
    std::unique_ptr<ClientConnection> connection_;
    std::shared_ptr<IDateTimeProvider> clock_;
    Logger logger_;
    RateLimiter warningLimiter_;
    EntityNames names_;
    RecordTranslator translator_;
    /// The client's ids of known entities. They stay long after the entity is destroyed, so that late messages about it
    /// are processed and ignored, and do not wait for it forever.
    EntitySet known_;
    EntitySet missing_;  // by the client's ids; messages waited for them at the last check
    DateTime lastMissingCheck_;
    EntitySet announced_;         // by the client's ids; it has referred to them but not created them yet
    EntityMap<Visible> visible_;  // by the room's ids
    ShowQueue toShow_;
    /// By the room's ids, the client's ids in the destroys that it has not acknowledged yet. A hidden entity may get
    /// another client id when it is shown again.
    EntityMap<Entity> leaving_;
    EntitySet toGrant_;    // by the room's ids; the client has gained authority over them that was not sent yet
    EntitySet toConfirm_;  // by the room's ids; they have left their group, which the client has not acknowledged yet
    EntitySet toRenew_;    // by the room's ids; since the last packet they were hidden, destroyed or shown again
    uint64_t allSentVersion_ = 0;  // the room's change count when all changes had been sent
    Vector3d origin_;              // the origin of the client's positions
    InConnection in_;
    OutConnection out_;
    std::vector<PooledInStream> payloads_;  // scratch
    std::vector<ComponentRecord> records_;  // scratch
    std::vector<Visible*> changed_;         // scratch
    Quota creates_, updates_;
    DateTime lastPayload_;
    Subscription packetSent_;
    std::optional<std::vector<Entity>> awaited_;  // entities that IsSynced still waits for
};

}  // namespace tessary::local
