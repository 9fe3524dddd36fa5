#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "wire/transports/transport.h"

/// Lets a connected peer relay the packets of clients that cannot reach the server. The game provides an IRelay, the
/// channel over which they reach this peer. The server sees each of them as an ordinary client with its own socket.
namespace tessary {

class TessaryRelayManager;

/// One relayed client, until it disconnects: to connect again, it needs a new one. Each of its methods may call the
/// manager.
class IRelayConnection {
public:
    virtual ~IRelayConnection() = default;
    virtual void OnConnectionOpened() = 0;
    virtual void OnConnectionClosed() = 0;
    /// Appends the packets that the client has sent since the last call. They must stay valid until the next call.
    virtual void ReceiveMessagesFromClient(std::vector<Octets>& packets) = 0;
    virtual void SendMessageToClient(Octets packet) = 0;
};

/// Serves a single connection of a bridge. Pass it to SetRelay again before the next one.
class IRelay {
public:
    virtual ~IRelay() = default;
    virtual void Open() = 0;
    virtual void Close() = 0;
    /// Called in each Receive stage. Opens and closes the manager's connections as clients join and leave.
    virtual void Update() = 0;

    std::shared_ptr<TessaryRelayManager> RelayManager;  ///< set by SetRelay; ignores the relay once closed
};

/// The link between one relayed client and the server. The manager owns it.
class RelayConnectionHolder {
public:
    /// Uses UDP if no transport is given.
    RelayConnectionHolder(const EndpointData& endpoint, std::shared_ptr<IRelayConnection> connection,
                          const Logger& logger, std::shared_ptr<ITransport> transport = nullptr);

    Event<IRelayConnection&, const ConnectionException&> OnError;

    IRelayConnection& Connection() const { return *relayConnection_; }
    void Update();
    /// Moves the remaining packets, then closes the connection.
    void Close();

private:
    void MovePackets();

    const Logger logger_;
    const std::shared_ptr<IRelayConnection> relayConnection_;
    const std::shared_ptr<ITransport> replicationServerTransport_;
    const std::shared_ptr<Pool<OutOctetStream>> streams_;
    Subscription transportError_;
    std::vector<Octets> clientToServerBuffer_;
    std::vector<ReceivedPacket> serverToClientBuffer_;
    bool isMoving_ = false;
    bool isClosed_ = false;
};

/// Manages the relayed clients of one bridge, which opens, updates and closes it. Exceptions from a relay are logged.
class TessaryRelayManager : public std::enable_shared_from_this<TessaryRelayManager> {
public:
    using RelayConnectionHolderCreator =
        std::function<std::shared_ptr<RelayConnectionHolder>(const std::shared_ptr<IRelayConnection>&)>;

    explicit TessaryRelayManager(const Logger& logger, RelayConnectionHolderCreator creator = {});

    // For the relay.

    /// Does nothing if the connection is already open.
    void OpenRelayConnection(const std::shared_ptr<IRelayConnection>& connection);
    void CloseAndRemoveRelayConnection(IRelayConnection& connection);

    // For the bridge.

    /// Closes the previous relay. The new one does nothing until Open.
    void SetRelay(std::shared_ptr<IRelay> relay);
    void Open(const EndpointData& endpoint);
    void Update();
    /// Closes the connections and the relay, and releases the relay.
    void Close();

private:
    struct Entry {
        std::shared_ptr<RelayConnectionHolder> holder;
        Subscription error;
    };
    std::vector<Entry>::iterator Find(const IRelayConnection& connection);
    void HandleConnectionError(IRelayConnection& connection, const ConnectionException& exception);

    const Logger logger_;
    const RelayConnectionHolderCreator relayConnectionHolderCreator_;
    std::shared_ptr<IRelay> relay_;
    EndpointData endpointData_;
    bool isOpen_ = false;
    std::vector<Entry> connections_;
    std::vector<std::shared_ptr<RelayConnectionHolder>> walked_;  ///< empty between updates; kept for its memory
};

}  // namespace tessary
