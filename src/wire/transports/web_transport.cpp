#include "wire/transports/web_transport.h"

#include <iterator>

namespace tessary {

WebBridge::WebBridge() {
    const auto fail = [](auto&&...) { throw InvalidOperationException("Non WebGL platform"); };
    InitializeConnection = [fail](const Callbacks&) -> int32_t { return fail(), -1; };
    Connect = fail;
    Disconnect = fail;
    Send = fail;
}

WebTransport::WebTransport(WebBridge bridge, std::shared_ptr<ITrafficCounter> stats, const Logger& logger)
    : bridge_(std::move(bridge)), stats_(std::move(stats)), streamPool_(MakeReceivePool()) {
    logger.With<WebTransport>().Error(Error::WebTransportNotSupported);
    interopId_ =
        bridge_.InitializeConnection({[this] { HandleOpen(); }, [this](Octets octets) { HandlePacket(octets); },
                                      [this](const JsError& error) { HandleError(error); }});
}

void WebTransport::Open(const EndpointData& endpoint, const ConnectionSettings&) {
    state_ = TransportState::Opening;
    bridge_.Connect(interopId_, endpoint.GetHostAndPort(), endpoint.roomId, endpoint.runtimeKey,
                    ToText(endpoint.uniqueRoomId), endpoint.WorldIdString(), endpoint.region, endpoint.schemaId);
}

void WebTransport::HandleOpen() {
    if (state_ != TransportState::Opening) return;
    state_ = TransportState::Open;
    OnOpen.Raise();
}

void WebTransport::Close() {
    state_ = TransportState::Closed;
    bridge_.Disconnect(interopId_);
}

void WebTransport::Send(PooledOutStream packet) {
    bridge_.Send(interopId_, packet->Written());
    if (stats_) stats_->TrackOutgoingPacket(packet->Position());
}

void WebTransport::HandlePacket(Octets octets) {
    PooledInStream stream = streamPool_->Rent();
    stream->ResetAndWrite(octets);
    received_.push_back({std::move(stream), {}});
}

void WebTransport::Receive(std::vector<ReceivedPacket>& buffer) {
    for (ReceivedPacket& packet : received_) {
        if (stats_) stats_->TrackIncomingPacket(packet.stream->Length());
        buffer.push_back(std::move(packet));
    }
    received_.clear();
}

void WebTransport::HandleError(const JsError& error) {
    if (state_ == TransportState::Closed) return;
    if (error.ErrorType == JsError::Type::ChannelError)
        return OnError.Raise(ConnectionException("Channel error: " + error.ErrorMessage));
    if (error.ErrorType == JsError::Type::Unknown) return OnError.Raise(ConnectionException(error.ErrorMessage));

    using enum ConnectionCloseReason;
    if (error.ErrorCode != Unknown)
        return OnError.Raise(ConnectionDeniedException(error.ErrorCode, error.ErrorMessage));
    const bool isRefused = error.StatusCode >= 400 && error.StatusCode <= 499;
    OnError.Raise(ConnectionDeniedException(isRefused ? InvalidChallenge : ServerError,
                                            Format("StatusCode: {0}", error.StatusCode)));
}

}  // namespace tessary
