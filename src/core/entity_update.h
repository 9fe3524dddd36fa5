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
    /// What all the earlier records that were merged into this one said the receiver has.
    AuthorityType earlierAuthority = AuthorityType::Full;
    uint64_t releaseOrder = 0;  ///< among the updates that ReceiveChangeBuffer releases together

    /// What the receiver has according to each of the records, without a break.
    AuthorityType UnbrokenAuthority() const;
    tessary::Entity Entity() const { return Meta.EntityId; }
    /// A newer position brings its FloatingOriginDelta along.
    void Merge(IncomingEntityUpdate&& newer);
    void ResetState();
    std::string ToString() const;
};

/// An update of one entity that waits to be sent, or that a packet in flight carries.
struct OutgoingEntityUpdate {
    EntityOperation Operation = EntityOperation::Unknown;
    tessary::DestroyReason DestroyReason = DestroyReason::ClientDestroy;
    int64_t Priority = 0;  ///< the highest goes first
    /// It is too big for any packet. It stays pending until it changes, and does not block other updates.
    bool isTooBig = false;
    /// It holds updates that followed a lost create and may wait at the peer for the next one.
    bool mayHaveArrived = false;
    ComponentChanges Components;

    bool HasExistenceOperation() const {
        return Operation == EntityOperation::Create || Operation == EntityOperation::Destroy;
    }
    /// Folds a later update into this one. A destroy wins, a create stays one.
    void Add(OutgoingEntityUpdate&& newer);
    /// Takes out what a newer packet carries anyway.
    void Subtract(const OutgoingEntityUpdate& sent);
    void ResetState();
    std::string ToString() const;
};

/// Updates come from pools, with the memory of their lists, so that a steady flow of changes allocates nothing.
using IncomingUpdateHandle = Pooled<IncomingEntityUpdate>;
using OutgoingUpdateHandle = Pooled<OutgoingEntityUpdate>;
template <class Update>
std::shared_ptr<Pool<Update>> MakeUpdatePool() {
    return Pool<Update>::Builder([] { return std::make_unique<Update>(); }).Prefill(0).WithReusables().Build();
}

}  // namespace tessary
