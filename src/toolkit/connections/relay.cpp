/*
 * Carries packets between relayed clients and the server, with a separate transport for each
 * client. The manager's Update first lets the relay open and close connections, then updates each
 * holder, which moves its client's packets to the transport and the transport's packets back.
 * Failures reach the manager through the holder's OnError, and it answers by closing and removing
 * that connection. Game code may call back into the manager from these steps, so entries leave the
 * list before they are closed, and Update walks a copy. SetRelay must come before Open, which does
 * nothing without a relay.
 */
#include "toolkit/connections/relay.h"

#include <algorithm>

#include "toolkit/scoped_flag.h"
#include "wire/kestin.h"
#include "wire/transports/udp_transport.h"

namespace tessary {
namespace {

/// Calls the game's code. If it throws, logs the exception and returns false.
template <class Call>
bool CallRelay(const Logger& logger, Error failure, Call call) try {
    call();
    return true;
} catch (...) {
    logger.Error(failure, ToText(*CurrentException()));
    return false;
}

}  // namespace

RelayConnectionHolder::RelayConnectionHolder(const EndpointData& endpoint, std::shared_ptr<IRelayConnection> connection,
                                             const Logger& logger, std::shared_ptr<ITransport> transport)
    : logger_(logger),
      relayConnection_(std::move(connection)),
      replicationServerTransport_(
          transport ? std::move(transport)
                    : std::make_shared<UdpTransport>(nullptr, logger, KestinServices::Default().Clock)),
      streams_(Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(size_t{1}); })
                   .Prefill(0)
                   .Concurrent()
                   .Build()) {
    // Reports transport errors together with the connection, because the manager finds its entry
    // by that. Close ends this subscription.
    transportError_ = replicationServerTransport_->OnError.Subscribe(
        [this](const ConnectionException& exception) { OnError.Raise(*relayConnection_, exception); });
    replicationServerTransport_->Open(endpoint, ConnectionSettings());
}

void RelayConnectionHolder::Update() {
    // A connection may cause a nested call while its packets are moved. That call would clear the
    // buffers that MovePackets is still walking.
    if (isClosed_ || isMoving_) return;
    if (replicationServerTransport_->State() == TransportState::Closed)
        return logger_.Error(Error::ToolkitRelayUpdateFailed);
    try {
        MovePackets();
    } catch (...) {
        const ExceptionRef exception = CurrentException();
        logger_.Error(Error::ToolkitRelayUpdateException, ToText(*exception));
        // The manager answers with Close, which calls Update once more. If that fails too, the
        // entry has already left the manager's list, so no further Close follows.
        OnError.Raise(*relayConnection_, ConnectionException("Update error", exception));
    }
}

/// Moves packets in both directions. Each call to the connection may close it.
void RelayConnectionHolder::MovePackets() {
    const ScopedFlag moving(isMoving_);
    ITransport& server = *replicationServerTransport_;
    clientToServerBuffer_.clear();
    relayConnection_->ReceiveMessagesFromClient(clientToServerBuffer_);
    if (isClosed_) return;
    for (const Octets packet : clientToServerBuffer_) {
        PooledOutStream stream = streams_->Rent();
        const uint32_t headerSize = server.HeaderSize();
        // Leaves room for the transport's header in front of the packet: with a header of 4 and a
        // packet of 100, the size is 104 and writing starts at 4.
        stream->ResizeAndReset(headerSize + packet.size());
        stream->Seek(headerSize);
        stream->WriteOctets(packet);
        server.Send(std::move(stream));
    }
    serverToClientBuffer_.clear();
    server.Receive(serverToClientBuffer_);
    // Tested for each packet, because sending one may close the connection. The rest are then
    // dropped.
    for (const ReceivedPacket& packet : serverToClientBuffer_)
        if (!isClosed_) relayConnection_->SendMessageToClient(packet.stream->GetOffsetBuffer());
}

void RelayConnectionHolder::Close() {
    // Must come before isClosed_ is set, which would turn it into a no-op. If Close is called from
    // within MovePackets, isMoving_ skips this last exchange.
    Update();
    isClosed_ = true;
    replicationServerTransport_->Close();
    transportError_.Reset();
    CallRelay(logger_, Error::ToolkitRelayCloseException, [&] { relayConnection_->OnConnectionClosed(); });
}

