/*
 * Splits a TCP stream into packets and sends packets without waiting for the network. Write
 * appends to unsent_, and Flush hands over what the system accepts; Receive flushes again, so it
 * must be called regularly even if no packet is expected. Read fills received_, and TakePackets
 * cuts complete packets out of it. Failures of both directions meet in failure_, which Receive
 * returns. The receiving state belongs to the owner's thread, and the lock guards the sending
 * state.
 */
#include "wire/transports/tcp_connection.h"

#include <chrono>
#include <cstring>

#include "foundation/tasks/network_thread.h"

namespace tessary {
namespace {

constexpr size_t receiveBufferSize = 1 << 16;  // large enough for any packet
constexpr size_t maxPacketsPerReceive = 256;   // approximate; the rest stays in the socket until the next receive step
constexpr size_t maxUnsentSize = 1 << 20;      // if more is unsent, the peer does not read, and the connection fails

/// Sends the remaining octets, or as many as the peer accepts before the timeout, and ends the stream.
void FinishStream(Socket& socket, Octets unsent, TimeSpan timeout) {
    // One deadline covers all rounds, so a peer that reads slowly cannot extend it.
    const auto deadline = std::chrono::steady_clock::now() + timeout;
    while (!unsent.empty()) {
        const auto left = std::chrono::floor<TimeSpan>(deadline - std::chrono::steady_clock::now());
        if (left <= TimeSpan::zero() || !socket.WaitUntilWritable(left)) break;
        const Socket::Transfer sent = socket.Send(unsent);
        if (sent.error && !sent.WouldBlock()) break;
        unsent = unsent.subspan(sent.count);
    }
    socket.ShutdownSend();
    // Reads the received octets, because closing with unread ones would reset the connection and drop data in flight.
    uint8_t unread[4096];
    // Ends as soon as nothing is waiting. The limit of 64 reads, at most 256 KiB, keeps a peer
    // that goes on sending from occupying the thread.
    for (int i = 0; i < 64 && socket.Receive(unread).count > 0; ++i) continue;
    socket.Close();
}

}  // namespace

void TcpConnection::StartClient(Socket connected, const IPEndpoint& server, uint64_t uniqueRoomId) {
    // Must come first, because Write discards everything until Start has enabled sending.
    Start(std::move(connected), server, uniqueRoomId);
    OutOctetStream preamble(PreambleSize);
    preamble.WriteUint16(MagicCode);
    preamble.WriteUint64(uniqueRoomId);
    Write(preamble.Written());
}

void TcpConnection::StartServer(Socket accepted, const IPEndpoint& client) {
    // Without an id, TakePackets expects the preamble before the first packet.
    Start(std::move(accepted), client, std::nullopt);
}

void TcpConnection::Start(Socket socket, const IPEndpoint& peer, std::optional<uint64_t> uniqueRoomId) {
    peer_ = peer;
    uniqueRoomId_ = uniqueRoomId;
    received_.resize(receiveBufferSize);
    receivedCount_ = 0;
    isReceiving_ = true;
    hasPeerEnded_ = false;

    const std::lock_guard guard(lock_);
    socket_ = std::move(socket);
    unsent_.clear();
    isSending_ = true;
    failure_ = {};
}

void TcpConnection::Close(TimeSpan flushTimeout) {
    const std::lock_guard guard(lock_);
    isReceiving_ = isSending_ = false;
    if (!socket_.IsOpen()) return;
    // With nothing left to send, finishing does not wait, so it can run on this thread.
    if (unsent_.empty()) return FinishStream(socket_, {}, {});

    struct Rest {
        Socket socket;
        std::vector<uint8_t> unsent;
    };
    // The task owns the socket and the data from here on, so this connection may be destroyed or
    // started again before the task ends.
    const auto rest = std::make_shared<Rest>(Rest{std::move(socket_), std::move(unsent_)});
    NetworkThread::Post([rest, flushTimeout] { FinishStream(rest->socket, rest->unsent, flushTimeout); });
}

void TcpConnection::Send(OutOctetStream& packet) {
    const uint32_t end = packet.Position();
    packet.Seek(0);
    // The length excludes the prefix: if the packet ends at position 102, 100 is written.
    packet.WriteUint16(static_cast<uint16_t>(end - HeaderSize));
    packet.Seek(end);
    Write(packet.Written());
}

void TcpConnection::Write(Octets octets) {
    const std::lock_guard guard(lock_);
    if (!isSending_) return;
    // New octets go behind those still waiting, because a partly sent packet must be completed
    // before the next one begins.
    unsent_.insert(unsent_.end(), octets.begin(), octets.end());
    Flush();
}

/// Requires the lock.
void TcpConnection::Flush() {
    Socket::Transfer sent = socket_.Send(unsent_);
    unsent_.erase(unsent_.begin(), unsent_.begin() + static_cast<ptrdiff_t>(sent.count));
    // This replaces EWOULDBLOCK, which would otherwise count as success below. After any other
    // error the count is 0, so nothing has been erased.
    if (unsent_.size() > maxUnsentSize) sent.error = ENOBUFS;
    if (!sent.error || sent.WouldBlock()) return;
    // The socket stays open, so packets that have already arrived can still be received.
    isSending_ = false;
    unsent_.clear();
    failure_ = {"Send failure", sent.error};
}

StreamFailure TcpConnection::Receive(std::vector<ReceivedPacket>& buffer) {
    const size_t countBefore = buffer.size();
    while (isReceiving_ && buffer.size() < countBefore + maxPacketsPerReceive && Read()) TakePackets(buffer);
    // Locked only after the loop, because FailReceiving takes the same mutex, which is not
    // recursive.
    const std::lock_guard guard(lock_);
    if (!unsent_.empty()) Flush();
    // The last packets may contain the reason why the peer has disconnected, so the failure is reported after them.
    const bool areTheLast = !isReceiving_ && buffer.size() > countBefore;
    // If this step yields three packets and then fails, it returns no failure. The next call adds
    // no packets and returns it.
    return areTheLast ? StreamFailure() : std::exchange(failure_, {});
}

/// Returns false if there is nothing new or the stream has ended.
bool TcpConnection::Read() {
    // There is always free space here, since an incomplete packet takes at most 32768 of the 65536
    // octets. With an empty span, a count of 0 would look like the end of the stream.
    const Socket::Transfer received = socket_.Receive(std::span(received_).subspan(receivedCount_));
    if (received.WouldBlock()) return false;
    if (received.error) {
        FailReceiving("Receive failure", received.error);
    } else if (received.count == 0) {
        // An orderly end is not a failure, so the owner learns of it through HasPeerEnded.
        hasPeerEnded_ = true;
        isReceiving_ = false;
    }
    receivedCount_ += received.count;
    return isReceiving_;
}

void TcpConnection::TakePackets(std::vector<ReceivedPacket>& buffer) {
    Octets rest = Octets(received_).first(receivedCount_);
    if (!uniqueRoomId_ && rest.size() >= PreambleSize) {
        InOctetStream preamble(rest.first(PreambleSize));
        if (preamble.ReadUint16() != MagicCode) return FailReceiving("The stream does not begin with the magic number");
        uniqueRoomId_ = preamble.ReadUint64();
        rest = rest.subspan(PreambleSize);
    }
    while (uniqueRoomId_ && rest.size() >= HeaderSize) {
        const uint32_t length = InOctetStream(rest).ReadUint16();
        // Checked before waiting for the rest, because a length of 65535 would need more octets
        // than the buffer holds.
        if (length > MaxPacketSize) return FailReceiving(Format("Received unexpectedly big packet: {0}B", length));
        // With a length of 100 and 101 octets present, the packet waits for the last one.
        if (rest.size() < HeaderSize + length) break;
        PooledInStream stream = streamPool_->Rent();
        stream->ResetAndWrite(rest.subspan(HeaderSize, length));
        buffer.push_back({std::move(stream), peer_});
        rest = rest.subspan(HeaderSize + length);
    }
    // The ranges may overlap, which memcpy does not allow. The last argument also updates the
    // count, so the next Read appends directly behind the remainder.
    std::memmove(received_.data(), rest.data(), receivedCount_ = rest.size());
}

void TcpConnection::FailReceiving(const std::string& message, int cause) {
    isReceiving_ = false;
    const std::lock_guard guard(lock_);
    // Replaces a send failure that has not been returned yet.
    failure_ = {message, cause};
}

}  // namespace tessary
