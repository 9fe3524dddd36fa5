#pragma once

#include <vector>

#include "cloud/services/lobbies/lobby_records.h"

namespace tessary::local {

/// The kind of value that a slot holds, as the index in a LobbyValue; none for a text that names no slot.
std::optional<size_t> KindOfSlot(std::string_view index);

/// Those of the lobbies, given the oldest first, that pass the first three filters, in the order that is asked for. The
/// limit is left to the caller. A filter that makes no sense is an ApiError, whether there are lobbies or not.
std::vector<const LobbyData*> SearchLobbies(std::vector<const LobbyData*> lobbies, const FindLobbyOptions& options);

}  // namespace tessary::local
