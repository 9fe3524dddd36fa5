/*
 * Translates between bit streams and typed records. To read, it finds the type for an id and lets
 * a new record of that type deserialize itself; to write, it finds the type again, checks the
 * record against it and lets the record serialize itself. An unknown type throws while reading but
 * is only logged while writing. The static methods build and take apart built-in commands and
 * components, using field handles that are found at compile time.
 */
#include "schema/definition.h"

#include <algorithm>

#include "foundation/log/log.h"
#include "wire/streams/field_streams.h"

namespace tessary {
namespace {

// The compile-time lookup spares a search by name for each message. The authority type is accessed
// as int32_t, hence the casts to and from AuthorityType below.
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
    // Members are initialized in the order of their declaration, whatever the order in this list,
    // and each one reads from the stream. The declarations must therefore keep the order of the
    // data: entity, routing, type id.
    explicit MessageHeader(InProtocolBitStream& stream)
        : entity(stream.ReadEntity()),
          routing(static_cast<MessageTarget>(stream.ReadBits(2))),
          typeId(stream.ReadBits(16)) {}
    Entity entity;
    MessageTarget routing;
    uint32_t typeId;
};

template <class Type>
const Type* FindOwn(const TypeTable<Type>& types, uint32_t id) {
    // The table must be sorted by id. The search stops at the first id that is not smaller, so the
    // equality test is needed: with the ids 200 and 210, a search for 205 lands on 210 and gives
    // null.
    const auto type = std::ranges::lower_bound(types, id, {}, &Type::id);
    return type != types.end() && type->id == id ? &*type : nullptr;
}

/// Short enough to be inlined, because each received component needs it.
template <class Type>
const Type* FindById(const TypeTable<Type>& types, uint32_t id) {
    constexpr auto& builtin = BuiltinTypes<Type>();
    // Built-in ids are indices, so they need no search. A type of the definition's own with an id
    // in that range would never be found here.
    return id < builtin.size() ? &builtin[id] : FindOwn(types, id);
}

// Types must be a view. An owning container passed by value would be destroyed on return, and the
// pointer would dangle.
template <class Types>
auto FindByName(Types types, std::string_view name) {
    const auto type = std::ranges::find(types, name, &RecordType::name);
    return type == types.end() ? nullptr : &*type;
}

}  // namespace

const ComponentType* Definition::FindComponentType(uint32_t componentType) const {
    return FindById(components, componentType);
}
const ComponentType* Definition::FindComponentType(std::string_view name) const {
    return FindByName(ComponentTypes(), name);
}
const CommandType* Definition::FindCommandType(uint32_t commandType) const { return FindById(commands, commandType); }
const CommandType* Definition::FindCommandType(std::string_view name) const { return FindByName(CommandTypes(), name); }

std::string_view Definition::ComponentNameForTypeId(uint32_t componentType) const {
    const ComponentType* type = FindComponentType(componentType);
    // An unknown id gives an empty name instead of an exception.
    return type ? type->name : std::string_view();
}

bool Definition::IsSendOrderedComponent(uint32_t componentType) {
    // Being static, this can't see the definition's own types. For their ids it returns false.
    return componentType < builtin::componentTypes.size() && builtin::componentTypes[componentType].traits.sendOrdered;
}

void Definition::ReadComponentUpdate(uint32_t componentType, AbsoluteSimulationFrame referenceSimulationFrame,
                                     InBitStream& stream, std::vector<ComponentRecord>& records) const {
    const ComponentType* type = FindComponentType(componentType);
    // Checked before the vector grows, so an unknown type leaves the records as they were.
    if (!type)
        throw ArgumentOutOfRangeException(
            "componentType", Format("Missing serialization implementation for a component: {0}", componentType));
    InProtocolBitStream fields(stream);
    records.emplace_back(*type).Deserialize(fields, referenceSimulationFrame);
}

CommandRecord Definition::ReadCommand(InBitStream& stream) const {
    InProtocolBitStream fields(stream);
    const MessageHeader header(fields);
    const CommandType* type = FindCommandType(header.typeId);
    // The header contains no length, so the arguments of an unknown command can't be skipped to
    // reach the next one. Reading has to stop here.
    if (!type)
        throw ArgumentOutOfRangeException(
            "commandType", Format("Missing serialization implementation for a command: {0}", header.typeId));
    CommandRecord command(*type);
    command.Entity = header.entity;
    command.Routing = header.routing;
    // The arguments directly follow the header in the stream, so nothing else may be read in
    // between.
    command.Deserialize(fields);
    return command;
}

