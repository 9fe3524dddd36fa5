#pragma once

#include <memory>
#include <string>

#include "bindings/binding_list.h"
#include "bindings/binding_owner.h"
#include "engine/scene_object.h"
#include "engine/stored_event.h"
#include "engine/walked_list.h"
#include "foundation/epoch.h"
#include "foundation/log/log.h"
#include "toolkit/archetypes/toolkit_archetype.h"
#include "toolkit/bridge/interpolation_loop.h"
#include "toolkit/entities/network_entity_state.h"
#include "toolkit/sync/command_sender.h"
#include "toolkit/sync/question.h"
#include "toolkit/sync/sync_settings.h"
#include "toolkit/templates/spawn_info.h"

namespace tessary {

namespace engine {
class Rigidbody;
class Rigidbody2D;
}  // namespace engine

class AuthorityManager;
class CommandRecord;
class ComponentAction;
class PrefabSyncGroup;
class TessaryInput;
class TessaryNode;
class TessarySyncBaked;
class TessarySyncConfig;
class TessarySyncUpdater;

/// The component that makes its object a networked entity. While enabled, it belongs to the bridge of its scene. While
/// that bridge is connected, it is bound to an entity: a new one, or one that was waiting for it. Without an entity it
/// has full authority.
///
/// Listeners may disable or destroy the object, disconnect and reconnect. Their exceptions are logged.
class TessarySync final : public engine::Component, public BindingOwner, public CommandSender {
public:
    using Self = engine::Ref<TessarySync>;

    static const engine::ClassInfo& Class();
    TessarySync();
    ~TessarySync() override;

    // Settings.

    engine::Ref<TessarySyncConfig> tessarySyncConfig;
    SimulationType simulationType = SimulationType::ClientSide;
    AuthorityTransferType authorityTransferType = AuthorityTransferType::Stealing;
    bool approveAuthorityTransferRequests =
        true;  ///< the answer to a request while OnAuthorityRequested has no handler
    LifetimeType lifetimeType = LifetimeType::SessionBased;
    OrphanedBehavior orphanedBehavior = OrphanedBehavior::DoNothing;
    UniquenessType uniquenessType = UniquenessType::AllowDuplicates;
    UniqueObjectReplacementStrategy replacementStrategy = UniqueObjectReplacementStrategy::Replace;
    UnsyncedNetworkEntityPriority unsyncedNetworkEntityPriority = UnsyncedNetworkEntityPriority::AssetId;
    std::string scenePrefabInstanceUUID;  ///< the unique id of an object that stands in a scene and has no other
    bool preserveChildren = false;        ///< this peer's objects below it are detached when it goes; copies always are
    FloatingOriginMode floatingOriginMode = FloatingOriginMode::DontMoveWithFloatingOrigin;
    FloatingOriginMode floatingOriginParentedMode = FloatingOriginMode::MoveWithFloatingOrigin;
    std::string tessaryTag;  ///< travels with the entity, for tag queries
    RigidbodyMode RigidbodyUpdateMode = RigidbodyMode::Direct;
    /// Its synced members and commands. Those of its script and those that are marked join when it wakes.
    BindingList bindings;
    bool usingReflection = true;  ///< false: it has the script that bakedScriptType names (baked_script.h)
    std::string bakedScriptType;
    ToolkitArchetype archetype;  ///< its levels of detail
    /// Run in this order after OnStateAuthority and after OnStateRemote.
    std::vector<std::unique_ptr<ComponentAction>> componentActions;

    const std::string& AssetId() const;  ///< empty without a config
    bool IsPersistent() const { return lifetimeType == LifetimeType::Persistent; }
    bool IsUnique() const { return uniquenessType == UniquenessType::NoDuplicates; }
    const std::string& ManualUniqueId() const { return tessaryUUID_; }
    void SetManualUniqueId(const std::string& uniqueId);
    /// For the next unique object that joins this object's bridge.
    void RegisterUniqueId(std::string uniqueId);
    InterpolationLoop InterpolationLocationConfig() const { return interpolationLocation_; }
    void SetInterpolationLocationConfig(InterpolationLoop loop);

    // Events.

