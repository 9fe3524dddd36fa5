#pragma once

#include "core/channel_map.h"
#include "core/outgoing/out_channel.h"
#include "foundation/epoch.h"
#include "wire/kestin.h"

namespace tessary {

/// The contents of a sent packet, for tests.
struct PacketSentDebugInfo {
    std::vector<std::pair<ChannelID, const EntityMap<OutgoingUpdateHandle>*>> ChangesSentPerChannel;
    int32_t TotalChanges = 0;  ///< entity updates
    int32_t OctetCount = 0;
};

/// The sending half of a peer. It routes changes and commands to the channels and builds at most one packet per send
/// slot. It holds an entity whose authority is being transferred until the other side has all its changes. No command
/// is sent meanwhile, so the transfer command comes last. Main thread only; a handler of any event may reset it.
class OutConnection {
public:
    /// The connection must outlive this object. `describe` fills in the meta of the entities that are written.
    OutConnection(IOutConnection& connection, ChangeStore::DescribeEntity describe, std::shared_ptr<Stats> stats,
                  const Logger& logger);
    ~OutConnection();

    Event<const PacketSentDebugInfo&> OnPacketSent;
    OutNetworkChannel::UpdatesEvent OnUpdatesAcked;  ///< raised for each packet that the peer has acknowledged
    Event<Entity> OnAuthorityTransferred;

    void AddChannel(ChannelID id, std::shared_ptr<IOutNetworkChannel> channel);
    /// Returns the entities and components that the peer has.
    PeerKnowledge& Peer() { return peer_; }
    const PeerKnowledge& Peer() const { return peer_; }
    /// Returns the changes that are pending or in flight.
    ChangeStore& Changes() { return defaultChannel_->Changes(); }

    void CreateEntity(Entity entity, std::span<ComponentRecord> components);
    /// While the authority over an entity is being transferred, this and RemoveComponents log an error and drop the
    /// changes.
    void UpdateEntity(Entity entity, std::span<ComponentRecord> components);
    void RemoveComponents(Entity entity, std::span<const uint32_t> componentTypes);
    void DestroyEntity(Entity entity, DestroyReason reason = DestroyReason::ClientDestroy);
    /// Serialises and queues the command, and returns its size in bits. Throws if it does not fit into any packet.
    uint32_t PushCommand(const CommandRecord& command);
    /// Returns the size of the commands that are not in a packet yet.
    size_t WaitingCommandBits() const;
    void ForgetChangesOf(Entity entity) { Changes().ForgetChangesOf(entity); }
    /// Removes all data about an entity that the peer has destroyed.
    void ForgetEntity(Entity entity);

    void HoldChangesForEntity(Entity entity) { held_.Add(entity); }
    bool IsEntityInAuthTransfer(Entity entity) const { return held_.Contains(entity); }
    void SetFloatingOrigin(const Vector3d& origin) { floatingOrigin_ = origin; }

    /// Measures the packet size of the new connection. From then on, PushCommand rejects larger commands.
    void OnConnected();
    /// Builds and sends a packet if the connection may send and there are changes or commands. On request it also sends
    /// one that carries only the frame.
    void Update(AbsoluteSimulationFrame frame, bool sendsFrameAlone = false);
    void OnDeliveryInfo(const DeliveryInfo& info);
    void Reset();

private:
    bool IsRefused(Entity entity, Error error) const;
    bool HasChanges() const;
    void SendPacket(AbsoluteSimulationFrame frame);
    void WritePayload(OutPacket& packet, AbsoluteSimulationFrame frame);
    void MarkAsSent(SequenceId packet, uint32_t octetCount);
    void ReleaseHeldEntities();

    IOutConnection& connection_;
    Logger logger_;
    PeerKnowledge peer_;
    std::shared_ptr<OutNetworkChannel> defaultChannel_;
    ChannelMap<IOutNetworkChannel> channels_;
    EntitySet held_;  // entities whose authority is being transferred
    std::vector<Entity> released_;
    Vector3d floatingOrigin_;
    PacketSentDebugInfo lastPacket_;
    uint32_t largestCommandBits_ = UINT32_MAX;
    Epoch epoch_;
};

}  // namespace tessary
