#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>

#include "schema/record/field.h"

namespace tessary {

struct ComponentTraits {
    bool frames = false;       ///< each field's simulation frame travels with it
    bool finite = false;       ///< not-a-number and infinity are replaced on the wire
    int32_t priority = 100;    ///< weight when a sender ranks pending changes
    int32_t order = 0;         ///< components of an entity are applied in this order, then by type id
    bool sendOrdered = false;  ///< must travel on an ordered path
};

/// What a record type has beyond its fields. Types are rows of the tables in schema/builtin and schema/project.
struct RecordType {
    std::string_view name;
    std::span<const FieldSpec> fields;
    uint32_t id = 0;  ///< given by the registry

    constexpr size_t PackedSize() const { return fields.empty() ? 0 : fields.back().position + fields.back().size; }
    constexpr bool HasEntities() const {
        return std::ranges::find(fields, FieldKind::Entity, &FieldSpec::kind) != fields.end();
    }
};

struct ComponentType : RecordType {
    ComponentTraits traits;

    constexpr ComponentType() = default;
    constexpr ComponentType(std::string_view name, std::span<const FieldSpec> fields, ComponentTraits traits = {})
        : RecordType{name, fields}, traits(traits) {}
    /// The mask of all fields.
    constexpr uint32_t InitialFieldsMask() const { return static_cast<uint32_t>((uint64_t{1} << fields.size()) - 1); }
};

struct CommandTraits {
    /// Whoever sends the command must hold authority over its first entity argument.
    bool senderOwnsFirstEntity = false;
};

struct CommandType : RecordType {
    CommandTraits traits;

    constexpr CommandType() = default;
    constexpr CommandType(std::string_view name, std::span<const FieldSpec> arguments, CommandTraits traits = {})
        : RecordType{name, arguments}, traits(traits) {}
};

/// Names one field of one component type, with the type of its value. Made by FindField, which fails to compile for a
/// name or type that does not exist.
template <class T>
struct ComponentField {
    uint32_t type;
    uint16_t index;
    uint16_t position;
    constexpr uint32_t Mask() const { return 1u << index; }
};

/// The same for an argument of a command, made by FindArgument.
template <class T>
struct CommandArgument {
    uint32_t type;
    uint16_t index;
    uint16_t position;
};

}  // namespace tessary
