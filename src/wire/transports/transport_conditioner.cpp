/*
 * Puts a stage for simulated faults between a sender and the wrapped transport. Outgoing packets
 * go through Pass to Route, which holds, drops, damages or delays them or hands them to Forward;
 * Receive drops or delays the incoming ones. No timer runs here, so a delayed packet leaves during
 * a later Send or Receive, or in Close. The configuration's lock guards the settings and the
 * queues.
 */
#include "wire/transports/transport_conditioner.h"

#include <algorithm>

#include "foundation/numbers.h"

namespace tessary {
namespace {

// One second is 10,000,000 ticks, so 0.5 s adds 5,000,000. A huge delay saturates at the largest
// time instead of wrapping round into the past.
DateTime Later(DateTime now, float seconds) {
    const auto ticks = SaturateCast<int64_t>(double{seconds} * 10'000'000);
    return DateTime(TimeSpan(SaturateAdd(now.time_since_epoch().count(), ticks)));
}

}  // namespace

TransportConditioner::TransportConditioner(std::shared_ptr<ITransport> transport,
                                           std::shared_ptr<Configuration> configuration,
                                           std::shared_ptr<const IDateTimeProvider> clock)
    : transport_(std::move(transport)),
      configuration_(std::move(configuration)),
      clock_(std::move(clock)),
      onOpen_(transport_->OnOpen.Subscribe([this] { OnOpen.Raise(); })),
      onError_(transport_->OnError.Subscribe([this](const ConnectionException& error) { OnError.Raise(error); })),
      duplicates_(Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(0); })
                      .Prefill(0)
                      .Concurrent()
                      .Build()) {}

void TransportConditioner::Close() {
    {
        const std::lock_guard guard(configuration_->lock_);
        // The largest time makes every delayed packet due. Held packets stay in their own queue.
        if (transport_->State() == TransportState::Open) ProcessDelayedOutgoingPackets(DateTime::max());
    }
    transport_->Close();
}

bool TransportConditioner::CanSend() const {
    if (!configuration_->hasChanged_) return true;
    const std::lock_guard guard(configuration_->lock_);
    return configuration_->settings_.CanSend;
}

/// Callbacks run outside the lock, because they may change the settings.
void TransportConditioner::Pass(OutgoingPacket packet) {
    if (!configuration_->hasChanged_) return Forward(std::move(packet));
    // Captures the configuration and not this object, so it still works if the drop callback has
    // released the conditioner.
    const auto reportSent = [configuration = configuration_] {
        std::function<void()> callback;
        // Swapping the callback out under the lock lets only one of several sending threads get
        // it. It may then set a new one for the next packet.
        configuration->Change([&](Settings& settings) { callback.swap(settings.OnNextPacketSentOneShot); });
        if (callback) callback();
    };
    try {
        if (const auto onDropped = Route(std::move(packet))) onDropped();
    } catch (...) {
        // The callback also runs if sending has failed, just as it does for held and dropped
        // packets.
        reportSent();
        throw;
    }
    reportSent();
}

/// Applies the settings to a packet. Returns the callback to call if the packet was dropped on request.
std::function<void()> TransportConditioner::Route(OutgoingPacket packet) {
    // Forward runs under this lock, which is not recursive, so nothing that the transport calls
    // while sending may change the settings.
    const std::lock_guard guard(configuration_->lock_);
    Settings& settings = configuration_->settings_;
    const Condition& conditions = settings.Conditions;
    const DateTime now = clock_->UtcNow();
    ProcessDelayedOutgoingPackets(now);

    // Holding comes first, so a held packet is not dropped, damaged or delayed, neither now nor on
    // its release.
    if (settings.HoldOutgoingPackets) {
        heldOutgoing_.push_back(std::move(packet));
        return {};
    }
    // The exchange clears the flag, so one request drops one packet. Random drops below return no
    // callback.
    if (std::exchange(settings.DropNextOutPacket, false)) return settings.OnNextOutPacketDropped;
    if (Happens(conditions.sendDropRate)) return {};
    if (!packet.to && Happens(conditions.packetTamperRate)) Tamper(*packet.stream);
    if (conditions.sendDelaySec > 0) {
        delayedOutgoing_.push_back({std::move(packet), Later(now, conditions.sendDelaySec)});
        return {};
    }
    // Packets may still be queued from a time when a delay was set. They go first, so that this
    // one does not overtake them.
    ProcessDelayedOutgoingPackets(DateTime::max());
    if (!packet.to && conditions.sendDuplicateRateSec > 0) {
        // The copy must be made before Forward takes the stream away.
        const Octets written = packet.stream->Written();
        lastSent_.assign(written.begin(), written.end());
        lastDuplicateSendTime_ = now;
    }
    Forward(std::move(packet));
    return {};
}

