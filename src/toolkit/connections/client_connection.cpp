#include "toolkit/connections/client_connection.h"

#include "core/client_core.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/impl.h"
#include "toolkit/scenes/scene_manager.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {

TessaryClientConnection::TessaryClientConnection(tessary::TessaryBridge& bridge, Entity entity, ClientID clientId,
                                                 ConnectionType type, bool isMine,
                                                 const std::shared_ptr<NetworkEntityState>& state)
    : EntityId(entity),
      ClientId(clientId),
      Type(type),
      IsMyConnection(isMine),
      bridge_(bridge),
      networkEntity_(state) {}

engine::Ref<TessarySync> TessaryClientConnection::Sync() const {
    WarnWhenSwitchedOff("Sync");
    return sync_;
}

engine::Ref<engine::SceneObject> TessaryClientConnection::GameObject() const {
    return sync_ ? &sync_->GetObject() : nullptr;
}

engine::Ref<TessaryBridge> TessaryClientConnection::TessaryBridge() const {
    WarnWhenSwitchedOff("bridge");
    return bridge_;
}

void TessaryClientConnection::WarnWhenSwitchedOff(std::string_view property) const {
    if (bridge_ && !bridge_->enableClientConnections)
        bridge_->ClientConnections()->PrintConnectionWithoutQueryError(
            Format("Trying to get {0} property from TessaryClientConnection", property));
}

bool TessaryClientConnection::SendClientMessage(const engine::ClassInfo& type, std::string_view method,
                                                MessageTarget target, CommandArguments arguments) const {
    // Ids restart with each connect, so the id of an ended connection may now belong to another one.
    return bridge_ && bridge_->ClientConnections()->Get(EntityId).get() == this &&
           SendClientMessage(type, method, EntityId, target, arguments);
}

bool TessaryClientConnection::SendClientMessage(const engine::ClassInfo& type, std::string_view method, Entity entity,
                                                MessageTarget target, CommandArguments arguments) const {
    return bridge_ && bridge_->ClientConnections()->SendMessage(type, method, entity, target, arguments);
}

bool TessaryClientConnection::SendClientMessage(const engine::ClassInfo& type, std::string_view method,
                                                ClientID clientId, MessageTarget target,
                                                CommandArguments arguments) const {
    return bridge_ && bridge_->ClientConnections()->SendMessage(type, method, clientId, target, arguments);
}

void TessaryClientConnection::SendConnectionSceneUpdate(uint32_t newSceneIndex) const {
    if (!IsMyConnection)
        return Log::GetLogger<TessaryClientConnection>().Warning(
            Warning::ToolkitClientConnectionSceneChangeWrongOwner,
            "Can't send connection scene update on TessaryClientConnection that belongs to someone else.");
    if (!bridge_) return;
    ComponentRecord record =
        Impl::CreateConnectionSceneUpdateInternal(newSceneIndex, bridge_->NetworkTime()->ClientSimulationFrame());
    bridge_->Client()->UpdateComponents(EntityId, {&record, 1});
    ++bridge_->SceneManager()->ReportedScenes;
}

}  // namespace tessary
