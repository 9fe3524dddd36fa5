#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "core/component_changes.h"
#include "core/entity_meta.h"
#include "foundation/pool.h"

/// The incoming and outgoing updates of a single entity.
namespace tessary {

/// A received update of one entity.
struct IncomingEntityUpdate {
    EntityMeta Meta;
    ComponentChanges Components;
    /// The authority that the receiver had in all earlier records that were merged into this one.
    AuthorityType earlierAuthority = AuthorityType::Full;
    uint64_t releaseOrder = 0;  ///< sort key among the updates that ReceiveChangeBuffer releases together

    /// Returns the authority that the receiver has in every one of the merged records.
    AuthorityType UnbrokenAuthority() const;
    tessary::Entity Entity() const { return Meta.EntityId; }
    /// Merges a newer update into this one. If it contains a position, also takes its FloatingOriginDelta.
    void Merge(IncomingEntityUpdate&& newer);
    void ResetState();
    std::string ToString() const;
};

/// An update of one entity that is waiting to be sent or is in flight.
struct OutgoingEntityUpdate {
    EntityOperation Operation = EntityOperation::Unknown;
    tessary::DestroyReason DestroyReason = DestroyReason::ClientDestroy;
    int64_t Priority = 0;  ///< the highest is sent first
    /// Whether it is too big for any packet. It then stays pending until it changes, and does not block other updates.
    bool isTooBig = false;
    /// Whether it contains updates that were sent after a lost create. The peer may have received them and be waiting
    /// for the next create.
    bool mayHaveArrived = false;
    ComponentChanges Components;

    bool HasExistenceOperation() const {
        return Operation == EntityOperation::Create || Operation == EntityOperation::Destroy;
    }
    /// Merges a newer update into this one. A destroy replaces everything else, and a create remains a create.
    void Add(OutgoingEntityUpdate&& newer);
    /// Removes the changes that a newer packet already contains.
    void Subtract(const OutgoingEntityUpdate& sent);
    void ResetState();
    std::string ToString() const;
};

/// Updates are pooled and keep the memory of their lists, so that a steady flow of changes allocates nothing.
using IncomingUpdateHandle = Pooled<IncomingEntityUpdate>;
using OutgoingUpdateHandle = Pooled<OutgoingEntityUpdate>;
/// Returns the pool that all connections of this thread share, so that a server with many clients reuses memory that is
/// still in its caches. A connection stays on its thread.
template <class Update>
const std::shared_ptr<Pool<Update>>& UpdatePool() {
    thread_local const std::shared_ptr<Pool<Update>> pool =
        Pool<Update>::Builder([] { return std::make_unique<Update>(); }).Prefill(0).WithReusables().Build();
    return pool;
}

}  // namespace tessary
