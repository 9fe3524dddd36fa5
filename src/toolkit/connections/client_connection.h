#pragma once

#include <memory>

#include "foundation/net/entity.h"
#include "toolkit/sync/command_sender.h"

namespace tessary {

class TessaryBridge;
class TessarySync;
struct NetworkEntityState;

/// A client or simulator that is connected to the same server, including this peer. If the bridge has a connection
/// template, it has an object that can receive commands. The bridge's connection manager creates it. You may keep it
/// after the connection ends, but its object is then gone.
class TessaryClientConnection {
public:
    TessaryClientConnection(tessary::TessaryBridge& bridge, Entity entity, ClientID clientId, ConnectionType type,
                            bool isMine, const std::shared_ptr<NetworkEntityState>& state = nullptr);

    const Entity EntityId;
    const ClientID ClientId;
    const ConnectionType Type;
    const bool IsMyConnection;

    // These return null for a connection without an object.
    std::shared_ptr<NetworkEntityState> NetworkEntity() const { return networkEntity_.lock(); }
    engine::Ref<TessarySync> Sync() const;
    engine::Ref<engine::SceneObject> GameObject() const;
    engine::Ref<tessary::TessaryBridge> TessaryBridge() const;

    // Send a command to the object of this connection or of another one. Return false if it has none.

    bool SendClientMessage(const engine::ClassInfo& type, std::string_view method, MessageTarget target,
                           CommandArguments arguments = {}) const;
    bool SendClientMessage(const engine::ClassInfo& type, std::string_view method, Entity entity, MessageTarget target,
                           CommandArguments arguments = {}) const;
    bool SendClientMessage(const engine::ClassInfo& type, std::string_view method, ClientID clientId,
                           MessageTarget target, CommandArguments arguments = {}) const;
    template <class T>
    bool SendClientMessage(std::string_view method, MessageTarget target, CommandArguments arguments = {}) const {
        return SendClientMessage(T::Class(), method, target, arguments);
    }
    template <class T, class EntityOrClientID>
    bool SendClientMessage(std::string_view method, EntityOrClientID to, MessageTarget target,
                           CommandArguments arguments = {}) const {
        return SendClientMessage(T::Class(), method, to, target, arguments);
    }

    /// Reports this peer's scene to the server. Call it only on this peer's own connection.
    void SendConnectionSceneUpdate(uint32_t newSceneIndex) const;

private:
    friend class EntitiesManager;
    void WarnWhenSwitchedOff(std::string_view property) const;

    engine::Ref<tessary::TessaryBridge> bridge_;
    std::weak_ptr<NetworkEntityState> networkEntity_;  ///< owns this connection
    engine::Ref<TessarySync> sync_;                    ///< this peer's own object outlives its entity by one frame
};

}  // namespace tessary
