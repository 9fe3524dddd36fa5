#pragma once

#include <functional>
#include <string>
#include <vector>

#include "wire/transports/transport.h"

namespace tessary {

/// What a browser page reports when its connection fails.
struct JsError {
    enum class Type { Unknown, OfferError, ChannelError };
    int32_t StatusCode = 0;
    std::string ErrorMessage;
    ConnectionCloseReason ErrorCode = ConnectionCloseReason::Unknown;  ///< why the server refused, if it said so
    Type ErrorType = Type::Unknown;
};

/// The functions of a browser page that connects for the client inside it. Outside a browser there is no such page, and
/// a bridge without functions of its own fails with "Non WebGL platform".
struct WebBridge {
    struct Callbacks {
        std::function<void()> OnOpen;
        std::function<void(Octets)> OnPacket;
        std::function<void(const JsError&)> OnError;
    };
    /// Returns the connection's id for the other functions.
    std::function<int32_t(Callbacks)> InitializeConnection;
    std::function<void(int32_t id, const std::string& host, int32_t roomId, const std::string& token,
                       const std::string& uniqueRoomId, const std::string& worldId, const std::string& region,
                       const std::string& schemaId)>
        Connect;
    std::function<void(int32_t id)> Disconnect;
    std::function<void(int32_t id, Octets octets)> Send;

    WebBridge();
};

/// The transport of a client inside a browser: hands whole packets to the page, on the page's one thread.
class WebTransport final : public ITransport {
public:
    WebTransport(WebBridge bridge, std::shared_ptr<ITrafficCounter> stats, const Logger& logger);

    TransportState State() const override { return state_; }
    bool IsReliable() const override { return true; }
    bool CanSend() const override { return true; }
    uint32_t HeaderSize() const override { return 0; }
    std::string Description() const override { return "Web"; }

    void Open(const EndpointData& endpoint, const ConnectionSettings& settings) override;
    void Close() override;
    void Send(PooledOutStream packet) override;
    void Receive(std::vector<ReceivedPacket>& buffer) override;

private:
    void HandleOpen();
    void HandlePacket(Octets octets);
    void HandleError(const JsError& error);

    const WebBridge bridge_;
    const std::shared_ptr<ITrafficCounter> stats_;
    const std::shared_ptr<Pool<InOctetStream>> streamPool_;
    TransportState state_ = TransportState::Closed;
    std::vector<ReceivedPacket> received_;
    int32_t interopId_ = -1;
};

}  // namespace tessary
