#pragma once

#include <memory>
#include <string>
#include <typeinfo>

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
template <class T>
class BindingInterpolator;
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
        true;  ///< the answer to authority requests if OnAuthorityRequested has no handler
    LifetimeType lifetimeType = LifetimeType::SessionBased;
    OrphanedBehavior orphanedBehavior = OrphanedBehavior::DoNothing;
    UniquenessType uniquenessType = UniquenessType::AllowDuplicates;
    UniqueObjectReplacementStrategy replacementStrategy = UniqueObjectReplacementStrategy::Replace;
    UnsyncedNetworkEntityPriority unsyncedNetworkEntityPriority = UnsyncedNetworkEntityPriority::AssetId;
    std::string scenePrefabInstanceUUID;  ///< the unique id of an object that is placed in a scene and has no other
    /// Whether child objects that this peer owns are detached when this object is disabled or destroyed. Remote copies
    /// always are, except the parts of a group.
    bool preserveChildren = false;
    FloatingOriginMode floatingOriginMode = FloatingOriginMode::DontMoveWithFloatingOrigin;
    FloatingOriginMode floatingOriginParentedMode = FloatingOriginMode::MoveWithFloatingOrigin;
    std::string tessaryTag;  ///< sent with the entity, for tag queries
    RigidbodyMode RigidbodyUpdateMode = RigidbodyMode::Direct;
    /// The synced members and commands. OnWake adds those of the script and those that are marked with attributes.
    BindingList bindings;
    bool usingReflection = true;  ///< if false, it uses the script that bakedScriptType names (baked_script.h)
    std::string bakedScriptType;
    ToolkitArchetype archetype;  ///< the levels of detail
    /// Run in this order after OnStateAuthority and after OnStateRemote.
    std::vector<std::unique_ptr<ComponentAction>> componentActions;

    const std::string& AssetId() const;  ///< empty without a config
    bool IsPersistent() const { return lifetimeType == LifetimeType::Persistent; }
    bool IsUnique() const { return uniquenessType == UniquenessType::NoDuplicates; }
    /// Whether the object is only deactivated when its entity ends, because that may come back.
    bool OutlivesItsEntity() const { return IsUnique() && !tessaryUUID_.empty(); }
    const std::string& ManualUniqueId() const { return tessaryUUID_; }
    void SetManualUniqueId(const std::string& uniqueId);
    /// Registers an id for the next unique object that joins this object's bridge.
    void RegisterUniqueId(std::string uniqueId);
    InterpolationLoop InterpolationLocationConfig() const { return interpolationLocation_; }
    void SetInterpolationLocationConfig(InterpolationLoop loop);

    // Events.

    engine::StoredEvent<Self> onBeforeNetworkedInstantiation;  ///< raised before received data is applied
    engine::StoredEvent<Self> onNetworkedInstantiation;
    engine::StoredEvent<Self> onNetworkedDestruction;  ///< raised one frame before the object is released
    /// Raised when authority changes, and on binding to an entity. Enabling also raises the first two if this peer has
    /// that authority, so a new object can raise them twice. A handler must allow for that.
    engine::StoredEvent<> OnStateAuthority, OnInputAuthority, OnStateRemote, OnInputRemote;
    /// Raised once for each entity on the input owner, when a simulator or host receives its inputs.
    engine::StoredEvent<> OnInputSimulatorConnected;
    Question<ClientID, AuthorityType, TessarySync&> OnAuthorityRequested;  ///< used with AuthorityTransferType::Request
    engine::StoredEvent<AuthorityType> OnAuthorityRequestRejected;
    engine::StoredEvent<> OnAuthTransferComplete;  ///< raised when all changes by this peer have reached the server
    /// Raised after a shift of the origin has moved the object. To move something along with it, add the first argument
    /// and subtract the second.
    Event<Vector3, Vector3> OnFloatingOriginShifted;
    Event<Octets> NetworkCommandReceived;  ///< raised before a generic command runs, with its packed arguments
    /// Raised when the parent of a remote copy has changed, with the new parent entity.
    engine::StoredEvent<Self> OnConnectedEntityChanged;
    Event<Self> ConnectedEntityChangeOverride;  ///< its listeners set the parent of a remote copy, with SetParent
    Event<Self> DidSendConnectedEntity;
    // For RigidbodyMode::Manual. An angle is in degrees.
    engine::StoredEvent<Vector3> OnRigidbody3DPositionUpdate;
    engine::StoredEvent<Quaternion> OnRigidbody3DRotationUpdate;
    engine::StoredEvent<Vector2> OnRigidbody2DPositionUpdate;
    engine::StoredEvent<float> OnRigidbody2DRotationUpdate;

    // Objects of a template.

    /// Creates an object of this peer from this template. If there is no bridge for the place, logs a warning and
    /// returns null.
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
    /// Whether it is the object of a connection, which keeps its entity while it is inactive.
    bool IsClientConnection() const { return bridge_ && state_ && state_->ClientConnection; }

    // These return whether the request was sent. The events report the result.
    bool RequestAuthority(AuthorityType type);
    bool TransferAuthority(ClientID clientId, AuthorityType type = AuthorityType::Full);
    bool AbandonAuthority();
    bool Adopt();

    // The placement. With a parent entity, position and rotation are relative to the parent, otherwise to the world.
    // Bindings know these as "tessaryPosition", "tessaryRotation" and "tessaryLocalScale".

    Vector3 TessaryPosition() const;
    void SetTessaryPosition(const Vector3& position);
    Quaternion TessaryRotation() const;
    void SetTessaryRotation(const Quaternion& rotation);
    Vector3 TessaryLocalScale() const;
    void SetTessaryLocalScale(const Vector3& scale) { GetTransform().SetLocalScale(scale); }
    /// Returns the object of the parent entity. The owner changes it by setting the parent of the transform.
    Self ConnectedEntity() const;
    /// Whether there is a parent entity, or a received change of it has not been applied yet.
    bool HasParentWithTessarySync() const;
    /// Sets the parent of the transform without the warning that is otherwise logged for a remote copy.
    void SetParent(const engine::Ref<engine::Transform>& parent);
    const engine::Ref<TessaryNode>& Node() const { return node_; }
    /// Whether the object is part of a group's template and still below the group.
    bool IsChildFromSyncGroup() const;

    const engine::Ref<TessaryInput>& Input() const { return input_; }  ///< the component that the object had in OnWake
    bool HasInput() const { return bool(input_); }

    // Members.

    /// Returns null if the object uses reflection, and before OnWake.
    const TessarySyncBaked* BakedScript() const { return bakedScript_; }
    /// Returns the script's first member with this type and, if given, this name, or null. Also works on a template.
    const Binding* GetBakedValueBinding(const engine::ValueType& type, std::string_view bindingName = {});
    /// Returns the interpolator of a synced member, or null if it has none or the member is not a T. On a remote copy,
    /// its Delay() tells how far behind the network time the shown value is. Valid until the next frame.
    ///     sync->Interpolator<Vector3>(sync->bindings.Find(PlacementPart::Position))
    template <class T>
    const BindingInterpolator<T>* Interpolator(const Binding* binding) const {
        return static_cast<const BindingInterpolator<T>*>(FindInterpolator(binding, typeid(T)));
    }
    /// Discards the samples of all members, after applying the newest ones if setToLastSamples is true.
    void ResetInterpolation(bool setToLastSamples);

    // Levels of detail, which need a script.

    bool UsesLODsAtRuntime() const { return archetype.GeneratesArchetypeDefinition && !usingReflection; }
    std::string ArchetypeName() const { return "_" + AssetId(); }
    void SetObservedLodLevel(int32_t lod);  ///< only logs a warning if the object uses none

    // Commands. See CommandSender for the overloads.

    using CommandSender::SendCommand;
    bool SendCommand(const CommandRequest& request) override;

    // For the bindings.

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
    /// Creates a logger on each call, so that thousands of objects need not store one.
    Logger GetLogger() const override;
    /// Binds to an entity. Logs exceptions, so that the other objects of the bridge still bind.
    void HandleConnected();
    /// Unbinds from the entity but stays in the bridge, so that the next connect binds the object again.
    void HandleDisconnected();
    void LeaveBridge();
    void HandleNetworkedDestruction(bool destroyedByParent);
    /// Gives a remote copy back at once: to its group if it is the child of one, otherwise to its instantiator.
    void ReleaseCopy();
    /// Whether its owner moved it out of its group.
    bool HasLeftGroup() const;
    void LeaveGroup();
    void CancelDelayedDestruction();
    /// Detaches the object if there is another networked object above it, other than its group.
    void LeaveNetworkedParent();
    void DestroyAsDuplicate();
    bool IsDestroyedAsDuplicate() const { return destroyAsDuplicate_; }
    /// Moves and enables this unique object, so that it binds to the received entity with its id.
    void InitializeReplacedUniqueObject(const SpawnInfo& info);
    void ReceiveCommand(const CommandRecord& command, MessageTarget target);
    bool RaiseOnAuthorityRequested(ClientID requester, AuthorityType type);
    void RaiseOnAuthorityRequestRejected(AuthorityType type);
    void RaiseOnAuthorityTranferred();
    /// Whether a shift of the floating origin must move the object in the scene, so that it keeps its place in the
    /// world.
    bool ShouldShift() const;
    /// Adapts the object to a shift of the floating origin. Returns whether that has moved it in the scene.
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
    void KeepConnectionAcrossLoads();
    void ConnectToBridge();
    void BindToEntity();
    void SetEntityState(std::shared_ptr<NetworkEntityState> state);
    void ForgetUniqueId();
    void DestroyNetworkEntity();
    void HandleChildObjects();

    // tessary_sync_members.cpp
    const void* FindInterpolator(const Binding* binding, const std::type_info& type) const;
    void WakeMembers();
    bool UpdateBakedScriptReference();

    // tessary_sync_commands.cpp
    bool ExecuteSendCommand(const Component* receiver, const char* methodKey, MessageTarget target, ChannelID channel,
                            CommandArguments arguments) override;

    // tessary_sync_placement.cpp
    bool UsesPhysics() const;
    void PlaceAt(const Vector3& position);

    // tessary_sync_authority.cpp
    AuthorityManager* AuthorityOrLog() const;
    void OnAuthorityChanged(AuthorityType before, AuthorityType now);
    void OnBecomesAuthority(bool state, bool input);
    void OnBecomesRemote(bool state, bool input);
    /// Returns false if game code has bound or unbound the object meanwhile.
    bool RunComponentActions(bool hasAuthority);
    void ValidateSyncProperties();
    void ValidateClientConnection();
    void ApplyNetworkPrefix();

    void LogException(std::string_view function, const Exception& exception) const;
    /// Raises an event of this object. Returns false if a listener has bound or unbound the object.
    template <class... Args>
    bool Notify(const Event<Args...>& event, std::string_view name, std::type_identity_t<Args>... args) {
        const Epoch::Watch binding(binding_);
        event.RaiseGuarded([&](const Exception& exception) { LogException(name, exception); }, args...);
        return !binding.HasEnded();
    }

    InterpolationLoop interpolationLocation_ = InterpolationLoop::Update;
    std::string tessaryUUID_;

    engine::Ref<tessary::TessaryBridge> bridge_;
    engine::Ref<tessary::TessaryBridge> lastBridge_;  ///< the latest one; may still know the entity and unique id
    engine::ListPlace placeAtBridge_;
    std::shared_ptr<NetworkEntityState> state_;
    Subscription authoritySubscription_;
    Epoch binding_;  ///< ends when the object binds, unbinds or leaves its bridge
    std::unique_ptr<TessarySyncUpdater> updater_;
    const TessarySyncBaked* bakedScript_ = nullptr;
    engine::Ref<PrefabSyncGroup> group_;  ///< the group whose template contains the object
    engine::Ref<TessaryNode> node_;
    engine::Ref<TessaryInput> input_;
    engine::Ref<engine::Rigidbody> syncRigidbody_;
    engine::Ref<engine::Rigidbody2D> syncRigidbody2D_;
    bool resettingInterpolation_ = false;  ///< if true, the transform is set, not the rigid body
    engine::RoutineHandle destroyRoutine_;
    bool awaitsRelease_ = false;  ///< whether its entity has been destroyed, but the object not released yet
    bool networkInstantiated_ = false;
    bool destroyAsDuplicate_ = false;
};

}  // namespace tessary
