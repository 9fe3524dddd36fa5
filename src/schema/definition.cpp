#include "schema/definition.h"

#include <algorithm>

#include "foundation/log/log.h"
#include "schema/registry.h"
#include "wire/streams/field_streams.h"

namespace tessary {
namespace {

static_assert(std::ranges::is_sorted(project::components, {}, &ComponentType::name) &&
                  std::ranges::is_sorted(project::commands, {}, &CommandType::name),
              "the game's type ids follow the order of the names");

/// Hashes everything on which two peers must agree to read each other's records.
consteval uint32_t FingerprintOfTypes() {
    uint64_t hash = 0xcbf29ce484222325;  // FNV-1a
    const auto add = [&](auto... numbers) { ((hash = (hash ^ static_cast<uint64_t>(numbers)) * 0x100000001b3), ...); };
    const auto addType = [&](const RecordType& type) {
        add(type.id, type.fields.size());
        for (const char letter : type.name) add(letter);
        for (const FieldSpec& field : type.fields) {
            add(field.kind, field.bits, field.min, field.max, field.offset);
            for (const char letter : field.name) add(letter);
        }
    };
    for (const ComponentType& type : componentTypes) {
        addType(type);
        add(type.traits.frames, type.traits.order, type.traits.sendOrdered);
    }
    for (const CommandType& type : commandTypes) addType(type);
    return static_cast<uint32_t>(hash ^ hash >> 32);
}
static_assert(
    FingerprintOfTypes() == Definition::schemaFingerprint,
    "the record types have changed: choose a new schemaId, and set schemaFingerprint to the number on the left");

constexpr auto requestRequester = FindArgument<uint32_t>("AuthorityRequest", "requester");
constexpr auto requestAuthority = FindArgument<int32_t>("AuthorityRequest", "authorityType");
constexpr auto transferNewAuthority = FindArgument<uint32_t>("AuthorityTransfer", "newAuthority");
constexpr auto transferAccepted = FindArgument<bool>("AuthorityTransfer", "accepted");
constexpr auto transferAuthority = FindArgument<int32_t>("AuthorityTransfer", "authorityType");
constexpr auto changedSceneIndex = FindArgument<int32_t>("SceneIndexChanged", "sceneIndex");
constexpr auto uniqueIdText = FindField<std::string_view>("UniqueID", "uuid");
constexpr auto tagText = FindField<std::string_view>("Tag", "tag");
constexpr auto parentEntity = FindField<Entity>("ConnectedEntity", "value");

/// The header before the body of a command or input.
struct MessageHeader {
    explicit MessageHeader(InProtocolBitStream& stream)
        : entity(stream.ReadEntity()),
          routing(static_cast<MessageTarget>(stream.ReadBits(2))),
          typeId(stream.ReadBits(16)) {}
    Entity entity;
    MessageTarget routing;
    uint32_t typeId;
};

[[noreturn]] void FailType(const Record& record, uint32_t serializeAs) {
    throw InvalidCastException(
        Format("A record of type {0} can't be written as {1}.", record.GetComponentType(), serializeAs));
}

}  // namespace

std::span<const ComponentType> Definition::ComponentTypes() { return componentTypes; }
std::span<const CommandType> Definition::CommandTypes() { return commandTypes; }

const ComponentType* Definition::FindComponentType(uint32_t componentType) {
    return componentType < componentTypes.size() ? &componentTypes[componentType] : nullptr;
}

const ComponentType* Definition::FindComponentType(std::string_view name) {
    const auto type = std::ranges::find(componentTypes, name, &ComponentType::name);
    return type == componentTypes.end() ? nullptr : &*type;
}

const CommandType* Definition::FindCommandType(std::string_view name) {
    const auto type = std::ranges::find(commandTypes, name, &CommandType::name);
    return type == commandTypes.end() ? nullptr : &*type;
}

const CommandType* Definition::FindCommandType(uint32_t commandType) {
    constexpr uint32_t companionRow = commandTypes.size() - project::companionCommands.size();
    const uint32_t row =
        commandType < firstCompanionCommand ? commandType : commandType - firstCompanionCommand + companionRow;
    return row < commandTypes.size() && commandTypes[row].id == commandType ? &commandTypes[row] : nullptr;
}

std::string_view Definition::ComponentNameForTypeId(uint32_t componentType) {
    const ComponentType* type = FindComponentType(componentType);
    return type ? type->name : std::string_view();
}

bool Definition::IsSendOrderedComponent(uint32_t componentType) {
    const ComponentType* type = FindComponentType(componentType);
    return type && type->traits.sendOrdered;
}

void Definition::ReadComponentUpdate(uint32_t componentType, AbsoluteSimulationFrame referenceSimulationFrame,
                                     InBitStream& stream, std::vector<ComponentRecord>& records) {
    const ComponentType* type = FindComponentType(componentType);
    if (!type)
        throw ArgumentOutOfRangeException(
            "componentType", Format("Missing serialization implementation for a component: {0}", componentType));
    InProtocolBitStream fields(stream);
    records.emplace_back(*type).Deserialize(fields, referenceSimulationFrame);
}

CommandRecord Definition::ReadCommand(InBitStream& stream) {
    InProtocolBitStream fields(stream);
    const MessageHeader header(fields);
    const CommandType* type = FindCommandType(header.typeId);
    if (!type)
        throw ArgumentOutOfRangeException(
            "commandType", Format("Missing serialization implementation for a command: {0}", header.typeId));
    CommandRecord command(*type);
    command.Entity = header.entity;
    command.Routing = header.routing;
    command.Deserialize(fields);
    return command;
}

std::vector<CommandRecord> Definition::ReadCommands(InBitStream& stream) {
    std::vector<CommandRecord> commands;
    const uint32_t count = stream.ReadUint8();
    commands.reserve(count);
    while (commands.size() < count) commands.push_back(ReadCommand(stream));
    return commands;
}

std::vector<InputData> Definition::ReadInputs(InBitStream& stream) {
    if (stream.ReadUint8() == 0) return {};
    InProtocolBitStream fields(stream);
    const MessageHeader header(fields);
    fields.ReadLong();  // the frame
    throw ArgumentOutOfRangeException("inputType",
                                      Format("Missing serialization implementation for an input: {0}", header.typeId));
}

uint32_t Definition::WriteComponentUpdate(const ComponentRecord& record, uint32_t serializeAs, bool isRefSimFrameValid,
                                          AbsoluteSimulationFrame referenceSimulationFrame,
                                          OutProtocolBitStream& stream, const Logger& logger) {
    if (record.GetComponentType() == serializeAs)
        return record.Serialize(stream, isRefSimFrameValid, referenceSimulationFrame, logger);
    if (FindComponentType(serializeAs)) FailType(record, serializeAs);
    logger.Error(Error::DefinitionMissingComponentImplementation, {{"component", record.GetComponentType()}});
    return 0;
}

void Definition::WriteCommand(const CommandRecord& command, uint32_t commandType, OutProtocolBitStream& stream,
                              const Logger& logger) {
    if (command.GetComponentType() == commandType) return command.Serialize(stream);
    if (FindCommandType(commandType)) FailType(command, commandType);
    logger.Error(Error::DefinitionMissingCommandImplementation, {{"command", commandType}});
}

void Definition::WriteInput(const InputData& input, uint32_t inputType, OutProtocolBitStream& stream,
                            const Logger& logger) {
    stream.WriteLong(input.Frame);
    logger.Error(Error::DefinitionMissingInputImplementation, {{"input", inputType}});
}

CommandRecord Definition::CreateAuthorityRequest(Entity entity, ClientID requester, AuthorityType authorityType) {
    CommandRecord command(FindCommand("AuthorityRequest"), entity);
    command.Set(requestRequester, requester.value);
    command.Set(requestAuthority, static_cast<int32_t>(authorityType));
    return command;
}

CommandRecord Definition::CreateAuthorityTransfer(Entity entity, ClientID newAuthority, bool accepted,
                                                  AuthorityType authorityType) {
    CommandRecord command(FindCommand("AuthorityTransfer"), entity);
    command.Set(transferNewAuthority, newAuthority.value);
    command.Set(transferAccepted, accepted);
    command.Set(transferAuthority, static_cast<int32_t>(authorityType));
    return command;
}

CommandRecord Definition::CreateAdoptOrphanCommand() { return CommandRecord(FindCommand("AdoptOrphan")); }

std::optional<Definition::RequestArguments> Definition::TryGetAuthorityRequestCommand(const CommandRecord& command) {
    if (command.GetComponentType() != requestRequester.type->id) return std::nullopt;
    return RequestArguments{ClientID(command.Get(requestRequester)),
                            static_cast<AuthorityType>(command.Get(requestAuthority))};
}

std::optional<Definition::TransferArguments> Definition::TryGetAuthorityTransferCommand(const CommandRecord& command) {
    if (command.GetComponentType() != transferNewAuthority.type->id) return std::nullopt;
    return TransferArguments{ClientID(command.Get(transferNewAuthority)), command.Get(transferAccepted),
                             static_cast<AuthorityType>(command.Get(transferAuthority))};
}

ComponentRecord Definition::GenerateTessaryUUIDData(std::string_view uuid, AbsoluteSimulationFrame simulationFrame) {
    ComponentRecord record(FindComponent("UniqueID"));
    record.Set(uniqueIdText, uuid, simulationFrame);
    return record;
}

ComponentRecord Definition::GenerateGlobalQueryComponent() { return ComponentRecord(FindComponent("GlobalQuery")); }
ComponentRecord Definition::GeneratePersistenceData() { return ComponentRecord(FindComponent("Persistence")); }

std::string_view Definition::ExtractTessaryUUID(const ComponentRecord& record) { return record.Get(uniqueIdText); }
std::string_view Definition::ExtractTessaryTag(const ComponentRecord& record) { return record.Get(tagText); }
bool Definition::IsConnectedEntity(const ComponentRecord& record) {
    return record.GetComponentType() == parentEntity.type->id;
}
Entity Definition::ExtractConnectedEntityID(const ComponentRecord& record) { return record.Get(parentEntity); }

CommandRecord Definition::CreateSceneIndexChangedCommand(Entity entity, int32_t sceneIndex) {
    CommandRecord command(FindCommand("SceneIndexChanged"), entity);
    command.Set(changedSceneIndex, sceneIndex);
    return command;
}

std::optional<int32_t> Definition::TryGetSceneIndexChangedCommand(const CommandRecord& command) {
    if (command.GetComponentType() != changedSceneIndex.type->id) return std::nullopt;
    return command.Get(changedSceneIndex);
}

}  // namespace tessary
