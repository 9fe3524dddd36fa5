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
    Entity connectionEntity;               ///< stands for the client in the room
    bool isSimulatorOrHost = false;        ///< it may speak in the name of the game server
    size_t madeCount = 0;                  ///< entities it created that still exist, with any owner
    std::optional<RateLimiter> allowance;  ///< of a player, from its first charge on; for PlayerRules

    /// Logs what the client or its connection does wrong, as long as that is not too often.
    void WarnThrottled(Warning warning, std::string_view text, Logger::Args args);

    void HandlePacket(PooledInStream packet);
    void HandlePayloads(std::vector<PooledInStream>& payloads);
    /// Sends what is pending, at most one packet.
    void Update(AbsoluteSimulationFrame frame);

    // The room tells of its entities.

    /// It has the entity, or is to get it.
    bool Sees(Entity entity) const { return visible_.Contains(entity); }
    /// The client has been told that it holds the entity's state, and has acknowledged that.
    bool KnowsThatItHolds(Entity entity);
    size_t VisibleCount() const { return visible_.Count(); }
    Entity VisibleAt(size_t position) const { return visible_.At(position).entity; }
    /// The client gets it when a packet has room.
    void Show(const WorldEntity& entity);
    /// Sends the whole entity that has left its group, because its object may have ended with the group. Does nothing
    /// for the owner, whose values are newer.
    void TellAll(const WorldEntity& entity);
    void RemoveComponents(Entity entity, std::span<const uint32_t> componentTypes);
    /// Its holders or its orphan flag changed. The client hears at once what it has lost, and what it has gained only
    /// when it has acknowledged all else of the entity: so a new holder has the last values of the former one.
    void UpdateMeta(const WorldEntity& entity);
    /// The client has given this authority away and waits for a record without it, even if it is to keep it.
    void AnswerTransfer(const WorldEntity& entity, AuthorityType given);
    void Hide(Entity entity, DestroyReason reason);
    /// The client has lost its objects. It gets each entity anew: at once, or when it gives up the entity's state.
    void ShowAllAgain();
    /// The client said this of the entity, so it has these components. Before, the entity had last changed at that
    /// time.
    void RememberComponents(const WorldEntity& entity, const ComponentChanges& changes, uint64_t lastChange);

    /// With the room's ids. They wait until the client has their entities.
    CommandQueue commands;

    /// From where the client's positions count.
    const Vector3d& FloatingOrigin() const { return origin_; }

    /// What the client wants to hear of, as its own entities say. The room keeps this up to date.
    struct Interest {
        EntitySet queries;      ///< the client's entities that hold queries
        bool hasArea = false;   ///< without one it hears of everything
        bool isGlobal = false;  ///< it also hears of global entities and of other clients
        bool isStale = true;    ///< the selection has to be made again
    };
    Interest interest;

    /// Remembers what the client sees now, unless it does so already.
    void StartSync();
    /// The client has received all that it saw then.
    bool IsSynced();
    void EndSync() { awaited_.reset(); }
    bool isLiveQuerySynced = false, isGlobalQuerySynced = false;  ///< the client has been told

private:
    struct Visible {
        const WorldEntity* entity = nullptr;
        uint64_t toldAt = 0;                            // its later changes are news to the client
        AuthorityType authority = AuthorityType::None;  // as the flags of its records say
        bool isShown = false, isHurried = false;
        bool isToShowAgain = false;  // once the client does not hold its state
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
    void Hurry(Entity entity);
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
    /// The client's ids of which the room has heard. One that has gone stays: late words about it are then passed on,
    /// and ignored, instead of waiting for it for ever.
    EntitySet known_;
    EntitySet missing_;  // by the client's ids; others waited for them at the last check
    DateTime lastMissingCheck_;
    EntitySet announced_;         // by the client's ids; it has named them but not made them yet
    EntityMap<Visible> visible_;  // by the room's ids
    ShowQueue toShow_;
    /// By the room's ids, the names under which their destroys are on the way. A hidden entity may get another name.
    EntityMap<Entity> leaving_;
    EntitySet toGrant_;       // by the room's ids; the client has more authority over them than it has been told
    EntitySet toConfirm_;     // by the room's ids; they have left their group, which the client may not know yet
    EntitySet toRenew_;       // by the room's ids; since the last packet they have gone, or come back
    uint64_t allToldAt_ = 0;  // the room's count of changes when none was news to the client
    Vector3d origin_;         // the client's positions count from here
    InConnection in_;
    OutConnection out_;
    std::vector<PooledInStream> payloads_;  // scratch
    std::vector<ComponentRecord> records_;  // scratch
    std::vector<Visible*> changed_;         // scratch
    Quota creates_, updates_;
    Subscription packetSent_;
    std::optional<std::vector<Entity>> awaited_;  // of the selection whose arrival the client wants to know
};

}  // namespace tessary::local