std::vector<CommandRecord> Definition::ReadCommands(InBitStream& stream) const {
    std::vector<CommandRecord> commands;
    // The count is a single octet, so no more than 255 places are reserved, whatever the stream
    // contains.
    const uint32_t count = stream.ReadUint8();
    commands.reserve(count);
    while (commands.size() < count) commands.push_back(ReadCommand(stream));
    return commands;
}

std::vector<InputData> Definition::ReadInputs(InBitStream& stream) {
    // Only an empty list can be read. Otherwise the first input throws, after its header has been
    // read so that the message can name the type.
    if (stream.ReadUint8() == 0) return {};
    InProtocolBitStream fields(stream);
    const MessageHeader header(fields);
    fields.ReadLong();  // the frame
    throw ArgumentOutOfRangeException("inputType",
                                      Format("Missing serialization implementation for an input: {0}", header.typeId));
}

uint32_t Definition::WriteComponentUpdate(const ComponentRecord& record, uint32_t serializeAs, bool isRefSimFrameValid,
                                          AbsoluteSimulationFrame referenceSimulationFrame,
                                          OutProtocolBitStream& stream, const Logger& logger) const {
    const ComponentType* type = FindComponentType(serializeAs);
    // Nothing has been written yet, so an unknown type leaves the stream unchanged.
    if (!type) {
        logger.Error(Error::DefinitionMissingComponentImplementation, {{"component", record.GetComponentType()}});
        return 0;
    }
    // The type comes from serializeAs and not from the record, so the two must be compared before
    // the record writes its fields.
    record.CheckType(type);
    return record.Serialize(stream, isRefSimFrameValid, referenceSimulationFrame, logger);
}

void Definition::WriteCommand(const CommandRecord& command, uint32_t commandType, OutProtocolBitStream& stream,
                              const Logger& logger) const {
    const CommandType* type = FindCommandType(commandType);
    // The error is logged and the stream stays untouched, as for components.
    if (!type) return logger.Error(Error::DefinitionMissingCommandImplementation, {{"command", commandType}});
    command.CheckType(type);
    command.Serialize(stream);
}

void Definition::WriteInput(const InputData& input, uint32_t inputType, OutProtocolBitStream& stream,
                            const Logger& logger) {
    stream.WriteLong(input.Frame);
    logger.Error(Error::DefinitionMissingInputImplementation, {{"input", inputType}});
}

CommandRecord Definition::CreateAuthorityRequest(Entity entity, ClientID requester, AuthorityType authorityType) {
    // The handles used below belong to the arguments of this command type, so the record must be
    // created from the same one.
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
    // Each handle knows the type it belongs to, so comparing ids is enough. Another command gives
    // nullopt, which lets a caller try one kind after the other.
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
    // A component field is set together with a simulation frame, while the command arguments above
    // have none.
    record.Set(uniqueIdText, uuid, simulationFrame);
    return record;
}

// These two components have no fields, so a record with just the type is complete.
ComponentRecord Definition::GenerateGlobalQueryComponent() { return ComponentRecord(FindComponent("GlobalQuery")); }
ComponentRecord Definition::GeneratePersistenceData() { return ComponentRecord(FindComponent("Persistence")); }

// Unlike the TryGet methods, this and the other Extract methods don't compare the type, so the
// caller must know what the record contains.
std::string_view Definition::ExtractTessaryUUID(const ComponentRecord& record) { return record.Get(uniqueIdText); }
std::string_view Definition::ExtractTessaryTag(const ComponentRecord& record) { return record.Get(tagText); }
bool Definition::IsConnectedEntity(const ComponentRecord& record) {
    // The test to make before ExtractConnectedEntityID.
    return record.GetComponentType() == parentEntity.type->id;
}
Entity Definition::ExtractConnectedEntityID(const ComponentRecord& record) { return record.Get(parentEntity); }

CommandRecord Definition::CreateSceneIndexChangedCommand(Entity entity, int32_t sceneIndex) {
    CommandRecord command(FindCommand("SceneIndexChanged"), entity);
    command.Set(changedSceneIndex, sceneIndex);
    return command;
}

std::optional<int32_t> Definition::TryGetSceneIndexChangedCommand(const CommandRecord& command) {
    // The result is optional because each int32_t, including 0 and negative values, could be an
    // index, which leaves no number free to mean "another command".
    if (command.GetComponentType() != changedSceneIndex.type->id) return std::nullopt;
    return command.Get(changedSceneIndex);
}

}  // namespace tessary
