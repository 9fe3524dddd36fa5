/*
 * Moves an object through two nested relations: membership in a bridge, and within it the binding
 * to an entity state. OnEnabled joins the bridge and, if that is connected, binds through
 * HandleConnected. The way out starts either at the object, in OnDisabled and OnDestroyed, or at
 * its entity, in HandleNetworkedDestruction. Listeners run in the middle of these steps and may
 * bind or unbind the object, so the steps watch the binding_ epoch and stop once it has ended.
 * lastBridge_ stays set after bridge_ is cleared, so that late cleanup still reaches the managers.
 */
#include "toolkit/sync/tessary_sync.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "foundation/random.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/entities/entities_manager.h"
#include "toolkit/entities/uniqueness_manager.h"
#include "toolkit/input/tessary_input.h"
#include "toolkit/shared_instances.h"
#include "toolkit/sync/component_actions.h"
#include "toolkit/sync/prefab_sync_group.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/templates/sync_config.h"

// The lifetime of a networked object: how it joins its bridge, binds to an entity and leaves both.
namespace tessary {
namespace {

engine::Routine ReleaseInNextFrame(engine::Ref<TessarySync> sync) {
    co_await engine::NextFrame();
    // The object may have been destroyed during the wait, which empties the reference.
    if (sync) sync->ReleaseInstance();
}

struct Descendant {
    engine::Ref<TessarySync> sync;
    bool isDirect;  ///< whether no object with an entity is between it and the ancestor
};

/// Finds the networked objects below a parent. Usually finds only the direct ones, because each of them handles its own
/// descendants later. The search continues below the children of a group, which may be nested. An inactive object
/// counts only if it still has an entity, like that of a hidden player.
void FindDescendants(const engine::Transform& parent, bool isDirect, bool findsAll, std::vector<Descendant>& found) {
    for (const engine::Ref<engine::Transform>& child : parent.Children()) {
        const engine::Ref<TessarySync> sync = child->GetObject().Get<TessarySync>();
        const bool hasEntity = sync && sync->IsSynchronizedWithNetwork();
        if (sync && (hasEntity || child->GetObject().IsActive())) found.push_back({sync, isDirect});
        // An object with an entity ends directness for what is below it, while one without passes
        // it on. For A > B > C, all with entities, a search from A finds only B as direct; with
        // findsAll it also finds C, as not direct.
        const bool staysDirect = isDirect && !hasEntity;
        if (staysDirect || findsAll || (sync && sync->IsChildFromSyncGroup()))
            FindDescendants(*child, staysDirect, findsAll, found);
    }
}

}  // namespace

const engine::ClassInfo& TessarySync::Class() {
    using Sync = TessarySync;
    static const engine::ClassInfo info =
        engine::Describe<Sync, Component>("Tessary.Toolkit.TessarySync")
            .ExecutionOrder(-900)
            .OnePerObject()
            .Field<&Sync::tessarySyncConfig>("tessarySyncConfig")
            .Field<&Sync::interpolationLocation_>("interpolationLocation")
            .Field<&Sync::simulationType>("simulationType")
            .Field<&Sync::authorityTransferType>("authorityTransferType")
            .Field<&Sync::approveAuthorityTransferRequests>("approveAuthorityTransferRequests")
            .Field<&Sync::lifetimeType>("lifetimeType")
            .Field<&Sync::orphanedBehavior>("orphanedBehavior")
            .Field<&Sync::uniquenessType>("uniquenessType")
            .Field<&Sync::replacementStrategy>("replacementStrategy")
            .Field<&Sync::unsyncedNetworkEntityPriority>("unsyncedNetworkEntityPriority")
            .Field<&Sync::scenePrefabInstanceUUID>("scenePrefabInstanceUUID")
            .Field<&Sync::tessaryUUID_>("tessaryUUID")
            .Field<&Sync::preserveChildren>("preserveChildren")
            .Field<&Sync::floatingOriginMode>("floatingOriginMode")
            .Field<&Sync::floatingOriginParentedMode>("floatingOriginParentedMode")
            .Field<&Sync::tessaryTag>("tessaryTag")
            .Property<&Sync::TessaryPosition, &Sync::SetTessaryPosition>("tessaryPosition")
            .Mark(PlacementPart::Position)
            .Property<&Sync::TessaryRotation, &Sync::SetTessaryRotation>("tessaryRotation")
            .Mark(PlacementPart::Rotation)
            .Property<&Sync::TessaryLocalScale, &Sync::SetTessaryLocalScale>("tessaryLocalScale")
            .Mark(PlacementPart::Scale)
            .Field<&Sync::RigidbodyUpdateMode>("RigidbodyUpdateMode")
            .Field<&Sync::bindings>("bindings")
            .Field<&Sync::usingReflection>("usingReflection")
            .Field<&Sync::bakedScriptType>("bakedScriptType")
            .Field<&Sync::archetype>("archetype")
            .Field<&Sync::componentActions>("componentActions")
            .Field<&Sync::OnConnectedEntityChanged>("OnConnectedEntityChanged")
            .Field<&Sync::OnRigidbody3DPositionUpdate>("OnRigidbody3DPositionUpdate")
            .Field<&Sync::OnRigidbody3DRotationUpdate>("OnRigidbody3DRotationUpdate")
            .Field<&Sync::OnRigidbody2DPositionUpdate>("OnRigidbody2DPositionUpdate")
            .Field<&Sync::OnRigidbody2DRotationUpdate>("OnRigidbody2DRotationUpdate")
            .Field<&Sync::onBeforeNetworkedInstantiation>("onBeforeNetworkedInstantiation")
            .Field<&Sync::onNetworkedInstantiation>("onNetworkedInstantiation")
            .Field<&Sync::onNetworkedDestruction>("onNetworkedDestruction")
            .Field<&Sync::OnStateAuthority>("OnStateAuthority")
            .Field<&Sync::OnInputAuthority>("OnInputAuthority")
            .Field<&Sync::OnStateRemote>("OnStateRemote")
            .Field<&Sync::OnInputRemote>("OnInputRemote")
            .Field<&Sync::OnInputSimulatorConnected>("OnInputSimulatorConnected")
            .Field<&Sync::OnAuthorityRequestRejected>("OnAuthorityRequestRejected")
            .Field<&Sync::OnAuthTransferComplete>("OnAuthTransferComplete");
    return info;
}

TessarySync::TessarySync() : updater_(std::make_unique<TessarySyncUpdater>(*this)) {}
// Defined here because the header only declares TessarySyncUpdater, and unique_ptr needs the
// complete type to delete it.
TessarySync::~TessarySync() = default;

const std::string& TessarySync::AssetId() const {
    // The method returns a reference, so the empty id needs storage that outlives the call.
    static const std::string none;
    return tessarySyncConfig ? tessarySyncConfig->ID() : none;
}

// An object without a config counts as included, so only a config can keep it from waking and
// joining a bridge.
bool TessarySync::IsIncludedInSchema() const { return !tessarySyncConfig || tessarySyncConfig->IncludeInSchema; }

void TessarySync::SetManualUniqueId(const std::string& uniqueId) {
    if (uniqueId == tessaryUUID_) return;
    // Must come before the assignment, because it reports the old id. The early return above keeps
    // an unchanged id registered.
    ForgetUniqueId();
    tessaryUUID_ = uniqueId;
}

void TessarySync::ForgetUniqueId() {
    // Uses lastBridge_ because OnDestroyed usually gets here after OnDisabled has already cleared
    // bridge_.
    if (lastBridge_) lastBridge_->UniquenessManager()->OnUniqueObjectDestroyed(*this, tessaryUUID_);
}

void TessarySync::RegisterUniqueId(std::string uniqueId) {
    if (!bridge_) return GetLogger().Error(Error::ToolkitSyncInvalidBridge, "Local bridge is null for " + Name());
    bridge_->UniquenessManager()->RegisterUniqueId(std::move(uniqueId));
}

void TessarySync::SetInterpolationLocationConfig(InterpolationLoop loop) {
    interpolationLocation_ = loop;
    if (bridge_) bridge_->EntitiesManager()->UpdateInterpolationLoopConfig(*this);
}

TessarySync::Self TessarySync::GetInstance(const SpawnPlace& place) {
    return tessarySyncConfig->GetInstanceOf(*this, place);
}

void TessarySync::ReleaseInstance() { tessarySyncConfig->ReleaseInstance(*this); }

Logger TessarySync::GetLogger() const {
    Logger logger = lastBridge_ ? lastBridge_->Logger().With<TessarySync>() : Log::GetLogger<TessarySync>();
    return logger.WithArg("context", AsLogContext());
}

void TessarySync::LogException(std::string_view function, const Exception& exception) const {
    GetLogger().Error(Error::ToolkitSyncException, {{"function", function}, {"exception", exception}});
}

// Enabling and binding.

void TessarySync::OnWake() {
    if (!IsIncludedInSchema()) return;
    if (tessaryUUID_.empty()) tessaryUUID_ = scenePrefabInstanceUUID;
    WakeMembers();
}

void TessarySync::OnEnabled() {
    // A connection keeps its bridge and entity while it is inactive, so there is nothing to join
    // again.
    if (IsClientConnection() || !IsIncludedInSchema()) return;
    if (!destroyRoutine_.IsDone()) return;  // its entity was destroyed, and it is released in the next frame
    updater_->Members().Activate(usingReflection);
    ConnectToBridge();
    if (bridge_ && bridge_->IsConnected()) {
        HandleConnected();
        // Binding can deactivate the object, either by the answer of the entities manager or
        // through a listener.
        if (!IsActive()) return;
    }
    // Without an entity both values are true, so an object on an unconnected bridge starts with
    // full authority. An object that was just bound has already been through this in BindToEntity.
    OnBecomesAuthority(HasStateAuthority(), HasInputAuthority());
}

void TessarySync::ConnectToBridge() {
    // Cleared even if the bridge is already set: HandleNetworkedDestruction takes a cleared tag as
    // the sign that a listener has enabled the object again, and then doesn't release it.
    updater_->TaggedForNetworkedDestruction = false;
    if (bridge_) return;
    const TessaryBridgeStore& store = GetEngine().Get<TessaryBridgeStore>();
    // A custom resolver replaces the lookup by scene entirely, even if it returns null.
    const auto bridge =
        store.syncBridgeResolve ? store.syncBridgeResolve(*this) : store.TryGetBridge(GetObject().GetScene());
    if (!bridge || !bridge->IsReady()) return SetEnabled(false);

    // The old bridge must forget the id before lastBridge_ is overwritten, since ForgetUniqueId
    // reaches it only through that member.
    if (bridge != lastBridge_) ForgetUniqueId();
    bridge_ = lastBridge_ = bridge;
    bridge_->objects.Add(*this, placeAtBridge_);
    if (!IsUnique()) return;
    // For a unique object, an id from the uniqueness manager wins, then the id it already has, for
    // example from the scene, and only if both are empty does it get a new one.
    if (const std::string id = bridge_->UniquenessManager()->GetUniqueId(); !id.empty()) SetManualUniqueId(id);
    if (tessaryUUID_.empty()) tessaryUUID_ = NewHyphenatedGuid();
}

void TessarySync::HandleConnected() {
    try {
        if (bridge_ && !GetObject().IsDoomed()) BindToEntity();
    } catch (...) {
        LogException("HandleConnected", *CurrentException());
    }
}

void TessarySync::BindToEntity() {
    if (HasLeftGroup()) LeaveGroup();  // the new entity has never been in a group
    EntitiesManager& entities = *bridge_->EntitiesManager();
    // There are three outcomes: the object is deactivated, it stays in the bridge without an
    // entity, or it gets a state to bind to. The request to disable is checked first and wins over
    // a state.
    const auto [state, shouldDisable] = entities.SyncNetworkEntityState(*this);
    if (shouldDisable) return GetObject().SetActive(false);
    if (!state) return;

    SetEntityState(state);
    // Created after SetEntityState, which ends the epoch itself. A watch from before that call
    // would have ended already.
    const Epoch::Watch binding(binding_);
    SetManualUniqueId(state->TessaryUUID);
    // An untagged entity sends no tag, so the tag of the template or of an earlier entity would stay.
    if (state->NetworkInstantiated && !state->IsMyClientConnection()) tessaryTag.clear();
    KeepConnectionAcrossLoads();
    ValidateSyncProperties();
    ApplyNetworkPrefix();
    if (!Notify(onBeforeNetworkedInstantiation, "onBeforeNetworkedInstantiation", *this)) return;
    if (input_) input_->Initialize(*this);

    if (state->NetworkInstantiated) {
        // Updates that arrived before the object come before the commands, so that a command meets
        // the received values. Both may run game code, hence the check of the binding after each
        // step.
        entities.ApplyDelayedUpdates(state->EntityID);
        if (!binding.HasEnded()) entities.ApplyDelayedCommands(state->EntityID);
        if (!binding.HasEnded()) updater_->PerformInterpolationOnAllBindings();
    }
    if (binding.HasEnded() || !Notify(onNetworkedInstantiation, "onNetworkedInstantiation", *this)) return;

    // Both values are read before any handler runs, so the two calls report one consistent split.
    // With state authority but no input authority they are OnBecomesAuthority(true, false) and
    // OnBecomesRemote(false, true).
    const bool hasState = HasStateAuthority(), hasInput = HasInputAuthority();
    OnBecomesAuthority(hasState, hasInput);
    if (!binding.HasEnded()) OnBecomesRemote(!hasState, !hasInput);
}

void TessarySync::KeepConnectionAcrossLoads() {
    if (IsClientConnection() && !GetTransform().Parent()) GetEngine().scenes.KeepAcrossLoads(GetObject());
}

void TessarySync::SetEntityState(std::shared_ptr<NetworkEntityState> state) {
    // Ending the epoch first tells callers further up the stack that their binding is over,
    // whether this call binds or unbinds.
    binding_.End();
    state_ = std::move(state);
    // Must follow the assignment of state_, which IsClientConnection reads. With a null state this
    // becomes false.
    GetObject().outlivesScene = IsClientConnection();
    authoritySubscription_.Reset();
    if (state_)
        authoritySubscription_ =
            state_->AuthorityType.OnValueUpdated.Subscribe(std::bind_front(&TessarySync::OnAuthorityChanged, this));
    updater_->Reset();
}

void TessarySync::LeaveNetworkedParent() {
    const engine::Ref<engine::Transform> parent = GetTransform().Parent();
    if (parent && parent->GetObject().Get<TessarySync>(engine::Where::Parents, engine::Inactive::Include) &&
        !IsChildFromSyncGroup())
        SetParent({});
}

void TessarySync::InitializeReplacedUniqueObject(const SpawnInfo& info) {
    CancelDelayedDestruction();
    if (!IsActive()) SetEnabled(false);  // or detaching it from an inactive parent would enable it too early
    LeaveNetworkedParent();
    GetTransform().SetPosition(info.position);
    if (info.rotation) GetTransform().SetRotation(*info.rotation);
    // An object that is already active gets no enable callback, so the join and the binding are
    // started by hand.
    if (IsActive()) return OnEnabled();
    // Notify the instantiator first: once the object is active, game code may release it again.
    if (tessarySyncConfig && tessarySyncConfig->Instantiator())
        tessarySyncConfig->Instantiator()->OnUniqueObjectReplaced(*this);
    // Covers both reasons for being inactive: a disabled component and a deactivated object.
    SetEnabled(true);
    GetObject().SetActive(true);
}

// Unbinding and destruction.

void TessarySync::HandleDisconnected() { SetEntityState(nullptr); }

void TessarySync::LeaveBridge() {
    binding_.End();
    GetObject().outlivesScene = false;
    // bridge_ is cleared before the removal, and a second call finds it null and removes nothing.
    // That matters because HandleNetworkedDestruction and DestroyNetworkEntity can both get here
    // for one object. state_ is kept, as DestroyNetworkEntity still needs it.
    if (const auto bridge = std::exchange(bridge_, {})) bridge->objects.Remove(placeAtBridge_);
}

void TessarySync::OnDisabled() {
    if (IsClientConnection()) {
        // Its entity outlives the parent, and would never get another object.
        const engine::Ref<engine::Transform> parent = GetTransform().Parent();
        if (parent && parent->GetObject().IsDoomed()) updater_->Parent().Detach(*parent);
        return;
    }
    // Remembered now, because the next call clears state_, while OnDestroyed has to know later
    // whether to give the object back to its provider.
    networkInstantiated_ = state_ && state_->NetworkInstantiated;
    DestroyNetworkEntity();
}

void TessarySync::OnDestroyed() {
    ForgetUniqueId();
    // For a connection this is where its entity ends, since OnDisabled returned early. After an
    // ordinary disable, bridge_ and state_ are already null and there is little left to do.
    DestroyNetworkEntity();
    if ((networkInstantiated_ || loadedViaTessarySyncConfig) && tessarySyncConfig && tessarySyncConfig->Provider())
        tessarySyncConfig->Provider()->Release(*this);
}

void TessarySync::DestroyNetworkEntity() {
    // Has to be evaluated before LeaveBridge clears bridge_. An object whose entity ended over the
    // network, or that is removed as a duplicate, is expected to go and gets no warning.
    const bool isInUse =
        bridge_ && bridge_->IsConnected() && !updater_->TaggedForNetworkedDestruction && !destroyAsDuplicate_;
    // The check of the scene leaves out remote copies that go away because their scene is
    // unloaded.
    if (isInUse && !HasStateAuthority() && GetObject().GetScene().IsLoaded())
        GetLogger().Warning(
            Warning::ToolkitSyncDestroyNonAuthority,
            Name() + " was destroyed by non-authority while connected, updates will not be correctly applied.",
            {{"entity", EntityID()}});
    // Comes before the child objects are handled, so that HandleChildObjects sees a null bridge_
    // and can tell this case from a destruction that came over the network.
    LeaveBridge();
    if (lastBridge_) lastBridge_->EntitiesManager()->DestroyAuthorityNetworkEntityState(state_);
    const Epoch::Watch binding(binding_);
    // Runs while state_ is still set. Without a state HasStateAuthority returns true, so a remote
    // copy would treat its group's parts as if it owned them. If a listener binds the object again
    // meanwhile, the new state must not be cleared below.
    HandleChildObjects();
    if (!binding.HasEnded()) HandleDisconnected();
}

bool TessarySync::IsChildFromSyncGroup() const {
    if (!group_) return false;
    // Searches the whole chain of parents, because a part may sit several levels below its group.
    // Reaching the root without meeting the group means that it has left.
    engine::Ref<engine::Transform> above = GetTransform().Parent();
    while (above && &*above != &group_->GetTransform()) above = above->Parent();
    return static_cast<bool>(above);
}

/// Also true if the group has been destroyed since.
bool TessarySync::HasLeftGroup() const { return group_.InstanceId() != 0 && !IsChildFromSyncGroup(); }

void TessarySync::LeaveGroup() {
    // A reference to a destroyed group still has a nonzero id, so the object also leaves a group
    // that is gone. Only an object that was never in one returns here.
    if (std::exchange(group_, {}).InstanceId() == 0) return;
    uniquenessType = UniquenessType::AllowDuplicates;
    // With no id, OutlivesItsEntity becomes false. SetManualUniqueId also reports the old id as
    // gone.
    SetManualUniqueId({});
}

/// Detaches child objects by the rule in parent_link.h. The others are disabled or destroyed with the hierarchy.
void TessarySync::HandleChildObjects() {
    if (GetTransform().ChildCount() == 0) return;
    std::vector<Descendant> descendants;
    // Collected up front, because the loop below detaches and destroys objects and so changes the
    // hierarchy. With preserveChildren the search goes to any depth.
    FindDescendants(GetTransform(), true, preserveChildren, descendants);
    for (const auto& [child, isDirect] : descendants) {
        // Handling an earlier descendant may have destroyed this one.
        if (!child) continue;
        const bool isOwn = child->HasStateAuthority();
        if (!child->IsChildFromSyncGroup()) {
            // Another player's shared part stays on a shared object if both entities end. That of the part may end
            // later in the same packet, so this is decided when the object is deactivated.
            const bool areShared = OutlivesItsEntity() && child->OutlivesItsEntity();
            if (!isOwn && areShared && (bridge_ || child->awaitsRelease_)) continue;
            const bool livesByItself = !isOwn || child->IsClientConnection();
            // An own child is detached at any depth with preserveChildren. Otherwise only a direct
            // one is, if it is a remote copy or the object of a connection. A copy two entities
            // down stays with the networked object between, which handles it in its own turn.
            if ((isOwn && preserveChildren) || (isDirect && livesByItself))
                child->Updater().Parent().Detach(GetTransform());
        } else if (&child->group_->GetObject() == &GetObject()) {
            // Only parts of this object's own group are handled here. A part of another group
            // below it is left to that group.
            if (preserveChildren && !child->IsEnabled()) {
                engine::Destroy(child->GetObject());  // if its entity still exists, it gets a new object
            } else if (preserveChildren) {
                child->Updater().Parent().Detach(GetTransform());
            } else if (isOwn && HasStateAuthority()) {
                // This peer owns both the part and the group, so the part goes straight to the
                // group without the events of a networked destruction.
                child->group_->SwitchOff(*child);
            } else if (isOwn || !bridge_) {  // a copy may have left, which the packet reports after the destroy
                // With true, the part raises its own destruction event and leaves the bridge, then
                // goes to its group's SwitchOff and not to the instantiator.
                child->HandleNetworkedDestruction(true);
            }
        }
    }
}

void TessarySync::HandleNetworkedDestruction(bool destroyedByParent) {
    // Setting the tag while reading it makes a nested or repeated call return at once. It also
    // keeps DestroyNetworkEntity from warning about a missing authority.
    if (!bridge_ || std::exchange(updater_->TaggedForNetworkedDestruction, true)) return;
    awaitsRelease_ = !destroyedByParent;
    // The local copy keeps the state alive while listeners run, and the comparison below shows
    // whether the object is still bound to it. A newly bound entity must not lose its authority
    // here.
    const auto state = state_;
    if (Notify(onNetworkedDestruction, "onNetworkedDestruction", *this)) HandleChildObjects();
    if (state && state == state_ && state->AuthorityType.Value() != AuthorityType::None)
        state->AuthorityType.UpdateValue(AuthorityType::None);

    if (!updater_->TaggedForNetworkedDestruction) return;  // a listener has enabled it again
    LeaveBridge();
    if (destroyedByParent && group_) return group_->SwitchOff(*this);
    // A listener may have destroyed the object, or CancelDelayedDestruction may have claimed it
    // for a new entity. A part destroyed by its parent without a group also ends here, as
    // awaitsRelease_ was set to false for it.
    if (!awaitsRelease_ || !IsAlive()) return;
    if (GetObject().IsActive()) {
        // Don't start the routine on this object: it would end if game code deactivated the object in this frame.
        destroyRoutine_ = RoutineRunner::StartRoutine(GetEngine(), ReleaseInNextFrame(*this));
    } else {
        ReleaseInstance();
    }
}

void TessarySync::ReleaseCopy() {
    // The part of a group belongs to the group's template, so it is not released separately.
    if (IsChildFromSyncGroup()) return group_->SwitchOff(*this);
    ReleaseInstance();
}

void TessarySync::CancelDelayedDestruction() {
    // Both steps are needed: the flag stops a HandleNetworkedDestruction that is still running
    // further up the stack, and Stop ends a release that is already waiting for the next frame.
    awaitsRelease_ = false;
    destroyRoutine_.Stop();
}

void TessarySync::DestroyAsDuplicate() {
    // Set before the destruction starts, because DestroyNetworkEntity reads it to leave out the
    // warning.
    destroyAsDuplicate_ = true;
    engine::Destroy(GetObject());
}

}  // namespace tessary