    engine::StoredEvent<Self> onBeforeNetworkedInstantiation;  ///< bound; what the entity brought is not applied yet
    engine::StoredEvent<Self> onNetworkedInstantiation;
    engine::StoredEvent<Self> onNetworkedDestruction;  ///< the object goes one frame later
    /// Authority was gained or lost. Binding tells what is held and what is not; enabling tells again what is held.
    engine::StoredEvent<> OnStateAuthority, OnInputAuthority, OnStateRemote, OnInputRemote;
    engine::StoredEvent<> OnInputSimulatorConnected;  ///< once, for the producer: a simulator or host takes its inputs
    Question<ClientID, AuthorityType, TessarySync&> OnAuthorityRequested;  ///< for AuthorityTransferType::Request
    engine::StoredEvent<AuthorityType> OnAuthorityRequestRejected;
    engine::StoredEvent<> OnAuthTransferComplete;     ///< all that this peer had changed has reached the server
    Event<Vector3, Vector3> OnFloatingOriginShifted;  ///< its position less the move of the origin, and its position
    Event<Octets> NetworkCommandReceived;  ///< the packed arguments of a generic command, before its method runs
    engine::StoredEvent<Self> OnConnectedEntityChanged;  ///< a remote copy hangs elsewhere; with the parent entity
    Event<Self> ConnectedEntityChangeOverride;  ///< its listeners hang a remote copy themselves, with SetParent
    Event<Self> DidSendConnectedEntity;
    // For RigidbodyMode::Manual. An angle is in degrees.
    engine::StoredEvent<Vector3> OnRigidbody3DPositionUpdate;
    engine::StoredEvent<Quaternion> OnRigidbody3DRotationUpdate;
    engine::StoredEvent<Vector2> OnRigidbody2DPositionUpdate;
    engine::StoredEvent<float> OnRigidbody2DRotationUpdate;

    // Objects of a template.

    /// On the template: a new object of this peer. None, with a warning, when no bridge serves the place.
    Self GetInstance(const SpawnPlace& place = {});
    /// Gives the object back to the instantiator of its config.
    void ReleaseInstance();

    // Bridge, entity and authority.

    const engine::Ref<tessary::TessaryBridge>& TessaryBridge() const { return bridge_; }
    const std::shared_ptr<NetworkEntityState>& EntityState() const { return state_; }
    Entity EntityID() const { return state_ ? state_->EntityID : Entity::InvalidRelative; }
    bool IsSynchronizedWithNetwork() const { return state_ != nullptr; }
    bool HasStateAuthority() const { return !state_ || state_->HasStateAuthority(); }
    bool HasInputAuthority() const override { return !state_ || state_->HasInputAuthority(); }
    bool IsOrphaned() const { return state_ && state_->IsOrphaned; }

    // True when it was sent; the events tell what comes of it.
    bool RequestAuthority(AuthorityType type);
    bool TransferAuthority(ClientID clientId, AuthorityType type = AuthorityType::Full);
    bool AbandonAuthority();
    bool Adopt();

    // Its place: in the world, or under a parent entity from that.
    // Bindings know these as "tessaryPosition", "tessaryRotation" and "tessaryLocalScale".

    Vector3 TessaryPosition() const;
    void SetTessaryPosition(const Vector3& position);
    Quaternion TessaryRotation() const;
    void SetTessaryRotation(const Quaternion& rotation);
    Vector3 TessaryLocalScale() const;
    void SetTessaryLocalScale(const Vector3& scale) { GetTransform().SetLocalScale(scale); }
    /// The object of its parent entity. The holder of state authority changes it by hanging the transform elsewhere.
    Self ConnectedEntity() const;
    /// Also while a received change of the parent waits to be applied.
    bool HasParentWithTessarySync() const;
    /// Hangs the transform elsewhere without the warning that a remote copy otherwise gives.
    void SetParent(const engine::Ref<engine::Transform>& parent);
    const engine::Ref<TessaryNode>& Node() const { return node_; }
    /// It is part of the template of a group, and still hangs below that.
    bool IsChildFromSyncGroup() const;

    const engine::Ref<TessaryInput>& Input() const { return input_; }  ///< the one that it had when it woke
    bool HasInput() const { return bool(input_); }

    // Its members.

    /// Null on the reflection path, and before it wakes.
    const TessarySyncBaked* BakedScript() const { return bakedScript_; }
    /// Also on a template: the first member of the script with that type and, when one is given, that name.
    const Binding* GetBakedValueBinding(const engine::ValueType& type, std::string_view bindingName = {});
    /// Forgets the samples of all members, on request after showing the newest.
    void ResetInterpolation(bool setToLastSamples);

    // Its levels of detail, which need a script.

    bool UsesLODsAtRuntime() const { return archetype.GeneratesArchetypeDefinition && !usingReflection; }
    std::string ArchetypeName() const { return "_" + AssetId(); }
    void SetObservedLodLevel(int32_t lod);  ///< only a warning when it uses none

    // Its commands: see CommandSender for the forms.

    using CommandSender::SendCommand;
    bool SendCommand(const CommandRequest& request) override;

    // For its bindings.

    const std::string& ObjectName() const override { return Name(); }
    Component* SyncOn(const engine::SceneObject& object) const override;
    Component* SyncOf(Entity entity) const override;
    Entity EntityOf(const Component& sync) const override;

    // For the engine.

    void OnWake() override;
    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    // For the bridge and its managers.

