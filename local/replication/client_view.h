#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "core/outgoing/out_connection.h"
#include "local/replication/client_connection.h"
#include "local/replication/command_queue.h"
#include "local/replication/entity_names.h"
#include "local/replication/quota.h"
#include "local/replication/show_queue.h"
#include "local/replication/world_entity.h"

namespace tessary::local {

class Room;

/// What one client has and must still be sent: the entities that it sees and the commands for it. It translates from
/// the room's entities to the client's ids and origin.
class ClientView {
public:
    /// The room and the connection must outlive it.
    ClientView(const Room& room, ClientConnection& connection, std::shared_ptr<const IDateTimeProvider> clock);

    /// Sends pending changes and commands, in at most one packet.
    void Update(AbsoluteSimulationFrame frame);

    // The participant reports the client's own entities and origin with these.

    const EntityNames& Names() const { return names_; }
    RecordTranslator& Translator() { return translator_; }
    /// The client's ids of known entities. They stay long after the entity is destroyed, so that late messages about it
    /// are processed and ignored, and do not wait for it forever.
    EntitySet known;
    /// Adds an entity that the client has created.
    void Add(Entity clientId, const WorldEntity& entity);
    /// Destroys an entity that the client has created, because there are too many.
    void Refuse(Entity clientId);
    /// Returns the origin of the client's positions.
    const Vector3d& FloatingOrigin() const { return origin_; }
    void SetFloatingOrigin(const Vector3d& origin);

    // The room reports its entities with these.

    /// Whether the client has the entity or will receive it.
    bool Sees(Entity entity) const { return visible_.Contains(entity); }
    /// Whether the client has acknowledged that it has state authority over the entity.
    bool KnowsThatItHolds(Entity entity);
    /// Returns the authority that has been sent to the client.
    AuthorityType AuthorityOver(Entity entity) const;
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

    /// Stores which entities the client sees now, unless a sync is already in progress.
    void StartSync();
    /// Whether the client has received all entities that StartSync has stored.
    bool IsSynced();
    void EndSync() { awaited_.reset(); }

private:
    struct Visible {
        const WorldEntity* entity = nullptr;
        uint64_t sentVersion = 0;                       // the last change that was sent
        AuthorityType authority = AuthorityType::None;  // as sent to the client
        bool isShown = false, isHurried = false;
        bool isToShowAgain = false;  // to be sent again once the client has lost state authority
    };

    void DescribeEntity(EntityMeta& meta) const;
    void AddForClient(const ComponentRecord& record, uint32_t fields, const WorldEntity& entity);
    void AddReferences(const WorldEntity& entity, const std::function<bool(Entity)>& isChosen);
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

    const Room& room_;
    ClientConnection& connection_;
    std::shared_ptr<const IDateTimeProvider> clock_;
    EntityNames names_;
    RecordTranslator translator_;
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
    OutConnection out_;
    std::vector<ComponentRecord> records_;  // scratch
    std::vector<Visible*> changed_;         // scratch
    Quota creates_, updates_;
    DateTime lastPayload_;
    Subscription packetSent_;
    std::optional<std::vector<Entity>> awaited_;  // entities that IsSynced still waits for
};

}  // namespace tessary::local
