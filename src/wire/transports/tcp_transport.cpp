/*
 * Starts a connect in Open, polls it from Receive until it has finished, and from then on lets the
 * TcpConnection carry the packets. The state goes from Closed through Opening to Open, and only
 * Close leads back. RaiseFailure turns system error codes into the exceptions that OnError
 * delivers.
 */
#include "wire/transports/tcp_transport.h"

namespace tessary {

void TcpTransport::Open(const EndpointData& endpoint, const ConnectionSettings& settings) {
    if (state_ != TransportState::Closed) {
        logger_.Warning(Warning::TCPTranportInvalidState, {{"currentState", state_.load()}});
        return;
    }
    // An invalid host or port throws here, before the state has changed, so the transport stays
    // Closed and can be opened again.
    server_ = AddressOf(endpoint);
    uniqueRoomId_ = endpoint.uniqueRoomId;
    silence_.Start(settings.DisconnectTimeout());
    state_ = TransportState::Opening;
    try {
        connecting_ = Socket(Socket::Kind::Stream, server_);
    } catch (...) {  // such as too many open files
        return OnError.Raise(ConnectionException("TCP connection failure", CurrentException()));
    }
    if (const int error = connecting_.Connect(server_)) {
        connecting_.Close();
        RaiseFailure("TCP connection failure", error);
    }
}

void TcpTransport::FinishConnecting() {
    // After a failed connect the socket is closed while the state is still Opening, so later calls
    // end here and do not report the error again.
    if (!connecting_.IsOpen()) return;
    const bool isDone = connecting_.WaitUntilWritable(TimeSpan::zero());
    if (!isDone && !IsServerSilent(false)) return;
    // Writable only means that the connect has ended, so the socket's own error tells whether it
    // succeeded. If the limit passed first, ETIMEDOUT takes its place and becomes a
    // ConnectionTimeoutException.
    if (const int error = isDone ? connecting_.TakeError() : ETIMEDOUT) {
        connecting_.Close();
        return RaiseFailure("TCP connection failure", error);
    }
    connection_.StartClient(std::move(connecting_), server_, uniqueRoomId_);
    if (stats_) stats_->TrackOutgoingPacket(TcpConnection::PreambleSize);
    silence_.Start(silence_.Limit());
    // The state changes before the event, so that a handler can send at once.
    state_ = TransportState::Open;
    OnOpen.Raise();
}

void TcpTransport::Close() {
    state_ = TransportState::Closed;
    connecting_.Close();
    connection_.Close();
}

void TcpTransport::Send(PooledOutStream packet) {
    if (!CanSend()) return;
    connection_.Send(*packet);
    if (stats_) stats_->TrackOutgoingPacket(packet->Position());
}

void TcpTransport::Receive(std::vector<ReceivedPacket>& buffer) {
    if (state_ == TransportState::Opening) return FinishConnecting();
    if (state_ == TransportState::Closed) return;
    const size_t countBefore = buffer.size();
    const StreamFailure failure = connection_.Receive(buffer);
    for (size_t i = countBefore; stats_ && i < buffer.size(); ++i)
        stats_->TrackIncomingPacket(buffer[i].stream->Length() + TcpConnection::HeaderSize);

    // Packets that arrived before the failure stay in the buffer.
    if (failure) return RaiseFailure(failure.message, failure.cause);
    if (IsServerSilent(buffer.size() > countBefore)) RaiseFailure("Receive failure", ETIMEDOUT);
}

/// Whether the server has timed out. Without a limit, it never does.
bool TcpTransport::IsServerSilent(bool hasArrived) {
    return silence_.HasExpired(hasArrived) && silence_.Limit() > TimeSpan::zero();
}

void TcpTransport::RaiseFailure(const std::string& message, int cause) {
    const auto inner = cause ? std::make_shared<SocketException>(cause) : nullptr;
    if (cause == ETIMEDOUT) {
        OnError.Raise(ConnectionTimeoutException(silence_.Limit(), message, inner));
    } else if (cause == ECONNRESET || cause == ECONNABORTED || cause == EPIPE) {
        OnError.Raise(ConnectionClosedException(message, inner));
    } else {
        OnError.Raise(ConnectionException(message, inner));
    }
}

}  // namespace tessary
