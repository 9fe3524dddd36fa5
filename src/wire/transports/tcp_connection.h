#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "wire/transports/socket.h"
#include "wire/transports/transport.h"

namespace tessary {

/// The failure that ended a TCP stream. It converts to false if there was none.
struct StreamFailure {
    std::string message;
    int cause = 0;  ///< an errno, or 0 if the peer violated the protocol
    explicit operator bool() const { return !message.empty(); }
};

/// Sends and receives packets over one TCP connection, each prefixed with its 16-bit length. The client begins the
/// stream with a magic number and the id of the room to join. Both clients and servers use this class. The owner's
/// thread starts, receives and closes; any thread may send.
class TcpConnection {
public:
    static constexpr uint16_t MagicCode = 1337;
    static constexpr uint32_t HeaderSize = 2, MaxPacketSize = 32767, PreambleSize = 10;
    static constexpr TimeSpan FlushTimeout = std::chrono::milliseconds(20);

    TcpConnection() = default;
    ~TcpConnection() { Close(); }

    void StartClient(Socket connected, const IPEndpoint& server, uint64_t uniqueRoomId);
    void StartServer(Socket accepted, const IPEndpoint& client);
    /// Returns at once. Unsent data is still sent, if the peer reads it before the timeout.
    void Close(TimeSpan flushTimeout = FlushTimeout);

    /// Writes the length into the first two octets, which the caller must leave free, and sends the packet. Does
    /// nothing after a failure.
    void Send(OutOctetStream& packet);
    /// Appends the packets that have arrived. Returns a failure of either direction once, after the last packets.
    StreamFailure Receive(std::vector<ReceivedPacket>& buffer);

    /// Returns the room that the client wants to join. A server receives it in the first octets.
    std::optional<uint64_t> UniqueRoomId() const { return uniqueRoomId_; }
    bool HasPeerEnded() const { return hasPeerEnded_; }

private:
    void Start(Socket socket, const IPEndpoint& peer, std::optional<uint64_t> uniqueRoomId);
    void Write(Octets octets);
    void Flush();
    bool Read();
    void TakePackets(std::vector<ReceivedPacket>& buffer);
    void FailReceiving(const std::string& message, int cause = 0);

    const std::shared_ptr<Pool<InOctetStream>> streamPool_ = MakeReceivePool();
    IPEndpoint peer_;
    std::optional<uint64_t> uniqueRoomId_;
    std::vector<uint8_t> received_;  ///< the start of an incomplete packet
    size_t receivedCount_ = 0;
    bool isReceiving_ = false;
    bool hasPeerEnded_ = false;

    std::mutex lock_;  ///< guards the members below, and the socket against closing during a write
    Socket socket_;
    std::vector<uint8_t> unsent_;
    bool isSending_ = false;
    StreamFailure failure_;
};

}  // namespace tessary
