/*
 * Merges, remaps, sends, reads and prints the fields of one component by looping over its type's
 * field list. A field's index is also its bit in FieldsMask and StoppedMask and its slot in the
 * frames. Deserialize reads items in the order in which Serialize writes them, so the two must
 * change together. The frames lie in the base class's block, so resetting or moving the base
 * covers them too.
 */
#include "schema/record/component_record.h"

#include <algorithm>

#include "foundation/log/checks.h"
#include "foundation/numbers.h"
#include "wire/streams/field_streams.h"

namespace tessary {
namespace {

/// Returns by how many frames a field is newer than its entity's reference frame, limited to 8 bits.
uint8_t FrameDelta(AbsoluteSimulationFrame frame, AbsoluteSimulationFrame reference) {
    // A frame older than the reference gives 0. One that is 300 frames newer gives 255, so the
    // reader restores reference + 255.
    return SaturateCast<uint8_t>(SaturateSubtract(frame.Frame, reference.Frame));
}

}  // namespace

ComponentRecord::ComponentRecord(ComponentRecord&& other) noexcept
    : Record(std::move(other)),
      FieldsMask(std::exchange(other.FieldsMask, 0)),
      StoppedMask(std::exchange(other.StoppedMask, 0)) {}

ComponentRecord& ComponentRecord::operator=(ComponentRecord&& other) noexcept {
    // std::exchange clears the source before its result is assigned, so moving a record onto
    // itself keeps the masks.
    FieldsMask = std::exchange(other.FieldsMask, 0);
    StoppedMask = std::exchange(other.StoppedMask, 0);
    Record::operator=(std::move(other));
    return *this;
}

void ComponentRecord::Reset(const ComponentType& type) {
    ResetValues(type);
    FieldsMask = StoppedMask = 0;
}

void ComponentRecord::MergeWith(const ComponentRecord& newer) {
    CheckType(newer.type_);
    for (size_t i = 0; i < Fields().size(); ++i) {
        if (!(newer.FieldsMask >> i & 1)) continue;
        CopyField(newer, Fields()[i]);
        Frames()[i] = newer.Frames()[i];
    }
    FieldsMask |= newer.FieldsMask;
    // The newer record decides the stopped bit of each field it contains; other fields keep
    // theirs. With StoppedMask 0b011, and a newer record with FieldsMask 0b001 and StoppedMask 0,
    // the result is 0b010.
    StoppedMask = newer.StoppedMask | (StoppedMask & ~newer.FieldsMask);
}

int32_t ComponentRecord::DiffWith(const ComponentRecord&) const {
    throw NotSupportedException("DiffWith is not supported in Orvel");
}

std::span<const AbsoluteSimulationFrame> ComponentRecord::GetSimulationFrames() const {
    return {Frames(), Type().traits.frames ? Fields().size() : 0};
}

void ComponentRecord::ResetFrame(AbsoluteSimulationFrame frame) {
    std::fill_n(Frames(), Fields().size(), frame);
    FieldsMask |= InitialFieldsMask();
}

uint32_t ComponentRecord::ReplaceReferences(Entity fromEntity, Entity toEntity) {
    uint32_t replaced = 0;
    for (size_t i = 0; i < Fields().size(); ++i) {
        const FieldSpec& field = Fields()[i];
        if (field.kind != KindOf<Entity>() || Load<Entity>(field) != fromEntity) continue;
        Store(field, toEntity);
        replaced |= 1u << i;
    }
    FieldsMask |= replaced;
    return replaced;
}

// After an error, entities in earlier fields are already replaced, so the record can hold ids of
// both kinds.
IEntityMapper::Error ComponentRecord::MapToAbsolute(IEntityMapper& mapper) {
    return MapEntities(
        [&](Entity entity, Entity& mapped) { return mapper.MapToAbsoluteEntity(entity, false, mapped); });
}

IEntityMapper::Error ComponentRecord::MapToRelative(IEntityMapper& mapper) {
    return MapEntities([&](Entity entity, Entity& mapped) { return mapper.MapToRelativeEntity(entity, true, mapped); });
}

uint32_t ComponentRecord::Serialize(OutProtocolBitStream& stream, bool isRefSimFrameValid,
                                    AbsoluteSimulationFrame reference, const Logger& logger) const {
    const ComponentTraits traits = Type().traits;
    const std::span<const FieldSpec> fields = Fields();
    const auto count = static_cast<uint32_t>(fields.size());
    if (stream.WriteMask(StoppedMask != 0)) stream.WriteMaskBits(StoppedMask, count);
    for (uint32_t i = 0; i < count; ++i) {
        if (!stream.WriteMask(FieldsMask >> i & 1)) continue;
        if (traits.frames) WriteFieldSimFrameDelta(stream, isRefSimFrameValid ? FrameDelta(Frames()[i], reference) : 0);
        // Each present field is loaded as a Vector3, so a type with this trait must have no other
        // fields. Deserialize has no such branch: ReadField expects 32 bits per axis, hence no
        // compression.
        if (traits.finite) {
            auto position = Load<Vector3>(fields[i]);
            Bounds::CheckPositionForNanAndInfinity(position, logger);
            for (int axis = 0; axis < 3; ++axis) stream.WriteFloat(position[axis], FloatMeta::NoCompression());
        } else {
            WriteField(stream, fields[i]);
        }
    }
    // Widening to 64 bits keeps the shift defined when count is 32. With 3 fields and FieldsMask
    // 0b1101, the result is 1.
    return static_cast<uint32_t>(uint64_t{FieldsMask} >> count);
}

void ComponentRecord::Deserialize(InProtocolBitStream& stream, AbsoluteSimulationFrame reference) {
    const bool hasFrames = Type().traits.frames;
    const std::span<const FieldSpec> fields = Fields();
    const auto count = static_cast<uint32_t>(fields.size());
    // Without a mask in the stream, StoppedMask keeps its old value, which is one reason why the
    // record must be new or Reset.
    if (stream.ReadMask()) StoppedMask = stream.ReadMaskBits(count);
    uint32_t fieldsMask = 0;
    for (uint32_t i = 0; i < count; ++i) {
        if (!stream.ReadMask()) continue;
        fieldsMask |= 1u << i;
        if (hasFrames) Frames()[i] = SaturateAdd<int64_t>(reference.Frame, ReadFieldSimFrameDelta(stream));
        ReadField(stream, fields[i]);
    }
    FieldsMask = fieldsMask;
}

std::string ComponentRecord::ToString() const {
    std::string out(type_->name);
    out += '(';
    for (size_t i = 0; i < Fields().size(); ++i) {
        const FieldSpec& field = Fields()[i];
        out += Format(" {0}: ", field.name);
        AppendValue(out, field);
        if (Type().traits.frames) out += Format(", {0}SimFrame: {1}", field.name, Frames()[i]);
    }
    return out + Format(" Mask: {0}, Stopped: {1})", ToBinary(FieldsMask, Fields().size()),
                        ToBinary(StoppedMask, Fields().size()));
}

}  // namespace tessary
