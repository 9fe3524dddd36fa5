#include "schema/record/component_record.h"

#include <bitset>
#include <cmath>

#include "foundation/log.h"
#include "foundation/numbers.h"
#include "schema/record/field_codec.h"

namespace tessary {
namespace {

/// Positions must stay numbers, or the receiver's physics breaks.
Vector3 Finite(const Vector3& position, const Logger& logger) {
    const auto finite = [](float value) {
        constexpr float largest = std::numeric_limits<float>::max();
        return std::isnan(value) ? 0 : std::isinf(value) ? std::copysign(largest, value) : value;
    };
    const Vector3 result(finite(position.x), finite(position.y), finite(position.z));
    if (result != position) logger.Warning(Warning::BoundsPositionInvalid, {{"position", position}});
    return result;
}

/// How far a field is newer than its entity's reference frame, in the 8 bits that it has.
uint8_t FrameDelta(AbsoluteSimulationFrame frame, AbsoluteSimulationFrame reference) {
    return SaturateCast<uint8_t>(SaturateSubtract(frame.Frame, reference.Frame));
}

void AppendMask(std::string& out, uint32_t mask, size_t minDigits) {
    const std::string digits = std::bitset<32>(mask).to_string();
    out += digits.substr(32 - std::max<size_t>({1, minDigits, static_cast<size_t>(std::bit_width(mask))}));
}

}  // namespace

void ComponentRecord::Reset(const ComponentType& type) {
    ResetValues(type);
    frames_.fill({});
    FieldsMask = StoppedMask = 0;
}

void ComponentRecord::MergeWith(const ComponentRecord& newer) {
    CheckType(newer.type_);
    for (size_t i = 0; i < Fields().size(); ++i) {
        if (!(newer.FieldsMask >> i & 1)) continue;
        CopyField(newer, Fields()[i]);
        frames_[i] = newer.frames_[i];
    }
    FieldsMask |= newer.FieldsMask;
    StoppedMask = newer.StoppedMask | (StoppedMask & ~newer.FieldsMask);
}

std::optional<AbsoluteSimulationFrame> ComponentRecord::GetMinSimulationFrame() const {
    if (!Type().traits.frames || !(FieldsMask & 1)) return std::nullopt;
    return frames_[0];
}

std::span<const AbsoluteSimulationFrame> ComponentRecord::GetSimulationFrames() const {
    return std::span(frames_).first(Type().traits.frames ? Fields().size() : 0);
}

void ComponentRecord::ResetFrame(AbsoluteSimulationFrame frame) {
    std::fill_n(frames_.begin(), Fields().size(), frame);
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

IEntityMapper::Error ComponentRecord::MapToAbsolute(IEntityMapper& mapper) {
    return MapEntities(
        [&](Entity entity, Entity& mapped) { return mapper.MapToAbsoluteEntity(entity, false, mapped); });
}

IEntityMapper::Error ComponentRecord::MapToRelative(IEntityMapper& mapper) {
    return MapEntities([&](Entity entity, Entity& mapped) { return mapper.MapToRelativeEntity(entity, true, mapped); });
}

uint32_t ComponentRecord::Serialize(OutProtocolBitStream& stream, bool isRefSimFrameValid,
                                    AbsoluteSimulationFrame reference, const Logger& logger) const {
    const auto count = static_cast<uint32_t>(Fields().size());
    if (stream.WriteMask(StoppedMask != 0)) stream.WriteMaskBits(StoppedMask, count);
    for (uint32_t i = 0; i < count; ++i) {
        if (!stream.WriteMask(FieldsMask >> i & 1)) continue;
        const FieldSpec& field = Fields()[i];
        if (Type().traits.frames)
            WriteFieldSimFrameDelta(stream, isRefSimFrameValid ? FrameDelta(frames_[i], reference) : 0);
        if (Type().traits.finite) {
            stream.WriteVector3(Finite(Load<Vector3>(field), logger), codec::uncompressed);
        } else {
            WriteField(stream, field);
        }
    }
    return static_cast<uint32_t>(uint64_t{FieldsMask} >> count);
}

void ComponentRecord::Deserialize(InProtocolBitStream& stream, AbsoluteSimulationFrame reference) {
    Reset(Type());
    const auto count = static_cast<uint32_t>(Fields().size());
    if (stream.ReadMask()) StoppedMask = stream.ReadMaskBits(count);
    for (uint32_t i = 0; i < count; ++i) {
        if (!stream.ReadMask()) continue;
        if (Type().traits.frames) frames_[i] = SaturateAdd<int64_t>(reference.Frame, ReadFieldSimFrameDelta(stream));
        ReadField(stream, Fields()[i]);
        FieldsMask |= 1u << i;
    }
}

std::string ComponentRecord::ToString() const {
    std::string out(type_->name);
    out += '(';
    for (size_t i = 0; i < Fields().size(); ++i) {
        const FieldSpec& field = Fields()[i];
        out += Format(" {0}: ", field.name);
        AppendValue(out, field);
        if (Type().traits.frames) out += Format(", {0}SimFrame: {1}", field.name, frames_[i]);
    }
    out += " Mask: ";
    AppendMask(out, FieldsMask, Fields().size());
    out += ", Stopped: ";
    AppendMask(out, StoppedMask, Fields().size());
    out += ')';
    return out;
}

}  // namespace tessary
