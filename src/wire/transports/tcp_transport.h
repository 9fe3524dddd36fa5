#pragma once

#include <atomic>

#include "foundation/clock.h"
#include "wire/transports/silence_watch.h"
#include "wire/transports/tcp_connection.h"
#include "wire/transports/transport.h"

namespace tessary {

/// A client transport that carries packets over one TCP connection. Receive, on the main thread, drives both connecting
/// and receiving; any thread may send. After a failed connect, the state stays Opening until the owner closes the
/// transport. It times out if the server is silent for the disconnect timeout, also while connecting.
class TcpTransport final : public ITransport {
public:
    /// The counter may be null.
    TcpTransport(std::shared_ptr<ITrafficCounter> stats, const Logger& logger,
                 std::shared_ptr<const IDateTimeProvider> clock = SystemDateTimeProvider::Instance())
        : stats_(std::move(stats)), logger_(logger.With<TcpTransport>()), silence_(std::move(clock)) {}

    TransportState State() const override { return state_; }
    bool IsReliable() const override { return true; }
    bool CanSend() const override { return state_ == TransportState::Open; }
    uint32_t HeaderSize() const override { return TcpConnection::HeaderSize; }
    std::string Description() const override { return "TCP"; }

    /// Throws if the host is not an address literal.
    void Open(const EndpointData& endpoint, const ConnectionSettings& settings) override;
    void Close() override;
    void Send(PooledOutStream packet) override;
    void Receive(std::vector<ReceivedPacket>& buffer) override;

private:
    void FinishConnecting();
    bool IsServerSilent(bool hasArrived);
    void RaiseFailure(const std::string& message, int cause);

    const std::shared_ptr<ITrafficCounter> stats_;
    const Logger logger_;
    std::atomic<TransportState> state_{TransportState::Closed};
    IPEndpoint server_;
    uint64_t uniqueRoomId_ = 0;
    Socket connecting_;
    TcpConnection connection_;
    SilenceWatch silence_;
};

}  // namespace tessary
