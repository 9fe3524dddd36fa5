/*
 * Keeps the table that ties network entities to the objects of one bridge. A record first waits
 * for its object while updates and commands are held for it. SyncNetworkEntityState then binds it,
 * or creates an entity if none is waiting, and Bind adds it to the lists that the frame stages
 * walk. Unbind undoes this, and the record is then removed or stays as released or declined.
 * Client events drive the table. Game code that runs on the way may unbind, destroy or disconnect,
 * so the methods hold shared records or states and test them again after such calls.
 */
#include "toolkit/entities/entities_manager.h"

#include <bit>

#include "core/client_core.h"
#include "engine/engine.h"
#include "foundation/settings/documentation_links.h"
#include "foundation/settings/simulator.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/entities/entity_record.h"
#include "toolkit/entities/uniqueness_manager.h"
#include "toolkit/impl.h"
#include "toolkit/input/input_manager.h"
#include "toolkit/input/tessary_input.h"
#include "toolkit/sync/baked_script.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {
namespace {

void ApplyUpdate(TessarySync& sync, IncomingEntityUpdate& update) {
    // The group is left first, so the rest of the update is applied to an object that is no longer
    // part of it.
    if (Impl::HasLeftGroup(update.Components)) sync.LeaveGroup();
    update.Components.DropUpdate(Impl::AssetId());
    sync.Updater().ApplyUpdate(update.Components, update.Meta.LOD);
}

/// Returns how many transforms are above this one.
int CountAncestors(const engine::Transform& transform) {
    // A root has 0, its child 1 and its grandchild 2. HandleDisconnected sorts by this.
    int count = 0;
    for (engine::Ref<engine::Transform> above = transform.Parent(); above; above = above->Parent()) ++count;
    return count;
}

/// Empties a container and, unlike clear, frees its memory.
template <class Container>
void Discard(Container& container) {
    container = Container();
}

}  // namespace

EntitiesManager::EntitiesManager(TessaryBridge& bridge)
    : bridge_(bridge), client_(*bridge.Client()), logger_(bridge.Logger().With<EntitiesManager>()) {
    subscriptions_.Listen(client_.OnEntityCreated, [this](Entity entity, IncomingEntityUpdate& update) {
        StartInstantiation(AddRecord(entity), update);
    });
    subscriptions_.Listen(client_.OnEntityUpdated, std::bind_front(&EntitiesManager::UpdateNetworkedEntity, this));
    subscriptions_.Listen(client_.OnAuthorityChange, std::bind_front(&EntitiesManager::UpdateAuthority, this));
    subscriptions_.Listen(client_.OnEntityDestroyed, std::bind_front(&EntitiesManager::DestroyNetworkedEntity, this));
    subscriptions_.Listen(client_.OnDisconnected, [this](ConnectionCloseReason) { HandleDisconnected(); });
}

EntitiesManager::~EntitiesManager() = default;

// The table.

EntityRecord* EntitiesManager::Find(Entity entity) const {
    const Record* const found = records_.Find(entity);
    return found ? found->get() : nullptr;
}

// Unlike Find, it shares ownership. Callers that run game code need this, because the record may
// be removed from the table meanwhile.
EntitiesManager::Record EntitiesManager::Hold(Entity entity) const {
    const Record* const found = records_.Find(entity);
    return found ? *found : nullptr;
}

EntitiesManager::Record EntitiesManager::AddRecord(Entity entity) {
    Forget(entity);  // game code may have bypassed the manager to destroy an earlier entity with this id
    return records_.Set(entity, std::make_shared<EntityRecord>(entity));
}

// Compares the records themselves, so it is false if the same id has since been given a new
// record.
bool EntitiesManager::IsCurrent(const Record& record) const { return record && Find(record->entity) == record.get(); }

void EntitiesManager::Forget(Entity entity) {
    const Record record = records_.Take(entity);
    if (!record) return;
    Unbind(*record);
    // Unbind leaves the children alone, so those still attached to the record are queued here.
    // Otherwise, they would be lost with it.
    std::ranges::move(record->children, std::back_inserter(toRetry_));
}

// Returns shared copies, so a caller may unbind records while it goes through the result.
std::vector<EntitiesManager::State> EntitiesManager::NetworkEntities() {
    std::vector<State> states;
    states.reserve(bound_.Count());
    bound_.Walk([&](const EntityRecord& record) { states.push_back(record.state); });
    return states;
}

