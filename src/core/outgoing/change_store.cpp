/*
 * Collects outgoing changes per entity, writes the most urgent ones into a payload and brings back
 * what a lost packet carried. WriteDraft only notes what it has written; Commit then moves those
 * updates from pending_ into a packet in inFlight_. A delivery report takes the oldest packet out
 * and passes it to OnDelivered, which updates the peer's knowledge, or to OnLost, which merges it
 * into pending_ again. Both treat everything left in inFlight_ as newer, so the packet must be
 * taken out before it is reported. The rankings point into pending updates, so code that adds,
 * drops or changes the priority of one must clear isRanked_.
 */
#include "core/outgoing/change_store.h"

#include <algorithm>

#include "schema/definition.h"
#include "schema/registry.h"

namespace tessary {
namespace {

// One packet of waiting adds heldBackStep, which outweighs a create's head start. A create that
// has missed one packet has 1100 and goes before a new destroy with 1000.
constexpr int64_t createPriority = 100, updatePriority = 1, destroyPriority = 1000, heldBackStep = 1000;

}  // namespace

ChangeStore::ChangeStore(PeerKnowledge& peer, DescribeEntity describe)
    : peer_(peer),
      describe_(std::move(describe)),
      updatePool_(UpdatePool<OutgoingEntityUpdate>()),
      packetPool_(UpdatePool<SentPacket>()) {}

ChangeStore::~ChangeStore() = default;

void ChangeStore::SentPacket::ResetState() {
    updates.Clear();
    commands.clear();
    hasOrderedChanges = false;
}

// Returns the entity's pending update and makes one if there is none. A new one starts at minus
// heldBackPriority_, so that it has not waited yet: after three packets it stores -3000, which
// counts as 0. An update of priority 1 that was there before those packets counts as 3001. The
// caller is about to change the contents, so an update that was too big gets another chance.
OutgoingEntityUpdate& ChangeStore::PendingUpdate(Entity entity) {
    OutgoingUpdateHandle& update = pending_[entity];
    if (!update) {
        update = updatePool_->Rent();
        update->Priority = -heldBackPriority_;
    }
    update->isTooBig = false;
    isRanked_ = false;
    return *update;
}

void ChangeStore::DropPending(Entity entity) {
    pending_.Remove(entity);
    isRanked_ = false;
}

void ChangeStore::Apply(std::span<ComponentRecord> components, ComponentChanges& changes) {
    changes.Reserve(components.size());
    for (ComponentRecord& record : components) {
        // The counter is raised before use, so a time is never 0, which stands for nothing to
        // repeat. OnDelivered recognizes copies of the same change by this time.
        if (record.IsSendOrdered()) changes.OrderedUpdateTime = ++orderedUpdateTime_;
        changes.Update(std::move(record));
    }
}

void ChangeStore::CreateEntity(Entity entity, std::span<ComponentRecord> components) {
    // A pending destroy blocks the create as well. The check comes first, so that a failed call
    // changes nothing.
    if (pending_.Contains(entity)) throw Exception(Format("Can't create entity {0}, already exists", entity));
    // The entity exists again, so the next draft must not clear references to it.
    ended_.Remove(entity);
    OutgoingEntityUpdate& update = PendingUpdate(entity);
    update.Operation = EntityOperation::Create;
    update.Priority += createPriority;
    Apply(components, update.Components);
}

void ChangeStore::UpdateEntity(Entity entity, std::span<ComponentRecord> components) {
    OutgoingEntityUpdate& update = PendingUpdate(entity);
    Apply(components, update.Components);
    update.Operation = Merge(update.Operation, EntityOperation::Update);
    update.Priority += updatePriority;
}

// Errs towards true, because an unneeded removal costs little, while a missing one would leave the
// component at the peer.
bool ChangeStore::MayPeerHave(Entity entity, uint32_t componentType) const {
    if (peer_.Knows(entity, componentType)) return true;
    const OutgoingUpdateHandle* waiting = pending_.Find(entity);
    // The mark is set when a create is reported lost. It covers the whole update, so it counts for
    // every component type.
    if (waiting && (*waiting)->mayHaveArrived) return true;
    return std::ranges::any_of(inFlight_, [&](const SentPacketHandle& packet) {
        const OutgoingUpdateHandle* sent = packet->updates.Find(entity);
        return sent && (*sent)->Components.Contains(componentType);
    });
}

void ChangeStore::RemoveComponents(Entity entity, std::span<const uint32_t> componentTypes) {
    bool isTold = false;
    for (const uint32_t type : componentTypes) {
        // The peer must be told of this removal. In the other branch it cannot have the component,
        // so it is enough to drop the waiting value.
        if (MayPeerHave(entity, type)) {
            OutgoingEntityUpdate& update = PendingUpdate(entity);
            update.Components.Remove(type);
            update.Operation = Merge(update.Operation, EntityOperation::Update);
            if (Definition::IsSendOrderedComponent(type)) update.Components.OrderedUpdateTime = ++orderedUpdateTime_;
            isTold = true;
        } else if (pending_.Contains(entity)) {
            PendingUpdate(entity).Components.DropUpdate(type);
        }
    }
    // The priority rises once per call, however many components were removed.
    if (isTold) PendingUpdate(entity).Priority += updatePriority;
}

void ChangeStore::DestroyEntity(Entity entity, DestroyReason reason) {
    // Without pending updates or packets in flight, no stored change can refer to the entity.
    if (!pending_.IsEmpty() || !inFlight_.empty()) ended_.Add(entity);
    // Both sets must forget the entity, so both calls are made here; inside the condition below, a
    // true first operand would skip the second.
    const bool wasSent = sentEntities_.Remove(entity), wasMentioned = mentioned_.Remove(entity);
    const OutgoingUpdateHandle* waiting = pending_.Find(entity);
    // The first destroy has already emptied both sets. If the entity is destroyed again, the
    // waiting destroy is the sign that the peer still has to be told, and without this test it
    // would be dropped.
    if (wasSent || wasMentioned || peer_.Knows(entity) ||
        (waiting && (*waiting)->Operation == EntityOperation::Destroy)) {
        QueueDestroy(entity, reason, destroyPriority - heldBackPriority_);
    } else {
        DropPending(entity);  // it was never sent, so the peer needs no update
    }
}

// Replaces whatever was pending, since component changes of a destroyed entity are pointless. The
// priority is given in stored form, relative to heldBackPriority_, so a lost destroy can return
// with its old value and keeps its rank.
void ChangeStore::QueueDestroy(Entity entity, DestroyReason reason, int64_t priority) {
    OutgoingEntityUpdate& update = PendingUpdate(entity);
    update.ResetState();
    update.Operation = EntityOperation::Destroy;
    update.DestroyReason = reason;
    update.Priority = priority;
}

void ChangeStore::PushCommand(SerializedEntityMessage command) { commands_.push_back(std::move(command)); }

size_t ChangeStore::WaitingCommandBits() const { return BitCountOf(commands_); }

size_t ChangeStore::PendingCount(EntityOperation operation) const {
    return static_cast<size_t>(std::ranges::count_if(
        pending_, [&](const auto& entry) { return entry.value->Operation == operation && !entry.value->isTooBig; }));
}

bool ChangeStore::IsInFlight(Entity entity) const {
    return std::ranges::any_of(inFlight_,
                               [&](const SentPacketHandle& packet) { return packet->updates.Contains(entity); });
}

bool ChangeStore::IsWorthAPacket(Entity entity, const OutgoingEntityUpdate& update) const {
    if (update.Operation != EntityOperation::Destroy) return !update.isTooBig;
    // While a packet with the entity is in flight and the peer does not know it, the destroy does
    // not cause a packet by itself. Delivery makes the entity known and loss takes it out of
    // flight, so either report ends the wait. If other changes cause a packet, the destroy can go
    // along.
    return peer_.Knows(entity) || !IsInFlight(entity);
}

bool ChangeStore::HasChanges() const {
    return !commands_.empty() ||
           std::ranges::any_of(pending_, [&](const auto& entry) { return IsWorthAPacket(entry.entity, *entry.value); });
}

bool ChangeStore::HasChangesFor(Entity entity) const {
    const OutgoingUpdateHandle* update = pending_.Find(entity);
    return (update && !(*update)->isTooBig) || IsInFlight(entity);
}

void ChangeStore::ForgetChangesOf(Entity entity) {
    DropPending(entity);
    // Only the contents go; the packets themselves stay, because delivery reports are matched to
    // them by order.
    for (const SentPacketHandle& packet : inFlight_) packet->updates.Remove(entity);
}

void ChangeStore::ForgetEntity(Entity entity) {
    ForgetChangesOf(entity);
    mentioned_.Remove(entity);
    sentEntities_.Remove(entity);
    peer_.Remove(entity);
}

void ChangeStore::DropUnwritable(Entity entity, uint32_t componentType) {
    if (componentType == PayloadWriter::NoComponent) {
        DropPending(entity);
    } else if (pending_.Contains(entity)) {
        PendingUpdate(entity).Components.Drop(componentType);
    }
}

// Replays what is known from oldest to newest, and the last update that mentions the component
// decides. If the peer has it, a packet in flight removes it and a pending update adds it again,
// the result is true.
bool ChangeStore::WillPeerHave(Entity entity, uint32_t componentType) const {
    bool has = peer_.Knows(entity, componentType);
    const auto apply = [&](const EntityMap<OutgoingUpdateHandle>& updates) {
        const OutgoingUpdateHandle* update = updates.Find(entity);
        if (update && (*update)->Components.Contains(componentType)) has = (*update)->Components.Find(componentType);
    };
    for (const SentPacketHandle& packet : inFlight_) apply(packet->updates);
    apply(pending_);
    return has;
}

void ChangeStore::ShiftPositions(const Vector3d& shift, const std::function<bool(Entity)>& isShifted) {
    constexpr auto position = FindField<Vector3>("WorldPosition", "value");
    VisitUpdates([&](Entity entity, ComponentChanges& changes) {
        for (ComponentRecord& record : changes.Updates()) {
            if (&record.Type() != position.type || !isShifted(entity)) continue;
            const Vector3d old(record.Get(position));
            // The sum is formed in double precision and narrowed only afterwards. The record's own
            // frame is passed back, so that the shifted position does not look newer than it is.
            record.SetUnmarked(position, ClampToFloats(old + shift), record.GetFrame(position));
        }
    });
}

// The priority offset and the counter of ordered changes go on from their values. That does no
// harm, because new updates start relative to the offset and times only have to differ.
void ChangeStore::Reset() {
    pending_.Clear();
    isRanked_ = false;
    commands_.clear();
    sentEntities_.Clear();
    mentioned_.Clear();
    ended_.Clear();
    missedPackets_ = {};
    inFlight_.clear();
    DropDraft();
}

void ChangeStore::WriteDraft(PayloadWriter& writer, AbsoluteSimulationFrame frame, bool holdOnToCommands) {
    DropDraft();
    // References are cleared before ordered changes are repeated, because the repeats are copied
    // from packets in flight and would otherwise bring cleared references back.
    ClearReferencesToEnded();
    RepeatOrderedChanges();
    RankPending();

    const auto waits = [&](Group group) {
        if (group == Commands) return !holdOnToCommands && draftCommandCount_ < commands_.size();
        return !(group == Existence ? existenceChanges_ : updates_).empty();
    };
    std::array<size_t, GroupCount> written{};
    const auto write = [&](Group group, uint32_t leftFree = 0, size_t maxCount = SIZE_MAX) {
        if (!waits(group)) return;
        writer.LeaveFree(leftFree);
        written[group] += group == Commands ? WriteCommands(maxCount, writer)
                                            : WriteChanges(group == Existence ? existenceChanges_ : updates_, maxCount,
                                                           writer, frame);
        writer.LeaveFree(0);
    };

    // A change that is larger than its group's share would wait forever. So the group that has waited longest writes
    // one change first, without a limit.
    if (const auto longest = std::ranges::max_element(missedPackets_); *longest > 0)
        write(static_cast<Group>(longest - missedPackets_.begin()), 0, 1);
    // With 8000 bits left and all groups waiting, updates reserve 4000 and commands 2000, so
    // creates and destroys may first use 2000. Commands then write until 4000 are left, and
    // updates take what remains.
    const uint32_t forUpdates = waits(Updates) ? writer.RemainingBitBudget() / 2 : 0;
    const uint32_t forCommands = waits(Commands) ? writer.RemainingBitBudget() / 4 : 0;
    write(Existence, forCommands + forUpdates);
    write(Commands, forUpdates);
    write(Updates);
    if (forCommands + forUpdates > 0) write(Existence);  // uses the space that the other groups left
    // Commands were only limited by the share for updates. Without that share, the first pass
    // could already use all the space.
    if (forUpdates > 0) write(Commands);

    // A group counts as passed over only if it still waits and wrote nothing in any pass. Commands
    // that are held on purpose do not wait in this sense, so their count returns to 0.
    for (const Group group : {Existence, Commands, Updates})
        missedPackets_[group] = waits(group) && written[group] == 0 ? missedPackets_[group] + 1 : 0;
}

/// Clears references to destroyed entities, also in flight, because lost changes are sent again. If such a reference
/// has already arrived, the destroy clears it at the peer.
void ChangeStore::ClearReferencesToEnded() {
    if (ended_.IsEmpty()) return;
    VisitUpdates([&](Entity, ComponentChanges& changes) { changes.ClearReferences(ended_); });
    ended_.Clear();
}

void ChangeStore::DropDraft() {
    // WriteChanges has taken the drafted updates off the heaps, so they must be ranked again to be
    // written. After an empty draft, the heaps lack only updates that are too big, which ranking
    // would skip anyway.
    if (!draftEntities_.empty()) isRanked_ = false;
    draftEntities_.clear();
    draftCommandCount_ = 0;
}

size_t ChangeStore::WriteCommands(size_t maxCount, PayloadWriter& writer) {
    // One draft can call this several times, so writing continues after the commands that it
    // already holds.
    const auto waiting = std::span(commands_).subspan(draftCommandCount_);
    const size_t count = WriteMessages(MessageType::Command, waiting.first(std::min(maxCount, waiting.size())), writer);
    draftCommandCount_ += count;
    return count;
}

void ChangeStore::RankPending() {
    if (std::exchange(isRanked_, true)) return;
    existenceChanges_.clear();
    updates_.clear();
    // Stored priorities are compared without heldBackPriority_, because it would add the same to
    // each of them. An awaited create gets half the integer range on top, which puts it first and
    // leaves room for its own priority.
    for (const auto& [entity, update] : pending_) {
        if (update->isTooBig) continue;
        // The peer holds back what refers to an entity that it lacks, and gives the reference up after some seconds.
        const bool isAwaited = update->Operation == EntityOperation::Create && mentioned_.Contains(entity);
        (update->HasExistenceOperation() ? existenceChanges_ : updates_)
            .push_back({update->Priority + (isAwaited ? INT64_MAX / 2 : 0), entity, update.Get()});
    }
    std::ranges::make_heap(existenceChanges_, {}, &Candidate::priority);
    std::ranges::make_heap(updates_, {}, &Candidate::priority);
}

size_t ChangeStore::WriteChanges(Ranking& ranking, size_t maxCount, PayloadWriter& writer,
                                 AbsoluteSimulationFrame frame) {
    EntityUpdateWriter message(writer, frame);
    size_t count = 0;
    while (!ranking.empty() && count < maxCount) {
        const auto& [priority, entity, update] = ranking.front();
        EntityMeta meta{.EntityId = entity,
                        .HasMeta = true,
                        .Operation = update->Operation,
                        .DestroyReason = update->DestroyReason};
        describe_(meta);
        const auto result = message.Write(meta, update->Components);
        // The candidate stays at the top of its heap, so a later pass with more space can try it
        // again.
        if (result == EntityUpdateWriter::Result::PacketIsFull) break;
        if (result == EntityUpdateWriter::Result::Written) {
            // The record may hold only the first part of the changes. The count lets Commit
            // separate them from the rest.
            draftEntities_.push_back({entity, message.WrittenCount()});
            ++count;
        } else {
            // The update stays pending but is no longer ranked until a change to it or a merge
            // with a lost one clears the mark.
            update->isTooBig = true;
        }
        // The names bound above refer to the front element, so they must not be used from here on.
        std::ranges::pop_heap(ranking, {}, &Candidate::priority);
        ranking.pop_back();
    }
    message.End();
    return count;
}

// Moves the drafted updates and commands into a packet in flight. An empty draft also gets an
// entry, since reports are matched to packets by order alone, but it does not raise the priority
// of what waits.
const ChangeStore::SentPacket& ChangeStore::Commit(SequenceId packet) {
    SentPacketHandle sent = packetPool_->Rent();
    sent->id = packet;
    if (!IsDraftEmpty()) {
        for (const auto [entity, changeCount] : draftEntities_) {
            // A listener that was notified of the packet may have dropped the pending update.
            OutgoingUpdateHandle update = pending_.Take(entity);
            if (!update) continue;
            // The update has already been taken out of pending_, so KeepRest gets a fresh one for
            // the remainder. It must run before the lines below, which should see only what this
            // packet really carries.
            KeepRest(entity, *update, changeCount);
            sent->hasOrderedChanges |= update->Components.OrderedUpdateTime != 0;
            update->Components.VisitReferences([&](Entity reference) { Mention(reference); });
            if (update->HasExistenceOperation()) sentEntities_.Add(entity);
            sent->updates.Set(entity, std::move(update));
        }
        const auto end = commands_.begin() + static_cast<ptrdiff_t>(std::min(draftCommandCount_, commands_.size()));
        std::move(commands_.begin(), end, std::back_inserter(sent->commands));
        commands_.erase(commands_.begin(), end);
        heldBackPriority_ += heldBackStep;
        // The ranking may stay valid here, because the drafted updates have already left the
        // heaps. KeepRest clears isRanked_ itself if it queues a remainder.
        draftEntities_.clear();
        draftCommandCount_ = 0;
    }
    inFlight_.push_back(std::move(sent));
    return *inFlight_.back();
}

/// Keeps the changes that did not fit into the record, to send them as an update.
void ChangeStore::KeepRest(Entity entity, OutgoingEntityUpdate& sent, size_t sentCount) {
    if (sent.Components.Count() <= sentCount) return;
    OutgoingEntityUpdate& rest = PendingUpdate(entity);
    rest.Operation = EntityOperation::Update;
    // Components in the remainder may have been in an earlier packet that was reported lost, so
    // their removal must still be sent.
    rest.mayHaveArrived = sent.mayHaveArrived;
    sent.Components.SplitOff(sentCount, rest.Components);
}

ChangeStore::SentPacketHandle ChangeStore::TakeOldestPacket() {
    if (inFlight_.empty()) return {};
    SentPacketHandle packet = std::move(inFlight_.front());
    inFlight_.erase(inFlight_.begin());
    return packet;
}

void ChangeStore::OnDelivered(const SentPacket& packet) {
    for (const auto& [entity, update] : packet.updates) {
        // Newer packets and the waiting update may contain copies of these ordered changes, which need not be repeated
        // any more. If an ordered change did not fit into this record, the next one has it, and keeps its time.
        const uint64_t time = update->Components.OrderedUpdateTime;
        if (time != 0 && update->Components.ContainsOrderedComponent()) {
            const auto unmark = [&, entity = entity](EntityMap<OutgoingUpdateHandle>& updates) {
                OutgoingUpdateHandle* copy = updates.Find(entity);
                // Times only increase, so a different time means that the copy holds another
                // ordered change. That one has not been confirmed and must still be repeated.
                if (copy && (*copy)->Components.OrderedUpdateTime == time) (*copy)->Components.OrderedUpdateTime = 0;
            };
            for (const SentPacketHandle& newer : inFlight_) unmark(newer->updates);
            unmark(pending_);
        }
        if (update->Operation == EntityOperation::Destroy) {
            peer_.Remove(entity);
            sentEntities_.Remove(entity);
        } else {
            peer_.Add(entity, update->Components);
        }
    }
}

// Expects a packet that is no longer in inFlight_, and moves its contents out. Lost commands go
// behind those already waiting, so commands can change their order.
void ChangeStore::OnLost(SentPacket& packet) {
    std::move(packet.commands.begin(), packet.commands.end(), std::back_inserter(commands_));
    for (auto& [entity, lost] : packet.updates) {
        if (lost->Operation == EntityOperation::Destroy) {
            QueueDestroy(entity, lost->DestroyReason, lost->Priority);
        } else if (lost->Operation == EntityOperation::Create) {
            // The create is sent again with the latest state. The updates in newer packets are moved into it, because
            // the peer holds back updates of an unknown entity.
            lost->mayHaveArrived = true;
            for (const SentPacketHandle& newer : inFlight_)
                if (OutgoingUpdateHandle update = newer->updates.Take(entity)) lost->Add(std::move(*update));
            Requeue(entity, std::move(lost));
        } else {
            // If the lost packet set A to 1 and B to 2 and a newer one sets A to 3, only B is sent
            // again. Sending the old A could overwrite the newer value.
            for (const SentPacketHandle& newer : inFlight_)
                if (const OutgoingUpdateHandle* update = newer->updates.Find(entity)) lost->Subtract(**update);
            // Lost destroys were handled above, so the operation can be a destroy here only after
            // Subtract. Such an update must not be queued again.
            if (lost->Operation != EntityOperation::Destroy) Requeue(entity, std::move(lost));
        }
    }
}

void ChangeStore::Requeue(Entity entity, OutgoingUpdateHandle lost) {
    OutgoingUpdateHandle& place = pending_[entity];
    // The waiting update is newer, so it is added to the lost one and not the other way round.
    if (place) lost->Add(std::move(*place));
    lost->isTooBig = false;
    place = std::move(lost);
    isRanked_ = false;
}

// Adds ordered changes that are still unconfirmed to the entity's next record, so that the peer
// gets them together with the newer ones even if an earlier packet is lost. With X = 1 and Y = 2
// in two packets in flight and X = 3 waiting, the next record has X = 3 and Y = 2. Packets are
// visited from oldest to newest, so that later values replace earlier ones.
void ChangeStore::RepeatOrderedChanges() {
    for (const SentPacketHandle& packet : inFlight_) {
        if (!packet->hasOrderedChanges) continue;
        for (const auto& [entity, sent] : packet->updates) {
            if (sent->Components.OrderedUpdateTime == 0) continue;
            if (!sent->Components.ContainsOrderedComponent()) {
                // There were so many removals that the ordered change moved to the next record. Earlier copies of the
                // removed components must not be sent again.
                if (OutgoingUpdateHandle* repeated = repeated_.Find(entity))
                    (*repeated)->Components.Subtract(sent->Components);
                continue;
            }
            const OutgoingUpdateHandle* waiting = pending_.Find(entity);
            // Ordered changes are repeated only along with new changes of the entity. Without any,
            // OnLost brings them back if it is needed.
            if (!waiting || (*waiting)->Components.Count() == 0) continue;
            OutgoingUpdateHandle& repeated = repeated_[entity];
            if (!repeated) repeated = updatePool_->Rent();
            repeated->Components.MergeCopy(sent->Components);
        }
    }
    for (auto& [entity, repeated] : repeated_) {
        // Find cannot fail, because entries in repeated_ were made only for entities with a
        // waiting update, and nothing has been removed since.
        ComponentChanges& waiting = (*pending_.Find(entity))->Components;
        // The waiting changes are the newest, so they are merged last. The swap then puts the
        // result into the pending update, whose operation and priority stay the same.
        repeated->Components.Merge(std::move(waiting));
        std::swap(repeated->Components, waiting);
    }
    repeated_.Clear();
}

int64_t ChangeStore::PriorityOf(Entity entity) const {
    const OutgoingUpdateHandle* update = pending_.Find(entity);
    // Adds the shared offset back, which turns the stored value into the effective priority.
    return update ? (*update)->Priority + heldBackPriority_ : 0;
}

std::string ChangeStore::ToString() const {
    std::string text = "Updates:\n";
    for (const auto& [entity, update] : pending_) text += Format("\tEntity: {0} => {1}\n", entity, *update);
    text += "Commands:\n";
    for (const SerializedEntityMessage& command : commands_) text += Format("\t{0}\n", command.TargetEntity);
    return text + "Inputs:\n";  // the schema has none
}

}  // namespace tessary
