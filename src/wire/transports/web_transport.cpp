#include "wire/transports/web_transport.h"

#include "foundation/platform.h"

namespace tessary {
namespace {

ConnectionDeniedException DenialOf(const JsError& error) {
    using enum ConnectionCloseReason;
    switch (error.ErrorResponse.ErrorCode) {
        case JsError::Code::InvalidChallenge:
            return ConnectionDeniedException(InvalidChallenge, error.ErrorMessage);
        case JsError::Code::RoomNotFound:
            return ConnectionDeniedException(RoomNotFound, error.ErrorMessage);
        case JsError::Code::RoomFull:
            return ConnectionDeniedException(RoomFull, error.ErrorMessage);
        case JsError::Code::Unknown:
            break;
    }
    const bool isRefused = error.StatusCode >= 400 && error.StatusCode <= 499;
    return ConnectionDeniedException(isRefused ? InvalidChallenge : ServerError,
                                     Format("StatusCode: {0}", error.StatusCode));
}

}  // namespace

WebTransport::WebTransport(WebBridge bridge, std::shared_ptr<ITrafficCounter> stats, const Logger& logger)
    : bridge_(std::move(bridge)), stats_(std::move(stats)), streamPool_(MakeReceivePool()) {
    if (!Platform::Current().IsWebGL()) logger.With<WebTransport>().Error(Error::WebTransportNotSupported);
    interopId_ = WebInterop::InitializeConnection(
        bridge_, {[this] { HandleOpen(); }, [this](Octets octets) { HandlePacket(octets); },
                  [this](const JsError& error) { HandleError(error); }});
}

WebTransport::~WebTransport() { WebInterop::ReleaseConnection(interopId_); }

void WebTransport::Open(const EndpointData& endpoint, const ConnectionSettings&) {
    state_ = TransportState::Opening;
    bridge_.WebConnect(interopId_, endpoint.GetHostAndPort(), endpoint.roomId, endpoint.runtimeKey,
                       ToText(endpoint.uniqueRoomId), endpoint.WorldIdString(), endpoint.region, endpoint.schemaId);
}

void WebTransport::HandleOpen() {
    if (state_ != TransportState::Opening) return;
    state_ = TransportState::Open;
    OnOpen.Raise();
}

void WebTransport::Close() {
    state_ = TransportState::Closed;
    bridge_.WebDisconnect(interopId_);
}

void WebTransport::Send(PooledOutStream packet) {
    const std::lock_guard guard(sendLock_);
    bridge_.WebSend(interopId_, packet->Written());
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
    OnError.Raise(DenialOf(error));
}

}  // namespace tessary