EntitiesManager::State EntitiesManager::GetNetworkEntityStateForEntity(Entity entity) const {
    const EntityRecord* const record = Find(entity);
    return record && record->IsBound() ? record->state : nullptr;
}

engine::Ref<TessarySync> EntitiesManager::GetTessarySyncForEntity(Entity entity) const {
    const EntityRecord* const record = Find(entity);
    return record && record->IsBound() ? record->state->Sync : nullptr;
}

bool EntitiesManager::ContainsEntity(Entity entity) const {
    const EntityRecord* const record = Find(entity);
    // Being bound is not required: a record that was released or declined counts as contained,
    // too.
    return record && !record->AwaitsObject();
}

bool EntitiesManager::IsHandingOverReleasedEntity() const {
    return std::ranges::any_of(records_, [&](const auto& entry) {
        return entry.value->phase == EntityRecord::Phase::Released && client_.IsEntityInAuthTransfer(entry.entity);
    });
}

// Binding.

EntitiesManager::Binding EntitiesManager::SyncNetworkEntityState(TessarySync& sync) {
    if (!client_.IsConnected()) return {};
    // An entity that already waits for this object takes precedence. Only without one does this
    // peer create its own, or disable a server-side object on a client.
    Record record = FindWaitingEntity(sync.AssetId(), sync.ManualUniqueId());
    if (!record && DisableServerObjectIfClient(sync)) return {.shouldDisable = true};

    // The id that came with the entity wins over the object's own. Without either, it stays empty.
    const std::string uniqueId = record ? record->state->TessaryUUID : sync.IsUnique() ? sync.ManualUniqueId() : "";
    // If the object is a duplicate, the entity has not been bound yet and continues to wait.
    if (bridge_.UniquenessManager()->RegisterUniqueTessarySyncAndDestroyIfDuplicate(sync, uniqueId)) return {};
    if (!record) record = CreateEntity(sync, uniqueId);
    Bind(*record, sync);
    return {record->state};
}

bool EntitiesManager::DisableServerObjectIfClient(const TessarySync& sync) const {
    return sync.simulationType == SimulationType::ServerSide && !SimulatorUtility::IsSimulator() &&
           !bridge_.IsSimulatorOrHost();
}

EntitiesManager::Record EntitiesManager::CreateEntity(const TessarySync& sync, const std::string& uniqueId) {
    // A part of a group is marked as such only if it has a unique id.
    const bool isFromGroup = !uniqueId.empty() && sync.IsChildFromSyncGroup();
    const AbsoluteSimulationFrame frame = client_.NetworkTime().ClientSimulationFrame();
    std::vector<ComponentRecord> components = Impl::CreateInitialComponents(sync, uniqueId, isFromGroup, frame);
    if (const TessarySyncBaked* const script = sync.BakedScript(); script && sync.UsesLODsAtRuntime())
        if (auto archetype = script->CreateEntity(sync.ArchetypeName(), frame))
            components.push_back(*std::move(archetype));
    const Record record = AddRecord(client_.CreateEntity(components));
    // This peer has just created the entity, so it starts with Full authority, without waiting for
    // an authority event.
    record->state = std::make_shared<NetworkEntityState>(record->entity, AuthorityType::Full, false, uniqueId);
    return record;
}

// Turns a waiting or new record into a bound one. Whatever is registered here must also be removed
// in Unbind.
void EntitiesManager::Bind(EntityRecord& record, TessarySync& sync) {
    StopWaiting(record);
    record.phase = EntityRecord::Phase::Bound;
    record.state->Sync = sync;
    if (record.state->ClientConnection) record.state->ClientConnection->sync_ = sync;
    bound_.Add(record, record.amongBound);
    senders_.Add(sync.Updater(), record.amongSenders);
    JoinLoops(record);
    if (sync.HasInput()) bridge_.InputManager()->AddInput(*sync.Input());
    // The children waited for this object. They are handed over as one batch and taken off the
    // record, so Forget will not queue them again.
    if (!record.children.empty()) releasedChildren_.push_back(std::exchange(record.children, {}));
}

void EntitiesManager::JoinLoops(EntityRecord& record) {
    TessarySync& sync = *record.state->Sync;
    for (size_t bit = 0; bit < loops_.size(); ++bit) {
        // Each bit of the setting stands for one loop: a value of 3 joins loops 0 and 1 and leaves
        // any others. Leaving matters when the setting changes on a bound object.
        if (static_cast<uint32_t>(sync.InterpolationLocationConfig()) >> bit & 1) {
            loops_[bit].Add(sync.Updater(), record.inLoops[bit]);
        } else {
            loops_[bit].Remove(record.inLoops[bit]);
        }
    }
}

