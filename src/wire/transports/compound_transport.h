#pragma once

#include <memory>
#include <optional>

#include "foundation/clock.h"
#include "wire/transports/transport.h"

namespace tessary {

/// A transport that starts with the primary transport (UDP) and switches to the fallback (TCP) if no packet is ever
/// received. The useFallBack flag remembers that decision, unless the fallback receives none either. It belongs to the
/// code that creates these transports, and while it is set, each of them starts with the fallback.
class CompoundTransport final : public ITransport, public std::enable_shared_from_this<CompoundTransport> {
public:
    CompoundTransport(std::shared_ptr<ITransport> primary, std::shared_ptr<ITransport> fallback, bool& useFallBack,
                      std::shared_ptr<const IDateTimeProvider> clock = SystemDateTimeProvider::Instance());

    TransportState State() const override { return current_->State(); }
    bool IsReliable() const override { return current_->IsReliable(); }
    bool CanSend() const override { return current_->CanSend(); }
    uint32_t HeaderSize() const override { return current_->HeaderSize(); }
    std::string Description() const override;

    void Open(const EndpointData& endpoint, const ConnectionSettings& settings) override;
    void Close() override;
    void Send(PooledOutStream packet) override { current_->Send(std::move(packet)); }
    void Receive(std::vector<ReceivedPacket>& buffer) override;
    void PrepareDisconnect() override { current_->PrepareDisconnect(); }

private:
    void Choose() { current_ = useFallBack_ ? fallback_ : primary_; }
    void HandleError(const ConnectionException& error);
    bool ShouldFallBack(const ConnectionException& error) const;

    const std::shared_ptr<ITransport> primary_, fallback_;
    std::shared_ptr<ITransport> current_;
    bool& useFallBack_;
    const std::shared_ptr<const IDateTimeProvider> clock_;
    Subscription onOpen_, onError_;
    EndpointData endpoint_;
    ConnectionSettings settings_;
    std::optional<DateTime> openTime_;
    bool anyPacketReceived_ = false;
};

}  // namespace tessary
