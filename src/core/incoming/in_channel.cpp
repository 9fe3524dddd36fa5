/*
 * Reads a channel's section of a payload into buffers, and later hands the data that has become
 * applicable to the handler. Deserialize only fills the buffers; FlushBuffer asks the resolver
 * what may leave them, so references must have been resolved before it runs. The unordered channel
 * leaves the waiting to its change buffer, while the ordered one moves commands from a sequence
 * window into a queue. Both take data out of their buffers before calling the handler, and an
 * epoch stops the delivery once the handler has called Clear.
 */
#include "core/incoming/in_channel.h"

#include "core/payload/entity_messages.h"
#include "core/payload/entity_updates.h"

namespace tessary {

InNetworkChannel::InNetworkChannel(const Definition& definition, std::shared_ptr<Stats> stats,
                                   std::shared_ptr<IDateTimeProvider> clock, const Logger& logger)
    : definition_(definition),
      pool_(UpdatePool<IncomingEntityUpdate>()),
      stats_(std::move(stats)),
      clock_(std::move(clock)),
      logger_(logger.With<InNetworkChannel>()) {}

InNetworkChannel::~InNetworkChannel() = default;

bool InNetworkChannel::Deserialize(InBitStream& stream, AbsoluteSimulationFrame frame,
                                   const Vector3& floatingOriginDelta) {
    bool hasUpdates = false, isLost = false;
    for (MessageType type; ReadMessageType(stream, type);) {
        int32_t count = 0;
        if (type == MessageType::EcsWorldUpdate) {
            hasUpdates = true;
            // An exception while reading may have left updates of an earlier payload here.
            updates_.clear();
            ReadEntityUpdates(definition_, stream, frame, floatingOriginDelta, *pool_, updates_);
            count = static_cast<int32_t>(updates_.size());
            // The buffer merges updates of one entity in the order of arrival, so this loop must
            // keep the order of the list.
            for (IncomingUpdateHandle& update : updates_) buffer_.AddChange(std::move(update));
            updates_.clear();
        } else if (type == MessageType::Command) {
            const DateTime now = clock_->UtcNow();
            for (CommandRecord& command : definition_.ReadCommands(stream)) {
                buffer_.AddCommand(std::move(command), now);
                ++count;
            }
        } else if (type == MessageType::Input) {
            // Throws if there are any, because no input types exist.
            count = static_cast<int32_t>(Definition::ReadInputs(stream).size());
        } else {
            // Only the first is logged: the next ones may be parts of its body, which must not appear in the log.
            if (!std::exchange(isLost, true))
                logger_.Warning(
                    Warning::CoreInNetworkChannelUnknownMessage,
                    {{"MessageCode", type}, {"SimFrame", frame}, {"RemainingBits", stream.RemainingBits()}});
            continue;
        }
        if (stats_) stats_->TrackIncomingMessages(type, count);
    }
    return hasUpdates;
}

void InNetworkChannel::FlushBuffer(const ReferenceResolver& resolver, IReceivedDataHandler& handler) {
    const Epoch::Watch watch(epoch_);
    // A handler may cause another flush of this channel, so each flush owns its lists while it runs.
    std::vector<IncomingUpdateHandle> updates = std::move(updates_);
    updates.clear();
    buffer_.TakeUpdates(updates, resolver);
    // The taken updates are no longer in the buffer, so ShiftOrigin cannot reach them. If the
    // handler of the first of three moves the origin by 10 and that of the second by 5, the second
    // update is corrected by 10 and the third by 15.
    const Vector3d shiftBefore = originShift_;
    for (size_t i = 0; i < updates.size() && !watch.HasEnded(); ++i) {
        // A handler may move the origin, which also affects the updates after its own.
        if (originShift_ != shiftBefore)
            updates[i]->Components.FloatingOriginDelta -= ClampToFloats(originShift_ - shiftBefore);
        handler.HandleEntityUpdate(*updates[i]);
    }
    updates.clear();
    updates_ = std::move(updates);
    if (watch.HasEnded()) return;

    // Taken only now, because these commands may depend on creates that the handler has just
    // received.
    std::vector<CommandRecord> commands = std::move(commands_);
    commands.clear();
    buffer_.TakeCommands(commands, resolver, clock_->UtcNow());
    for (size_t i = 0; i < commands.size() && !watch.HasEnded(); ++i) handler.HandleCommand(commands[i]);
    commands.clear();
    commands_ = std::move(commands);
}

// The total in originShift_ may stay, because a flush uses only the difference since its start.
void InNetworkChannel::Clear() {
    epoch_.End();
    buffer_.Clear();
}

InOrderedNetworkChannel::InOrderedNetworkChannel(const Definition& definition, std::shared_ptr<IDateTimeProvider> clock)
    : definition_(definition), window_(SequenceBufferSize), clock_(std::move(clock)) {}

InOrderedNetworkChannel::~InOrderedNetworkChannel() = default;

bool InOrderedNetworkChannel::Deserialize(InBitStream& stream, AbsoluteSimulationFrame, const Vector3&) {
    // With the next ID at 10, the window of 512 accepts IDs up to 521.
    ReadOrderedCommands(definition_, stream, [&](MessageID id, CommandRecord&& command) {
        command.ChannelID = ChannelID::Ordered;
        // Ignores a command that was released before, or that is beyond the window and will be sent again.
        if (nextID_.Distance(id) < SequenceBufferSize) window_.Insert(id, std::move(command));
    });
    return false;
}

void InOrderedNetworkChannel::FlushBuffer(const ReferenceResolver& resolver, IReceivedDataHandler& handler) {
    const DateTime now = clock_->UtcNow();
    // If 7 is next and 7, 8 and 10 have arrived, 7 and 8 leave the window and 10 waits for 9. The
    // timeout starts here, so waiting for a lost predecessor does not use it up.
    for (CommandRecord* next; (next = window_.Find(nextID_)); nextID_ = nextID_.Next()) {
        received_.push_back({std::move(*next), now + ExpirableMessage::TimeToLive});
        window_.Remove(nextID_);
    }
    std::vector<CommandRecord> released = std::move(released_);
    released.clear();
    for (; !received_.empty(); received_.pop_front()) {
        ExpirableMessage& first = received_.front();
        const bool isResolvable = resolver.IsKnownOrResolvable(first.command.Entity);
        // Stops only at a command that may still become deliverable. An expired one is released if
        // its entity is available, and otherwise dropped so that the next gets its turn.
        if (!isResolvable && !first.HasExpired(now) && !resolver.HasEnded(first.command.Entity)) break;
        if (isResolvable) released.push_back(std::move(first.command));
    }
    const Epoch::Watch watch(epoch_);
    for (size_t i = 0; i < released.size() && !watch.HasEnded(); ++i) handler.HandleCommand(released[i]);
    released.clear();
    released_ = std::move(released);
}

// The numbering restarts at the default ID, so the next command to be released must carry that ID.
void InOrderedNetworkChannel::Clear() {
    epoch_.End();
    received_.clear();
    window_.ClearBuffer();
    nextID_ = MessageID();
}

}  // namespace tessary
