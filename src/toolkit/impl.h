#pragma once

#include <array>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "schema/definition.h"
#include "toolkit/templates/spawn_info.h"

/// The toolkit's interface to the schema. These functions build and read the built-in records. Apart from them, only
/// the files in sync/ name record types.
namespace tessary {
class ClientCore;
class TessarySyncConfigRegistry;
}  // namespace tessary

namespace tessary::Impl {

/// Throws if no component has this id.
std::string_view ComponentNameFromTypeId(const Definition& definition, uint32_t componentType);
uint32_t AssetId();

/// Creates the initial components of an entity of this peer. The others follow with its first update.
std::vector<ComponentRecord> CreateInitialComponents(const TessarySync& sync, std::string_view uuid, bool isFromGroup,
                                                     AbsoluteSimulationFrame frame);
/// Names the entity's levels of detail by their index in the definition.
ComponentRecord CreateArchetypeComponent(int32_t index, AbsoluteSimulationFrame frame);
/// Reports to the server that the entity is no longer the child of a group, so that it gets an object of its own.
void LeaveGroup(ClientCore& client, Entity entity, AbsoluteSimulationFrame frame);
/// Whether the update says that the entity is not in a group. That is also true if it never was in one.
bool HasLeftGroup(const ComponentChanges& update);
/// Whether an object can be created from the update alone.
bool IsWhole(const ComponentChanges& update);
/// Describes the object to create for an entity that was received with these components. None if it gets no object.
std::optional<SpawnInfo> GetSpawnInfo(const ComponentChanges& components, const TessarySyncConfigRegistry& registry,
                                      const Logger& logger);

struct QuerySynced {
    bool liveQuerySynced, globalQuerySynced;
};
/// Reads a message from the server to the client's connection entity. Returns none for other commands.
std::optional<QuerySynced> ReceiveInternalCommand(const CommandRecord& command);

/// A command of an object without a script. The views refer to the command's record.
struct GenericCommand {
    std::string_view name;
    Octets commandData;
    std::array<Entity, 4> entityIDs;
};
/// Logs a warning and returns none if the record has no room for all entities.
std::optional<CommandRecord> CreateGenericCommand(Entity entity, std::string_view name, Octets data,
                                                  std::span<const Entity> entityIDs, const Logger& logger);
/// Returns none for other commands.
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
