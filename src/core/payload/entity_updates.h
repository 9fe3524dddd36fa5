#pragma once

#include <vector>

#include "core/entity_update.h"
#include "core/payload/payload_writer.h"
#include "foundation/net/simulation_frame.h"

/// Reads and writes the message that carries created, changed and destroyed entities with their components.
namespace tessary {

/// Writes one such message, record by record, as long as the records fit.
class EntityUpdateWriter {
public:
    enum class Result : uint8_t {
        Written,
        PacketIsFull,  ///< no further record is worth trying
        TooBig,        ///< no packet can contain its first change, but other records may still fit
        Invalid,       ///< its operation is unknown
    };

    /// Frames are sent relative to the packet's frame.
    EntityUpdateWriter(PayloadWriter& writer, AbsoluteSimulationFrame packetFrame)
        : writer_(writer), stream_(writer.Stream()), packetFrame_(packetFrame) {}

    /// Writes the changes of the entity that the meta describes. If they do not all fit into one record or packet,
    /// writes only the first ones, removals before updates.
    Result Write(const EntityMeta& meta, const ComponentChanges& components);
    /// Returns the number of changes in the last record.
    size_t WrittenCount() const { return count_; }
    /// Ends the message if it has been started.
    void End();

private:
    bool Begin();
    Result TryWrite(const EntityMeta& meta, const ComponentChanges& components);
    void WriteRecord(const EntityMeta& meta, const ComponentChanges& components);
    void WriteComponents(const ComponentChanges& components);
    void WriteComponentHeader(ComponentState state, uint32_t type, std::string_view name = {});
    uint32_t LargestRecordBits() const;
    uint32_t EndOfEntitiesBits() const { return writer_.SizeOf(3, 3); }

    PayloadWriter& writer_;
    OutBitStream& stream_;
    const AbsoluteSimulationFrame packetFrame_;
    uint16_t lastIndex_ = 0;
    size_t count_ = 0;   // changes in the record that is being written
    uint32_t size_ = 0;  // size in bits of the last record that did not fit
    bool hasBegun_ = false;
};

/// Reads the message's records and appends an update for each.
void ReadEntityUpdates(const Definition& definition, InBitStream& stream, AbsoluteSimulationFrame packetFrame,
                       const Vector3& floatingOriginDelta, Pool<IncomingEntityUpdate>& pool,
                       std::vector<IncomingUpdateHandle>& updates);

}  // namespace tessary