void EntitiesManager::UpdateInterpolationLoopConfig(const TessarySync& sync) {
    EntityRecord* const record = Find(sync.EntityID());
    // The id alone is not enough, because the record may by now belong to another state than the
    // one this object holds.
    if (record && record->IsBound() && record->state == sync.EntityState()) JoinLoops(*record);
}

// Takes the record out of the walk lists and drops what it held, but leaves it in the table as
// Declined. A caller that wants another phase must set it afterwards.
void EntitiesManager::Unbind(EntityRecord& record) {
    StopWaiting(record);
    // Must come before the state is reset, because the input is reached through it. Sync may
    // already be null if the object was destroyed.
    if (record.IsBound() && record.state->Sync && record.state->Sync->HasInput())
        bridge_.InputManager()->RemoveInput(*record.state->Sync->Input());
    bound_.Remove(record.amongBound);
    senders_.Remove(record.amongSenders);
    for (size_t bit = 0; bit < loops_.size(); ++bit) loops_[bit].Remove(record.inLoops[bit]);
    record.phase = EntityRecord::Phase::Declined;
    record.state.reset();
    record.creation.reset();
    Discard(record.updates);
    // The counter is the sum over the commands of all records, so it must fall before they are
    // discarded: with 20 held in total and 5 here, 15 remain.
    heldCommandCount_ -= record.commands.size();
    Discard(record.commands);
}

void EntitiesManager::DestroyAuthorityNetworkEntityState(const State& state) {
    EntityRecord* const record = state ? Find(state->EntityID) : nullptr;
    // Ignores a state that its record no longer uses, such as one left over from an earlier
    // binding.
    if (!record || record->state != state) return;
    // Copied first, because Unbind resets the state, and the argument may refer to that same
    // pointer.
    const Entity entity = record->entity;
    Unbind(*record);
    // Replaces the Declined that Unbind has set. If this peer lacks state authority, the record
    // stays, so that UpdateAuthority can give the entity up should authority arrive later.
    record->phase = EntityRecord::Phase::Released;
    DestroyIfHeld(entity);
}

/// Destroys an entity if this peer owns it. The entity of its own connection is kept, even without an object, because
/// the client's scene is sent with it.
void EntitiesManager::DestroyIfHeld(Entity entity) {
    if (entity == connectionEntityID_ || !client_.HasAuthorityOverEntity(entity, AuthorityType::State)) return;
    // Forgotten first, so that anything the client reports while destroying the entity finds no
    // record.
    Forget(entity);
    client_.DestroyEntity(entity);
}

/// Gives up an entity that has no object here. Otherwise, this peer would own it for ever and answer no authority
/// request for it. A persistent entity becomes an orphan, and any other is destroyed.
void EntitiesManager::GiveUp(Entity entity, AuthorityType held) {
    if (!client_.IsPersistent(entity)) return DestroyIfHeld(entity);
    // Sent directly, because AuthorityManager refuses a state without an object. Without control
    // of the state, nothing is sent.
    if (ControlsState(held)) client_.SendAuthorityTransfer(entity, ClientID::Server, true, held);
}

// Received updates and commands.

void EntitiesManager::UpdateNetworkedEntity(Entity entity, IncomingEntityUpdate& update) {
    EntityRecord* const record = Find(entity);
    if (!record) return;
    // The entity has left its group, but its object was destroyed with the group, or was still to be created with it.
    // The server then sends the whole entity. If its owner repeats the report after a packet loss, only that arrives.
    const bool lacksObject = record->phase == EntityRecord::Phase::Released ||
                             (record->AwaitsObject() && IsWaitingForUniqueId(record->state->TessaryUUID));
    if (lacksObject && Impl::HasLeftGroup(update.Components) && Impl::IsWhole(update.Components)) {
        // Taken out first, because AddRecord forgets the old record and its commands with it.
        // Unbind then subtracts 0, so heldCommandCount_ still covers the commands that move to the
        // new record.
        auto commands = std::exchange(record->commands, {});
        const Record renewed = AddRecord(entity);
        renewed->commands = std::move(commands);
        return StartInstantiation(renewed, update);
    }
    // Released and declined records have no state, so their updates are dropped.
    if (!record->state) return;
    record->state->IsOrphaned = update.Meta.IsOrphan;
    if (record->IsBound()) return ApplyUpdate(*record->state->Sync, update);
    // The object may never be created, so the stored updates must not grow with time.
    std::vector<IncomingEntityUpdate>& held = record->updates;
    // Only neighbours with the same origin delta can be merged, because an update has a single
    // delta. Updates with deltas A, A, B leave two entries, so the list grows only when the origin
    // moves.
    if (!held.empty() && held.back().Components.FloatingOriginDelta == update.Components.FloatingOriginDelta) {
        held.back().Merge(std::move(update));
    } else {
        held.push_back(std::move(update));
    }
}

