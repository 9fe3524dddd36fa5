#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "core/entity_map.h"
#include "core/entity_update.h"
#include "core/payload/entity_messages.h"
#include "core/payload/entity_updates.h"
#include "core/peer_knowledge.h"
#include "wire/packet.h"

namespace tessary {

/// The outgoing data of an unordered channel: one merged update per entity, a queue of commands, and the contents of
/// each packet in flight. Packets are never resent; the contents of a lost packet are merged back into the pending
/// data.
///
/// Building a packet is a transaction. WriteDraft writes pending data into a payload and records it in a draft, and
/// Commit turns the draft into a packet in flight. Dropping a draft changes nothing.
class ChangeStore {
public:
    /// Fills in the meta of a record: authority, orphan flag and level of detail, as the receiver sees them.
    using DescribeEntity = std::function<void(EntityMeta& meta)>;

    /// The contents of one packet.
    struct SentPacket {
        SequenceId id;
        EntityMap<OutgoingUpdateHandle> updates;
        std::vector<SerializedEntityMessage> commands;
        bool hasOrderedChanges = false;
        void ResetState();
    };
    using SentPacketHandle = Pooled<SentPacket>;

    ChangeStore(PeerKnowledge& peer, DescribeEntity describe);
    ~ChangeStore();

    // Pending changes. The records are moved from.

    void CreateEntity(Entity entity, std::span<ComponentRecord> components);
    void UpdateEntity(Entity entity, std::span<ComponentRecord> components);
    /// Removes components. If the peer cannot have a component, only drops its pending change.
    void RemoveComponents(Entity entity, std::span<const uint32_t> componentTypes);
    /// Queues a destroy if the peer may know the entity or wait for it. Removes references to it from pending changes.
    void DestroyEntity(Entity entity, DestroyReason reason = DestroyReason::ClientDestroy);
    void PushCommand(SerializedEntityMessage command);
    /// Reports that a command or reference to this entity is being sent. So a pending create of it goes first, and its
    /// destroy must be sent too.
    void Mention(Entity entity) {
        if (mentioned_.Add(entity)) isRanked_ = false;
    }
    size_t WaitingCommandBits() const;
    /// Returns for how many entities this operation is pending, except updates that do not fit into any packet.
    size_t PendingCount(EntityOperation operation) const;

    /// Whether there is a reason to build a packet. A destroy alone waits until the fate of the create is known.
    bool HasChanges() const;
    /// Whether changes of the entity are pending or in flight and can still arrive.
    bool HasChangesFor(Entity entity) const;
    /// Drops the changes of the entity that are pending or in flight, so that they are not sent again.
    void ForgetChangesOf(Entity entity);
    /// Does the same, and also forgets that the peer knows the entity.
    void ForgetEntity(Entity entity);
    /// Drops the component that could not be written or, with NoComponent, the whole pending update.
    void DropUnwritable(Entity entity, uint32_t componentType);
    /// Whether the peer will have the component after all changes that are pending or in flight have arrived.
    bool WillPeerHave(Entity entity, uint32_t componentType) const;
    /// Adds the shift to positions that are pending or in flight, because a lost one is sent again with the new origin.
    void ShiftPositions(const Vector3d& shift, const std::function<bool(Entity)>& isShifted);
    void Reset();

    // Building a packet.

    /// Writes creates and destroys, commands and updates, each group by priority. If not everything fits, each group
    /// gets a share of the packet.
    void WriteDraft(PayloadWriter& writer, AbsoluteSimulationFrame frame, bool holdOnToCommands);
    bool IsDraftEmpty() const { return draftEntities_.empty() && draftCommandCount_ == 0; }
    void DropDraft();

    /// Marks the draft as sent in this packet. Must be called for every packet, even if the draft is empty.
    const SentPacket& Commit(SequenceId packet);

    // Delivery reports, once for each packet in sending order.

    /// Returns an empty handle if nothing is in flight.
    SentPacketHandle TakeOldestPacket();
    /// Records that the peer has the packet's changes.
    void OnDelivered(const SentPacket& packet);
    /// Makes the packet's contents pending again, except changes that newer packets contain.
    void OnLost(SentPacket& packet);

    int64_t PriorityOf(Entity entity) const;  ///< 0 without a pending change
    std::string ToString() const;             ///< the pending data, one line for each entity and command

private:
    struct Candidate {
        int64_t priority;
        Entity entity;
        OutgoingEntityUpdate* update;
    };
    using Ranking = std::vector<Candidate>;  // a heap, because far more changes may be pending than fit into a packet

    enum Group { Existence, Commands, Updates, GroupCount };

    /// Calls visit(Entity, ComponentChanges&) for all updates that are pending or in flight.
    template <class Visit>
    void VisitUpdates(Visit&& visit) {
        for (auto& [entity, update] : pending_) visit(entity, update->Components);
        for (const SentPacketHandle& packet : inFlight_)
            for (auto& [entity, update] : packet->updates) visit(entity, update->Components);
    }
    OutgoingEntityUpdate& PendingUpdate(Entity entity);
    void DropPending(Entity entity);
    void QueueDestroy(Entity entity, DestroyReason reason, int64_t priority);
    bool MayPeerHave(Entity entity, uint32_t componentType) const;
    void Apply(std::span<ComponentRecord> components, ComponentChanges& changes);
    bool IsInFlight(Entity entity) const;
    bool IsWorthAPacket(Entity entity, const OutgoingEntityUpdate& update) const;
    void RankPending();
    void ClearReferencesToEnded();
    /// These return how many commands or changes they have written.
    size_t WriteCommands(size_t maxCount, PayloadWriter& writer);
    size_t WriteChanges(Ranking& ranking, size_t maxCount, PayloadWriter& writer, AbsoluteSimulationFrame frame);
    void KeepRest(Entity entity, OutgoingEntityUpdate& sent, size_t sentCount);
    void RepeatOrderedChanges();
    void Requeue(Entity entity, OutgoingUpdateHandle lost);

    PeerKnowledge& peer_;
    DescribeEntity describe_;
    std::shared_ptr<Pool<OutgoingEntityUpdate>> updatePool_;
    std::shared_ptr<Pool<SentPacket>> packetPool_;

    EntityMap<OutgoingUpdateHandle> pending_;
    std::vector<SerializedEntityMessage> commands_;
    EntitySet sentEntities_;                  // created or destroyed by a packet, until a destroy is queued or arrives
    EntitySet mentioned_;                     // targets of references and commands that were sent
    EntitySet ended_;                         // destroyed since the last draft
    std::vector<SentPacketHandle> inFlight_;  // oldest first

    struct Written {
        Entity entity;
        size_t changeCount;
    };
    std::vector<Written> draftEntities_;
    size_t draftCommandCount_ = 0;
    std::array<uint32_t, GroupCount> missedPackets_{};  // consecutive packets that contained nothing of the group
    // These stay valid until a pending update changes.
    Ranking existenceChanges_, updates_;
    bool isRanked_ = false;
    EntityMap<OutgoingUpdateHandle> repeated_;  // scratch

    // After each packet, the priority of everything pending increases by the same amount. It is added here once instead
    // of to every update, whose own priority is relative to this value.
    int64_t heldBackPriority_ = 0;
    uint64_t orderedUpdateTime_ = 0;
};

}  // namespace tessary
