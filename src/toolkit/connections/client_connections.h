#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "core/entity_map.h"
#include "foundation/event.h"
#include "toolkit/connections/client_connection.h"
#include "toolkit/templates/spawn_info.h"

namespace tessary {

/// Tracks the peers that are connected to the server, as seen by one bridge. The bridge owns it, and the entities
/// manager fills it. A connection that has an object is added one frame after the object, so that its scripts have
/// started.
///
/// An exception from a listener propagates to the manager's caller.
class TessaryClientConnectionManager {
public:
    using Connection = std::shared_ptr<TessaryClientConnection>;
    using Connections = std::vector<Connection>;
    using ClientConnectionPrefabProvider = std::function<engine::Ref<TessarySync>(ClientID, ConnectionType)>;

    explicit TessaryClientConnectionManager(TessaryBridge& bridge);

    Event<const Connection&> OnMyClientConnection;  ///< raised before OnCreated
    Event<const Connection&> OnCreated;
    /// Raised while the connection still has its object. A disconnect raises it only for this peer's own connection.
    Event<const Connection&> OnDestroyed;
    Event<TessaryClientConnectionManager&> OnSynced;  ///< the entities of all existing connections have arrived

    /// Registers a callback that chooses the template for the object of a connection, by the id and type of that
    /// connection. The last callback wins. If it returns null, the bridge's template is used.
    Subscription ProvidePrefab(ClientConnectionPrefabProvider provider);

    // These return null if there is none.
    Connection GetMine() const;
    Connection GetSimulator() const;  ///< the newest one, or null after it has left
    Connection Get(ClientID clientId) const;
    Connection Get(Entity entity) const;

    // These return copies, in the order of the client ids.
    size_t ClientConnectionCount() const { return byClientId_.size(); }
    Connections GetAll() const { return Filter({}, true); }
    Connections GetAllClients() const { return Filter(ConnectionType::Client, true); }
    Connections GetAllSimulators() const { return Filter(ConnectionType::Simulator, true); }
    Connections GetOther() const { return Filter({}, false); }
    Connections GetOtherClients() const { return Filter(ConnectionType::Client, false); }
    Connections GetOtherSimulators() const { return Filter(ConnectionType::Simulator, false); }

    // Commands to connection objects. These return false if an addressed connection has no object or rejects the
    // command.

    bool SendMessage(const engine::ClassInfo& type, std::string_view method, Entity entity, MessageTarget target,
                     CommandArguments arguments = {}) {
        return Send({Get(entity)}, {type, method, target, arguments});
    }
    bool SendMessage(const engine::ClassInfo& type, std::string_view method, ClientID clientId, MessageTarget target,
                     CommandArguments arguments = {}) {
        return Send({Get(clientId)}, {type, method, target, arguments});
    }
    bool SendMessageToAll(const engine::ClassInfo& type, std::string_view method, MessageTarget target, bool sendToSelf,
                          CommandArguments arguments = {}) {
        return Send(Filter({}, sendToSelf), {type, method, target, arguments});
    }
    bool SendMessageToAllClients(const engine::ClassInfo& type, std::string_view method, MessageTarget target,
                                 bool sendToSelf, CommandArguments arguments = {}) {
        return Send(Filter(ConnectionType::Client, sendToSelf), {type, method, target, arguments});
    }
    bool SendMessageToAllSimulators(const engine::ClassInfo& type, std::string_view method, MessageTarget target,
                                    bool sendToSelf, CommandArguments arguments = {}) {
        return Send(Filter(ConnectionType::Simulator, sendToSelf), {type, method, target, arguments});
    }

    template <class T, class EntityOrClientID>
    bool SendMessage(std::string_view method, EntityOrClientID to, MessageTarget target,
                     CommandArguments arguments = {}) {
        return SendMessage(T::Class(), method, to, target, arguments);
    }
    template <class T>
    bool SendMessageToAll(std::string_view method, MessageTarget target, bool sendToSelf,
                          CommandArguments arguments = {}) {
        return SendMessageToAll(T::Class(), method, target, sendToSelf, arguments);
    }
    template <class T>
    bool SendMessageToAllClients(std::string_view method, MessageTarget target, bool sendToSelf,
                                 CommandArguments arguments = {}) {
        return SendMessageToAllClients(T::Class(), method, target, sendToSelf, arguments);
    }
    template <class T>
    bool SendMessageToAllSimulators(std::string_view method, MessageTarget target, bool sendToSelf,
                                    CommandArguments arguments = {}) {
        return SendMessageToAllSimulators(T::Class(), method, target, sendToSelf, arguments);
    }

    // For the bridge and its entities manager.

    /// Calls back with the template, at once or when it is loaded, or with null if connections get no object.
    void GetPrefab(ClientID clientId, ConnectionType type, SyncCallback onLoaded);
    void Add(const Connection& connection);
    /// Returns false if the entity is not a connection.
    bool Remove(Entity entity);
    /// Destroys this peer's own object in the next frame, after a disconnect has taken its entity. Until then, it gets
    /// no other entity.
    void RetireMyObject(TessarySync& sync);
    void CleanUp();
    void HandleGlobalQuerySynced();
    void PrintConnectionWithoutQueryError(std::string_view cause) const;

private:
    Connections Filter(std::optional<ConnectionType> type, bool withMine) const;
    bool Send(const Connections& connections, const CommandRequest& request);

    TessaryBridge& bridge_;
    Event<engine::Ref<TessarySync>&, ClientID, ConnectionType> providePrefab_;
    EntityMap<Connection> byEntity_;
    std::map<ClientID, Connection> byClientId_;
    Connection myClientConnection_, simulatorConnection_;
};

}  // namespace tessary
