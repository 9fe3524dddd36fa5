#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "foundation/clock.h"
#include "wire/transports/silence_watch.h"
#include "wire/transports/socket.h"
#include "wire/transports/transport.h"

namespace tessary {

/// Carries each packet in one datagram: room id and session id, 16 bits each, then the packet.
/// After Open it is a client: it hears one server, takes over the session id that the server gives it and reports
/// silence. After Listen it is a server: it hears everybody, and what it receives still has its session id in front.
/// It reads its socket in Receive, on the main thread; the system keeps what arrives in between. Any thread sends.
class UdpTransport : public ITransport, public IListenTransport {
public:
    static constexpr uint32_t HeaderSizeBytes = 4;

    /// The counter may be absent.
    UdpTransport(std::shared_ptr<ITrafficCounter> stats, const Logger& logger,
                 std::shared_ptr<const IDateTimeProvider> clock = SystemDateTimeProvider::Instance());

    TransportState State() const override { return state_; }
    bool IsReliable() const override { return false; }
    bool CanSend() const override { return state_ == TransportState::Open; }
    uint32_t HeaderSize() const override { return HeaderSizeBytes; }
    std::string Description() const override;
    IPEndpoint LocalEndpoint() const { return socket_.LocalEndpoint(); }

    void Open(const EndpointData& endpoint, const ConnectionSettings& settings) override;
    void Listen(const EndpointData& endpoint, const ConnectionSettings& settings) override;
    void Close() override;
    void Send(PooledOutStream packet) override;
    void SendTo(PooledOutStream packet, const IPEndpoint& to, SessionID session) override;
    void Receive(std::vector<ReceivedPacket>& buffer) override;

protected:
    /// What the two UDP transports do not have in common.
    struct Variant {
        std::string_view description;
        std::string_view openFailure, listenFailure;
        Warning wrongSender, wrongRoom;
        std::string_view senderKey, roomKey;  ///< of these warnings' arguments
        uint32_t uncountedOctets;             ///< of each datagram received, in the statistics
        bool isConnected;  ///< the socket is tied to the server, and the system reports when nobody listens there
        bool logsTimeout;
    };
    static const Variant Standard;
    UdpTransport(const Variant& variant, size_t maxDatagramSize, std::shared_ptr<ITrafficCounter> stats,
                 const Logger& logger, std::shared_ptr<const IDateTimeProvider> clock);

    void SendDatagram(OutOctetStream& packet, const IPEndpoint& to, uint16_t roomId, SessionID session);
    bool servesAllRooms_ = false;

private:
    template <class MakeSocket>
    void Start(const EndpointData& endpoint, const ConnectionSettings& settings, std::string_view failure,
               MakeSocket makeSocket);
    bool Accept(Octets datagram, const IPEndpoint& from);

    const Variant& variant_;
    const std::shared_ptr<ITrafficCounter> stats_;
    const Logger logger_;
    const std::shared_ptr<Pool<InOctetStream>> streamPool_;
    const bool isBlocked_;  ///< a developer's switch, to try the fallback to TCP

    std::atomic<TransportState> state_{TransportState::Closed};
    std::atomic<SessionID> sessionId_{};
    uint16_t roomId_ = 0;
    std::optional<IPEndpoint> server_;  ///< none while listening
    SilenceWatch silence_;
    std::vector<uint8_t> received_;
    bool hasFailed_ = false;  ///< a socket error was reported

    std::mutex sendLock_;  ///< held to send and to replace or close the socket
    Socket socket_;
};

/// The server's transport: one socket for all its clients and, if it wants, for all its rooms.
class UdpListenTransport final : public UdpTransport {
public:
    using UdpTransport::SendTo;
    using UdpTransport::UdpTransport;

    /// Takes the datagrams of every room, not of the endpoint's alone.
    void ListenToAllRooms(const EndpointData& endpoint, const ConnectionSettings& settings);
    static uint16_t RoomOf(const ReceivedPacket& packet);
    void SendTo(PooledOutStream packet, const IPEndpoint& to, SessionID session, uint16_t roomId) {
        SendDatagram(*packet, to, roomId, session);
    }
};

}  // namespace tessary
