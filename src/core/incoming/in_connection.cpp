/*
 * Drives the reading of a payload and the release of what can then be applied.
 * ProcessIncomingPacket reports the simulation frame, lets the channels read their sections, then
 * calls Flush, which resolves references across the channels before any of them delivers. The
 * handler may clear this object during a call, so an epoch is checked afterwards. The sender's
 * origin from the last payload and the receiver's own origin give the delta that accompanies
 * received updates.
 */
#include "core/incoming/in_connection.h"

#include <cmath>
#include <limits>

#include "core/payload/payload_header.h"
#include "wire/streams/field_streams.h"

namespace tessary {

InConnection::InConnection(const Definition& definition, const EntitySet& knownEntities, IReceivedDataHandler& handler,
                           std::shared_ptr<Stats> stats, std::shared_ptr<IDateTimeProvider> clock, const Logger& logger)
    : handler_(handler), resolver_(knownEntities), logger_(logger.With<InConnection>()) {
    AddChannel(ChannelID::Default, std::make_shared<InNetworkChannel>(definition, std::move(stats), clock, logger));
    AddChannel(ChannelID::Ordered, std::make_shared<InOrderedNetworkChannel>(definition, std::move(clock)));
}

InConnection::~InConnection() = default;

void InConnection::ProcessIncomingPacket(InOctetStream& payload) {
    const PayloadHeader header = PayloadHeader::Read(payload);
    const uint32_t octetCount = payload.RemainingOctetCount();
    const Epoch::Watch watch(epoch_);
    handler_.HandleSimulationFrame(header.SimulationFrame);
    if (watch.HasEnded()) return;

    InBitStream stream(payload, header.isDebugStream);
    bool hasUpdates = false;
    try {
        hasUpdates = ReadChannels(stream, header.SimulationFrame);
    } catch (...) {
        // Moves the caller's stream to the whole octet where reading stopped: at bit 83, it skips
        // 10 octets. What the channels had buffered by then stays there for a later flush.
        payload.ReadOctets(stream.Position() / 8);
        throw;
    }
    Flush();
    if (watch.HasEnded()) return;
    // With a packet size of 1200, the threshold is 1072. The count excludes the payload header.
    if (!hasUpdates && static_cast<int32_t>(octetCount) >= fullPacketThreshold_)
        logger_.Warning(Warning::CoreInConnectionPacketFullOfMessages);
    handler_.HandlePacketProcessed(octetCount);
}

bool InConnection::ReadChannels(InBitStream& stream, AbsoluteSimulationFrame frame) {
    ReadFloatingOrigin(stream);
    const Vector3 delta = FloatingOriginDelta();
    bool hasUpdates = false;
    for (uint8_t id; (id = static_cast<uint8_t>(stream.ReadBits(4))) != ChannelID::EndOfChannels;) {
        IInNetworkChannel* channel = channels_.Find(ChannelID(id));
        // No length is read before a section, so an unknown one cannot be skipped.
        if (!channel) throw Exception(Format("Unexpected channelID: {0} does not exist", id));
        hasUpdates |= channel->Deserialize(stream, frame, delta);
    }
    return hasUpdates;
}

void InConnection::ReadFloatingOrigin(InBitStream& stream) {
    receivedOrigin_ = InProtocolBitStream(stream).ReadVector3d();
    if (!std::isnan(receivedOrigin_.x) && !std::isnan(receivedOrigin_.y) && !std::isnan(receivedOrigin_.z)) return;
    logger_.Warning(Warning::CoreInConnectionFloatingOriginNaN, {{"received origin", receivedOrigin_}});
    // A single NaN component discards the whole origin, not just that axis.
    receivedOrigin_ = {};
}

// With the sender's origin at x = 1000 and the receiver's at 400, the delta is 600. A difference
// beyond the range of a float is logged and becomes zero, and reading continues.
Vector3 InConnection::FloatingOriginDelta() const {
    const Vector3d delta = receivedOrigin_ - floatingOrigin_;
    if (delta.IsWithinRange(std::numeric_limits<float>::max())) return delta.ToCoreVector3();
    logger_.Warning(Warning::CoreInConnectionFloatingOriginDelta,
                    {{"current origin", floatingOrigin_}, {"received origin", receivedOrigin_}});
    return {};
}

void InConnection::SetFloatingOrigin(const Vector3d& origin) {
    // The exchange stores the new origin and returns the old one, so the shift is new minus old.
    const Vector3 shift = ClampToFloats(origin - std::exchange(floatingOrigin_, origin));
    for (const auto& [id, channel] : channels_) channel->ShiftOrigin(shift);
}

// With the receiver at x = 400 and the last payload's origin at 1000, the current delta is 600. An
// update that waited with a delta of 500 is corrected by -100, which gives its own origin, 900.
Vector3d InConnection::OriginOf(const ComponentChanges& changes) const {
    // The delta has single precision, so it only corrects the exact origin of the last payload.
    const Vector3 correction = changes.FloatingOriginDelta - FloatingOriginDelta();
    return receivedOrigin_ + Vector3d(correction);
}

void InConnection::Flush() {
    resolver_.Start();
    // All channels are collected before resolving, because data in one may refer to an entity
    // whose create waits in another.
    for (const auto& [id, channel] : channels_) channel->CollectReferences(resolver_);
    resolver_.Resolve();
    const Epoch::Watch watch(epoch_);
    for (const auto& [id, channel] : channels_)
        if (!watch.HasEnded()) channel->FlushBuffer(resolver_, handler_);
}

size_t InConnection::WaitingCount() const {
    size_t count = 0;
    for (const auto& [id, channel] : channels_) count += channel->WaitingCount();
    return count;
}

// Both origins and the packet threshold keep their values.
void InConnection::Clear() {
    epoch_.End();
    resolver_.Clear();
    for (const auto& [id, channel] : channels_) channel->Clear();
}

void InConnection::AddChannel(ChannelID id, std::shared_ptr<IInNetworkChannel> channel) {
    channels_.Add(id, std::move(channel));
}

}  // namespace tessary
