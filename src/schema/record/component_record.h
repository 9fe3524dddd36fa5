#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>

#include "foundation/errors.h"
#include "foundation/simulation_frame.h"
#include "schema/record/entity_mapper.h"
#include "schema/record/field_values.h"

namespace tessary {

class Logger;

/// The state of one component of one entity on its way between game and wire: values, a simulation frame for each, and
/// which of them this record carries. One class serves every component type. A record is a plain value that is moved
/// along; copies are made by name, with Clone.
///     ComponentRecord record(worldPosition.type);
///     record.Set(worldPosition, {1, 2, 3}, frame);
class ComponentRecord {
public:
    /// Every value and frame zero, both masks 0.
    explicit ComponentRecord(const ComponentType& type) : type_(&type) {}
    /// The same by type id; fails for an id that no component has.
    explicit ComponentRecord(uint32_t componentType);
    ComponentRecord(ComponentRecord&&) = default;
    ComponentRecord& operator=(ComponentRecord&&) = default;
    ComponentRecord Clone() const { return *this; }
    /// Back to a new record of this type, for pooled records. Keeps the memory of long texts.
    void Reset(const ComponentType& type);

    uint32_t FieldsMask = 0;   ///< bit n: the record carries field n
    uint32_t StoppedMask = 0;  ///< bit n: the value of field n has come to rest

    const ComponentType& Type() const { return *type_; }
    uint32_t GetComponentType() const { return type_->id; }
    int32_t PriorityLevel() const { return type_->traits.priority; }
    int32_t GetComponentOrder() const { return type_->traits.order; }
    bool IsSendOrdered() const { return type_->traits.sendOrdered; }
    uint32_t InitialFieldsMask() const { return type_->InitialFieldsMask(); }
    int32_t GetFieldCount() const { return static_cast<int32_t>(type_->fields.size()); }
    bool HasFields() const { return !type_->fields.empty(); }
    bool HasRefFields() const { return type_->HasEntities(); }

    /// A field's value. Fails for a record of another type.
    template <class T>
    T Get(ComponentField<T> field) const {
        CheckType(field.type);
        return values_.Get<T>(field.position);
    }
    AbsoluteSimulationFrame GetFrame(size_t index) const { return frames_[index]; }
    /// Stores a value with its frame and marks the field present.
    template <class T>
    void Set(ComponentField<T> field, std::type_identity_t<T> value, AbsoluteSimulationFrame frame) {
        Store(field, value, frame);
        FieldsMask |= field.Mask();
    }
    /// Stores a value with its frame and leaves the masks to the caller.
    template <class T>
    void Store(ComponentField<T> field, std::type_identity_t<T> value, AbsoluteSimulationFrame frame) {
        CheckType(field.type);
        values_.Set<T>(type_->fields, field.position, value);
        frames_[field.index] = frame;
    }
    /// A field that is found at run time; fails when the type has no such field or its values are of another type.
    template <class T>
    ComponentField<T> Field(size_t index) const {
        CheckField(index, KindOf<T>());
        return {type_->id, static_cast<uint16_t>(index), type_->fields[index].position};
    }

    /// Takes over what a newer record of the same type carries. Fails for another type.
    void MergeWith(const ComponentRecord& newer);

    /// The frame of a type whose single field travels with its frame, while that field is present.
    std::optional<AbsoluteSimulationFrame> GetMinSimulationFrame() const;
    /// The frames of all fields, empty for a type whose fields travel without.
    std::span<const AbsoluteSimulationFrame> GetSimulationFrames() const;
    /// Gives every field this frame and marks all present.
    void ResetFrame(AbsoluteSimulationFrame frame);

    /// Calls visit(Entity) for every entity field, present or not, valid or not.
    template <class Visit>
    void VisitEntityRefs(Visit&& visit) const {
        for (const FieldSpec& field : type_->fields)
            if (field.kind == FieldKind::Entity) visit(values_.Get<Entity>(field.position));
    }
    /// Replaces one entity by another wherever it stands, marks those fields present and returns their bits.
    uint32_t ReplaceReferences(Entity fromEntity, Entity toEntity);
    IEntityMapper::Error MapToAbsolute(IEntityMapper& mapper);
    IEntityMapper::Error MapToRelative(IEntityMapper& mapper);

    /// Writes the body: stopped mask, then each field behind its presence bit, its frame as the distance from the
    /// reference frame. Returns the bits of FieldsMask that belong to no field.
    uint32_t Serialize(OutProtocolBitStream& stream, bool isRefSimFrameValid, AbsoluteSimulationFrame reference,
                       const Logger& logger) const;
    /// Replaces the content by the body that comes next.
    void Deserialize(InProtocolBitStream& stream, AbsoluteSimulationFrame reference);

    std::string ToString() const;
    /// Same type, masks, values and frames.
    friend bool operator==(const ComponentRecord& a, const ComponentRecord& b);

private:
    ComponentRecord(const ComponentRecord&) = default;
    void CheckType(uint32_t type) const {
        if (type != type_->id) FailType();
    }
    void CheckField(size_t index, FieldKind kind) const;
    [[noreturn]] void FailType() const;

    static constexpr size_t MaxFields = 21;
    const ComponentType* type_;
    FieldValues values_;
    std::array<AbsoluteSimulationFrame, MaxFields> frames_{};
};

}  // namespace tessary
