/*
 * Holds one merged update per entity and a list of commands until the resolver allows their
 * release. A flush calls CollectReferences, lets the resolver resolve, then calls TakeUpdates and
 * finally TakeCommands, which regards an entity that is still in the update map as waiting. A
 * destroy is noted on arrival, and the next collection removes references to its entity from the
 * waiting updates.
 */
#include "core/incoming/receive_buffer.h"

#include <algorithm>

#include "schema/definition.h"

namespace tessary {
namespace {

/// Whether the update has to wait for the create of its entity.
bool IsPartial(const IncomingEntityUpdate& update, const ReferenceResolver& resolver) {
    const EntityOperation operation = update.Meta.Operation;
    return operation != EntityOperation::Create && operation != EntityOperation::Destroy &&
           !resolver.IsKnown(update.Entity());
}

/// Returns a sort key: creates, destroys, updates, then records without an operation. Among these, the fewest
/// references come first, then the lowest id, so that an older parent comes before its child.
uint64_t ReleaseOrder(const IncomingEntityUpdate& update) {
    constexpr uint32_t ranks[] = {3, 0, 2, 1};  // indexed by operation
    uint32_t references = 0;
    for (const ComponentRecord& record : update.Components.Updates())
        if (record.HasRefFields()) record.VisitEntityRefs([&](Entity) { ++references; });
    // The rank starts at bit 48 and the number of references at bit 32. A create with two
    // references for index 5, version 1 gets 0x200000501. Without references the low bits stay
    // zero, so such records of the same rank tie, and the sort may leave them in any order.
    const uint64_t rank = ranks[static_cast<size_t>(update.Meta.Operation) & 3];
    return rank << 48 | uint64_t{references} << 32 |
           (references ? uint32_t{update.Entity().Index} << 8 | update.Entity().Version : 0);
}

bool GivesAuthority(const CommandRecord& command) {
    const auto transfer = Definition::TryGetAuthorityTransferCommand(command);
    return transfer && transfer->accepted;
}

}  // namespace

void ReceiveChangeBuffer::AddChange(IncomingUpdateHandle update) {
    const Entity entity = update->Entity();
    if (update->Meta.IsDestroyed()) ended_.Add(entity);
    IncomingUpdateHandle& waiting = updates_[entity];
    if (waiting) {
        waiting->Merge(std::move(*update));
    } else {
        waiting = std::move(update);
    }
}

void ReceiveChangeBuffer::AddCommand(CommandRecord command, DateTime now) {
    commands_.push_back({std::move(command), now + ExpirableMessage::TimeToLive});
}

void ReceiveChangeBuffer::CollectReferences(ReferenceResolver& resolver) {
    for (const auto& [entity, update] : updates_) {
        // Must happen before Add, so that the resolver does not see references to ended entities.
        if (!ended_.IsEmpty()) update->Components.ClearReferences(ended_);
        if (IsPartial(*update, resolver)) {
            resolver.AddPartial(entity);
        } else if (update->Meta.IsDestroyed()) {
            // The references of a destroyed entity's update are not registered, so a missing one
            // cannot hold the destroy back.
            resolver.AddEnded(entity, update->Meta.DestroyReason);
        } else {
            resolver.Add(*update);
        }
    }
    ended_.Clear();
}

void ReceiveChangeBuffer::TakeUpdates(std::vector<IncomingUpdateHandle>& taken, const ReferenceResolver& resolver) {
    size_t waitingCount = 0;
    for (auto& [entity, update] : updates_) {
        if (update->Meta.IsDestroyed() && !resolver.IsKnown(entity)) {
            // The receiver does not know this entity, so it has nothing to destroy. The emptied
            // handle is removed below.
            update.Return();
        } else if (!resolver.IsUnresolvable(entity)) {
            update->releaseOrder = ReleaseOrder(*update);
            taken.push_back(std::move(update));
        } else {
            ++waitingCount;
        }
    }
    if (waitingCount == 0) updates_.Clear();
    // Empty handles must be gone before the next call, because CollectReferences and ShiftOrigin
    // dereference what they find. Going backwards, a removal does not disturb the indexes still to
    // be visited.
    for (size_t i = updates_.Count(); i-- > 0;)
        if (!updates_.At(i).value) updates_.Remove(updates_.At(i).entity);
    std::ranges::sort(taken, {}, [](const IncomingUpdateHandle& update) { return update->releaseOrder; });
}

void ReceiveChangeBuffer::TakeCommands(std::vector<CommandRecord>& taken, const ReferenceResolver& resolver,
                                       DateTime now) {
    for (size_t i = commands_.size(); i-- > 0;) {
        CommandRecord& command = commands_[i].command;
        if (updates_.Contains(command.Entity) && GivesAuthority(command)) continue;
        bool isResolvable = resolver.IsKnownOrResolvable(command.Entity);
        // A reference to a gone entity is nulled in the stored command and no longer blocks it,
        // while one that may still arrive does.
        command.VisitEntityRefs([&](Entity reference) {
            if (!reference.IsValid() || resolver.IsKnownOrResolvable(reference)) return;
            if (resolver.IsGone(reference)) return command.NullEntityRefs(reference);
            isResolvable = false;
        });
        // Expiry matters only while something is missing: a command added at 10 s is dropped at 15
        // s, but is still delivered then if its entities are available.
        if (!isResolvable && !resolver.IsGone(command.Entity) && !commands_[i].HasExpired(now)) continue;
        if (isResolvable) taken.push_back(std::move(command));
        commands_.erase(commands_.begin() + static_cast<ptrdiff_t>(i));
    }
}

void ReceiveChangeBuffer::ShiftOrigin(const Vector3& shift) {
    // The delta is the sender's origin minus the receiver's, so moving the receiver by +10 lowers
    // it by 10.
    for (const auto& [entity, update] : updates_) update->Components.FloatingOriginDelta -= shift;
}

void ReceiveChangeBuffer::Clear() {
    updates_.Clear();
    commands_.clear();
    ended_.Clear();
}

}  // namespace tessary
