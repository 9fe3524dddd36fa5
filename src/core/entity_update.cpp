/*
 * Combines successive updates of one entity into one, for received and for outgoing data. Merge
 * and Add fold in a newer update, and Subtract takes out what another update covers; both sides
 * leave the work on single components to ComponentChanges. When Merge or Add ends in a destroy,
 * the components gathered so far are cleared.
 */
#include "core/entity_update.h"

#include "foundation/text.h"
#include "schema/registry.h"

namespace tessary {

AuthorityType IncomingEntityUpdate::UnbrokenAuthority() const {
    return GetAuthorityType(Meta.HasStateAuthority && ControlsState(earlierAuthority),
                            Meta.HasInputAuthority && ControlsInput(earlierAuthority));
}

void IncomingEntityUpdate::Merge(IncomingEntityUpdate&& newer) {
    // Must run before Meta is replaced. Headers with full, no and again full authority leave none
    // here, so the gap stays known although the latest header grants everything.
    earlierAuthority = UnbrokenAuthority();
    const EntityOperation operation = tessary::Merge(Meta.Operation, newer.Meta.Operation);
    Meta = newer.Meta;
    Meta.Operation = operation;
    if (Meta.IsDestroyed()) {
        Components.ResetState();
    } else {
        // Merging components keeps the older vector, so it is replaced here, but only if a newer
        // position comes with it.
        if (newer.Components.Find(FindComponent("WorldPosition").id))
            Components.FloatingOriginDelta = newer.Components.FloatingOriginDelta;
        Components.Merge(std::move(newer.Components));
    }
}

void IncomingEntityUpdate::ResetState() {
    Meta = {};
    earlierAuthority = AuthorityType::Full;
    Components.ResetState();
}

std::string IncomingEntityUpdate::ToString() const {
    return Format("Meta: [{0}], Components: [{1}]", Meta, Components);
}

void OutgoingEntityUpdate::Add(OutgoingEntityUpdate&& newer) {
    isTooBig = false;
    // A destroy is final, so later changes are ignored.
    if (Operation == EntityOperation::Destroy) return;
    if (newer.Operation == EntityOperation::Destroy) {
        Operation = newer.Operation;
        DestroyReason = newer.DestroyReason;
        Components.ResetState();
        return;
    }
    mayHaveArrived |= newer.mayHaveArrived;
    Components.Merge(std::move(newer.Components));
    // An added update does not change the operation, so a pending create stays a create.
    if (newer.Operation == EntityOperation::Create) Operation = newer.Operation;
}

void OutgoingEntityUpdate::Subtract(const OutgoingEntityUpdate& sent) {
    isTooBig = false;
    if (Operation == EntityOperation::Destroy) return;
    if (sent.Operation == EntityOperation::Destroy) {
        Operation = sent.Operation;
        return;
    }
    Components.Subtract(sent.Components);
}

void OutgoingEntityUpdate::ResetState() {
    Operation = EntityOperation::Unknown;
    DestroyReason = DestroyReason::ClientDestroy;
    Priority = 0;
    isTooBig = mayHaveArrived = false;
    Components.ResetState();
}

std::string OutgoingEntityUpdate::ToString() const {
    return Format("Op: {0} Prio: {1} Comps: {2}", Operation, Priority, Components);
}

}  // namespace tessary
