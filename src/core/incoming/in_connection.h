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
    InConnection(const EntitySet& knownEntities, IReceivedDataHandler& handler, std::shared_ptr<Stats> stats,
                 std::shared_ptr<IDateTimeProvider> clock, const Logger& logger);
    ~InConnection();

    void AddChannel(ChannelID id, std::shared_ptr<IInNetworkChannel> channel);
    /// The packet size of the connection. A payload nearly as large that brings no entity update is reported.
    void SetMaximumTransmissionUnit(uint16_t mtu) { fullPacketThreshold_ = mtu - FullPacketMargin; }
    /// Also for the updates that are waiting.
    void SetFloatingOrigin(const Vector3d& origin);
    /// From where the positions of the last payload count.
    const Vector3d& ReceivedFloatingOrigin() const { return receivedOrigin_; }
    /// From where the positions of an update count that is being released. It may have waited since an earlier payload.
    Vector3d OriginOf(const ComponentChanges& changes) const;

    /// Throws when the payload cannot be read; the stream then stands at the place.
    void ProcessIncomingPacket(InOctetStream& payload);
    /// Releases what can be applied by now. Each payload does so too.
    void Flush();
    /// Updates and commands that wait for entities. A server bounds them.
    size_t WaitingCount() const;
    /// The entities for which updates waited when the last payload had been read, some more than once.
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
