#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "schema/record/field.h"

namespace tessary {

struct ComponentTraits {
    bool frames = false;       ///< each field is sent with its simulation frame
    bool finite = false;       ///< not-a-number and infinity are replaced before sending
    int32_t priority = 100;    ///< weight when a sender ranks pending changes
    int32_t order = 0;         ///< components of an entity are applied in this order, then by type id
    bool sendOrdered = false;  ///< changes must be sent in order; only for built-in components
    bool forPlayers = false;   ///< whether a server with player rules accepts the component from players
};

/// The type ids of components are smaller than this.
inline constexpr uint32_t maxComponentTypes = 256;

/// Describes a component or command type. Each type is a row of a constant table: in schema/builtin, or in the game's
/// own tables. Records compare types by address, so each type must exist only once in a program.
struct RecordType {
    std::string_view name;
    std::span<const FieldSpec> fields;
    uint32_t id = 0;           ///< assigned by Numbered or GameTypes
    uint32_t packedSize = 0;   ///< octets of the packed record
    uint32_t blockSize = 0;    ///< octets in a record's block: the packed record and, for a component, the frames
    bool hasEntities = false;  ///< whether a field refers to an entity

    constexpr RecordType() = default;
    constexpr RecordType(std::string_view name, std::span<const FieldSpec> fields) : name(name), fields(fields) {
        for (const FieldSpec& field : fields) {
            packedSize += field.size;
            hasEntities |= field.kind == KindOf<Entity>();
        }
        blockSize = packedSize;
    }
};

struct ComponentType : RecordType {
    ComponentTraits traits;
    uint32_t framesPosition = 0;  ///< where the frames of the fields begin in the block

    constexpr ComponentType() = default;
    constexpr ComponentType(std::string_view name, std::span<const FieldSpec> fields, ComponentTraits traits = {})
        : RecordType(name, fields), traits(traits), framesPosition((packedSize + 7) / 8 * 8) {
        blockSize = framesPosition + static_cast<uint32_t>(fields.size() * sizeof(int64_t));
    }
    /// Returns the mask of all fields.
    constexpr uint32_t InitialFieldsMask() const { return static_cast<uint32_t>((uint64_t{1} << fields.size()) - 1); }
};

/// Says which clients may send a command. The replication server drops the command if any other client sends it.
enum class SentBy : uint8_t {
    Anybody,
    OwnerOfFirstEntity,  ///< the client with state authority over the first entity argument
    SimulatorOrHost,     ///< a simulator or host, because the command acts for the game server
    Master,              ///< a simulator or host, the owner of the addressed creature, or the owner of its trainer
};

struct CommandTraits {
    uint8_t cost = 1;            ///< deducted from the allowance of the player who sends the command
    bool assignsMaster = false;  ///< the addressed entity becomes the trainer of the first entity argument
};

struct CommandType : RecordType {
    SentBy sentBy = SentBy::SimulatorOrHost;
    CommandTraits traits;

    constexpr CommandType() = default;
    constexpr CommandType(std::string_view name, std::span<const FieldSpec> arguments, SentBy sentBy,
                          CommandTraits traits = {})
        : RecordType(name, arguments), sentBy(sentBy), traits(traits) {}
};

/// A typed reference to one field of a record type. FindField and FindArgument create it from names at compile time.
template <class T>
struct FieldRef {
    const RecordType* type;
    uint32_t index;

    constexpr const FieldSpec& Spec() const { return type->fields[index]; }
    constexpr uint32_t Mask() const { return 1u << index; }
};

}  // namespace tessary
