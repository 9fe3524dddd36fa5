/*
 * Passes a bridge's connect and disconnect events on to stored listeners and puts objects of a
 * scene away on connect. OnWake finds the bridge of the component's own scene and, if a loader is
 * set, hooks its load and unload events up to the same Register and Unregister that enabling and
 * disabling use. Each registered bridge has one set of subscriptions under its instance id. The
 * handlers then run in stages, first for all peers and then for the connection type, and in each
 * connect stage the listeners run before the objects are put away.
 */
#include "toolkit/connections/connection_event_handler.h"

#include "bindings/marks.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/scenes/scene_loader.h"

namespace tessary {
namespace {

/// Deactivates and destroys objects. The lists are copies, because the objects run game code.
void PutAway(ConnectionEventHandler::Objects toDeactivate, ConnectionEventHandler::Objects toDestroy) {
    // Each reference is tested just before its use, because deactivating one object may run code
    // that destroys a later one.
    for (const auto& object : toDeactivate)
        if (object) object->SetActive(false);
    for (const auto& object : toDestroy) engine::Destroy(object);
}

}  // namespace

const engine::ClassInfo& ConnectionEventHandler::Class() {
    using Handler = ConnectionEventHandler;
    static const engine::ClassInfo info =
        engine::Describe<Handler, Component>("Tessary.Toolkit.ConnectionEventHandler")
            .Mark(NonBindableAttribute{})
            .Field<&Handler::loader>("loader")
            .Field<&Handler::deactivateOnClientConnected>("deactivateOnClientConnected")
            .Field<&Handler::destroyOnClientConnected>("destroyOnClientConnected")
            .Field<&Handler::onClientConnected>("onClientConnected")
            .Field<&Handler::onClientDisconnected>("onClientDisconnected")
            .Field<&Handler::deactivateOnSimulatorConnected>("deactivateOnSimulatorConnected")
            .Field<&Handler::destroyOnSimulatorConnected>("destroyOnSimulatorConnected")
            .Field<&Handler::onSimulatorConnected>("onSimulatorConnected")
            .Field<&Handler::onSimulatorDisconnected>("onSimulatorDisconnected")
            .Field<&Handler::deactivateOnConnected>("deactivateOnConnected")
            .Field<&Handler::destroyOnConnected>("destroyOnConnected")
            .Field<&Handler::onConnected>("onConnected")
            .Field<&Handler::onDisconnected>("onDisconnected");
    return info;
}

void ConnectionEventHandler::OnWake() {
    // The result may be null if the scene has no bridge. Register then returns without subscribing
    // to anything.
    bridge_ = GetEngine().Get<TessaryBridgeStore>().TryGetBridge(GetObject().GetScene());
    if (!loader) return;
    Listen(loader->onLoaded, std::bind_front(&ConnectionEventHandler::Register, this));
    Listen(loader->onBeforeUnload, std::bind_front(&ConnectionEventHandler::Unregister, this));
}

void ConnectionEventHandler::Register(Bridge bridge) {
    if (!bridge) return;
    Subscriptions& subscriptions = subscriptions_[bridge.InstanceId()];
    // Registering the same bridge twice replaces its subscriptions. Without the reset, each event
    // would be raised twice.
    subscriptions.Reset();
    subscriptions.Listen(bridge->onConnected, std::bind_front(&ConnectionEventHandler::OnConnected, this));
    subscriptions.Listen(bridge->onDisconnected, std::bind_front(&ConnectionEventHandler::OnDisconnected, this));
}

void ConnectionEventHandler::OnConnected(Bridge bridge) {
    if (!bridge) return;  // an earlier listener has destroyed it
    // Read before any listener runs, because a listener may disconnect or destroy the bridge. The
    // later stages depend only on this copy.
    const ConnectionType type = bridge->ConnectionType();
    onConnected.Raise(bridge);
    PutAway(deactivateOnConnected, destroyOnConnected);
    if (type == ConnectionType::Client) {
        onClientConnected.Raise(bridge);
        PutAway(deactivateOnClientConnected, destroyOnClientConnected);
    } else if (type == ConnectionType::Simulator) {
        onSimulatorConnected.Raise(bridge);
        PutAway(deactivateOnSimulatorConnected, destroyOnSimulatorConnected);
    }
}

void ConnectionEventHandler::OnDisconnected(Bridge bridge, ConnectionCloseReason reason) {
    if (!bridge) return;
    // Also read first, for the same reason as in OnConnected. Other connection types raise only
    // the general event.
    const ConnectionType type = bridge->ConnectionType();
    onDisconnected.Raise(bridge, reason);
    if (type == ConnectionType::Client) onClientDisconnected.Raise(bridge, reason);
    if (type == ConnectionType::Simulator) onSimulatorDisconnected.Raise(bridge, reason);
}

}  // namespace tessary
