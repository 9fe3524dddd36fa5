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

    // None for a connection without object.
    std::shared_ptr<NetworkEntityState> NetworkEntity() const { return networkEntity_.lock(); }
    engine::Ref<TessarySync> Sync() const;
    engine::Ref<engine::SceneObject> GameObject() const;
    engine::Ref<tessary::TessaryBridge> TessaryBridge() const;

    // A command to the object of this connection, or to that of another one. False when it has none.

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

    /// Tells the server in which scene this peer is. Only on the own connection.
    void SendConnectionSceneUpdate(uint32_t newSceneIndex) const;

private:
    friend class EntitiesManager;
    void WarnWhenSwitchedOff(std::string_view property) const;

    engine::Ref<tessary::TessaryBridge> bridge_;
    std::weak_ptr<NetworkEntityState> networkEntity_;  ///< which owns this
    engine::Ref<TessarySync> sync_;                    ///< the own object outlives its entity by a frame
};

}  // namespace tessary
