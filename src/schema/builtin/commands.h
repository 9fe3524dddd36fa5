/*
 * A compile-time table that ties each command name to its typed arguments and to who may send it;
 * the argument lists come first because the entries use them.
 */
#pragma once

#include "schema/record/record_type.h"

/// The built-in commands of the replication layer. They have the type ids 0 to 6, and peers rely on this order.
namespace tessary::builtin {

inline constexpr auto noArguments = Fields();
// Two bits hold four values at most, so a larger authority type would need a wider field here and
// in authorityTransfer.
inline constexpr auto authorityRequest = Fields(Field<uint32_t>("requester"), Bits("authorityType", 2));
inline constexpr auto authorityTransfer =
    Fields(Field<uint32_t>("newAuthority"), Field<bool>("accepted"), Bits("authorityType", 2));
inline constexpr auto querySynced = Fields(Field<bool>("liveQuerySynced"), Field<bool>("globalQuerySynced"));
inline constexpr auto sceneIndexChanged = Fields(Field<int32_t>("sceneIndex"));
inline constexpr auto genericCommand =
    Fields(Field<std::string_view>("name"), Field<Octets>("commandData"), Field<Entity>("entityParam1"),
           Field<Entity>("entityParam2"), Field<Entity>("entityParam3"), Field<Entity>("entityParam4"));

// Lookup by id uses the position as the index: an entry inserted before "QuerySynced" would move
// it from 2 to 3.
inline constexpr auto commands = std::to_array<CommandType>({
    {"AuthorityRequest", authorityRequest, SentBy::Anybody},
    {"AuthorityTransfer", authorityTransfer, SentBy::Anybody},
    {"QuerySynced", querySynced, SentBy::Anybody},
    {"AdoptOrphan", noArguments, SentBy::Anybody},
    {"PersistenceReady", noArguments, SentBy::Anybody},
    {"SceneIndexChanged", sceneIndexChanged, SentBy::Anybody},
    {"GenericCommand", genericCommand, SentBy::Anybody},
});

}  // namespace tessary::builtin
