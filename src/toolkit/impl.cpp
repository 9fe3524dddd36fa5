/*
 * Translates between the toolkit's own values and the schema's component and command records.
 * Field handles fixed at compile time name the record fields, and builders and readers share them,
 * so both sides agree on the layout. A component record usually starts in RecordWith with one
 * field and gains others through Set. Readers treat an absent field as a case of its own. Nothing
 * is stored between calls: results are returned, or passed straight to the client core.
 */
#include "toolkit/impl.h"

#include "core/client_core.h"
#include "schema/definition.h"
#include "schema/registry.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"

namespace tessary::Impl {
namespace {

// A handle also leads to the type that owns the field. AssetId, RemoveTag and the command checks
// below get their type or its id that way, without a second lookup by name.
constexpr auto worldPosition = FindField<Vector3>("WorldPosition", "value");
constexpr auto worldOrientation = FindField<Quaternion>("WorldOrientation", "value");
constexpr auto networkId = FindField<int32_t>("AssetId", "value");
constexpr auto fromGroup = FindField<bool>("AssetId", "isFromGroup");
constexpr auto parentEntity = FindField<Entity>("ConnectedEntity", "value");
constexpr auto connectionId = FindField<uint32_t>("Connection", "id");
constexpr auto connectionKind = FindField<int32_t>("Connection", "type");
constexpr auto uniqueId = FindField<std::string_view>("UniqueID", "uuid");
constexpr auto entityTag = FindField<std::string_view>("Tag", "tag");
constexpr auto queryTag = FindField<std::string_view>("TagQuery", "tag");
constexpr auto genericName = FindArgument<std::string_view>("GenericCommand", "name");
constexpr auto genericData = FindArgument<Octets>("GenericCommand", "commandData");
// The position in this array is the position in GenericCommand::entityIDs, for sending and
// receiving alike. Its size is also the limit on entities per command, and it must not exceed the
// size of entityIDs, because ReceiveGenericCommand writes one element per handle.
constexpr std::array genericEntities = {
    FindArgument<Entity>("GenericCommand", "entityParam1"), FindArgument<Entity>("GenericCommand", "entityParam2"),
    FindArgument<Entity>("GenericCommand", "entityParam3"), FindArgument<Entity>("GenericCommand", "entityParam4")};

/// Creates a record of the field's type that contains only this value.
template <class T>
ComponentRecord RecordWith(FieldRef<T> field, std::type_identity_t<T> value, AbsoluteSimulationFrame frame) {
    // Component fields and command arguments refer to their owner through the same base type. The
    // cast is therefore valid only for a handle from FindField, not for one from FindArgument.
    ComponentRecord record(static_cast<const ComponentType&>(*field.type));
    record.Set(field, value, frame);
    return record;
}

// Sets both fields each time, so an update of a live query carries its radius and position
// together even if only one has changed.
ComponentRecord PositionQuery(float radius, const Vector3& position, AbsoluteSimulationFrame frame) {
    ComponentRecord record = RecordWith(FindField<Vector3>("WorldPositionQuery", "position"), position, frame);
    record.Set(FindField<float>("WorldPositionQuery", "radius"), radius, frame);
    return record;
}

void UpdateOne(ClientCore& client, Entity entity, ComponentRecord record) {
    client.UpdateComponents(entity, {&record, 1});
}

}  // namespace

std::string_view ComponentNameFromTypeId(const Definition& definition, uint32_t componentType) {
    const std::string_view name = definition.ComponentNameForTypeId(componentType);
    if (name.empty()) throw Exception(Format("Unhandled component type id: {0}", componentType));
    return name;
}

uint32_t AssetId() { return networkId.type->id; }

// The position and the asset id are included in every case, because IsWhole and GetSpawnInfo on
// the receiving peer depend on them. The other records are added only if they apply.
std::vector<ComponentRecord> CreateInitialComponents(const TessarySync& sync, std::string_view uuid, bool isFromGroup,
                                                     AbsoluteSimulationFrame frame) {
    std::vector<ComponentRecord> records;
    records.push_back(RecordWith(worldPosition, sync.TessaryPosition(), frame));
    records.push_back(RecordWith(networkId, NetworkIdOf(sync.tessarySyncConfig->ID()), frame));
    // Both fields belong to the AssetId component, so this extends the record pushed just before.
    // Another push between the two lines would make back() refer to the wrong record.
    records.back().Set(fromGroup, isFromGroup, frame);
    // Without an id the component is left out, and GetSpawnInfo reads its absence as an empty id.
    if (!uuid.empty()) records.push_back(RecordWith(uniqueId, uuid, frame));
    if (sync.IsPersistent()) records.push_back(Definition::GeneratePersistenceData());
    // No field is set here: the presence of the component is the whole message.
    if (sync.preserveChildren) records.emplace_back(FindComponent("PreserveChildren"));
    return records;
}

ComponentRecord CreateArchetypeComponent(int32_t index, AbsoluteSimulationFrame frame) {
    return RecordWith(FindField<int32_t>("ArchetypeComponent", "index"), index, frame);
}

void LeaveGroup(ClientCore& client, Entity entity, AbsoluteSimulationFrame frame) {
    UpdateOne(client, entity, RecordWith(fromGroup, false, frame));
}

// An update without the field yields an empty optional, which does not equal false, so the result
// is then false. Negating the optional instead would report every update that lacks the field as a
// departure.
bool HasLeftGroup(const ComponentChanges& update) { return update.TryGet(fromGroup) == false; }

// Tests whether the fields are present, not their values, so a position at the origin counts.
bool IsWhole(const ComponentChanges& update) { return update.TryGet(networkId) && update.TryGet(worldPosition); }

std::optional<SpawnInfo> GetSpawnInfo(const ComponentChanges& components, const TessarySyncConfigRegistry& registry,
                                      const Logger& logger) {
    SpawnInfo info;
    info.rotation = components.TryGet(worldOrientation);
    info.connectedEntity = components.TryGet(parentEntity).value_or(Entity::InvalidRelative);
    info.uniqueId = components.TryGet(uniqueId).value_or("");
    const std::optional<Vector3> position = components.TryGet(worldPosition);
    // A child's position is relative to its parent and is kept as received. Only an entity without
    // a parent is shifted by the origin: with a delta of (100, 0, 0), a received (5, 0, 0) becomes
    // (105, 0, 0), but stays (5, 0, 0) for a child.
    if (position)
        info.position = info.connectedEntity.IsValid() ? *position : *position + components.FloatingOriginDelta;
    if (const auto id = components.TryGet(networkId)) {
        // An id without a config is logged and leaves assetId empty, so the final check returns
        // none unless the entity is a connection.
        if (const engine::Ref<TessarySyncConfig> config = registry.GetFromNetworkId(*id)) {
            info.assetId = config->ID();
            info.isFromGroup = components.TryGet(fromGroup).value_or(false);
        } else {
            logger.Error(Error::ToolkitSpawnInfoMissingConfigSync,
                         Format("Can't find sync config from asset ID: {0}.", *id));
        }
    }
    if (const auto id = components.TryGet(connectionId)) {
        info.clientId = ClientID(*id);
        info.connectionType = static_cast<ConnectionType>(components.TryGet(connectionKind).value_or(0));
    }
    // A client connection needs neither a template nor a position. Any other entity needs both.
    if (info.clientId || (position && !info.assetId.empty())) return info;
    return std::nullopt;
}

std::optional<QuerySynced> ReceiveInternalCommand(const CommandRecord& command) {
    // Command types are compared by address. The check must come first, since the arguments below
    // belong to this type only.
    if (&command.Type() != &FindCommand("QuerySynced")) return std::nullopt;
    return QuerySynced{command.Get(FindArgument<bool>("QuerySynced", "liveQuerySynced")),
                       command.Get(FindArgument<bool>("QuerySynced", "globalQuerySynced"))};
}

// The entity appears only in the warning. It is not written to the record, so the caller has to
// address the command itself.
std::optional<CommandRecord> CreateGenericCommand(Entity entity, std::string_view name, Octets data,
                                                  std::span<const Entity> entityIDs, const Logger& logger) {
    if (entityIDs.size() > genericEntities.size()) {
        logger.Warning(Warning::ToolkitGenericCommandSendMaxRefs,
                       Format("Can't send command that has more than {0} entityID parameters. Command={1} EntityId={2}",
                              genericEntities.size(), name, entity));
        return std::nullopt;
    }
    CommandRecord record(static_cast<const CommandType&>(*genericName.type));
    record.Set(genericName, name);
    record.Set(genericData, data);
    // Fills all four slots: with two entities, the third and fourth get InvalidRelative. The
    // receiver reads four values in any case and is not told how many were passed.
    for (size_t i = 0; i < genericEntities.size(); ++i)
        record.Set(genericEntities[i], i < entityIDs.size() ? entityIDs[i] : Entity::InvalidRelative);
    return record;
}

std::optional<GenericCommand> ReceiveGenericCommand(const CommandRecord& command) {
    if (&command.Type() != genericName.type) return std::nullopt;
    GenericCommand generic{command.Get(genericName), command.Get(genericData)};
    for (size_t i = 0; i < genericEntities.size(); ++i) generic.entityIDs[i] = command.Get(genericEntities[i]);
    return generic;
}

uint32_t GetConnectedEntityComponentIdInternal() { return parentEntity.type->id; }

// Parent and local pose share one record, so a single update carries both. GetSpawnInfo reads only
// the parent from it.
ComponentRecord CreateConnectedEntityUpdateInternal(Entity parent, const Vector3& position, const Quaternion& rotation,
                                                    const Vector3& scale, AbsoluteSimulationFrame frame) {
    ComponentRecord record = RecordWith(parentEntity, parent, frame);
    record.Set(FindField<Vector3>("ConnectedEntity", "pos"), position, frame);
    record.Set(FindField<Quaternion>("ConnectedEntity", "rot"), rotation, frame);
    record.Set(FindField<Vector3>("ConnectedEntity", "scale"), scale, frame);
    return record;
}

ComponentRecord CreateConnectionSceneUpdateInternal(uint32_t sceneIndex, AbsoluteSimulationFrame frame) {
    return RecordWith(FindField<uint32_t>("ConnectionScene", "value"), sceneIndex, frame);
}

// An empty tag is still sent as a component with an empty value. Use RemoveTag to take the
// component away.
void UpdateTag(ClientCore& client, Entity entity, std::string_view tag, AbsoluteSimulationFrame frame) {
    UpdateOne(client, entity, RecordWith(entityTag, tag, frame));
}

void RemoveTag(ClientCore& client, Entity entity) { client.RemoveComponents(entity, {&entityTag.type->id, 1}); }

// The query is an entity of its own, and the position goes into both of its records: as its world
// position and as the centre of the query.
Entity CreateLiveQuery(ClientCore& client, float radius, const Vector3& position, AbsoluteSimulationFrame frame) {
    ComponentRecord records[] = {RecordWith(worldPosition, position, frame), PositionQuery(radius, position, frame)};
    return client.CreateEntity(records);
}

void UpdateLiveQuery(ClientCore& client, Entity query, float radius, const Vector3& position,
                     AbsoluteSimulationFrame frame) {
    // Sends the query record only. The world position from CreateLiveQuery is not sent again.
    UpdateOne(client, query, PositionQuery(radius, position, frame));
}

// TagQuery is a separate component from the position query and from Tag, so this update carries
// neither of them.
void UpdateTagQuery(ClientCore& client, Entity query, std::string_view tag, AbsoluteSimulationFrame frame) {
    UpdateOne(client, query, RecordWith(queryTag, tag, frame));
}

// Removes only the component. The query entity itself remains.
void RemoveTagQuery(ClientCore& client, Entity query) { client.RemoveComponents(query, {&queryTag.type->id, 1}); }

}  // namespace tessary::Impl
