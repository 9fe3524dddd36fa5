/*
 * Checks authority operations on the entities of one bridge and sends those that pass through the
 * client. A local call runs through a series of refusals, each of which returns false before
 * anything is sent. Requests from other peers come in through a client event, are decided by the
 * object's transfer setting or its handler, and are answered with a transfer message that carries
 * the decision. When this peer gives state away, the object's pending changes are sent before the
 * transfer. AbandonAuthority builds on TransferAuthority, and Adopt is the way to ask for an
 * orphan.
 */
#include "toolkit/entities/authority_manager.h"

#include "core/client_core.h"
#include "engine/engine.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {

AuthorityManager::AuthorityManager(TessaryBridge& bridge)
    : bridge_(bridge), client_(*bridge.Client()), logger_(bridge.Logger().With<AuthorityManager>()) {
    subscriptions_.Listen(client_.OnAuthorityRequested,
                          std::bind_front(&AuthorityManager::HandleAuthorityRequest, this));
    subscriptions_.Listen(client_.OnAuthorityRequestRejected, [this](const AuthorityRequestRejection& rejection) {
        // The entity may have no object here, in which case nobody is told about the rejection.
        if (const auto sync = bridge_.EntityIdToTessarySync(rejection.EntityID))
            sync->RaiseOnAuthorityRequestRejected(rejection.AuthorityType);
    });
    subscriptions_.Listen(client_.OnAuthorityTransferred, [this](Entity entity) {
        if (const auto sync = bridge_.EntityIdToTessarySync(entity)) sync->RaiseOnAuthorityTranferred();
    });
}

bool AuthorityManager::RequestAuthority(State state, AuthorityType type) {
    if (!AssertNetworkEntityState(state)) return false;
    const auto refuse = std::bind_front(&AuthorityManager::Refuse, this, Warning::ToolkitAuthorityManagerRequest);
    const TessarySync& sync = *state->Sync;
    // ServerSideWithClientInput is exempt from the transfer setting: its requests are sent even if
    // the object is NotTransferable.
    if (type == AuthorityType::None) return refuse(*state, "cannot request authority of type None.");
    if (sync.simulationType != SimulationType::ServerSideWithClientInput &&
        sync.authorityTransferType == AuthorityTransferType::NotTransferable)
        return refuse(*state, "is NotTransferable, this authority request will be cancelled.");
    // Only an equal type is refused. A peer that holds one type may still request a different one.
    if (type == state->AuthorityType.Value())
        return refuse(
            *state,
            Format("already has requested authority type ({0}), this authority request will be cancelled.", type));
    if (state->IsOrphaned)
        return refuse(*state, "cannot request authority over an orphaned entity. Please use Adopt instead.");
    // True means only that the request was sent. The outcome arrives later through the events that
    // the constructor subscribes to.
    client_.SendAuthorityRequest(state->EntityID, type);
    return true;
}

bool AuthorityManager::TransferAuthority(State state, ClientID clientId, AuthorityType type) {
    if (!AssertNetworkEntityState(state)) return false;
    constexpr Warning event = Warning::ToolkitAuthorityManagerTransfer;
    TessarySync& sync = *state->Sync;
    const AuthorityType held = state->AuthorityType.Value();
    if (sync.authorityTransferType == AuthorityTransferType::NotTransferable)
        return Refuse(event, *state, "is NotTransferable, this authority transfer request will be cancelled.");
    if (state->IsMyClientConnection())
        return Refuse(event, *state, "is the client connection, this authority transfer request will be cancelled.");
    if (state->IsOrphaned) {
        logger_.Warning(
            event,
            Format("Cannot transfer {0} because it is orphaned and you do not have authority over it.", sync.Name()),
            {{"gameObject", sync.GetObject().AsLogContext()}});
        return false;
    }
    // A type of None is turned down without a message, too.
    if (type == AuthorityType::None || !CanTransfer(held, type)) return false;
    // Naming this peer as the receiver is refused only if it already holds what would be
    // transferred, since nothing would change.
    if (clientId == client_.ClientID() && Contains(held, type)) {
        logger_.Warning(event,
                        "Attempting to transfer authority to self, this authority transfer request will be cancelled.",
                        {{"localAuthority", held}, {"transferredAuthority", type}});
        return false;
    }
    // Must come before the transfer, after which this peer may no longer be entitled to send its
    // changes.
    if (ControlsState(held)) sync.Updater().SendAllBeforeTransfer();
    return client_.SendAuthorityTransfer(state->EntityID, clientId, true, type);
}