    TessarySyncUpdater& Updater() const { return *updater_; }
    /// Made when there is something to log, for there are thousands of objects.
    Logger GetLogger() const override;
    /// Binds to an entity. What fails is logged, so that the other objects of the bridge bind all the same.
    void HandleConnected();
    /// Forgets the entity and stays with the bridge, so that the next connect binds it again.
    void HandleDisconnected();
    void LeaveBridge();
    void HandleNetworkedDestruction(bool destroyedByParent);
    /// Gives a remote copy back at once: to its instantiator or, when it is the child of a group, to that.
    void ReleaseCopy();
    /// The child of a group that its holder has hung elsewhere lives by itself from then on.
    bool HasLeftGroup() const;
    void LeaveGroup();
    void CancelDelayedDestruction();
    void DestroyAsDuplicate();
    bool IsDestroyedAsDuplicate() const { return destroyAsDuplicate_; }
    /// This unique object takes the entity that has arrived with its id.
    void InitializeReplacedUniqueObject(const SpawnInfo& info);
    void ReceiveCommand(const CommandRecord& command, MessageTarget target);
    bool RaiseOnAuthorityRequested(ClientID requester, AuthorityType type);
    void RaiseOnAuthorityRequestRejected(AuthorityType type);
    void RaiseOnAuthorityTranferred();
    /// Whether a move of the floating origin must shift it in the scene, so that it keeps its place in the world.
    bool ShouldShift() const;
    bool ShiftOrigin(const Vector3d& delta);
    void RaiseOnFloatingOriginShifted(const Vector3d& delta);
    bool loadedViaTessarySyncConfig = false;

private:
    friend class CommandsHandler;
    friend class ParentLink;
    friend class PrefabSyncGroup;
    friend class TessarySyncUpdater;

    // tessary_sync.cpp
    bool IsIncludedInSchema() const;
    bool IsClientConnection() const { return bridge_ && state_ && state_->ClientConnection; }
    void KeepConnectionAcrossLoads();
    void ConnectToBridge();
    void BindToEntity();
    void SetEntityState(std::shared_ptr<NetworkEntityState> state);
    void ForgetUniqueId();
    void DestroyNetworkEntity();
    void HandleChildObjects();

    // tessary_sync_members.cpp
    void WakeMembers();
    bool UpdateBakedScriptReference();

    // tessary_sync_commands.cpp
    bool ExecuteSendCommand(const Component* receiver, const char* methodKey, MessageTarget target, ChannelID channel,
                            CommandArguments arguments) override;

    // tessary_sync_placement.cpp
    bool UsesPhysics() const;
    Vector3 BodyPosition() const;
    void PlaceBody(const Vector3& position);

    // tessary_sync_authority.cpp
    AuthorityManager* AuthorityOrLog() const;
    void OnAuthorityChanged(AuthorityType before, AuthorityType now);
    void OnBecomesAuthority(bool state, bool input);
    void OnBecomesRemote(bool state, bool input);
    /// False when game code has bound or unbound the object meanwhile.
    bool RunComponentActions(bool hasAuthority);
    void ValidateSyncProperties();
    void ValidateClientConnection();
    void ApplyNetworkPrefix();

    void LogException(std::string_view function, const Exception& exception) const;
    /// Raises an event of this object. False when a listener has bound or unbound the object.
    template <class... Args>
    bool Notify(const Event<Args...>& event, std::string_view name, std::type_identity_t<Args>... args) {
        const Epoch::Watch binding(binding_);
        event.RaiseGuarded([&](const Exception& exception) { LogException(name, exception); }, args...);
        return !binding.HasEnded();
    }

    InterpolationLoop interpolationLocation_ = InterpolationLoop::Update;
    std::string tessaryUUID_;

    engine::Ref<tessary::TessaryBridge> bridge_;
    engine::Ref<tessary::TessaryBridge> lastBridge_;  ///< it may still know the object's entity and unique id
    engine::ListPlace placeAtBridge_;
    std::shared_ptr<NetworkEntityState> state_;
    Subscription authoritySubscription_;
    Epoch binding_;  ///< ends with each bind and unbind, and when it leaves its bridge
    std::unique_ptr<TessarySyncUpdater> updater_;
    const TessarySyncBaked* bakedScript_ = nullptr;
    engine::Ref<PrefabSyncGroup> group_;  ///< in whose template it stands
    engine::Ref<TessaryNode> node_;
    engine::Ref<TessaryInput> input_;
    engine::Ref<engine::Rigidbody> syncRigidbody_;
    engine::Ref<engine::Rigidbody2D> syncRigidbody2D_;
    bool resettingInterpolation_ = false;  ///< the placement then goes past a rigid body
    engine::RoutineHandle destroyRoutine_;
    bool awaitsRelease_ = false;  ///< its entity is gone, and its instantiator has not got it back yet
    bool networkInstantiated_ = false;
    bool destroyAsDuplicate_ = false;
};

}  // namespace tessary
