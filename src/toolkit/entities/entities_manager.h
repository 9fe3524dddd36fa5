#pragma once

#include <array>
#include <deque>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/entity_map.h"
#include "engine/walked_list.h"
#include "foundation/log/log.h"
#include "foundation/vectors.h"
#include "toolkit/bridge/interpolation_loop.h"
#include "toolkit/entities/network_entity_state.h"

namespace tessary {

class ClientCore;
class CommandRecord;
class TessaryBridge;
class TessarySyncUpdater;
struct AuthorityChange;
struct EntityRecord;
struct IncomingEntityUpdate;
struct LateCommand;
struct SpawnInfo;

/// Manages the entities of one bridge and their objects. It binds objects to entities, instantiates objects for
/// received entities, buffers their data until the objects exist, and runs the frame stages for all bound objects. The
/// bridge owns it.
///
/// One table holds a record for each entity (entity_record.h). Pending work refers to a record weakly, so a destroy or
/// a disconnect only has to drop the record. Most calls run game code, which may do either.
class EntitiesManager {
public:
    using State = std::shared_ptr<NetworkEntityState>;
    /// Limited, because an entity may never get an object, and any peer can send commands to it.
    static constexpr size_t MaxHeldCommandsPerEntity = 256, MaxHeldCommands = 16384, MaxLateCommands = 1024;

    explicit EntitiesManager(TessaryBridge& bridge);
    ~EntitiesManager();

    // Bound entities. The look-ups return null for all others.

    size_t EntityCount() const { return bound_.Count(); }
    std::vector<State> NetworkEntities();  ///< a copy, in the order of binding
    State GetNetworkEntityStateForEntity(Entity entity) const;
    engine::Ref<TessarySync> GetTessarySyncForEntity(Entity entity) const;

    /// Whether the entity is bound or gets no object.
    bool ContainsEntity(Entity entity) const;
    /// Whether an entity waits for the object with this unique id.
    bool IsWaitingForUniqueId(const std::string& uniqueId) const;
    /// Whether an entity whose object no longer exists on this peer is still being transferred. The server may not know
    /// it yet.
    bool IsHandingOverReleasedEntity() const;
    /// Returns the entity of this client's own connection, or the invalid entity until it has arrived.
    Entity ConnectionEntityID() const { return connectionEntityID_; }

    // For the objects.

    struct Binding {
        State state;  ///< null without a connection, and if the object is a duplicate or to be deactivated
        bool shouldDisable = false;  ///< whether the object belongs to the server, and this peer is a client
    };
    /// Binds the object to an entity that waits for it, or else to a new one.
    Binding SyncNetworkEntityState(TessarySync& sync);
    /// Applies the data with which the entity arrived, then its later updates.
    void ApplyDelayedUpdates(Entity entity);
    void ApplyDelayedCommands(Entity entity);
    /// Unbinds the object from its entity, and destroys the entity if this peer has state authority. Does nothing if
    /// the entity no longer exists.
    void DestroyAuthorityNetworkEntityState(const State& state);
    /// Applies a change of the object's interpolation loops.
    void UpdateInterpolationLoopConfig(const TessarySync& sync);

    // For the bridge.

    /// Stores a command until the entity has an object and its earlier commands have run. Returns false if the command
    /// need not wait, if the entity gets no object, or if a limit is reached.
    bool AddDelayedCommand(const CommandRecord& command, MessageTarget target, Entity entity);
    /// Runs the commands that have arrived during a change of scene. Call it before receiving, because the scripts of
    /// the objects that were created in the last Receive have started by then.
    void ApplyLateCommands();
    /// Adapts the stored updates after the floating origin has moved by this distance.
    void ShiftHeldUpdates(const Vector3& delta);
    void InitializeGlobalQuery();
    /// Creates the objects of entities that waited for a parent, for one parent in each call. Gives up the children
    /// of groups that can no longer get an object.
    void Update();

    // The frame stages. An exception of one object is logged, and the others still run.