void EntitiesManager::UpdateAuthority(const AuthorityChange& change) {
    const EntityRecord* const record = Find(change.EntityID);
    if (!record) return;
    if (record->phase == EntityRecord::Phase::Released) return GiveUp(change.EntityID, change.NewAuthorityType);
    // The local copy keeps the state alive if a reaction to the new value unbinds the record.
    if (const State state = record->state) state->AuthorityType.UpdateValue(change.NewAuthorityType);
}

void EntitiesManager::ApplyDelayedUpdates(Entity entity) {
    const Record record = Hold(entity);
    if (!record || !record->IsBound()) return;
    // The creation data is applied before the updates, which arrived after it.
    if (const auto creation = std::move(record->creation)) ApplyUpdate(*record->state->Sync, *creation);
    // One by one, because a callback may move the floating origin, which shifts the updates that are still stored.
    while (record->IsBound() && !record->updates.empty()) {
        IncomingEntityUpdate update = std::move(record->updates.front());
        record->updates.erase(record->updates.begin());
        ApplyUpdate(*record->state->Sync, update);
    }
    record->updates.clear();
}

// Returns whether the command was stored. With false, it is left to the caller.
bool EntitiesManager::AddDelayedCommand(const CommandRecord& command, MessageTarget target, Entity entity) {
    EntityRecord* const record = Find(entity);
    if (!record || record->phase == EntityRecord::Phase::Declined) return false;
    // Later commands must not overtake the late ones.
    if (record->phase == EntityRecord::Phase::Released ||
        std::ranges::count(lateCommands_, entity, &LateCommand::entity) > 0) {
        // Those for a bound object wait only until the next Receive, so they need no limit.
        if (lateCommands_.size() >= MaxLateCommands && !record->IsBound()) return false;
        const double now = bridge_.GetEngine().clock.UnscaledTime();
        // Cloned, because the entry outlives this call. The expiry uses unscaled time, so slowing
        // or pausing the game's time does not extend it.
        lateCommands_.push_back({entity, command.Clone(), target, now + LateCommand::SecondsToLive});
        return true;
    }
    // A bound object with no late commands in the list has nothing to wait for.
    if (record->IsBound()) return false;
    // One limit applies to the entity and one to all records together. Beyond either, the command
    // is refused.
    if (record->commands.size() >= MaxHeldCommandsPerEntity || heldCommandCount_ >= MaxHeldCommands) return false;
    record->commands.emplace_back(command.Clone(), target);
    ++heldCommandCount_;
    return true;
}

void EntitiesManager::ApplyDelayedCommands(Entity entity) {
    const Record record = Hold(entity);
    if (!record || !record->IsBound())
        return logger_.Error(Error::ToolkitEntitiesManagerDelayedCommands, {{"id", entity}});
    // The count is lowered and the list emptied before the first command runs. If a command
    // unbinds the object, Unbind then finds no commands and does not subtract them again.
    heldCommandCount_ -= record->commands.size();
    for (const auto& [command, target] : std::exchange(record->commands, {})) ApplyCommand(*record, command, target);
}

void EntitiesManager::ApplyCommand(const EntityRecord& record, const CommandRecord& command, MessageTarget target) {
    try {
        // Tested for each command, because an earlier one may have unbound the object. An
        // exception is handled here, so the commands after it still run.
        if (record.IsBound()) record.state->Sync->ReceiveCommand(command, target);
    } catch (...) {
        bridge_.HandleException("ApplyDelayedCommands", *CurrentException());
    }
}

