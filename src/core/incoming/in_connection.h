#pragma once

#include "core/channel_map.h"
#include "core/incoming/in_channel.h"
#include "foundation/epoch.h"
#include "foundation/vectors.h"

namespace tessary {

/// The receiving half of a peer. It reads each payload channel by channel, and passes the data that can be applied to
/// its handler. Main thread only; the handler may clear it at any time.
class InConnection {
public:
    /// The caller owns the set of known entities, and must keep it up to date while updates are delivered.
    InConnection(const Definition& definition, const EntitySet& knownEntities, IReceivedDataHandler& handler,
                 std::shared_ptr<Stats> stats, std::shared_ptr<IDateTimeProvider> clock, const Logger& logger);
    ~InConnection();

    void AddChannel(ChannelID id, std::shared_ptr<IInNetworkChannel> channel);
    /// Sets the packet size of the connection. A payload of nearly this size without entity updates is logged.
    void SetMaximumTransmissionUnit(uint16_t mtu) { fullPacketThreshold_ = mtu - FullPacketMargin; }
    /// Sets the receiver's floating origin, also for updates that are already waiting.
    void SetFloatingOrigin(const Vector3d& origin);
    /// Returns the origin to which the positions of the last payload are relative.
    const Vector3d& ReceivedFloatingOrigin() const { return receivedOrigin_; }
    /// Returns the origin to which the positions of an update are relative while it is being released. It may have
    /// waited since an earlier payload.
    Vector3d OriginOf(const ComponentChanges& changes) const;

    /// Throws if the payload cannot be read. The stream's position then shows where.
    void ProcessIncomingPacket(InOctetStream& payload);
    /// Releases the data that can be applied now. Every payload does this too.
    void Flush();
    /// Returns how many updates and commands are waiting for entities. A server limits this number.
    size_t WaitingCount() const;
    /// Returns the entities for which updates were waiting after the last payload, some of them more than once.
    std::span<const Entity> MissingEntities() const { return resolver_.Missing(); }
    void Clear();

private:
    static constexpr int32_t FullPacketMargin = 128;
    void ReadFloatingOrigin(InBitStream& stream);
    Vector3 FloatingOriginDelta() const;
    bool ReadChannels(InBitStream& stream, AbsoluteSimulationFrame frame);

    IReceivedDataHandler& handler_;
    ReferenceResolver resolver_;
    ChannelMap<IInNetworkChannel> channels_;
    Vector3d floatingOrigin_, receivedOrigin_;
    int32_t fullPacketThreshold_ = 0;
    Logger logger_;
    Epoch epoch_;
};

}  // namespace tessary