    void InterpolateBindings(InterpolationLoop loop);
    void InvokeCallbacks(InterpolationLoop loop);
    void SampleBindings(InterpolationLoop loop);
    void SyncAndSend();

private:
    using Record = std::shared_ptr<EntityRecord>;
    using Waiting = std::weak_ptr<EntityRecord>;
    using Updaters = engine::WalkedList<TessarySyncUpdater>;

    // entities_manager.cpp: the table, binding and destruction.
    EntityRecord* Find(Entity entity) const;
    Record Hold(Entity entity) const;
    Record AddRecord(Entity entity);
    /// Whether the record is still in the table.
    bool IsCurrent(const Record& record) const;
    Record CreateEntity(const TessarySync& sync, const std::string& uniqueId);
    bool DisableServerObjectIfClient(const TessarySync& sync) const;
    void Bind(EntityRecord& record, TessarySync& sync);
    void JoinLoops(EntityRecord& record);
    void Unbind(EntityRecord& record);
    void Forget(Entity entity);
    void ApplyCommand(const EntityRecord& record, const CommandRecord& command, MessageTarget target);
    void MoveLateCommands(EntityRecord& record);
    void DestroyIfHeld(Entity entity);
    void GiveUp(Entity entity, AuthorityType held);
    void UpdateNetworkedEntity(Entity entity, IncomingEntityUpdate& update);
    void UpdateAuthority(const AuthorityChange& change);
    void DestroyNetworkedEntity(Entity entity, DestroyReason reason);
    void DestroyLocalObject(const State& state, DestroyReason reason);
    void HandleDisconnected();
    Updaters& UpdatersOf(InterpolationLoop loop);
    template <class Step>
    void Walk(Updaters& updaters, std::string_view function, Step step);

    // entities_manager_remote.cpp: from the arrival of an entity to its object.
    /// Begins to create the object for a new record, from an update with all components of the entity.
    void StartInstantiation(const Record& record, IncomingEntityUpdate& update);
    bool GoesOnWaiting(const Record& record);
    void LoadTemplate(const Record& record);
    void LoadConnectionTemplate(const Record& record, ClientID clientId, ConnectionType type);
    void LoadTemplates(const std::vector<Waiting>& children);
    bool HasLostGroup(const EntityRecord& child) const;
    void GiveUpChildrenWithoutGroup();
    void InstantiateNetworkedEntity(const Record& record, const engine::Ref<TessarySync>& prefab);
    void InstantiateTessarySync(const Record& record, TessarySync& prefab, const SpawnInfo& info);
    void MakeObject(const Record& record, TessarySync& prefab, SpawnInfo info);
    bool DelayInstantiationDependingOnParent(const Record& child, Entity parent);
    bool DelayInstantiationDependingOnRival(const Record& record, const std::string& uniqueId);
    void Queue(const Record& record, bool byUniqueId);
    void StopWaiting(EntityRecord& record);
    Record FindWaitingEntity(const std::string& assetId, const std::string& uniqueId);

    TessaryBridge& bridge_;
    ClientCore& client_;
    const Logger logger_;

    EntityMap<Record> records_;
    engine::WalkedList<EntityRecord> bound_;
    std::array<Updaters, 3> loops_;  ///< indexed by the bits of InterpolationLoop
    Updaters senders_;

    std::unordered_map<std::string, std::deque<Waiting>> waitingByAssetId_;  ///< may contain some that no longer wait
    std::unordered_map<std::string, Waiting> waitingByUniqueId_;
    std::vector<std::vector<Waiting>> releasedChildren_;  ///< one list for each parent; Update takes the last
    std::vector<Waiting> toRetry_;  ///< their parent may arrive in this Receive, or what they waited for has ended
    size_t heldCommandCount_ = 0;
    std::vector<LateCommand> lateCommands_;  ///< in the order of their arrival
    Entity connectionEntityID_;
    Subscriptions subscriptions_;
};

}  // namespace tessary
