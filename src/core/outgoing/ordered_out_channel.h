#pragma once

#include <optional>
#include <vector>

#include "core/outgoing/out_channel.h"
#include "core/sequence_buffer.h"

namespace tessary {

/// The outgoing channel for commands that must run in the order in which they were sent. Each command gets a sequence
/// number and stays in a window of 512 until a packet that carries it is acknowledged. A lost command is sent again.
class OutOrderedNetworkChannel final : public IOutNetworkChannel {
public:
    static constexpr int SequenceBufferSize = 512;

    OutOrderedNetworkChannel(std::shared_ptr<Stats> stats, const Logger& logger);

    void PushCommand(SerializedEntityMessage command) override { queue_.push_back(std::move(command)); }
    size_t WaitingCommandBits() const override;
    /// Also true while commands are only waiting for their acknowledgement, so that packets continue to be sent.
    bool HasChanges() const override { return !queue_.empty() || nextID_ != currentID_; }
    bool Serialize(PayloadWriter& writer, AbsoluteSimulationFrame frame, bool holdOnToCommands) override;
    uint32_t MissedBits() const override { return missedBits_; }
    void DropDraft() override { draft_.clear(); }
    const EntityMap<OutgoingUpdateHandle>* MarkAsSent(SequenceId packet) override;
    void OnDeliveryInfo(const DeliveryInfo& info) override;
    void Reset() override;

private:
    enum class State : uint8_t { Waiting, Sent, Acknowledged };
    struct Entry {
        SerializedEntityMessage message;
        State state = State::Waiting;
    };
    using SentIDs = std::vector<MessageID>;

    void FillWindow();
    uint32_t RoomFor(std::span<const OrderedMessage> waiting, const PayloadWriter& writer) const;

    std::vector<SerializedEntityMessage> queue_;  // not in the window yet
    SequenceBuffer<Entry> window_;
    MessageID nextID_;     // the oldest command that is not acknowledged
    MessageID currentID_;  // the id of the next command
    std::vector<OrderedMessage> toSend_;
    SentIDs draft_;
    uint32_t missedBits_ = 0;
    std::shared_ptr<Pool<SentIDs>> sentPool_;
    std::vector<Pooled<SentIDs>> inFlight_;  // a list for each packet, oldest first
    std::shared_ptr<Stats> stats_;
    Logger logger_;
};

}  // namespace tessary
