#pragma once

#include <array>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "schema/record/command_record.h"
#include "schema/record/component_record.h"
#include "toolkit/templates/spawn_info.h"

/// The toolkit's interface to the schema. These functions build and read the built-in records, so that no other file of
/// the toolkit names a record type or one of its fields.
namespace tessary {
class ClientCore;
class TessarySyncConfigRegistry;
}  // namespace tessary

namespace tessary::Impl {

/// Fails for an id that no component has.
std::string_view ComponentNameFromTypeId(uint32_t componentType);
uint32_t AssetId();

/// What a new entity of this peer starts with. The rest follows with its first update.
std::vector<ComponentRecord> CreateInitialComponents(const TessarySync& sync, std::string_view uuid, bool isFromGroup,
                                                     AbsoluteSimulationFrame frame);
/// Tells the server that the entity is no longer the child of a group, so that it gets an object of its own.
void LeaveGroup(ClientCore& client, Entity entity, AbsoluteSimulationFrame frame);
/// Whether the update says so. That of an entity that never was in a group says it too.
bool HasLeftGroup(const ComponentChanges& update);
/// What to make for an entity that has arrived with these components; none for one that gets no object.
std::optional<SpawnInfo> GetSpawnInfo(const ComponentChanges& components, const TessarySyncConfigRegistry& registry,
                                      const Logger& logger);

struct QuerySynced {
    bool liveQuerySynced, globalQuerySynced;
};
/// What the server tells a client through its connection entity; none for every other command.
std::optional<QuerySynced> ReceiveInternalCommand(const CommandRecord& command);

/// A command of an object without script. The views are into its record.
struct GenericCommand {
    std::string_view name;
    Octets commandData;
    std::array<Entity, 4> entityIDs;
};
/// None, with a warning, when the record has no room for so many entities.
std::optional<CommandRecord> CreateGenericCommand(Entity entity, std::string_view name, Octets data,
                                                  std::span<const Entity> entityIDs, const Logger& logger);
/// None for every other command.
std::optional<GenericCommand> ReceiveGenericCommand(const CommandRecord& command);

uint32_t GetConnectedEntityComponentIdInternal();
ComponentRecord CreateConnectedEntityUpdateInternal(Entity parent, const Vector3& position, const Quaternion& rotation,
                                                    const Vector3& scale, AbsoluteSimulationFrame frame);
ComponentRecord CreateConnectionSceneUpdateInternal(uint32_t sceneIndex, AbsoluteSimulationFrame frame);

void UpdateTag(ClientCore& client, Entity entity, std::string_view tag, AbsoluteSimulationFrame frame);
void RemoveTag(ClientCore& client, Entity entity);

Entity CreateLiveQuery(ClientCore& client, float radius, const Vector3& position, AbsoluteSimulationFrame frame);
void UpdateLiveQuery(ClientCore& client, Entity query, float radius, const Vector3& position,
                     AbsoluteSimulationFrame frame);
void UpdateTagQuery(ClientCore& client, Entity query, std::string_view tag, AbsoluteSimulationFrame frame);
void RemoveTagQuery(ClientCore& client, Entity query);

}  // namespace tessary::Impl
