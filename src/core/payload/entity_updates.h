#pragma once

#include <vector>

#include "core/entity_update.h"
#include "core/payload/payload_writer.h"
#include "foundation/net/simulation_frame.h"

/// Reads and writes the message that carries created, changed and destroyed entities with their components.
namespace tessary {

/// Writes one such message, record by record, for as long as the records fit. A record that does not fit is not
/// written.
class EntityUpdateWriter {
public:
    enum class Result : uint8_t {
        Written,
        PacketIsFull,  ///< no further record is worth trying
        TooBig,        ///< no packet can ever hold its first change; others may still fit
        Invalid,       ///< it says neither create nor update nor destroy
    };

    /// Frames travel as their distance from the packet's frame.
    EntityUpdateWriter(PayloadWriter& writer, AbsoluteSimulationFrame packetFrame)
        : writer_(writer), stream_(writer.Stream()), packetFrame_(packetFrame) {}

    /// The meta's id and operation say which entity and what happens to it. Of changes that no record or no packet can
    /// hold, the first ones are written, removals before records.
    Result Write(const EntityMeta& meta, const ComponentChanges& components);
    /// How many of its changes the last record holds.
    size_t WrittenCount() const { return count_; }
    /// Ends the message, if anything began it.
    void End();

private:
    bool Begin();
    Result TryWrite(const EntityMeta& meta, const ComponentChanges& components);
    void WriteRecord(const EntityMeta& meta, const ComponentChanges& components);
    void WriteComponents(const ComponentChanges& components);
    void WriteComponentHeader(ComponentState state, uint32_t type);
    uint32_t LargestRecordBits() const;
    uint32_t EndOfEntitiesBits() const { return writer_.SizeOf(3, 3); }

    PayloadWriter& writer_;
    OutBitStream& stream_;
    const AbsoluteSimulationFrame packetFrame_;
    uint16_t lastIndex_ = 0;
    size_t count_ = 0;   // changes in the record that is being written
    uint32_t size_ = 0;  // bits of the last one that did not fit
    bool hasBegun_ = false;
};

/// Reads the message's records and appends an update for each.
void ReadEntityUpdates(InBitStream& stream, AbsoluteSimulationFrame packetFrame, const Vector3& floatingOriginDelta,
                       Pool<IncomingEntityUpdate>& pool, std::vector<IncomingUpdateHandle>& updates);

}  // namespace tessary
