#pragma once

#include <array>
#include <optional>
#include <ranges>
#include <span>
#include <string_view>
#include <vector>

#include "schema/entity_archetype.h"
#include "schema/record/command_record.h"
#include "schema/record/component_record.h"
#include "schema/record/input_data.h"
#include "schema/registry.h"

namespace tessary {

class InBitStream;
class Logger;

template <class Type>
consteval const auto& BuiltinTypes() {
    if constexpr (std::same_as<Type, ComponentType>) {
        return builtin::componentTypes;
    } else {
        return builtin::commandTypes;
    }
}

/// Gives the rows of a game's table their type ids, which follow those of the built-in types.
template <class Type, size_t Size>
consteval std::array<Type, Size> GameTypes(const std::array<Type, Size>& rows) {
    return Numbered(rows, BuiltinTypes<Type>().size());
}

/// Refers to a game's table of record types, which is checked while it is compiled.
template <class Type>
class TypeTable : public std::span<const Type> {
public:
    constexpr TypeTable() = default;
    template <size_t Size>
    consteval TypeTable(const std::array<Type, Size>& types) : std::span<const Type>(types) {  // NOLINT
        size_t firstFreeId = BuiltinTypes<Type>().size();
        for (const Type& type : types) {
            if (type.id < firstFreeId) throw "a game's table needs GameTypes, which numbers its rows";
            firstFreeId = type.id + 1;
            CheckName(type, BuiltinTypes<Type>());
            CheckName(type, types);
            if constexpr (std::same_as<Type, ComponentType>) {
                if (type.id >= maxComponentTypes) throw "raise maxComponentTypes";
                if (type.traits.sendOrdered) throw "only built-in components can be sent in order";
            }
        }
    }

private:
    static consteval void CheckName(const Type& type, const auto& types) {
        for (const Type& other : types)
            if (other.id != type.id && other.name == type.name) throw "two types have the same name";
    }
};

/// Returns the template to which a record type with the name "_<template id>_<suffix>" belongs, or "" for other types.
constexpr std::string_view TemplateOf(std::string_view recordName) {
    const size_t end = recordName.starts_with('_') ? recordName.find('_', 1) : recordName.npos;
    return end == recordName.npos ? "" : recordName.substr(1, end - 1);
}

/// The record types of a game. It is a constant value, which a program passes to its clients, to the toolkit and to the
/// servers. Every definition has the built-in types, and the default one has no others.
///
///     inline constexpr auto fleece = Fields(Field<float>("length"));
///     inline constexpr auto components = GameTypes(std::to_array<ComponentType>({{"Fleece", fleece}}));
///     inline constexpr Definition definition{.schemaId = "lambs-1", .components = components};
///
/// In a header, the tables must be inline, because records compare types by address.
///
/// It reads and writes records by type id. It also creates the few built-in records that the core handles itself, so
/// that the core does not depend on any record type. Any thread may use it.
struct Definition {
    /// Peers with another id cannot connect. Choose a new one whenever the record types change.
    std::string_view schemaId = "builtin";
    TypeTable<ComponentType> components;
    TypeTable<CommandType> commands;
    /// The levels of detail of the templates that have some. A new entity sends the index of its archetype.
    std::span<const EntityArchetype> archetypes;
    /// If a simulator or host creates an object of the first template, the server's rules for players begin. A player
    /// may then create only objects of the second.
    std::string_view playerService, playerTemplate;

    /// These return all types, in the order of their ids.
    constexpr auto ComponentTypes() const {
        return std::views::join(std::array<std::span<const ComponentType>, 2>{builtin::componentTypes, components});
    }
    constexpr auto CommandTypes() const {
        return std::views::join(std::array<std::span<const CommandType>, 2>{builtin::commandTypes, commands});
    }
    /// These return null for an unknown id or name.
    const ComponentType* FindComponentType(uint32_t componentType) const;
    const ComponentType* FindComponentType(std::string_view name) const;
    const CommandType* FindCommandType(uint32_t commandType) const;
    const CommandType* FindCommandType(std::string_view name) const;
    /// Returns the component's name, or "" for an unknown id.
    std::string_view ComponentNameForTypeId(uint32_t componentType) const;
    /// Whether components of this type must be sent in order. Only built-in ones are.
    static bool IsSendOrderedComponent(uint32_t componentType);

    // Reading. These throw an ArgumentOutOfRangeException for an unknown type id, and an EndOfStreamException for a
    // body that ends early.

    /// Reads the body of a component and appends its record. The frames of fields are relative to the reference frame.
    void ReadComponentUpdate(uint32_t componentType, AbsoluteSimulationFrame referenceSimulationFrame,
                             InBitStream& stream, std::vector<ComponentRecord>& records) const;
    /// Reads a command: target, routing, type id and body.
    CommandRecord ReadCommand(InBitStream& stream) const;
    /// Reads a count of 8 bits, then that number of commands.
    std::vector<CommandRecord> ReadCommands(InBitStream& stream) const;
    /// Reads an empty message, and throws for any other, because there are no input types.
    static std::vector<InputData> ReadInputs(InBitStream& stream);

    // Writing. These write only the body. For an unknown type id, they log an error and write no body.

    /// Returns the bits of the record's FieldsMask that belong to no field. Throws if the record is not of this type.
    uint32_t WriteComponentUpdate(const ComponentRecord& record, uint32_t serializeAs, bool isRefSimFrameValid,
                                  AbsoluteSimulationFrame referenceSimulationFrame, OutProtocolBitStream& stream,
                                  const Logger& logger) const;
    void WriteCommand(const CommandRecord& command, uint32_t commandType, OutProtocolBitStream& stream,
                      const Logger& logger) const;
    static void WriteInput(const InputData& input, uint32_t inputType, OutProtocolBitStream& stream,
                           const Logger& logger);

    // Authority commands.

    struct RequestArguments {
        ClientID requester;
        AuthorityType authorityType = AuthorityType::None;
    };
    struct TransferArguments {
        ClientID newAuthority;
        bool accepted = false;
        AuthorityType authorityType = AuthorityType::None;
    };
    static CommandRecord CreateAuthorityRequest(Entity entity, ClientID requester, AuthorityType authorityType);
    static CommandRecord CreateAuthorityTransfer(Entity entity, ClientID newAuthority, bool accepted,
                                                 AuthorityType authorityType);
    /// The sender sets the target entity.
    static CommandRecord CreateAdoptOrphanCommand();
    /// These return none for a command of another type.
    static std::optional<RequestArguments> TryGetAuthorityRequestCommand(const CommandRecord& command);
    static std::optional<TransferArguments> TryGetAuthorityTransferCommand(const CommandRecord& command);

    // Built-in components and commands.

    static ComponentRecord GenerateTessaryUUIDData(std::string_view uuid, AbsoluteSimulationFrame simulationFrame);
    static ComponentRecord GenerateGlobalQueryComponent();
    static ComponentRecord GeneratePersistenceData();
    /// The extractors throw for a record of another type. Texts are views into the record.
    static std::string_view ExtractTessaryUUID(const ComponentRecord& record);
    static std::string_view ExtractTessaryTag(const ComponentRecord& record);
    static bool IsConnectedEntity(const ComponentRecord& record);
    static Entity ExtractConnectedEntityID(const ComponentRecord& record);
    static CommandRecord CreateSceneIndexChangedCommand(Entity entity, int32_t sceneIndex);
    static std::optional<int32_t> TryGetSceneIndexChangedCommand(const CommandRecord& command);
};

}  // namespace tessary