// Each entry has one of four outcomes: it runs if its object is bound, waits until it expires,
// moves to a record that still awaits its object, or is dropped.
void EntitiesManager::ApplyLateCommands() {
    const double now = bridge_.GetEngine().clock.UnscaledTime();
    // By index, because a command may disconnect, which empties the list.
    for (size_t i = 0; i < lateCommands_.size(); ++i) {
        const Record record = Hold(lateCommands_[i].entity);
        if (record && record->IsBound()) {
            // Moved out before it runs, because the command may add to the list or empty it, which
            // would invalidate a reference into it.
            const LateCommand late = std::move(lateCommands_[i]);
            // Marks the entry as done. It is erased only after the loop, so the indices stay
            // valid, and AddDelayedCommand no longer counts it as pending.
            lateCommands_[i].entity = Entity::InvalidRelative;
            ApplyCommand(*record, late.command, late.target);
        } else if (lateCommands_[i].expires > now) {
            continue;
        } else if (record && record->AwaitsObject()) {
            MoveLateCommands(*record);
        } else {
            lateCommands_[i].entity = Entity::InvalidRelative;
        }
    }
    std::erase_if(lateCommands_, [](const LateCommand& late) { return !late.entity.IsValid(); });
}

/// Moves the late commands of an entity whose template loads slowly to its record. All of them, because later commands
/// would follow the remaining ones, and the entity would never leave the list.
void EntitiesManager::MoveLateCommands(EntityRecord& record) {
    for (LateCommand& late : lateCommands_) {
        if (late.entity != record.entity) continue;
        late.entity = Entity::InvalidRelative;
        // Appended in list order, so the commands keep their sequence. The limits are not tested
        // here, so the count may pass MaxHeldCommands, and AddDelayedCommand then refuses new
        // ones.
        record.commands.emplace_back(std::move(late.command), late.target);
        ++heldCommandCount_;
    }
}

void EntitiesManager::ShiftHeldUpdates(const Vector3& delta) {
    for (const auto& [entity, record] : records_) {
        // Keeps stored updates relative to the current origin: a delta of (10, 0, 0) becomes (6,
        // 0, 0) after a shift by (4, 0, 0). The creation data needs the same shift.
        if (record->creation) record->creation->Components.FloatingOriginDelta -= delta;
        for (IncomingEntityUpdate& update : record->updates) update.Components.FloatingOriginDelta -= delta;
    }
}

// Destruction and disconnecting.

void EntitiesManager::DestroyNetworkedEntity(Entity entity, DestroyReason reason) {
    if (!entity.IsValid())
        return logger_.Warning(
            Warning::ToolkitEntitiesManagerRemoteEntityInvalid,
            "We can't delete an entity with ID 'default', this call to 'DestroyNetworkedEntity' will be ignored.");
    const Record record = Hold(entity);
    if (reason == DestroyReason::MaxQueriesReached) {
        logger_.Warning(Warning::ToolkitEntitiesManagerMaxQueries,
                        "Max query count exceeded. The created query will not work. See: " +
                            DocumentationLinks::GetDocsUrl(DocumentationKeys::MaxQueryCount));
        // An object that is already bound is kept. Without one, the record is removed below.
        if (record && record->IsBound()) return;
    }
    try {
        bridge_.ClientConnections()->Remove(entity);
    } catch (...) {
        bridge_.HandleException("DestroyNetworkedEntity", *CurrentException());
    }
    // Tested only after the connection was removed, because that may run game code that unbinds
    // the record.
    if (record && record->IsBound()) {
        if (reason == DestroyReason::MaxEntitiesReached)
            logger_.Warning(Warning::ToolkitEntitiesManagerMaxEntities,
                            Format("Max entity count exceeded. [{0}] will be destroyed.", entity));
        try {
            // Passes a copy, because destroying the object may unbind the record, which resets its
            // own pointer.
            DestroyLocalObject(State(record->state), reason);
        } catch (...) {
            bridge_.HandleException("DestroyNetworkedEntity", *CurrentException());
        }
    }
    // The calls above may already have removed the record, or a new one may have taken over the
    // id. That one must stay.
    if (IsCurrent(record)) Forget(entity);
}

void EntitiesManager::DestroyLocalObject(const State& state, DestroyReason reason) {
    const engine::Ref<TessarySync> sync = state->Sync;
    if (sync->IsChildFromSyncGroup()) return sync->HandleNetworkedDestruction(true);  // its object stays in the group
    // The object stays inactive until the entity that replaces its own arrives.
    if (reason == DestroyReason::DuplicateDestroy &&
        sync->replacementStrategy == UniqueObjectReplacementStrategy::Replace) {
        // This prevents a warning if the object has already transferred its authority.
        sync->Updater().TaggedForNetworkedDestruction = true;
        return sync->GetObject().SetActive(false);
    }
    bridge_.OnNetworkEntityDestroyedInvoke(*state, reason);
    // Tested again, because the listeners just called may have destroyed the object or given it
    // another state.
    if (sync && sync->EntityState() == state) sync->HandleNetworkedDestruction(false);
}

