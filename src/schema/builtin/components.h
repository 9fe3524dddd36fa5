/*
 * A compile-time table of components. The field lists come first, and each entry then joins one of
 * them with a name and, where needed, traits that differ from the defaults. Several entries share
 * a list, so a change to one list can alter more than one component.
 */
#pragma once

#include "schema/record/record_type.h"

/// The built-in components of the replication layer. They have the type ids 0 to 17, and peers rely on this order.
namespace tessary::builtin {

// For these components, being present on an entity is the whole information.
inline constexpr auto noFields = Fields();
// Used by both "WorldPosition" and "GenericScale".
inline constexpr auto vectorValue = Fields(Field<Vector3>("value"));
inline constexpr auto rotationValue = Fields(Field<Quaternion>("value"));
inline constexpr auto localUser = Fields(Field<int32_t>("localIndex"));
inline constexpr auto positionQuery = Fields(Field<Vector3>("position"), Field<float>("radius"));
inline constexpr auto archetype = Fields(Field<int32_t>("index"));
inline constexpr auto connectedEntity =
    Fields(Field<Entity>("value"), Field<Vector3>("pos"), Field<Quaternion>("rot"), Field<Vector3>("scale"));
// The definition code looks up "uuid" by its text, and likewise "tag" and the "value" of
// "ConnectedEntity", so a new name must be changed there too.
inline constexpr auto uniqueID = Fields(Field<std::string_view>("uuid"));
inline constexpr auto connection = Fields(Ranged<uint32_t>("id", 0, INT32_MAX), Ranged("type", 0, 7));
inline constexpr auto connectionScene = Fields(Field<uint32_t>("value"));
inline constexpr auto tag = Fields(Field<std::string_view>("tag"));
inline constexpr auto scene = Fields(Ranged<uint32_t>("value", 0, INT32_MAX, 32));
inline constexpr auto assetId = Fields(Field<int32_t>("value"), Field<bool>("isFromGroup"));

// The position is the type id, and the generic fields follow from 18 on. One more entry here would
// therefore collide with the first of them unless they all moved.
inline constexpr auto components = std::to_array<ComponentType>({
    {"WorldPosition", vectorValue, {.frames = true, .finite = true, .priority = 1000, .forPlayers = true}},
    {"WorldOrientation", rotationValue, {.frames = true, .priority = 1000, .forPlayers = true}},
    {"LocalUserComponent", localUser},
    {"WorldPositionQuery", positionQuery, {.forPlayers = true}},
    {"ArchetypeComponent", archetype},
    {"Persistence", noFields},
    {"ConnectedEntity", connectedEntity, {.order = -1, .sendOrdered = true}},
    {"UniqueID", uniqueID},
    {"Connection", connection, {.forPlayers = true}},  // only the server creates it
    {"ConnectionScene", connectionScene, {.forPlayers = true}},
    {"Global", noFields},
    {"GlobalQuery", noFields, {.forPlayers = true}},
    {"Tag", tag, {.forPlayers = true}},
    {"TagQuery", tag, {.forPlayers = true}},
    {"PreserveChildren", noFields},
    {"Scene", scene, {.forPlayers = true}},
    {"AssetId", assetId},
    {"GenericScale", vectorValue, {.frames = true}},
});

}  // namespace tessary::builtin
