#pragma once

#include <optional>
#include <span>
#include <string>

#include "foundation/net/simulation_frame.h"
#include "schema/record/record.h"

namespace tessary {

class Logger;

/// Carries the state of one component of an entity between the game and the wire. It contains the field values, the
/// simulation frame of each, and a mask of the fields that are present. This class serves all component types. A record
/// is a movable value; call Clone to copy it.
///     ComponentRecord record(FindComponent("WorldPosition"));
///     record.Set(FindField<Vector3>("WorldPosition", "value"), {1, 2, 3}, frame);
class ComponentRecord : public Record {
public:
    /// Creates a record whose values, frames and masks are all zero.
    explicit ComponentRecord(const ComponentType& type) : Record(type) {}
    /// A moved-from record equals a new one.
    ComponentRecord(ComponentRecord&& other) noexcept;
    ComponentRecord& operator=(ComponentRecord&& other) noexcept;
    /// Copies a record, with at most these fields marked present.
    ComponentRecord(const ComponentRecord& other, uint32_t fields) : ComponentRecord(other) {
        FieldsMask &= fields;
        StoppedMask &= fields;
    }
    ComponentRecord Clone() const { return *this; }
    /// Makes this a new record of this type, so that it can be reused. Keeps the memory of long texts.
    void Reset(const ComponentType& type);

    uint32_t FieldsMask = 0;   ///< bit n: the record contains field n
    uint32_t StoppedMask = 0;  ///< bit n: the value of field n has stopped changing

    const ComponentType& Type() const { return static_cast<const ComponentType&>(*type_); }
    int32_t PriorityLevel() const { return Type().traits.priority; }
    int32_t GetComponentOrder() const { return Type().traits.order; }
    bool IsSendOrdered() const { return Type().traits.sendOrdered; }
    uint32_t InitialFieldsMask() const { return Type().InitialFieldsMask(); }
    int32_t GetFieldCount() const { return static_cast<int32_t>(Fields().size()); }
    bool HasFields() const { return !Fields().empty(); }

    /// Returns the value of a field, or none if the record does not contain it. Get returns zero in that case.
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
    /// Does the same, but does not change the masks.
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

    /// Copies the fields that a newer record contains. Throws if it has another type.
    void MergeWith(const ComponentRecord& newer);
    /// Always throws.
    [[noreturn]] int32_t DiffWith(const ComponentRecord& other) const;

    /// Returns the frame of the first field if it is present and the type has frames, otherwise null.
    const AbsoluteSimulationFrame* GetMinSimulationFrame() const {
        return Type().traits.frames && FieldsMask & 1 ? Frames() : nullptr;
    }
    /// Returns the frames of all fields, or an empty list if the type has no frames.
    std::span<const AbsoluteSimulationFrame> GetSimulationFrames() const;
    /// Sets the frame of every field and marks all fields present.
    void ResetFrame(AbsoluteSimulationFrame frame);

    /// Replaces all references to one entity by another, marks those fields present and returns their bits.
    uint32_t ReplaceReferences(Entity fromEntity, Entity toEntity);
    /// These stop at the first entity that cannot be mapped, and leave it unchanged.
    IEntityMapper::Error MapToAbsolute(IEntityMapper& mapper);
    IEntityMapper::Error MapToRelative(IEntityMapper& mapper);

    /// Writes the body: the stopped mask, then a presence bit for each field, and for a present one its frame, relative
    /// to the reference frame, and its value. Returns the bits of FieldsMask that belong to no field.
    uint32_t Serialize(OutProtocolBitStream& stream, bool isRefSimFrameValid, AbsoluteSimulationFrame reference,
                       const Logger& logger) const;
    /// Reads the body from the stream. The record must be new or Reset.
    void Deserialize(InProtocolBitStream& stream, AbsoluteSimulationFrame reference);

    std::string ToString() const;
    /// Whether type, masks, frames and values are the same, bit for bit.
    bool operator==(const ComponentRecord& other) const = default;

private:
    ComponentRecord(const ComponentRecord&) = default;

    AbsoluteSimulationFrame* Frames() {
        return reinterpret_cast<AbsoluteSimulationFrame*>(block_.Data() + Type().framesPosition);
    }
    const AbsoluteSimulationFrame* Frames() const { return const_cast<ComponentRecord*>(this)->Frames(); }
};

}  // namespace tessary
