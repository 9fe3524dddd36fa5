#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "foundation/event.h"
#include "foundation/log/log.h"
#include "foundation/net/connection_errors.h"
#include "foundation/net/connection_settings.h"
#include "foundation/net/endpoint.h"
#include "foundation/net/transport_type.h"
#include "wire/streams/octet_streams.h"
#include "wire/transports/ip_endpoint.h"

namespace tessary {

/// The interface to which transports report their traffic, from any thread.
class ITrafficCounter {
public:
    virtual ~ITrafficCounter() = default;
    virtual void TrackIncomingPacket(uint32_t octetCount) = 0;
    virtual void TrackOutgoingPacket(uint32_t octetCount) = 0;
};

/// The session id in the header of each datagram, or 0 until the server has assigned one.
struct SessionID {
    uint16_t Value = 0;
    static constexpr uint32_t Size = 2;
    static const SessionID None;
    friend constexpr bool operator==(SessionID, SessionID) = default;
    std::string ToString() const;  ///< four hexadecimal digits in the byte order of the wire: 0x1234 gives "3412"
};

inline constexpr SessionID SessionID::None{};

struct ReceivedPacket {
    PooledInStream stream;  ///< positioned after the octets that the transport has read
    IPEndpoint from;
};

/// A transport carries whole packets between client and server. It reports network failures only through OnError. Both
/// events are raised only on the main thread, inside Open or Receive, so keep calling Receive while the transport
/// opens. An event handler may close and destroy the transport.
class ITransport {
public:
    virtual ~ITransport() = default;
    Event<> OnOpen;
    Event<const ConnectionException&> OnError;

    virtual TransportState State() const = 0;
    virtual bool IsReliable() const = 0;
    virtual bool CanSend() const = 0;
    /// Returns how many octets the sender must leave free at the start of a packet. Call it for every packet, because a
    /// fallback changes the size.
    virtual uint32_t HeaderSize() const = 0;
    virtual std::string Description() const = 0;

    virtual void Open(const EndpointData& endpoint, const ConnectionSettings& settings) = 0;
    virtual void Close() = 0;
    /// Takes ownership of the packet, which ends at the stream's position. Also called on the keep-alive's thread.
    virtual void Send(PooledOutStream packet) = 0;
    /// Appends the packets that have arrived since the last call. Must be called once per frame.
    virtual void Receive(std::vector<ReceivedPacket>& buffer) = 0;
    virtual void PrepareDisconnect() {}
};

/// Creates the pool of streams in which a transport delivers received packets. Any thread may release a stream.
std::shared_ptr<Pool<InOctetStream>> MakeReceivePool();

/// Returns the endpoint's address and port. Throws if the host is not an address literal or the port is invalid.
IPEndpoint AddressOf(const EndpointData& endpoint);

/// The server's side of a transport.
class IListenTransport {
public:
    virtual ~IListenTransport() = default;
    virtual void Listen(const EndpointData& endpoint, const ConnectionSettings& settings) = 0;
    virtual void SendTo(PooledOutStream packet, const IPEndpoint& to, SessionID session) = 0;
};

class ITransportFactory {
public:
    virtual ~ITransportFactory() = default;
    /// Creates a closed transport. The counter outlives it.
    virtual std::shared_ptr<ITransport> Create(uint16_t mtu, std::shared_ptr<ITrafficCounter> stats,
                                               const Logger& logger) = 0;
};

}  // namespace tessary
