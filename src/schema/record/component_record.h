#pragma once

#include <optional>
#include <span>
#include <string>

#include "foundation/net/simulation_frame.h"
#include "schema/record/record.h"

namespace tessary {

class Logger;

/// Carries the state of one component of an entity between the game and the wire. It holds the field values, the
/// simulation frame of each, and a mask of the fields that are present. This class serves all component types. A record
/// is a movable value; call Clone to copy it.
///     ComponentRecord record(FindComponent("WorldPosition"));
///     record.Set(FindField<Vector3>("WorldPosition", "value"), {1, 2, 3}, frame);
class ComponentRecord : public Record {
public:
    /// Every value and frame zero, both masks 0.
    explicit ComponentRecord(const ComponentType& type) : Record(type) {}
    /// What was moved from is as good as new.
    ComponentRecord(ComponentRecord&& other) noexcept;
    ComponentRecord& operator=(ComponentRecord&& other) noexcept;
    ComponentRecord Clone() const { return *this; }
    /// Back to a new record of this type, for records that are used again. Keeps the memory of long texts.
    void Reset(const ComponentType& type);

    uint32_t FieldsMask = 0;   ///< bit n: the record carries field n
    uint32_t StoppedMask = 0;  ///< bit n: the value of field n has come to rest

    const ComponentType& Type() const { return static_cast<const ComponentType&>(*type_); }
    int32_t PriorityLevel() const { return Type().traits.priority; }
    int32_t GetComponentOrder() const { return Type().traits.order; }
    bool IsSendOrdered() const { return Type().traits.sendOrdered; }
    uint32_t InitialFieldsMask() const { return Type().InitialFieldsMask(); }
    int32_t GetFieldCount() const { return static_cast<int32_t>(Fields().size()); }
    bool HasFields() const { return !Fields().empty(); }

    /// The value of a field that the record carries. Get gives zero for one that it does not.
    template <class T>
    std::optional<T> TryGet(FieldRef<T> field) const {
        const T value = Get(field);
        return FieldsMask & field.Mask() ? std::optional(value) : std::nullopt;
    }
    /// Stores a value with its frame and marks the field present.
    template <class T>
    void Set(FieldRef<T> field, std::type_identity_t<T> value, AbsoluteSimulationFrame frame) {
        SetUnmarked(field, value, frame);
        FieldsMask |= field.Mask();
    }
    /// The same with the masks left to the caller.
    template <class T>
    void SetUnmarked(FieldRef<T> field, std::type_identity_t<T> value, AbsoluteSimulationFrame frame) {
        CheckType(field.type);
        Store<T>(field.Spec(), value);
        Frames()[field.index] = frame;
    }
    template <class T>
    AbsoluteSimulationFrame GetFrame(FieldRef<T> field) const {
        CheckType(field.type);
        return Frames()[field.index];
    }

    /// Takes over what a newer record of the same type carries. Fails for another type.
    void MergeWith(const ComponentRecord& newer);
    /// Always fails.
    [[noreturn]] int32_t DiffWith(const ComponentRecord& other) const;

    /// The frame of a type whose one field travels with its frame, while that field is present; otherwise none.
    const AbsoluteSimulationFrame* GetMinSimulationFrame() const {
        return Type().traits.frames && FieldsMask & 1 ? Frames() : nullptr;
    }
    /// The frames of all fields; empty for a type whose fields travel without.
    std::span<const AbsoluteSimulationFrame> GetSimulationFrames() const;
    /// Gives every field this frame and marks it present.
    void ResetFrame(AbsoluteSimulationFrame frame);

    /// Replaces one entity by another wherever it stands, marks those fields present and returns their bits.
    uint32_t ReplaceReferences(Entity fromEntity, Entity toEntity);
    /// An entity that cannot be mapped stays as it is.
    IEntityMapper::Error MapToAbsolute(IEntityMapper& mapper);
    IEntityMapper::Error MapToRelative(IEntityMapper& mapper);

    /// Writes the body: the stopped mask, then each field behind its presence bit, with its frame as the distance from
    /// the reference frame. Returns the bits of FieldsMask that belong to no field.
    uint32_t Serialize(OutProtocolBitStream& stream, bool isRefSimFrameValid, AbsoluteSimulationFrame reference,
                       const Logger& logger) const;
    /// Reads the body that comes next into a record that is new or Reset.
    void Deserialize(InProtocolBitStream& stream, AbsoluteSimulationFrame reference);

    std::string ToString() const;
    /// The same type, masks, frames and values, bit for bit.
    bool operator==(const ComponentRecord& other) const = default;

private:
    ComponentRecord(const ComponentRecord&) = default;

    AbsoluteSimulationFrame* Frames() {
        return reinterpret_cast<AbsoluteSimulationFrame*>(block_.Data() + Type().FramesPosition());
    }
    const AbsoluteSimulationFrame* Frames() const { return const_cast<ComponentRecord*>(this)->Frames(); }
};

}  // namespace tessary