// The caller must hold the lock. Only the front is examined, which keeps the sending order: if a
// packet sent at 0 s is due at 2 s, one sent at 1 s and due at 1.5 s also waits until 2 s.
void TransportConditioner::ProcessDelayedOutgoingPackets(DateTime now) {
    while (!delayedOutgoing_.empty() && delayedOutgoing_.front().DeliveryTime <= now) {
        OutgoingPacket packet = std::move(delayedOutgoing_.front().Data);
        // Removed before sending, so that an exception does not leave an emptied packet at the
        // front.
        delayedOutgoing_.pop_front();
        Forward(std::move(packet));
    }
}

void TransportConditioner::ReleaseAllHeldOutgoingPackets() {
    const std::lock_guard guard(configuration_->lock_);
    while (!heldOutgoing_.empty()) {
        OutgoingPacket packet = std::move(heldOutgoing_.front());
        heldOutgoing_.pop_front();
        Forward(std::move(packet));
    }
}

void TransportConditioner::Receive(std::vector<ReceivedPacket>& buffer) {
    const auto self = weak_from_this().lock();  // because a handler may release this transport
    if (!configuration_->hasChanged_) return transport_->Receive(buffer);
    const DateTime now = clock_->UtcNow();
    {
        const std::lock_guard guard(configuration_->lock_);
        ProcessDelayedOutgoingPackets(now);
        while (!delayedIncoming_.empty() && delayedIncoming_.front().DeliveryTime <= now) {
            buffer.push_back(std::move(delayedIncoming_.front().Data));
            delayedIncoming_.pop_front();
        }
    }
    // Packets released from the delay queue lie before this index, so they are not dropped or
    // delayed a second time.
    const size_t first = buffer.size();
    // Called without the lock, because event handlers may send, close or change the settings,
    // which all need it.
    transport_->Receive(buffer);

    const std::lock_guard guard(configuration_->lock_);
    const Condition& conditions = configuration_->settings_.Conditions;
    size_t kept = first;
    for (size_t i = first; i < buffer.size(); ++i) {
        if (Happens(conditions.receiveDropRate)) continue;
        if (conditions.receiveDelaySec > 0) {
            delayedIncoming_.push_back({std::move(buffer[i]), Later(now, conditions.receiveDelaySec)});
        } else {
            // Moves the kept packets together in their order. If the second of three is dropped,
            // the third takes its place and the buffer is cut after two.
            std::swap(buffer[kept++], buffer[i]);
        }
    }
    buffer.resize(kept);
    SendDuplicate(now);
}

// The caller must hold the lock. The copy goes straight to the transport, so it is not dropped,
// delayed or damaged again. With an interval of 2 s and a packet sent at 10 s, it leaves in the
// first Receive from 12 s on.
void TransportConditioner::SendDuplicate(DateTime now) {
    const Settings& settings = configuration_->settings_;
    const float period = settings.Conditions.sendDuplicateRateSec;
    if (lastSent_.empty() || period <= 0 || !settings.CanSend || transport_->State() != TransportState::Open) return;
    if (now < Later(lastDuplicateSendTime_, period)) return;
    lastDuplicateSendTime_ = now;
    PooledOutStream copy = duplicates_->Rent();
    copy->ResizeAndReset(lastSent_.size());
    copy->WriteOctets(lastSent_);
    transport_->Send(std::move(copy));
}

/// Also damages the space for the transport's header, which the transport overwrites afterwards.
void TransportConditioner::Tamper(OutOctetStream& packet) {
    const Settings& settings = configuration_->settings_;
    const Condition& conditions = settings.Conditions;
    const double start =
        settings.Random->NextNormalDistribution(conditions.tamperStart, conditions.tamperStartDeviation);
    // With a start of 0.5, a packet of 100 octets can be damaged from octet 50 to 99. A start of 1
    // spares the whole packet.
    const float damagedFrom = std::clamp(static_cast<float>(start), 0.0f, 1.0f);
    const uint32_t length = packet.Position();
    for (uint32_t i = 0; i < length; ++i) {
        if (damagedFrom > static_cast<float>(i) / static_cast<float>(length)) continue;
        for (int bit = 0; bit < 8; ++bit)
            if (Happens(conditions.tamperRate)) packet.Memory()[i] ^= static_cast<uint8_t>(1 << bit);
    }
}

bool TransportConditioner::Happens(float rate) {
    // The first test keeps a rate of 0 from ever happening, even if the random number is exactly
    // 0.
    return rate > 0 && configuration_->settings_.Random->NextDouble() <= rate;
}

void ListenTransportConditioner::Forward(OutgoingPacket packet) {
    // The qualified call reaches the base version; an unqualified one would call this override
    // again without end.
    if (!packet.to) return TransportConditioner::Forward(std::move(packet));
    listener_->SendTo(std::move(packet.stream), packet.to->endpoint, packet.to->session);
}

}  // namespace tessary
