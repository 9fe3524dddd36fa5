/*
 * Packs created, changed and destroyed entities into one message and unpacks it again. Write opens
 * the message for the first record, writes each record on trial, takes it back if the end marks no
 * longer fit, and retries with fewer changes if no packet could contain it. End must follow,
 * because its mark is what stops ReadEntityUpdates. Writer and reader both track the last index,
 * starting from 0, since a record carries only the difference. Meta and component headers pass
 * through the same templates in both directions, which keeps the two layouts equal.
 */
#include "core/payload/entity_updates.h"

#include <algorithm>

#include "core/payload/run_length.h"
#include "foundation/numbers.h"
#include "schema/definition.h"
#include "wire/streams/field_streams.h"

namespace tessary {
namespace {

constexpr uint32_t lodBits = 4, operationBits = 2, destroyReasonBits = 3, componentCountBits = 5,
                   componentStateBits = 2, componentTypeBits = 16;
constexpr size_t maxComponentCount = (1 << componentCountBits) - 1;
// Doubles as the lower limit of the clamp, so a real lag of 255 frames or more counts as too far
// behind, and 254 is the largest that can be sent.
constexpr int64_t invalidFrameDelta = -255;  // means that the entity's frame is too far behind the packet's
constexpr int64_t maxFrameDelta = 255;

/// The frame to which the frames of an entity's fields are relative.
struct EntityFrame {
    AbsoluteSimulationFrame frame;
    bool isValid = true;
};

/// Returns the oldest frame of the records, or the packet's frame if no record has one.
EntityFrame FindEntityFrame(const ComponentChanges& components, AbsoluteSimulationFrame packetFrame,
                            const Logger& logger) {
    AbsoluteSimulationFrame oldest = packetFrame;
    bool hasFrame = false;
    for (const ComponentRecord& record : components.Updates()) {
        const AbsoluteSimulationFrame* frame = record.GetMinSimulationFrame();
        if (!frame) continue;
        // A single frame 0 makes the whole entity frame invalid: the packet's frame is sent in its
        // place, and Serialize learns of it through isValid.
        if (frame->Frame == 0) {
            logger.Error(Error::SerializeSimulationFrameZero, {{"component", record}});
            return {packetFrame, false};
        }
        if (!hasFrame || *frame < oldest) oldest = *frame;
        hasFrame = true;
    }
    return {oldest};
}

// Has to run before the components are serialised, because it clears isValid if the lag is too
// large. With packet frame 1000, an oldest frame of 990 is sent as -10, one of 700 is clamped from
// -300 to -255 and becomes invalid, and 1000 itself costs a single 0 bit.
void WriteEntityFrame(OutBitStream& stream, EntityFrame& entity, AbsoluteSimulationFrame packetFrame) {
    const int64_t delta =
        std::clamp(SaturateSubtract(entity.frame.Frame, packetFrame.Frame), invalidFrameDelta, maxFrameDelta);
    if (delta == invalidFrameDelta) entity.isValid = false;
    stream.WriteBits(delta != 0, 1);
    if (delta != 0) WriteRleSigned(stream, static_cast<int32_t>(delta));
}

AbsoluteSimulationFrame ReadEntityFrame(InBitStream& stream, AbsoluteSimulationFrame packetFrame) {
    if (stream.ReadBits(1) == 0) return packetFrame;
    const int64_t delta = ReadRleSigned(stream);
    return delta == invalidFrameDelta ? AbsoluteSimulationFrame::Invalid : SaturateAdd(packetFrame.Frame, delta);
}

// These write to an OutBitStream or read from an InBitStream.

/// Transfers everything except the index.
void TransferMeta(auto& stream, auto& meta) {
    stream.Transfer(BitField{meta.EntityId.Version, Entity::NumVersionBits}, BitField{meta.HasStateAuthority, 1},
                    BitField{meta.HasInputAuthority, 1}, BitField{meta.IsOrphan, 1}, BitField{meta.LOD, lodBits},
                    BitField{meta.Operation, operationBits});
    if (meta.IsDestroyed()) stream.Transfer(BitField{meta.DestroyReason, destroyReasonBits});
}
inline void TransferComponentHeader(auto& stream, auto& state, auto& type) {
    stream.Transfer(BitField{state, componentStateBits}, BitField{type, componentTypeBits});
}

void ReadComponents(const Definition& definition, InBitStream& stream, AbsoluteSimulationFrame entityFrame,
                    ComponentChanges& components) {
    const uint32_t count = stream.ReadBits(componentCountBits);
    for (uint32_t i = 0; i < count; ++i) {
        ComponentState state;
        uint32_t type;
        TransferComponentHeader(stream, state, type);
        if (state == ComponentState::Destruct) {
            components.Remove(type);
        } else if (state == ComponentState::Update) {
            components.ReadUpdate(definition, type, entityFrame, stream);
        } else {
            throw ArgumentOutOfRangeException(
                "state",
                Format("expected ComponentState {0} or {1}, received: {2}. The replication server might be outdated.",
                       ComponentState::Update, ComponentState::Destruct, state));
        }
    }
}

}  // namespace

// Starts the message once, until End. If the end mark would not fit after the type, takes the type
// back, so that no unfinished message stays in the packet.
bool EntityUpdateWriter::Begin() {
    if (hasBegun_) return true;
    const uint32_t start = stream_.Position();
    writer_.StartSection(AsString(MessageType::EcsWorldUpdate));
    writer_.WriteMessageType(MessageType::EcsWorldUpdate);
    hasBegun_ = writer_.HasEnoughBits(EndOfEntitiesBits());
    if (!hasBegun_) {
        stream_.Seek(start);
        writer_.EndSection();
    }
    return hasBegun_;
}

EntityUpdateWriter::Result EntityUpdateWriter::Write(const EntityMeta& meta, const ComponentChanges& components) {
    if (meta.Operation == EntityOperation::Unknown) {
        writer_.Log().Error(Error::SerializeInvalidEntityOperation,
                            {{"entity", meta.EntityId}, {"operation", meta.Operation}});
        return Result::Invalid;
    }
    if (!Begin()) return Result::PacketIsFull;

    count_ = std::min(components.Count(), maxComponentCount);
    // Each retry drops a quarter of the changes, rounded up: 31, 23, 17, 12, 9, 6, 4, 3, 2, 1.
    // Only TooBig shrinks the record; one that an empty packet could contain gives PacketIsFull
    // and is not split.
    Result result;
    while ((result = TryWrite(meta, components)) == Result::TooBig && count_ > 1) count_ -= (count_ + 3) / 4;
    if (result == Result::TooBig)
        writer_.Log().Warning(
            Warning::SerializeTooBig,
            {{"entity", meta.EntityId}, {"entitySizeBits", size_}, {"maxSizeBits", LargestRecordBits()}});
    return result;
}

EntityUpdateWriter::Result EntityUpdateWriter::TryWrite(const EntityMeta& meta, const ComponentChanges& components) {
    const uint32_t start = stream_.Position();
    const uint16_t lastIndex = lastIndex_;
    writer_.SetEntity(meta.EntityId);
    WriteRecord(meta, components);
    // The record is already in the stream here, so only the space for what must follow it is
    // checked.
    if (writer_.HasEnoughBits(EndOfEntitiesBits())) return Result::Written;

    const uint32_t overflow = stream_.OverflowBitCount();  // measured from the end of the packet
    // On overflow, adds the bits up to the position, those from there to the packet's end, and
    // those beyond it: 900 + 100 + 50 gives 1050. This must happen before the seek changes the
    // position.
    size_ = stream_.Position() - start + (overflow ? stream_.RemainingBitCount() + overflow : 0);
    stream_.Seek(start);
    // The reader will not see this record, so the next difference must start from the index before
    // it.
    lastIndex_ = lastIndex;
    return meta.IsDestroyed() || size_ <= LargestRecordBits() ? Result::PacketIsFull : Result::TooBig;
}

uint32_t EntityUpdateWriter::LargestRecordBits() const {
    const uint32_t reserved = writer_.SizeOf(8, 1) + EndOfEntitiesBits();  // the message's type and its end
    return writer_.LargestMessageBits() - std::min(writer_.LargestMessageBits(), reserved);
}

void EntityUpdateWriter::End() {
    if (!hasBegun_) return;
    WriteRle(stream_, runLengthEndMark);
    writer_.EndSection();
    hasBegun_ = false;
}

void EntityUpdateWriter::WriteRecord(const EntityMeta& meta, const ComponentChanges& components) {
    // After index 10, index 7 gives -3, sent as magnitude 3 and a 0 bit for backwards.
    WriteDelta(stream_, int32_t{meta.EntityId.Index} - int32_t{lastIndex_});
    lastIndex_ = meta.EntityId.Index;
    stream_.WriteBits(1, 1);  // meta follows
    TransferMeta(stream_, meta);
    if (!meta.IsDestroyed()) WriteComponents(components);
}

void EntityUpdateWriter::WriteComponents(const ComponentChanges& components) {
    // Looks at all updates, even those that count_ cuts off, so the frame may be older than that
    // of the records sent.
    EntityFrame entity = FindEntityFrame(components, packetFrame_, writer_.Log());
    WriteEntityFrame(stream_, entity, packetFrame_);
    stream_.WriteBits(static_cast<uint32_t>(count_), componentCountBits);
    // Removals have priority in the count, though they are written last. With 4 updates and 2
    // removals, a count_ of 5 sends 3 updates and both removals, and a count_ of 1 sends a single
    // removal.
    const size_t removalCount = std::min(count_, components.Destroys().size());
    OutProtocolBitStream fields(stream_, writer_.Log());
    for (const ComponentRecord& record : components.Updates().first(count_ - removalCount)) {
        WriteComponentHeader(ComponentState::Update, record.GetComponentType(), record.Type().name);
        record.Serialize(fields, entity.isValid, entity.frame, writer_.Log());
    }
    for (const uint32_t type : components.Destroys().first(removalCount))
        WriteComponentHeader(ComponentState::Destruct, type);
}

void EntityUpdateWriter::WriteComponentHeader(ComponentState state, uint32_t type, std::string_view name) {
    writer_.SetComponent(type, name);
    TransferComponentHeader(stream_, state, type);
}

void ReadEntityUpdates(const Definition& definition, InBitStream& stream, AbsoluteSimulationFrame packetFrame,
                       const Vector3& floatingOriginDelta, Pool<IncomingEntityUpdate>& pool,
                       std::vector<IncomingUpdateHandle>& updates) {
    uint16_t lastIndex = 0;
    for (uint32_t magnitude; (magnitude = ReadRle(stream)) != runLengthEndMark;) {
        const bool isForward = stream.ReadBits(1) != 0;
        const auto index = static_cast<uint16_t>(isForward ? lastIndex + magnitude : lastIndex - magnitude);
        lastIndex = index;

        IncomingUpdateHandle update = pool.Rent();
        if (stream.ReadBits(1) != 0) {
            update->Meta.HasMeta = true;
            update->Meta.EntityId = Entity(index, 0, Entity::Relative);
            TransferMeta(stream, update->Meta);
        }
        if (!update->Meta.IsDestroyed()) {
            // The frame is present even if the operation is unknown, so it must be read to reach
            // the next record.
            const AbsoluteSimulationFrame entityFrame = ReadEntityFrame(stream, packetFrame);
            // A record without meta counts as an update; one of unknown operation has no components.
            if (!update->Meta.HasMeta || update->Meta.IsAlive())
                ReadComponents(definition, stream, entityFrame, update->Components);
        }
        update->Components.FloatingOriginDelta = floatingOriginDelta;
        updates.push_back(std::move(update));
    }
}

}  // namespace tessary
