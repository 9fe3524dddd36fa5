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
    /// Of commands that are in no packet yet.
    virtual size_t WaitingCommandBits() const = 0;
    virtual bool HasChanges() const = 0;
    /// False when nothing was written; whatever stands in the payload is then taken back.
    virtual bool Serialize(PayloadWriter& writer, AbsoluteSimulationFrame frame, bool holdOnToCommands) = 0;
    /// Room for what did not fit into the last packet. The channels in front leave it in the next one, because those of
    /// a busy world could fill every packet.
    virtual uint32_t MissedBits() const { return 0; }
    virtual void DropDraft() = 0;
    /// Returns the entity updates that the packet carries, none for a channel without such.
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
