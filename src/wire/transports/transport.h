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

/// The session id of the datagram framing: 0 until the server has given one.
struct SessionID {
    uint16_t Value = 0;
    static constexpr uint32_t Size = 2;
    static const SessionID None;
    friend constexpr bool operator==(SessionID, SessionID) = default;
    std::string ToString() const;  ///< four hexadecimal digits in the order of the wire: 0x1234 gives "3412"
};

inline constexpr SessionID SessionID::None{};

struct ReceivedPacket {
    PooledInStream stream;  ///< stands behind what the transport read
    IPEndpoint from;
};

/// A transport carries whole packets between client and server. It reports failures only through OnError. Both events
/// are raised only on the main thread, inside Open or Receive, so keep calling Receive while the transport opens. An
/// event handler may close and destroy the transport.
class ITransport {
public:
    virtual ~ITransport() = default;
    Event<> OnOpen;
    Event<const ConnectionException&> OnError;

    virtual TransportState State() const = 0;
    virtual bool IsReliable() const = 0;
    virtual bool CanSend() const = 0;
    /// Octets that the sender leaves free at the start of every packet. Ask each time: a fallback changes it.
    virtual uint32_t HeaderSize() const = 0;
    virtual std::string Description() const = 0;

    virtual void Open(const EndpointData& endpoint, const ConnectionSettings& settings) = 0;
    virtual void Close() = 0;
    /// Takes the packet over: its octets run from 0 to the stream's position. Also called by the keep-alive's thread.
    virtual void Send(PooledOutStream packet) = 0;
    /// Appends what has arrived since the last call. Once a frame.
    virtual void Receive(std::vector<ReceivedPacket>& buffer) = 0;
    virtual void PrepareDisconnect() {}
};

/// The streams in which a transport hands over what it received. Any thread may let go of one.
std::shared_ptr<Pool<InOctetStream>> MakeReceivePool();

/// The endpoint's host, which must be an address literal, and its port. Fails for anything else.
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
    /// A new, closed transport. The counter outlives it.
    virtual std::shared_ptr<ITransport> Create(uint16_t mtu, std::shared_ptr<ITrafficCounter> stats,
                                               const Logger& logger) = 0;
};

}  // namespace tessary
