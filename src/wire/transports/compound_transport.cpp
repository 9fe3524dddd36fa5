/*
 * Passes calls to the current one of two transports, and may replace it from within the error
 * handler. Choose reads the shared flag in the constructor and at each Open, which then subscribes
 * to the chosen transport. Its errors reach HandleError, which either raises them to the owner, or
 * sets the flag, closes, and opens again with the stored endpoint and settings.
 */
#include "wire/transports/compound_transport.h"

namespace tessary {

/// If a connection times out this soon, although the server has answered, something on the way blocks UDP.
static constexpr TimeSpan earlySilence = std::chrono::seconds(5);

CompoundTransport::CompoundTransport(std::shared_ptr<ITransport> primary, std::shared_ptr<ITransport> fallback,
                                     bool& useFallBack, std::shared_ptr<const IDateTimeProvider> clock)
    : primary_(std::move(primary)),
      fallback_(std::move(fallback)),
      useFallBack_(useFallBack),
      clock_(std::move(clock)) {
    Choose();
}

std::string CompoundTransport::Description() const {
    return current_->Description() + (current_ == fallback_ ? " (fallback)" : "");
}

void CompoundTransport::Open(const EndpointData& endpoint, const ConnectionSettings& settings) {
    Choose();
    endpoint_ = endpoint;
    settings_ = settings;
    // Cleared so that an early timeout is not measured from the opening of a previous connection.
    openTime_.reset();
    onOpen_ = current_->OnOpen.Subscribe([this] {
        openTime_ = clock_->UtcNow();
        OnOpen.Raise();
    });
    onError_ = current_->OnError.Subscribe([this](const ConnectionException& error) { HandleError(error); });
    current_->Open(endpoint_, settings_);
}

void CompoundTransport::Close() {
    // The server may have been stopped, so UDP may work the next time.
    if (current_ == fallback_ && !anyPacketReceived_) useFallBack_ = false;
    onOpen_.Reset();
    onError_.Reset();
    current_->Close();
}

void CompoundTransport::Receive(std::vector<ReceivedPacket>& buffer) {
    const auto self = weak_from_this().lock();  // because a handler may release this transport
    // The buffer may already hold packets, so only its growth counts.
    const size_t countBefore = buffer.size();
    current_->Receive(buffer);
    anyPacketReceived_ |= buffer.size() > countBefore;
}

void CompoundTransport::HandleError(const ConnectionException& error) {
    if (ShouldFallBack(error)) {
        useFallBack_ = true;
        if (!anyPacketReceived_) {
            // The flag survives this Close, which clears it only while the fallback is current.
            // Choose in Open then takes the fallback.
            Close();
            Open(endpoint_, settings_);
            return;
        }
    }
    OnError.Raise(error);
}

bool CompoundTransport::ShouldFallBack(const ConnectionException& error) const {
    const bool isTimeout = dynamic_cast<const ConnectionTimeoutException*>(&error) != nullptr;
    const bool isEarly = openTime_ && clock_->UtcNow() - *openTime_ <= earlySilence;
    // Once packets have arrived, a timeout 4 s after opening counts, but one after 6 s does not.
    return isTimeout && current_ == primary_ && (!anyPacketReceived_ || isEarly);
}

}  // namespace tessary