/// Clears the table and unbinds this peer's own objects before any game code runs.
void EntitiesManager::HandleDisconnected() {
    // Collected first, because Unbind resets the state of each record.
    std::vector<State> states = NetworkEntities();
    // The table is already empty while its old records are unbound, so a lookup during this finds
    // nothing.
    for (const auto& [entity, record] : std::exchange(records_, {})) Unbind(*record);
    Discard(waitingByAssetId_);
    Discard(waitingByUniqueId_);
    Discard(releasedChildren_);
    Discard(toRetry_);
    Discard(lateCommands_);
    connectionEntityID_ = Entity::InvalidRelative;

    for (const State& state : states) {
        // Only objects whose state this peer controls are handled here. The others are released
        // further down.
        if (!state->Sync || !state->HasStateAuthority()) continue;
        state->Sync->HandleDisconnected();
        if (state->ClientConnection) bridge_.ClientConnections()->RetireMyObject(*state->Sync);
    }
    // All remote copies leave the bridge first. Otherwise, a quick reconnect would create entities for them.
    std::erase_if(states, [](const State& state) { return !state->Sync || state->Sync->EntityState() != state; });
    for (const State& state : states) state->Sync->LeaveBridge();
    // Children go first, because a unique part stays only on a carrier that is still active.
    std::ranges::stable_sort(states, std::greater(),
                             [](const State& state) { return CountAncestors(state->Sync->GetTransform()); });
    // The deepest objects come first: depths 0, 2, 1 are handled as 2, 1, 0. Each is tested again,
    // because releasing one may destroy or rebind another.
    for (const State& state : states) {
        if (!state->Sync || state->Sync->EntityState() != state) continue;
        TessarySync& sync = *state->Sync;
        try {
            sync.ReleaseCopy();
        } catch (...) {
            logger_.Error(
                Error::ToolkitEntitiesManagerHandleDisconnected,
                Format("An exception occured in HandleDisconnected with entity {0} ({1})with AuthorityType {2}.\n{3}",
                       sync, state->TessaryUUID, state->AuthorityType.Value(), *CurrentException()));
        }
    }
}

// The frame stages.

EntitiesManager::Updaters& EntitiesManager::UpdatersOf(InterpolationLoop loop) {
    const auto bits = static_cast<uint32_t>(loop);
    // Exactly one loop must be given: 2 is bit 1 and selects loops_[1], whereas 0 and 3 throw. The
    // bit order is the same as in JoinLoops.
    if (!std::has_single_bit(bits) || loop > InterpolationLoop::FixedUpdate)
        throw ArgumentOutOfRangeException("loop", ToText(loop));
    return loops_[static_cast<size_t>(std::countr_zero(bits))];
}

template <class Step>
void EntitiesManager::Walk(Updaters& updaters, std::string_view function, Step step) {
    const NetworkTime& clock = client_.NetworkTime();
    // Read once, so that all updaters of one walk work with the same time and frame.
    const StageTime time{clock.TimeAsDouble(), clock.ClientSimulationFrame()};
    updaters.Walk([&](TessarySyncUpdater& updater) {
        try {
            // Skips objects that only wait for a replacement, which DestroyLocalObject has tagged.
            // An exception ends the step for one updater, not the walk.
            if (!updater.TaggedForNetworkedDestruction) step(updater, time);
        } catch (...) {
            bridge_.HandleException(function, *CurrentException());
        }
    });
}

void EntitiesManager::InterpolateBindings(InterpolationLoop loop) {
    Walk(UpdatersOf(loop), "Interpolate",
         [](auto& updater, const StageTime& time) { updater.InterpolateBindings(time); });
}

void EntitiesManager::InvokeCallbacks(InterpolationLoop loop) {
    Walk(UpdatersOf(loop), "InvokeCallbacks", [](auto& updater, const StageTime&) { updater.InvokeCallbacks(); });
}

void EntitiesManager::SampleBindings(InterpolationLoop loop) {
    Walk(UpdatersOf(loop), "Sample", [](auto& updater, const StageTime& time) { updater.SampleBindings(time); });
}

void EntitiesManager::SyncAndSend() {
    // Walks all bound objects, whichever interpolation loops they have joined.
    Walk(senders_, "SyncAndSend", [](auto& updater, const StageTime& time) { updater.SyncAndSend(time); });
}

}  // namespace tessary