bool AuthorityManager::AbandonAuthority(State state) {
    if (!AssertNetworkEntityState(state)) return false;
    constexpr Warning event = Warning::ToolkitAuthorityAbandon;
    const AuthorityType held = state->AuthorityType.Value();
    if (!state->Sync->IsPersistent())
        return Refuse(event, *state, "is not persistent, this abandon authority request will be cancelled.");
    if (held == AuthorityType::Input) return Refuse(event, *state, "cannot abandon just input authority.");
    // Passes on exactly what is held. The checks of TransferAuthority apply as well, so an entity
    // that is already orphaned is refused there.
    if (!TransferAuthority(state, ClientID::Server, held)) return false;
    // Set only once the transfer was sent, and without waiting for the server. Later updates
    // overwrite it with the flag that they carry.
    state->IsOrphaned = true;
    StampAdoptionTime(*state);
    return true;
}

bool AuthorityManager::Adopt(State state) {
    if (!AssertNetworkEntityState(state)) return false;
    if (!state->IsOrphaned)
        return Refuse(Warning::ToolkitAuthorityAdopt, *state, "cannot be adopted because it is not orphaned.");
    // IsOrphaned stays set here. It changes when an update for the entity reports a new value.
    StampAdoptionTime(*state);
    client_.SendAdoptOrphanRequest(state->EntityID);
    return true;
}

bool AuthorityManager::IsAcceptingAuthorityTransferRequest(const NetworkEntityState& state, ClientID requester,
                                                           AuthorityType type) {
    // Comes before the transfer setting, so even Stealing cannot take a peer's own client
    // connection.
    if (state.IsMyClientConnection()) return false;
    switch (const AuthorityTransferType transfer = state.Sync->authorityTransferType) {
        case AuthorityTransferType::NotTransferable:
            return false;
        case AuthorityTransferType::Request:
            return state.Sync->RaiseOnAuthorityRequested(requester, type);
        case AuthorityTransferType::Stealing:
            return true;
        default:
            throw ArgumentException(Format("Unexpected AuthorityTransferType: {0}", transfer));
    }
}

void AuthorityManager::HandleAuthorityRequest(const AuthorityRequest& request) {
    // The shared pointer keeps the state alive while the handler runs, even if that unbinds the
    // object.
    const State state = bridge_.GetNetworkEntityStateForEntity(request.EntityID);
    if (!state) return;
    // Refuse if the object is about to be destroyed: it would remain on the requester, but not on this peer.
    const bool isAccepted = !state->Sync->GetObject().IsDoomed() &&
                            IsAcceptingAuthorityTransferRequest(*state, request.RequesterID, request.AuthorityType);
    if (bridge_.GetNetworkEntityStateForEntity(request.EntityID) != state) return;  // a handler has unbound the object
    if (isAccepted) state->Sync->Updater().SendAllBeforeTransfer();
    // A refusal is sent as well, with isAccepted false, so that the requester gets an answer.
    client_.SendAuthorityTransfer(request.EntityID, request.RequesterID, isAccepted, request.AuthorityType);
}

bool AuthorityManager::AssertNetworkEntityState(const State& state) const {
    // The operations dereference Sync without another test. It can be null although the state
    // exists, once the object is destroyed.
    if (state && state->Sync) return true;
    logger_.Error(Error::ToolkitAuthorityNullState);
    return false;
}

bool AuthorityManager::Refuse(Warning event, const NetworkEntityState& state, std::string_view reason) const {
    logger_.Warning(event, Format("entityID: {0} {1}", state.EntityID, reason));
    return false;
}

// Used for abandoning as well as adopting, so the field holds the time of whichever came last.
void AuthorityManager::StampAdoptionTime(NetworkEntityState& state) const {
    state.LastTimeRequestedOrphanAdoption = static_cast<float>(bridge_.GetEngine().clock.UnscaledTime());
}

}  // namespace tessary
