/*
 * Numbers commands and keeps them in a sliding window, from nextID_ up to but not including
 * currentID_, until they are acknowledged. Serialize moves queued commands into the window and
 * drafts the waiting ones, MarkAsSent turns the draft into the in-flight list of one packet, and
 * OnDeliveryInfo consumes these lists from the front. MarkAsSent must therefore run for each sent
 * packet, even one without commands, or later reports would be matched with the wrong list.
 */
#include "core/outgoing/ordered_out_channel.h"

#include <algorithm>

namespace tessary {

// The pool clears a list when it is returned, which MarkAsSent relies on when it swaps a rented
// list into draft_.
OutOrderedNetworkChannel::OutOrderedNetworkChannel(std::shared_ptr<Stats> stats, const Logger& logger)
    : window_(SequenceBufferSize),
      sentPool_(
          Pool<SentIDs>::Builder([] { return std::make_unique<SentIDs>(); }).WithReturnAction(&SentIDs::clear).Build()),
      stats_(std::move(stats)),
      logger_(logger.With<OutOrderedNetworkChannel>()) {}

size_t OutOrderedNetworkChannel::WaitingCommandBits() const {
    size_t count = BitCountOf(queue_);
    for (MessageID id = nextID_; id != currentID_; id = id.Next())
        if (const Entry* entry = window_.Find(id); entry->state == State::Waiting) count += entry->message.BitCount;
    return count;
}

/// Returns the space that the waiting commands need, but at most half a packet, unless the first one is larger.
uint32_t OutOrderedNetworkChannel::RoomFor(std::span<const OrderedMessage> waiting, const PayloadWriter& writer) const {
    uint32_t room = 0;
    for (const OrderedMessage& each : waiting) {
        const uint32_t bits = OrderedHeaderBits(writer) + each.message->BitCount;
        // With a largest message of 8000 bits and commands of 3000 and 2000 bits including
        // headers, the sum of 5000 exceeds 4000, so the result is 3000.
        if (room > 0 && room + bits > writer.LargestMessageBits() / 2) break;
        room += bits;
    }
    return room;
}

void OutOrderedNetworkChannel::FillWindow() {
    size_t moved = 0;
    // A single old command without acknowledgement stops the refill once the ids span the whole
    // window, even if later ones have arrived.
    for (; moved < queue_.size() && nextID_.Distance(currentID_) < window_.Size(); ++moved) {
        window_.Insert(currentID_, {std::move(queue_[moved])});
        currentID_ = currentID_.Next();
    }
    queue_.erase(queue_.begin(), queue_.begin() + static_cast<ptrdiff_t>(moved));
}

bool OutOrderedNetworkChannel::Serialize(PayloadWriter& writer, AbsoluteSimulationFrame, bool holdOnToCommands) {
    DropDraft();
    FillWindow();
    // Cleared before the early returns, so that held or absent commands reserve no space in the
    // next packet.
    const bool hadRoomKept = std::exchange(missedBits_, 0) > 0;
    if (holdOnToCommands) return false;
    toSend_.clear();
    // Entries leave the window only at its front, so each id in this range has one. Lost commands
    // have lower ids than new ones and are written first.
    for (MessageID id = nextID_; id != currentID_; id = id.Next())
        if (const Entry* entry = window_.Find(id); entry->state == State::Waiting)
            toSend_.push_back({id, &entry->message});
    if (toSend_.empty()) return false;

    const size_t written = WriteOrderedCommands(toSend_, writer);
    for (size_t i = 0; i < written; ++i) draft_.push_back(toSend_[i].id);
    // Reserves space only in every other packet, so that the earlier channels also get whole packets.
    if (!hadRoomKept) missedBits_ = RoomFor(std::span(toSend_).subspan(written), writer);
    if (written == 0) return false;
    writer.WriteEndOfMessages();
    return true;
}

const EntityMap<OutgoingUpdateHandle>* OutOrderedNetworkChannel::MarkAsSent(SequenceId) {
    // The state changes only here, so the commands of a dropped draft are still Waiting and are
    // written again.
    for (const MessageID id : draft_) window_.Find(id)->state = State::Sent;
    if (stats_ && !draft_.empty())
        stats_->TrackOutgoingMessages(MessageType::Command, static_cast<int32_t>(draft_.size()));
    Pooled<SentIDs> sent = sentPool_->Rent();
    std::swap(*sent, draft_);
    inFlight_.push_back(std::move(sent));
    return nullptr;
}

void OutOrderedNetworkChannel::OnDeliveryInfo(const DeliveryInfo& info) {
    if (inFlight_.empty()) {
        logger_.Error(Error::CoreChannelOutOrderedNetworkChannelInvalidAck);
        return;
    }
    const Pooled<SentIDs> ids = std::move(inFlight_.front());
    inFlight_.erase(inFlight_.begin());
    for (const MessageID id : *ids) window_.Find(id)->state = info.WasDelivered ? State::Acknowledged : State::Waiting;
    // If 5 is still in flight while 6 and 7 are acknowledged, nothing is removed. Once 5 arrives,
    // all three leave and nextID_ becomes 8.
    for (const Entry* entry; (entry = window_.Find(nextID_)) && entry->state == State::Acknowledged;
         nextID_ = nextID_.Next())
        window_.Remove(nextID_);
}

void OutOrderedNetworkChannel::Reset() {
    queue_.clear();
    window_.ClearBuffer();
    nextID_ = currentID_ = MessageID();
    inFlight_.clear();
    missedBits_ = 0;
    DropDraft();
}

}  // namespace tessary
