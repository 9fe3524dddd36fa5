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
    /// Completes the meta of a record that is written: authority, orphan flag, level of detail as the receiver sees
    /// them.
    using DescribeEntity = std::function<void(EntityMeta& meta)>;

    /// What one packet carried.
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

    // Pending changes. Records are taken over.

    void CreateEntity(Entity entity, std::span<ComponentRecord> components);
    void UpdateEntity(Entity entity, std::span<ComponentRecord> components);
    /// Removals that the peer need not hear of only drop what is pending of those types.
    void RemoveComponents(Entity entity, std::span<const uint32_t> componentTypes);
    /// Tells the peer only when it may know the entity or wait for it. What is still to be told no longer refers to it.
    void DestroyEntity(Entity entity, DestroyReason reason = DestroyReason::ClientDestroy);
    void PushCommand(SerializedEntityMessage command);
    /// A command for this entity is on its way, so the peer has to hear when the entity ends.
    void Mention(Entity entity) { mentioned_.Add(entity); }
    size_t WaitingCommandBits() const;
    /// Entities of which that waits to be sent, those apart that fit into no packet.
    size_t PendingCount(EntityOperation operation) const;

    /// Whether there is a reason to build a packet. A destroy alone waits for the fate of the create.
    bool HasChanges() const;
    /// Something of the entity is pending or in flight and can still arrive.
    bool HasChangesFor(Entity entity) const;
    /// Forgets what is pending and in flight of the entity.
    void ForgetChangesOf(Entity entity);
    /// The same, and that the peer ever heard of it.
    void ForgetEntity(Entity entity);
    /// Drops what made writing fail: the component, or without one the whole pending change.
    void DropUnwritable(Entity entity, uint32_t componentType);
    /// Whether the peer has the component once all that waits or is in flight has arrived.
    bool WillPeerHave(Entity entity, uint32_t componentType) const;
    /// Adds the shift to the positions that wait or are in flight. A lost one is sent again with the new origin.
    void ShiftPositions(const Vector3d& shift, const std::function<bool(Entity)>& isShifted);
    void Reset();

    // A packet.

    /// Writes creates and destroys, commands and updates, each group by priority. When not all fits, none of the groups
    /// crowds another one out.
    void WriteDraft(PayloadWriter& writer, AbsoluteSimulationFrame frame, bool holdOnToCommands);
    bool IsDraftEmpty() const { return draftEntities_.empty() && draftCommandCount_ == 0; }
    void DropDraft();

    /// The draft is on its way under this id. Called for every packet, also when the draft is empty.
    const SentPacket& Commit(SequenceId packet);

    // Delivery, once for each packet in the order of sending.

    /// None when nothing is in flight.
    SentPacketHandle TakeOldestPacket();
    /// Its changes are known to the peer from now on.
    void OnDelivered(const SentPacket& packet);
    /// Its content waits again, less what newer packets carry.
    void OnLost(SentPacket& packet);

    int64_t PriorityOf(Entity entity) const;  ///< 0 without a pending change
    std::string ToString() const;             ///< what waits, a line for each entity and command

private:
    struct Candidate {
        int64_t priority;
        Entity entity;
        OutgoingEntityUpdate* update;
    };
    using Ranking = std::vector<Candidate>;  // a heap, because far more may wait than fits into a packet

    enum Group { Existence, Commands, Updates, GroupCount };

    /// Calls visit(Entity, ComponentChanges&) for all that waits or is in flight.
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
    /// These return how many they have written.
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
    EntitySet sentEntities_;                  // written into a packet; until a destroy is queued or has arrived
    EntitySet mentioned_;                     // named by a reference or a command that has left
    EntitySet ended_;                         // since the last draft
    std::vector<SentPacketHandle> inFlight_;  // oldest first

    struct Written {
        Entity entity;
        size_t changeCount;
    };
    std::vector<Written> draftEntities_;
    size_t draftCommandCount_ = 0;
    std::array<uint32_t, GroupCount> missedPackets_{};  // in a row, that had no room for anything of the group
    // Valid from packet to packet until a pending update changes.
    Ranking existenceChanges_, updates_;
    bool isRanked_ = false;
    EntityMap<OutgoingUpdateHandle> repeated_;  // scratch

    // After each packet everything that waits gains the same amount. It is added here once instead of to every update,
    // whose own priority counts from this one.
    int64_t heldBackPriority_ = 0;
    uint64_t orderedUpdateTime_ = 0;
};

}  // namespace tessary
