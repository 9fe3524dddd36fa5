#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "wire/transports/transport.h"
#include "wire/transports/web_interop.h"

namespace tessary {

/// The transport of a client that runs in a browser. It passes whole packets to the page.
class WebTransport final : public ITransport {
public:
    WebTransport(WebBridge bridge, std::shared_ptr<ITrafficCounter> stats, const Logger& logger);
    ~WebTransport() override;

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
    std::mutex sendLock_;  ///< the keep-alive sends on the network thread
    int32_t interopId_ = -1;
};

}  // namespace tessary
