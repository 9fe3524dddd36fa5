#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <optional>

#include "foundation/clock.h"
#include "wire/transports/silence_watch.h"
#include "wire/transports/socket.h"
#include "wire/transports/transport.h"

namespace tessary {

/// A transport that sends each packet in one UDP datagram, after a 16-bit room id and a 16-bit session id.
/// After Open it is a client: it receives from one server, adopts the session id that the server assigns, and reports a
/// timeout if the server is silent. After Listen it is a server: it receives from any address, and the received packets
/// still begin with their session id.
/// Receive reads the socket on the main thread, and the operating system buffers datagrams between calls. Any thread
/// may send.
class UdpTransport : public ITransport, public IListenTransport {
public:
    static constexpr uint32_t HeaderSizeBytes = 4;

    /// The counter may be null.
    UdpTransport(std::shared_ptr<ITrafficCounter> stats, const Logger& logger,
                 std::shared_ptr<const IDateTimeProvider> clock = SystemDateTimeProvider::Instance());

    TransportState State() const override { return state_; }
    bool IsReliable() const override { return false; }
    bool CanSend() const override { return state_ == TransportState::Open; }
    uint32_t HeaderSize() const override { return HeaderSizeBytes; }
    std::string Description() const override;
    IPEndpoint LocalEndpoint() const { return socket_.LocalEndpoint(); }
    /// Sets the address to which Open binds, in the server's address family. The default is any address and free port.
    void SetLocalEndpoint(const IPEndpoint& local) { local_ = local; }

    void Open(const EndpointData& endpoint, const ConnectionSettings& settings) override;
    void Listen(const EndpointData& endpoint, const ConnectionSettings& settings) override;
    void Close() override;
    void Send(PooledOutStream packet) override;
    void SendTo(PooledOutStream packet, const IPEndpoint& to, SessionID session) override;
    void Receive(std::vector<ReceivedPacket>& buffer) override;

protected:
    /// The differences between the two UDP transports.
    struct Variant {
        std::string_view description;
        std::string_view openFailure, listenFailure;
        Warning wrongSender, wrongRoom;
        std::string_view senderKey, roomKey;  ///< argument names of these warnings
        uint32_t uncountedOctets;             ///< octets of each received datagram that the statistics omit
        bool isConnected;  ///< whether the socket is connected to the server, so that the system reports a closed port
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
    const bool isBlocked_;  ///< a developer option, to test the fallback to TCP

    std::atomic<TransportState> state_{TransportState::Closed};
    std::atomic<SessionID> sessionId_{};
    uint16_t roomId_ = 0;
    IPEndpoint local_;
    std::optional<IPEndpoint> server_;  ///< none while listening
    SilenceWatch silence_;
    const std::unique_ptr<uint8_t[]> memory_;  ///< for the received datagrams
    std::array<Socket::Datagram, Socket::MaxBatchSize> received_;
    bool hasFailed_ = false;  ///< whether a socket error was reported

    std::mutex sendLock_;  ///< held while sending, and while replacing or closing the socket
    Socket socket_;
};

/// The server's UDP transport. It uses one socket for all its clients and, optionally, for all its rooms.
class UdpListenTransport final : public UdpTransport {
public:
    using UdpTransport::SendTo;
    using UdpTransport::UdpTransport;

    /// Receives the datagrams of all rooms, not only of the endpoint's room.
    void ListenToAllRooms(const EndpointData& endpoint, const ConnectionSettings& settings);
    static uint16_t RoomOf(const ReceivedPacket& packet);
    void SendTo(PooledOutStream packet, const IPEndpoint& to, SessionID session, uint16_t roomId) {
        SendDatagram(*packet, to, roomId, session);
    }
};

}  // namespace tessary
