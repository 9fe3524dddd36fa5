#pragma once

#include "core/outgoing/change_store.h"
#include "core/stats.h"

namespace tessary {

/// One outgoing channel. For each packet it either writes its section or drops its draft, and is then given the id of
/// the sent packet. Later it is notified whether the packet arrived, once per packet and in sending order.
class IOutNetworkChannel {
public:
    virtual ~IOutNetworkChannel() = default;
    virtual void PushCommand(SerializedEntityMessage command) = 0;
    /// Returns the size of the commands that are not in a packet yet.
    virtual size_t WaitingCommandBits() const = 0;
    virtual bool HasChanges() const = 0;
    /// Returns false if nothing was written. The caller then removes this channel's section from the payload.
    virtual bool Serialize(PayloadWriter& writer, AbsoluteSimulationFrame frame, bool holdOnToCommands) = 0;
    /// Returns the space needed for data that did not fit into the last packet. Earlier channels leave it free in the
    /// next one, because in a busy world they could fill every packet.
    virtual uint32_t MissedBits() const { return 0; }
    virtual void DropDraft() = 0;
    /// Marks the draft as sent. Returns the entity updates in the packet, or null if the channel has none.
    virtual const EntityMap<OutgoingUpdateHandle>* MarkAsSent(SequenceId packet) = 0;
    virtual void OnDeliveryInfo(const DeliveryInfo& info) = 0;
    virtual void Reset() = 0;
};

/// The channel for entity changes and unordered commands.
class OutNetworkChannel final : public IOutNetworkChannel {
public:
    using UpdatesEvent = Event<const EntityMap<OutgoingUpdateHandle>&>;

    /// The event is raised with the updates of each packet that the peer has acknowledged.
    OutNetworkChannel(PeerKnowledge& peer, ChangeStore::DescribeEntity describe, const UpdatesEvent& onUpdatesAcked,
                      std::shared_ptr<Stats> stats, const Logger& logger);

    ChangeStore& Changes() { return changes_; }

    void PushCommand(SerializedEntityMessage command) override { changes_.PushCommand(std::move(command)); }
    size_t WaitingCommandBits() const override { return changes_.WaitingCommandBits(); }
    bool HasChanges() const override { return changes_.HasChanges(); }
    bool Serialize(PayloadWriter& writer, AbsoluteSimulationFrame frame, bool holdOnToCommands) override;
    void DropDraft() override { changes_.DropDraft(); }
    const EntityMap<OutgoingUpdateHandle>* MarkAsSent(SequenceId packet) override;
    void OnDeliveryInfo(const DeliveryInfo& info) override;
    void Reset() override { changes_.Reset(); }

private:
    ChangeStore changes_;
    const UpdatesEvent& onUpdatesAcked_;
    std::shared_ptr<Stats> stats_;
    Logger logger_;
};

}  // namespace tessary
