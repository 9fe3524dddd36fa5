#include "core/client_core.h"
#include "engine/engine.h"
#include "foundation/log/console.h"
#include "schema/definition.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/entities/entities_manager.h"
#include "toolkit/entities/entity_record.h"
#include "toolkit/entities/uniqueness_manager.h"
#include "toolkit/impl.h"
#include "toolkit/shared_instances.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/instantiation_scope.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"

// How a received entity gets its object: the manager loads the template, waits for the parent and creates the object,
// which binds to the entity when it is enabled. If that fails, the entity waits in a queue for a later object.
namespace tessary {
namespace {

constexpr std::string_view globalQueryAssetId = "GlobalQuery";

TessarySyncConfigRegistry& RegistryOf(const TessaryBridge& bridge) {
    return bridge.GetEngine().Get<TessarySyncConfigRegistry>();
}

engine::Ref<TessarySyncConfig> GlobalQueryConfig(const TessaryBridge& bridge) {
    if (const auto config = RegistryOf(bridge).TryGetFromAssetId(globalQueryAssetId)) return config;
    TessarySyncConfig& config = bridge.GetEngine().assets.Create<TessarySyncConfig>(std::string(globalQueryAssetId));
    config.Init(std::string(globalQueryAssetId));
    RegistryOf(bridge).Register(config);
    return config;
}

/// Returns the first record of the queue that still waits, and removes those before it.
std::shared_ptr<EntityRecord> FirstWaiting(std::deque<std::weak_ptr<EntityRecord>>& queue) {
    for (; !queue.empty(); queue.pop_front())
        if (auto record = queue.front().lock(); record && record->phase == EntityRecord::Phase::Waiting) return record;
    return nullptr;
}

/// Adds a client connection in the next frame. The record is destroyed with its entity and on disconnecting, so a
/// connection that ends in its first frame is never added.
engine::Routine AddClientConnection(engine::Ref<TessaryBridge> bridge, std::weak_ptr<EntityRecord> record,
                                    TessaryClientConnectionManager::Connection connection) {
    co_await engine::NextFrame();
    if (bridge && !record.expired()) bridge->ClientConnections()->Add(connection);
}

}  // namespace

void EntitiesManager::StartInstantiation(const Record& record, IncomingEntityUpdate& update) {
    const Entity entity = record->entity;
    const std::optional<SpawnInfo> info = Impl::GetSpawnInfo(update.Components, RegistryOf(bridge_), logger_);
    if (!info) return;
    if (info->clientId) {
        if (update.Meta.HasStateAuthority) connectionEntityID_ = entity;
        if (!bridge_.enableClientConnections) return;
    }
    record->phase = EntityRecord::Phase::Arrived;
    record->assetId = info->assetId;
    // The update may contain new authority over an entity that the client already knew. The client reports that later.
    const AuthorityType held = GetAuthorityType(client_.HasAuthorityOverEntity(entity, AuthorityType::State),
                                                client_.HasAuthorityOverEntity(entity, AuthorityType::Input));
    record->state = std::make_shared<NetworkEntityState>(entity, held, true, info->uniqueId);
    record->state->IsOrphaned = update.Meta.IsOrphan;
    record->creation = std::make_shared<IncomingEntityUpdate>(std::move(update));
    if (info->clientId) return LoadConnectionTemplate(record, *info->clientId, *info->connectionType);
    const bool isBeforeParent = info->connectedEntity.IsValid() && !client_.EntityExists(info->connectedEntity);
    if (isBeforeParent && !info->isFromGroup) return toRetry_.push_back(record);
    LoadTemplate(record);
}

/// Whether the entity still needs an object after waiting for its parent or template. If the child of a group has bound
/// to it meanwhile, notifies the bridge's listeners, which do not know it yet.
bool EntitiesManager::GoesOnWaiting(const Record& record) {
    if (record->IsBound()) bridge_.OnNetworkEntityCreatedInvoke(*State(record->state));
    return record->AwaitsObject();
}

void EntitiesManager::LoadTemplate(const Record& record) {
    const engine::Ref<TessarySyncConfig> config = RegistryOf(bridge_).TryGetFromAssetId(record->assetId);
    if (!config || !config->AssertProviderInstantiatorPresent()) return;
    config->Provider()->LoadAsset(record->assetId, [this, waiting = Waiting(record)](const auto& prefab) {
        // A record with a state is still in the table, so the manager still exists too.
        if (const Record loaded = waiting.lock(); loaded && loaded->state && GoesOnWaiting(loaded))
            InstantiateNetworkedEntity(loaded, prefab);
    });
}

void EntitiesManager::LoadConnectionTemplate(const Record& record, ClientID clientId, ConnectionType type) {
    const auto onLoaded = [this, waiting = Waiting(record), clientId, type](const engine::Ref<TessarySync>& prefab) {
        const Record loaded = waiting.lock();
        if (!loaded || !loaded->AwaitsObject()) return;
        const State state = loaded->state;
        const auto connection = std::make_shared<TessaryClientConnection>(
            bridge_, loaded->entity, clientId, type, state->HasStateAuthority(), prefab ? state : nullptr);
        if (!prefab) {
            Unbind(*loaded);
            return bridge_.ClientConnections()->Add(connection);
        }
        state->ClientConnection = connection;
        loaded->assetId = prefab->AssetId();
        InstantiateNetworkedEntity(loaded, prefab);
    };
    bridge_.ClientConnections()->GetPrefab(clientId, type, onLoaded);
}

void EntitiesManager::InstantiateNetworkedEntity(const Record& record, const engine::Ref<TessarySync>& prefab) {
    try {
        TessarySync& loaded = *prefab;
        // Read again, because the floating origin may have moved since the entity arrived.
        std::optional<SpawnInfo> info = Impl::GetSpawnInfo(record->creation->Components, RegistryOf(bridge_), logger_);
        if (!info) return;
        info->assetId = record->assetId;  // a connection is received without one
        if (info->isFromGroup && info->uniqueId.empty()) throw Exception("The child of a group has no unique id.");
        // Its object is created with that of the group, which may be the parent for which it waits below.
        if (info->isFromGroup && record->phase == EntityRecord::Phase::Arrived) Queue(record, true);
        if (!DelayInstantiationDependingOnParent(record, info->connectedEntity) &&
            !DelayInstantiationDependingOnRival(record, info->uniqueId))
            InstantiateTessarySync(record, loaded, *info);
    } catch (...) {
        logger_.Error(Error::ToolkitEntitiesManagerInstantiationException,
                      Format("The instantiation of the prefab '{0}' failed: {1}",
                             prefab ? prefab->ToString() : record->assetId, *CurrentException()),
                      {{"context", prefab ? prefab->AsLogContext() : LogContext()}});
    }
}

void EntitiesManager::InstantiateTessarySync(const Record& record, TessarySync& prefab, const SpawnInfo& info) {
    const InstantiationScope scope(bridge_, bridge_.InstantiationScene(), record->entity);
    const bool byUniqueId = prefab.unsyncedNetworkEntityPriority == UnsyncedNetworkEntityPriority::UniqueId;
    // Only the object that is created for the entity may bind to it now. If that fails, others may.
    const bool isQueued = std::exchange(record->phase, EntityRecord::Phase::Waiting) == EntityRecord::Phase::Waiting;
    const auto queueUnlessTaken = [&] {
        if (!isQueued && record->phase == EntityRecord::Phase::Waiting) Queue(record, byUniqueId);
    };
    try {
        if (!bridge_.UniquenessManager()->FindUniqueObjectForNewRemoteNetworkEntity(info) && !info.isFromGroup)
            MakeObject(record, prefab, info);
    } catch (...) {
        queueUnlessTaken();
        throw;
    }
    queueUnlessTaken();
    const State state = record->state;
    if (!state) return;
    if (state->ClientConnection)
        RoutineRunner::StartRoutine(bridge_.GetEngine(), AddClientConnection(bridge_, record, state->ClientConnection));
    bridge_.OnNetworkEntityCreatedInvoke(*state);
}

void EntitiesManager::MakeObject(const Record& record, TessarySync& prefab, SpawnInfo info) {
    info.prefab = prefab;
    info.bridge = bridge_;
    info.rotation = info.rotation.value_or(prefab.GetTransform().Rotation());
    info.ComponentUpdates = {record->creation, &record->creation->Components};
    TessarySyncConfig& config = *prefab.tessarySyncConfig;
    if (!config.AssertProviderInstantiatorPresent()) return;
    const State state = record->state;
    const bool beginsInactive = !prefab.GetObject().IsActiveSelf();
    const engine::Ref<TessarySync> made = config.Instantiator()->Instantiate(info);
    // Not if the object has bound already, because then game code has hidden it.
    if (made && beginsInactive && record->AwaitsObject()) made->GetObject().SetActive(true);
    if (made && made->AssetId() != record->assetId)
        EngineConsole::Error(Format("The template of {0} does not refer to {1}, so all players get one more object.",
                                    made->Name(), record->assetId));
    // If game code disconnected before the object could bind, the object must not count as one of this peer's own.
    if (made && !state->Sync && !IsCurrent(record) && !made->IsSynchronizedWithNetwork()) {
        made->LeaveBridge();
        made->ReleaseInstance();
    }
}

bool EntitiesManager::DelayInstantiationDependingOnParent(const Record& child, Entity parent) {
    if (!parent.IsValid() || !client_.EntityExists(parent)) return false;
    EntityRecord* const record = Find(parent);
    if (record && record->IsBound()) return false;
    if (!record) return true;  // created without the manager, so it will never have an object
    if (record->children.size() == record->children.capacity())
        std::erase_if(record->children, [](const Waiting& waiting) { return waiting.expired(); });
    record->children.push_back(child);
    return true;
}

/// Waits while the unique object has another entity. The server has destroyed one of the two, but this peer cannot know
/// which one until the destroy arrives.
bool EntitiesManager::DelayInstantiationDependingOnRival(const Record& record, const std::string& uniqueId) {
    const engine::Ref<TessarySync> holder = bridge_.UniquenessManager()->TryGetUniqueObject(uniqueId);
    EntityRecord* const rival = holder ? Find(holder->EntityID()) : nullptr;
    if (!rival || rival->state != holder->EntityState()) return false;
    rival->children.push_back(record);
    return true;
}

bool EntitiesManager::HasLostGroup(const EntityRecord& child) const {
    const std::optional<SpawnInfo> info = Impl::GetSpawnInfo(child.creation->Components, RegistryOf(bridge_), logger_);
    if (!info || !info->isFromGroup) return false;
    const EntityRecord* const parent = Find(info->connectedEntity);
    return !parent || !(parent->IsBound() || parent->AwaitsObject());
}

/// Gives up children that this peer gained after their group was destroyed here. Their objects would have been created
/// with the group.
void EntitiesManager::GiveUpChildrenWithoutGroup() {
    std::vector<State> lost;
    for (const auto& [uniqueId, waiting] : waitingByUniqueId_)
        if (const Record child = waiting.lock(); child && child->state->HasStateAuthority() && HasLostGroup(*child))
            lost.push_back(child->state);
    for (const State& child : lost) GiveUp(child->EntityID, child->AuthorityType.Value());
}

void EntitiesManager::Update() {
    GiveUpChildrenWithoutGroup();
    LoadTemplates(std::exchange(toRetry_, {}));
    // Skip destroyed children, because a peer can create and destroy them faster than Update is called.
    std::erase_if(releasedChildren_,
                  [](const auto& children) { return std::ranges::all_of(children, &Waiting::expired); });
    if (releasedChildren_.empty()) return;
    const std::vector<Waiting> children = std::move(releasedChildren_.back());
    releasedChildren_.pop_back();
    LoadTemplates(children);
}

void EntitiesManager::LoadTemplates(const std::vector<Waiting>& children) {
    for (const Waiting& waiting : children) {
        try {
            if (const Record child = waiting.lock(); child && GoesOnWaiting(child)) LoadTemplate(child);
        } catch (...) {
            bridge_.HandleException("Update", *CurrentException());
        }
    }
}

void EntitiesManager::Queue(const Record& record, bool byUniqueId) {
    record->phase = EntityRecord::Phase::Waiting;
    if (const std::string& uniqueId = record->state->TessaryUUID; byUniqueId && !uniqueId.empty()) {
        waitingByUniqueId_[uniqueId] = record;
    } else {
        std::deque<Waiting>& queue = waitingByAssetId_[record->assetId];
        FirstWaiting(queue);
        queue.push_back(record);
    }
}

/// Removes the record from the look-up by unique id. The queue of its template drops it when it reaches the front.
void EntitiesManager::StopWaiting(EntityRecord& record) {
    if (record.phase != EntityRecord::Phase::Waiting) return;
    const auto byId = waitingByUniqueId_.find(record.state->TessaryUUID);
    if (byId != waitingByUniqueId_.end() && byId->second.lock().get() == &record) waitingByUniqueId_.erase(byId);
}

bool EntitiesManager::IsWaitingForUniqueId(const std::string& uniqueId) const {
    return waitingByUniqueId_.contains(uniqueId);
}

EntitiesManager::Record EntitiesManager::FindWaitingEntity(const std::string& assetId, const std::string& uniqueId) {
    const auto& instantiating = bridge_.GetEngine().Get<TessaryBridgeStore>().instantiating;
    if (instantiating.bridge.OrNull() == &bridge_) {
        const Record meant = Hold(instantiating.entity);
        if (meant && meant->phase == EntityRecord::Phase::Waiting && meant->assetId == assetId) return meant;
    }
    if (const auto byId = waitingByUniqueId_.find(uniqueId); byId != waitingByUniqueId_.end())
        if (Record record = byId->second.lock(); record && record->assetId == assetId) return record;
    const auto queue = waitingByAssetId_.find(assetId);
    return queue == waitingByAssetId_.end() ? nullptr : FirstWaiting(queue->second);
}

void EntitiesManager::InitializeGlobalQuery() {
    if (!bridge_.enableClientConnections || bridge_.GlobalQueryGameObject) return;
    engine::SceneObject& object = bridge_.GetEngine().Create("[tessary] GlobalQuery");
    bridge_.GlobalQueryGameObject = object;
    object.GetTransform().SetParent(bridge_.GetTransform());
    object.SetActive(false);
    try {
        object.Add<TessarySync>().tessarySyncConfig = GlobalQueryConfig(bridge_);
        ComponentRecord query = Definition::GenerateGlobalQueryComponent();
        const Record record = AddRecord(client_.CreateEntity({&query, 1}));
        record->assetId = globalQueryAssetId;
        record->state = std::make_shared<NetworkEntityState>(record->entity, AuthorityType::State, true, "");
        Queue(record, false);
        const InstantiationScope scope(bridge_, bridge_.InstantiationScene(), record->entity);
        object.SetActive(true);
    } catch (...) {
        throw Exception(Format("Failed to initialize global query.\n{0}", *CurrentException()));
    }
}

}  // namespace tessary
