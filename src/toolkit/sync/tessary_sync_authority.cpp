/*
 * Passes requests for authority over a networked object to the bridge's authority manager, and
 * turns a completed change into effects for game code. OnAuthorityChanged works out which rights
 * were gained and lost, lets the updater react, then raises events, runs the component actions and
 * adjusts the object's name. Since listeners can change authority again or end the binding, the
 * later steps test the current state before they act. The validation methods correct or report
 * settings that don't fit together.
 */
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/entities/authority_manager.h"
#include "toolkit/input/tessary_input.h"
#include "toolkit/sync/component_actions.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_sync.h"

// How a networked object requests and transfers authority, and reports changes of it to game code.
namespace tessary {
namespace {

/// Returns the name of the action's class description, or the C++ name if game code created an action without one.
std::string_view ActionName(const std::type_info& type) try {
    return engine::FindRecordClass(type).fullName;
} catch (const InvalidOperationException&) {
    return TypeName(type);
}

}  // namespace

// Logs the missing bridge once for the four callers below, which return false when they get null.
AuthorityManager* TessarySync::AuthorityOrLog() const {
    if (bridge_) return bridge_->AuthorityManager();
    GetLogger().Error(Error::ToolkitAuthorityNullState);
    return nullptr;
}

bool TessarySync::RequestAuthority(AuthorityType type) {
    AuthorityManager* const manager = AuthorityOrLog();
    return manager && manager->RequestAuthority(state_, type);
}

bool TessarySync::TransferAuthority(ClientID clientId, AuthorityType type) {
    AuthorityManager* const manager = AuthorityOrLog();
    return manager && manager->TransferAuthority(state_, clientId, type);
}

bool TessarySync::AbandonAuthority() {
    AuthorityManager* const manager = AuthorityOrLog();
    return manager && manager->AbandonAuthority(state_);
}

bool TessarySync::Adopt() {
    AuthorityManager* const manager = AuthorityOrLog();
    return manager && manager->Adopt(state_);
}

void TessarySync::OnAuthorityChanged(AuthorityType before, AuthorityType now) {
    if (before == now)
        GetLogger().Error(Error::ToolkitSyncOnAuthoritySameAuthority, Name() + " tried to set the same authority type",
                          {{"authorityType", before}});
    // The types are combined as bit sets. If before is binary 01 and now is 11, gained is 11 & ~01
    // = 10 and lost is 01 & ~11 = 00. Equal types leave both at zero.
    const auto bits = [](AuthorityType type) { return static_cast<uint8_t>(type); };
    const auto gained = static_cast<AuthorityType>(bits(now) & ~bits(before));
    const auto lost = static_cast<AuthorityType>(bits(before) & ~bits(now));

    // Game code called from here on may end the binding, so each event step, and the renaming,
    // first asks whether it is still the same one.
    const Epoch::Watch binding(binding_);
    if (ControlsState(gained)) updater_->OnStateGained();
    // An owner's callbacks do not run later, so those for the last received values run now.
    if (ControlsState(gained) && !binding.HasEnded()) updater_->Members().InvokeCallbacks();
    if (ControlsState(lost)) updater_->OnStateLost();
    if (!binding.HasEnded()) OnBecomesAuthority(ControlsState(gained), ControlsInput(gained));
    if (!binding.HasEnded()) OnBecomesRemote(ControlsState(lost), ControlsInput(lost));
    if (!binding.HasEnded()) ApplyNetworkPrefix();
}

// A listener may transfer the authority at once. Events that are no longer true are then not raised.

void TessarySync::OnBecomesAuthority(bool state, bool input) {
    // The authority is read again because an earlier listener may have passed it on. If a listener
    // of OnStateAuthority does so, RunComponentActions stops at its loop condition but still
    // returns true, and the input event is then judged separately.
    if (state && HasStateAuthority() && !(Notify(OnStateAuthority, "OnStateAuthority") && RunComponentActions(true)))
        return;
    if (input && HasInputAuthority()) Notify(OnInputAuthority, "OnInputAuthority");
}

void TessarySync::OnBecomesRemote(bool state, bool input) {
    if (state && !HasStateAuthority() && !(Notify(OnStateRemote, "OnStateRemote") && RunComponentActions(false)))
        return;
    if (!input || HasInputAuthority()) return;
    // The buffer is handed over before the event, so listeners of OnInputRemote find that step
    // done. An object may have no input component, or one without a buffer.
    if (input_ && input_->Buffer()) input_->Buffer()->HandOver();
    Notify(OnInputRemote, "OnInputRemote");
}

// Returns false only if the binding ended. A loop cut short by a reversed authority still returns
// true, so the caller goes on to the input events.
bool TessarySync::RunComponentActions(bool hasAuthority) {
    const Epoch::Watch binding(binding_);
    // Switching a component runs game code, which may reverse the change of authority. The actions of the later change
    // have then run already and must win, so the loop ends.
    for (size_t i = 0; i < componentActions.size() && HasStateAuthority() == hasAuthority; ++i) {
        // The list is read by index and its size is checked on each pass, because an action runs
        // game code that may change the list.
        ComponentAction* const action = componentActions[i].get();
        if (!action)
            GetLogger().Warning(Warning::ToolkitSyncComponentActionNull,
                                Format("Component action is null, please check the actions on '{0}'.", Name()));
        if (!action || !action->component) continue;
        // The type is taken before the call, since the handler could remove its own action and the
        // error message must not read a destroyed object.
        const std::type_info& type = typeid(*action);
        try {
            if (hasAuthority)
                action->OnAuthority();
            else
                action->OnRemote();
        } catch (...) {
            // A throwing action is only logged, and the loop goes on to the next one.
            GetLogger().Error(
                Error::ToolkitSyncComponentActionException,
                Format("{0}.{1} {2}", ActionName(type),
                       hasAuthority ? "OnAuthority exception in handler" : "OnRemote exception in handler:",
                       *CurrentException()));
        }
        if (binding.HasEnded()) return false;
    }
    return true;
}

// A handler that throws counts as a refusal: the exception is logged and the requester doesn't get
// the authority.
bool TessarySync::RaiseOnAuthorityRequested(ClientID requester, AuthorityType type) {
    try {
        return OnAuthorityRequested.Ask(approveAuthorityTransferRequests, requester, type, *this);
    } catch (...) {
        LogException("OnAuthorityRequested", *CurrentException());
        return false;
    }
}

void TessarySync::RaiseOnAuthorityRequestRejected(AuthorityType type) {
    Notify(OnAuthorityRequestRejected, "OnAuthorityRequestRejected", type);
}

void TessarySync::RaiseOnAuthorityTranferred() { Notify(OnAuthTransferComplete, "OnAuthTransferComplete"); }

// Client connections follow their own rules and skip the rest. For other objects, only
// NotTransferable is replaced, and only if the object takes client input or is persistent. If both
// hold, the message names the input mode.
void TessarySync::ValidateSyncProperties() {
    if (state_->IsMyClientConnection()) return ValidateClientConnection();
    const bool takesInput = simulationType == SimulationType::ServerSideWithClientInput;
    if (authorityTransferType != AuthorityTransferType::NotTransferable || !(takesInput || IsPersistent())) return;
    GetLogger().Warning(Warning::ToolkitSyncValidateTransferType,
                        Format("NotTransferable is not supported {0}. Forcing to Stealing",
                               takesInput ? "in ServerSideWithClientInput mode" : "when lifetime is Persistent"));
    authorityTransferType = AuthorityTransferType::Stealing;
}

void TessarySync::ValidateClientConnection() {
    const engine::Scene& scene = GetObject().GetScene();
    Logger logger = GetLogger();
    logger.WithArg("name", Name()).WithArg("scene", scene.IsValid() ? scene.Name() : "None");
    // Logs and overwrites a setting that differs from the one allowed, and leaves a matching one
    // untouched without a message. The simulation type below doesn't go through it: a wrong one is
    // reported but kept.
    const auto force = [&]<class Setting>(Warning event, Setting& setting, Setting allowed) {
        if (setting == allowed) return;
        logger.Warning(event, Format("Client connection prefabs should not be {0}, forcing to {1}", setting, allowed));
        setting = allowed;
    };
    force(Warning::ToolkitSyncValidateTransferType, authorityTransferType, AuthorityTransferType::NotTransferable);
    if (simulationType == SimulationType::ServerSideWithClientInput)
        logger.Error(Error::ToolkitSyncValidateSimulationType,
                     Format("Client connection prefabs should not be {0}", simulationType));
    force(Warning::ToolkitSyncValidateLifetimeType, lifetimeType, LifetimeType::SessionBased);
}

void TessarySync::ApplyNetworkPrefix() {
    // An empty prefix must stop here: it would be found at every position, and erasing nothing
    // would keep the loop below from ending.
    if (!bridge_ || bridge_->networkPrefix.empty()) return;
    const std::string& prefix = bridge_->networkPrefix;
    const bool hasPrefix = Name().find(prefix) != std::string::npos;
    // The prefix marks objects without state authority. If it is present without authority, or
    // absent with it, the name is already right.
    if (hasPrefix != HasStateAuthority()) return;
    if (!hasPrefix) return GetObject().SetName(prefix + Name());
    std::string name = Name();
    // Removes each occurrence, not just a leading one. With the prefix "R-", "R-Box R-1" becomes
    // "Box R-1" and then "Box 1".
    for (size_t at = 0; (at = name.find(prefix, at)) != std::string::npos;) name.erase(at, prefix.size());
    GetObject().SetName(std::move(name));
}

}  // namespace tessary
