/*
 * Connects a ChangeStore to the channel interface. Serialize has the store write a draft,
 * MarkAsSent commits it under the packet id, and OnDeliveryInfo takes the oldest sent packet and
 * reports it to the store as lost or delivered.
 */
#include "core/outgoing/out_channel.h"

namespace tessary {

OutNetworkChannel::OutNetworkChannel(PeerKnowledge& peer, ChangeStore::DescribeEntity describe,
                                     const UpdatesEvent& onUpdatesAcked, std::shared_ptr<Stats> stats,
                                     const Logger& logger)
    : changes_(peer, std::move(describe)),
      onUpdatesAcked_(onUpdatesAcked),
      stats_(std::move(stats)),
      logger_(logger.With<OutNetworkChannel>()) {}

bool OutNetworkChannel::Serialize(PayloadWriter& writer, AbsoluteSimulationFrame frame, bool holdOnToCommands) {
    changes_.WriteDraft(writer, frame, holdOnToCommands);
    // Without a draft no end marker is written, and false tells the caller to rewind.
    if (changes_.IsDraftEmpty()) return false;
    writer.WriteEndOfMessages();
    return true;
}

const EntityMap<OutgoingUpdateHandle>* OutNetworkChannel::MarkAsSent(SequenceId packet) {
    const ChangeStore::SentPacket& sent = changes_.Commit(packet);
    if (stats_) {
        stats_->TrackOutgoingMessages(MessageType::EcsWorldUpdate, static_cast<int32_t>(sent.updates.Count()));
        stats_->TrackOutgoingMessages(MessageType::Command, static_cast<int32_t>(sent.commands.size()));
    }
    return &sent.updates;
}

void OutNetworkChannel::OnDeliveryInfo(const DeliveryInfo& info) {
    const ChangeStore::SentPacketHandle packet = changes_.TakeOldestPacket();
    if (!packet) {
        logger_.Error(Error::CoreChannelOutOrderedNetworkChannelAckNoSent);
        return;
    }
    // Packets are matched by order, not by id. A mismatch is only logged, and the oldest packet is
    // still processed.
    if (packet->id != info.PacketSequenceId)
        logger_.Error(Error::CoreChannelOutOrderedNetworkChannelSequenceID,
                      {{"expected", info.PacketSequenceId}, {"queued", packet->id}});
    if (!info.WasDelivered) {
        changes_.OnLost(*packet);
        return;
    }
    // The store handles the delivery before the event is raised, so handlers run after its
    // bookkeeping. A lost packet raises no event.
    changes_.OnDelivered(*packet);
    onUpdatesAcked_.Raise(packet->updates);
}

}  // namespace tessary
