#include "toolkit/connections/client_connections.h"

#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/shared_instances.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"

namespace tessary {
namespace {

using ConnectionManager = TessaryClientConnectionManager;

engine::Routine DestroyMyObjectInNextFrame(engine::Ref<TessarySync> sync) {
    co_await engine::NextFrame();
    if (sync) sync->ReleaseInstance();
}

}  // namespace

ConnectionManager::TessaryClientConnectionManager(TessaryBridge& bridge) : bridge_(bridge) {
    if (bridge.ClientConnectionEntry && !bridge.enableClientConnections)
        PrintConnectionWithoutQueryError("GetClientConnectionEntry has been provided");
}

void ConnectionManager::PrintConnectionWithoutQueryError(std::string_view cause) const {
    bridge_.Logger().Warning(
        Warning::ToolkitClientConnectionManagerQueryError,
        Format("{0}, however the 'Enable Client Connections' toggle is turned off. To turn it on, tick the 'Enable "
               "Client Connections' toggle in the TessaryBridge inspector. Or set the "
               "TessaryBridge.EnableClientConnections property to 'true'.",
               cause),
        {{"bridge", bridge_.ToString()}});
}

// Templates.

Subscription ConnectionManager::ProvidePrefab(ClientConnectionPrefabProvider provider) {
    if (!bridge_.enableClientConnections)
        PrintConnectionWithoutQueryError("The ProvidePrefab callback has been registered");
    return providePrefab_.Subscribe([provider](engine::Ref<TessarySync>& prefab, ClientID id, ConnectionType type) {
        prefab = provider(id, type);
    });
}

void ConnectionManager::GetPrefab(ClientID clientId, ConnectionType type, SyncCallback onLoaded) {
    engine::Ref<TessarySync> prefab;
    providePrefab_.Raise(prefab, clientId, type);
    const auto config =
        type == ConnectionType::Client ? bridge_.ClientConnectionEntry : bridge_.SimulatorConnectionEntry;
    if (prefab || !config || !config->AssertProviderInstantiatorPresent()) return onLoaded(prefab);
    config->Provider()->LoadAsset(config->ID(), std::move(onLoaded));
}

// Adding and removing connections.

void ConnectionManager::Add(const Connection& connection) {
    const bool hasEntity = Get(connection->EntityId) != nullptr;
    if (hasEntity || Get(connection->ClientId))
        return bridge_.Logger().Error(Error::ToolkitClientConnectionManagerFailedToAddConnection,
                                      {{"error", hasEntity ? "EntityID already exists" : "ClientID already exists"},
                                       {"entity", connection->EntityId},
                                       {"clientID", connection->ClientId}});
    byEntity_.Set(connection->EntityId, connection);
    byClientId_[connection->ClientId] = connection;
    if (connection->Type == ConnectionType::Simulator) simulatorConnection_ = connection;
    if (connection->IsMyConnection) {
        myClientConnection_ = connection;
        OnMyClientConnection.Raise(connection);
    }
    if (Get(connection->EntityId) == connection) OnCreated.Raise(connection);  // unless a listener has disconnected
}

bool ConnectionManager::Remove(Entity entity) {
    const Connection connection = byEntity_.Take(entity);
    if (!connection) return false;
    byClientId_.erase(connection->ClientId);
    if (myClientConnection_ == connection) myClientConnection_.reset();
    if (simulatorConnection_ == connection) simulatorConnection_.reset();
    OnDestroyed.Raise(connection);
    return true;
}

void ConnectionManager::RetireMyObject(TessarySync& sync) {
    sync.LeaveBridge();
    RoutineRunner::StartRoutine(bridge_.GetEngine(), DestroyMyObjectInNextFrame(sync));
}

void ConnectionManager::CleanUp() {
    const Connection mine = std::exchange(myClientConnection_, nullptr);
    simulatorConnection_.reset();
    byEntity_.Clear();
    byClientId_.clear();
    if (mine) OnDestroyed.Raise(mine);
}

void ConnectionManager::HandleGlobalQuerySynced() {
    if (bridge_.enableClientConnections) OnSynced.Raise(*this);
}

// Look-ups and commands.

ConnectionManager::Connection ConnectionManager::GetMine() const {
    return bridge_.enableClientConnections ? myClientConnection_ : nullptr;
}

ConnectionManager::Connection ConnectionManager::GetSimulator() const {
    return bridge_.enableClientConnections ? simulatorConnection_ : nullptr;
}

ConnectionManager::Connection ConnectionManager::Get(ClientID clientId) const {
    const auto found = byClientId_.find(clientId);
    return found == byClientId_.end() ? nullptr : found->second;
}

ConnectionManager::Connection ConnectionManager::Get(Entity entity) const {
    const Connection* const found = byEntity_.Find(entity);
    return found ? *found : nullptr;
}

ConnectionManager::Connections ConnectionManager::Filter(std::optional<ConnectionType> type, bool withMine) const {
    Connections found;
    for (const auto& [id, connection] : byClientId_)
        if ((!type || connection->Type == type) && (withMine || connection != myClientConnection_))
            found.push_back(connection);
    return found;
}

bool ConnectionManager::Send(const Connections& connections, const CommandRequest& request) {
    bool allSent = true;
    for (const Connection& connection : connections) {
        // The command to an earlier connection may have run on this peer and disconnected it.
        const bool isThere = connection && Get(connection->EntityId) == connection;
        if (isThere && !bridge_.enableClientConnections)
            PrintConnectionWithoutQueryError("Trying to call SendMessage on ClientConnection");
        const engine::Ref<TessarySync> sync = isThere ? connection->Sync() : nullptr;
        allSent &= sync && sync->SendCommand(request);
    }
    return allSent;
}

}  // namespace tessary
