#pragma once

#include <array>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "schema/record/command_record.h"
#include "schema/record/component_record.h"
#include "schema/record/input_data.h"

namespace tessary {

class InBitStream;
class Logger;

/// The registry of the game's component and command types. It reads and writes their records by type id. It also
/// creates the few built-in records that the core handles itself, so that the core does not depend on any record type.
/// It has no state, so any thread may use it.
struct Definition {
    /// Peers with another id cannot connect. Choose a new one whenever the record types change, and store the
    /// fingerprint of the new types with it, which the compiler then prints.
    static constexpr std::string_view schemaId = "92f82edabf446ba42e31c884059ee7705f945197";
    static constexpr uint32_t schemaFingerprint = 755080797;

    /// The routing that the toolkit declares for the commands 0 to 64. Each command still contains its own routing.
    static constexpr auto CommandRoutingByType = [] {
        std::array<MessageTarget, 65> routing;
        routing.fill(MessageTarget::All);
        return routing;
    }();

    /// These return all types. The index of a component type is its id.
    static std::span<const ComponentType> ComponentTypes();
    static std::span<const CommandType> CommandTypes();
    /// These return null for an unknown id or name.
    static const ComponentType* FindComponentType(uint32_t componentType);
    static const ComponentType* FindComponentType(std::string_view name);
    static const CommandType* FindCommandType(uint32_t commandType);
    static const CommandType* FindCommandType(std::string_view name);
    /// Returns the component's name, or "" for an unknown id.
    static std::string_view ComponentNameForTypeId(uint32_t componentType);
    /// Whether components of this type must be sent in order.
    static bool IsSendOrderedComponent(uint32_t componentType);

    // Reading. These throw an ArgumentOutOfRangeException for an unknown type id, and an EndOfStreamException for a
    // body that ends early.

    /// Reads the body of a component and appends its record. The frames of fields are relative to the reference frame.
    static void ReadComponentUpdate(uint32_t componentType, AbsoluteSimulationFrame referenceSimulationFrame,
                                    InBitStream& stream, std::vector<ComponentRecord>& records);
    /// Reads a command: target, routing, type id and body.
    static CommandRecord ReadCommand(InBitStream& stream);
    /// Reads a count of 8 bits, then that number of commands.
    static std::vector<CommandRecord> ReadCommands(InBitStream& stream);
    /// Reads an empty message, and throws for any other, because there are no input types.
    static std::vector<InputData> ReadInputs(InBitStream& stream);

    // Writing. These write only the body. For an unknown type id, they log an error and write no body.

    /// Returns the bits of the record's FieldsMask that belong to no field. Throws if the record is not of this type.
    static uint32_t WriteComponentUpdate(const ComponentRecord& record, uint32_t serializeAs, bool isRefSimFrameValid,
                                         AbsoluteSimulationFrame referenceSimulationFrame, OutProtocolBitStream& stream,
                                         const Logger& logger);
    static void WriteCommand(const CommandRecord& command, uint32_t commandType, OutProtocolBitStream& stream,
                             const Logger& logger);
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