TessaryRelayManager::TessaryRelayManager(const Logger& logger, RelayConnectionHolderCreator creator)
    : logger_(logger.With<TessaryRelayManager>()), relayConnectionHolderCreator_(std::move(creator)) {}

std::vector<TessaryRelayManager::Entry>::iterator TessaryRelayManager::Find(const IRelayConnection& connection) {
    // Compares addresses, so a connection is identified by the object itself.
    return std::ranges::find(connections_, &connection, [](const Entry& entry) { return &entry.holder->Connection(); });
}

void TessaryRelayManager::OpenRelayConnection(const std::shared_ptr<IRelayConnection>& connection) {
    if (!connection) throw ArgumentNullException("connection");
    if (!relay_ || Find(*connection) != connections_.end()) return;
    const auto holder = relayConnectionHolderCreator_
                            ? relayConnectionHolderCreator_(connection)
                            : std::make_shared<RelayConnectionHolder>(endpointData_, connection, logger_);
    connections_.push_back(
        {holder, holder->OnError.Subscribe(std::bind_front(&TessaryRelayManager::HandleConnectionError, this))});
    // Added to the list first, because OnConnectionOpened may call this function again, close the connection or
    // disconnect the bridge.
    try {
        connection->OnConnectionOpened();
    } catch (...) {
        // Searched for again, because OnConnectionOpened may have changed the list before it
        // threw.
        if (const auto found = Find(*connection); found != connections_.end()) connections_.erase(found);
        throw;
    }
}

void TessaryRelayManager::CloseAndRemoveRelayConnection(IRelayConnection& connection) {
    if (!relay_) return;
    const auto found = Find(connection);
    if (found == connections_.end())
        return logger_.Error(Error::ToolkitRelayRemoveNotFound, {{"connection", TypeName(typeid(connection))}});
    // Removed from the list first, because OnConnectionClosed may call this function again.
    const auto holder = found->holder;
    connections_.erase(found);
    // The local pointer keeps the holder alive during Close, now that its entry is gone.
    holder->Close();
}

void TessaryRelayManager::HandleConnectionError(IRelayConnection& connection, const ConnectionException& exception) {
    logger_.Error(Error::ToolkitRelayConnection, {{"exception", exception}});
    CloseAndRemoveRelayConnection(connection);
}

void TessaryRelayManager::SetRelay(std::shared_ptr<IRelay> relay) {
    Close();
    relay_ = std::move(relay);
    // The manager must already be owned by a shared_ptr, or shared_from_this throws. Relay and
    // manager now own each other until Close releases the relay.
    if (relay_) relay_->RelayManager = shared_from_this();
}

void TessaryRelayManager::Open(const EndpointData& endpoint) {
    const auto relay = relay_;
    if (!relay) return;
    endpointData_ = endpoint;
    // Set before the call, as is the endpoint, so that the relay can already open connections from
    // its Open. The local copy keeps the relay alive if it is replaced meanwhile.
    isOpen_ = true;
    if (!CallRelay(logger_, Error::ToolkitRelayOpenException, [&] { relay->Open(); })) isOpen_ = false;
}

void TessaryRelayManager::Update() {
    if (!isOpen_) return;
    CallRelay(logger_, Error::ToolkitRelayUpdateException, [relay = relay_] { relay->Update(); });
    // The copied pointers keep holders alive that are removed during the walk. Taking the vector
    // out of walked_ gives a nested Update an empty one of its own.
    auto holders = std::move(walked_);
    for (const Entry& entry : connections_) holders.push_back(entry.holder);
    for (const auto& holder : holders) holder->Update();
    holders.clear();
    walked_ = std::move(holders);
}

void TessaryRelayManager::Close() {
    // With relay_ null, a nested Close, OpenRelayConnection or CloseAndRemoveRelayConnection
    // returns at once, so closing connections cannot disturb the loop below.
    const auto relay = std::exchange(relay_, nullptr);
    if (!relay) return;
    isOpen_ = false;
    for (Entry& entry : std::exchange(connections_, {})) {
        // Reset first, so that errors during closing do not come back to HandleConnectionError.
        entry.error.Reset();
        entry.holder->Close();
    }
    CallRelay(logger_, Error::ToolkitRelayCloseException, [&] { relay->Close(); });
}

}  // namespace tessary
