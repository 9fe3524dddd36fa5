/*
 * Builds packets from the drafts of the channels, sends them and passes delivery reports back to
 * the channels. Update leads to SendPacket, where WritePayload collects the drafts, the connection
 * takes the packet, and MarkAsSent then commits the drafts in each channel, including those that
 * wrote nothing. Calls that may run foreign code are followed by a check of an epoch watch,
 * because Reset can end the epoch in the middle of them and the old state must then be left alone.
 */
#include "core/outgoing/out_connection.h"

#include "core/outgoing/ordered_out_channel.h"
#include "core/payload/payload_header.h"

namespace tessary {

// The default channel receives peer_ and OnUpdatesAcked by reference, so peer_ must stay declared
// before defaultChannel_.
OutConnection::OutConnection(IOutConnection& connection, ChangeStore::DescribeEntity describe,
                             std::shared_ptr<Stats> stats, const Logger& logger)
    : connection_(connection),
      logger_(logger.With<OutConnection>()),
      defaultChannel_(std::make_shared<OutNetworkChannel>(peer_, std::move(describe), OnUpdatesAcked, stats, logger)) {
    AddChannel(ChannelID::Default, defaultChannel_);
    AddChannel(ChannelID::Ordered, std::make_shared<OutOrderedNetworkChannel>(stats, logger));
}

OutConnection::~OutConnection() = default;

// Returns true if the caller must drop the change. An accepted change would delay the release of
// the entity, which waits until the store has no changes for it.
bool OutConnection::IsRefused(Entity entity, Error error) const {
    if (!held_.Contains(entity)) return false;
    logger_.Error(error, {{"entity", entity}});
    return true;
}

void OutConnection::CreateEntity(Entity entity, std::span<ComponentRecord> components) {
    Changes().CreateEntity(entity, components);
}

void OutConnection::UpdateEntity(Entity entity, std::span<ComponentRecord> components) {
    if (!IsRefused(entity, Error::CoreOutConnectionUpdateOnHeldEntity)) Changes().UpdateEntity(entity, components);
}

void OutConnection::RemoveComponents(Entity entity, std::span<const uint32_t> componentTypes) {
    if (!IsRefused(entity, Error::CoreOutConnectionRemoveComponentHeldEntity))
        Changes().RemoveComponents(entity, componentTypes);
}

void OutConnection::DestroyEntity(Entity entity, DestroyReason reason) { Changes().DestroyEntity(entity, reason); }

uint32_t OutConnection::PushCommand(const CommandRecord& command) {
    IOutNetworkChannel* channel = channels_.Find(command.ChannelID);
    if (!channel) throw ArgumentException(Format("Channel with ID {0} doesn't exist.", command.ChannelID), "channelID");
    // Serialising comes first, so a command that is too large throws before anything is queued or
    // mentioned.
    SerializedEntityMessage message =
        SerializeMessage(command, connection_.UseDebugStreams(), largestCommandBits_, logger_);
    const uint32_t bitCount = message.BitCount;
    channel->PushCommand(std::move(message));
    // Mentions go to the store of the default channel, whichever channel carries the command.
    Changes().Mention(command.Entity);
    command.VisitEntityRefs([this](Entity entity) { Changes().Mention(entity); });
    return bitCount;
}

size_t OutConnection::WaitingCommandBits() const {
    size_t count = 0;
    for (const auto& [id, channel] : channels_) count += channel->WaitingCommandBits();
    return count;
}

void OutConnection::ForgetEntity(Entity entity) {
    Changes().ForgetEntity(entity);
    // The entity leaves held_ without OnAuthorityTransferred, which is raised only for entities
    // still held.
    held_.Remove(entity);
}

void OutConnection::OnConnected() {
    // Measures an empty packet, which is returned to its pool unsent.
    OutPacket packet = connection_.CreatePacket(true);
    const bool isTagged = connection_.UseDebugStreams();
    PayloadHeader{.isDebugStream = isTagged}.Write(*packet.Stream);
    OutBitStream stream(*packet.Stream, isTagged);
    PayloadWriter writer(stream, logger_);
    writer.WriteFloatingOrigin({});
    const uint32_t reserved = OrderedHeaderBits(writer);
    // If 8000 bits are free and the header of an ordered command takes 60, the limit is 7940. If
    // the header does not fit, the limit is 0 and every command is refused, where a plain unsigned
    // subtraction would wrap to a huge limit.
    largestCommandBits_ = writer.LargestMessageBits() > reserved ? writer.LargestMessageBits() - reserved : 0;
}

bool OutConnection::HasChanges() const {
    return std::ranges::any_of(channels_, [](const auto& entry) { return entry.channel->HasChanges(); });
}

void OutConnection::Update(AbsoluteSimulationFrame frame, bool sendsFrameAlone) {
    if (!connection_.CanSend()) return;
    const Epoch::Watch watch(epoch_);
    if (sendsFrameAlone || HasChanges()) SendPacket(frame);
    // Runs even if no packet was sent, since an acknowledgement alone can free a held entity.
    if (!watch.HasEnded()) ReleaseHeldEntities();
}

void OutConnection::SendPacket(AbsoluteSimulationFrame frame) {
    OutPacket packet = connection_.CreatePacket(true);
    WritePayload(packet, frame);
    // The id and size are read now because the packet is moved into Send.
    const SequenceId id = packet.SequenceId;
    const uint32_t octetCount = packet.Stream->Position();
    const Epoch::Watch watch(epoch_);
    try {
        connection_.Send(std::move(packet));
    } catch (...) {
        // The id is used up, so the packet will be reported as lost, and its contents must be available then.
        if (!watch.HasEnded()) MarkAsSent(id, octetCount);
        throw;
    }
    // Reset has emptied the channels, so marking now would add a packet of the old connection to
    // their in-flight lists.
    if (watch.HasEnded()) return;
    MarkAsSent(id, octetCount);
    OnPacketSent.Raise(lastPacket_);
}

void OutConnection::WritePayload(OutPacket& packet, AbsoluteSimulationFrame frame) {
    const bool isTagged = connection_.UseDebugStreams();
    PayloadHeader{.SimulationFrame = frame, .isDebugStream = isTagged}.Write(*packet.Stream);
    OutBitStream stream(*packet.Stream, isTagged);
    PayloadWriter writer(stream, logger_);
    try {
        writer.WriteFloatingOrigin(floatingOrigin_);
        uint32_t missedBits = 0;
        for (const auto& [id, channel] : channels_) missedBits += channel->MissedBits();
        for (const auto& [id, channel] : channels_) {
            // Leaves only the needs of later channels in the sum. If the first channel misses 0
            // bits and the second 600, the first must leave 600 free and the second 0. This must
            // precede Serialize, which can change MissedBits.
            missedBits -= channel->MissedBits();
            writer.KeepRoomFor(missedBits);
            const uint32_t start = stream.Position();
            if (!channel->HasChanges()) {
                // MarkAsSent will run on this channel too and must not find a draft from an
                // earlier attempt.
                channel->DropDraft();
                continue;
            }
            writer.WriteChannelID(id);
            // Rewinds to before the channel id, so a channel that wrote nothing takes no space.
            if (!channel->Serialize(writer, frame, !held_.IsEmpty())) stream.Seek(start);
        }
        writer.WriteEndOfChannels();
        stream.Flush();
    } catch (...) {
        // The packet will not be sent, so no draft may remain to be marked with a later one.
        for (const auto& [id, channel] : channels_) channel->DropDraft();
        if (writer.Section.empty()) throw;
        // The change would fail in every further packet and block all others, so it is dropped.
        if (writer.EntityId.IsValid()) Changes().DropUnwritable(writer.EntityId, writer.ComponentId);
        throw SerializerException(writer, CurrentException());
    }
}

void OutConnection::MarkAsSent(SequenceId packet, uint32_t octetCount) {
    lastPacket_.ChangesSentPerChannel.clear();
    lastPacket_.TotalChanges = 0;
    lastPacket_.OctetCount = static_cast<int32_t>(octetCount);
    for (const auto& [id, channel] : channels_) {
        const auto* updates = channel->MarkAsSent(packet);
        // Channels without entity updates are listed with null and add nothing to TotalChanges.
        lastPacket_.ChangesSentPerChannel.emplace_back(id, updates);
        if (updates) lastPacket_.TotalChanges += static_cast<int32_t>(updates->Count());
    }
}

void OutConnection::ReleaseHeldEntities() {
    // Collects first and removes afterwards, because removing entities or running handlers while
    // walking held_ by index could skip some.
    released_.clear();
    for (size_t i = 0; i < held_.Count(); ++i)
        if (!Changes().HasChangesFor(held_.At(i))) released_.push_back(held_.At(i));
    const Epoch::Watch watch(epoch_);
    for (size_t i = 0; i < released_.size() && !watch.HasEnded(); ++i) {
        // Removed before the event, so a handler already sees the entity as released.
        held_.Remove(released_[i]);
        // Passes a copy, because a handler that calls Reset clears released_ while the event is
        // still being raised.
        OnAuthorityTransferred.Raise(Entity(released_[i]));
    }
}

void OutConnection::OnDeliveryInfo(const DeliveryInfo& info) {
    const Epoch::Watch watch(epoch_);
    // The default channel can raise OnUpdatesAcked here. If a handler resets the connection, the
    // ordered channel has no packet left for this report and would log an error.
    for (const auto& [id, channel] : channels_)
        if (!watch.HasEnded()) channel->OnDeliveryInfo(info);
}

void OutConnection::Reset() {
    // Ends the epoch first, so that callers further up the stack stop when control returns to
    // them.
    epoch_.End();
    for (const auto& [id, channel] : channels_) channel->Reset();
    peer_.Clear();
    held_.Clear();
    released_.clear();
    largestCommandBits_ = UINT32_MAX;
}

void OutConnection::AddChannel(ChannelID id, std::shared_ptr<IOutNetworkChannel> channel) {
    channels_.Add(id, std::move(channel));
}

}  // namespace tessary
