#pragma once

#include <unordered_map>
#include <vector>

#include "engine/scene_object.h"
#include "engine/stored_event.h"
#include "foundation/net/connection_errors.h"

namespace tessary {

class TessaryBridge;
class TessarySceneLoader;

/// Lets a scene react to its bridge's connection without code: on connect it calls stored listeners and deactivates or
/// destroys objects. The settings for all peers apply first, then those for clients or simulators. A disconnect does
/// not restore the objects.
class ConnectionEventHandler final : public engine::Component {
public:
    using Bridge = engine::Ref<TessaryBridge>;
    using Objects = std::vector<engine::Ref<engine::SceneObject>>;
    static const engine::ClassInfo& Class();

    engine::Ref<TessarySceneLoader> loader;  ///< events of the bridge in the scene that it loads are handled, too
    Objects deactivateOnConnected, destroyOnConnected;
    Objects deactivateOnClientConnected, destroyOnClientConnected;
    Objects deactivateOnSimulatorConnected, destroyOnSimulatorConnected;
    engine::StoredEvent<Bridge> onConnected, onClientConnected, onSimulatorConnected;
    engine::StoredEvent<Bridge, ConnectionCloseReason> onDisconnected, onClientDisconnected, onSimulatorDisconnected;

    void OnWake() override;
    void OnEnabled() override { Register(bridge_); }
    void OnDisabled() override { Unregister(bridge_); }
    void OnDestroyed() override { subscriptions_.clear(); }

    /// Handles the events of this bridge, too.
    void Register(Bridge bridge);
    void Unregister(Bridge bridge) { subscriptions_.erase(bridge.InstanceId()); }

private:
    void OnConnected(Bridge bridge);
    void OnDisconnected(Bridge bridge, ConnectionCloseReason reason);

    Bridge bridge_;
    std::unordered_map<int64_t, Subscriptions> subscriptions_;  ///< by the instance id of the bridge
};

}  // namespace tessary
