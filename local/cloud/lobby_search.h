#pragma once

#include <vector>

#include "cloud/services/lobbies/lobby_records.h"

namespace tessary::local {

/// Returns the type of value that a slot holds, as an index into LobbyValue, or none if the string names no slot.
std::optional<size_t> KindOfSlot(std::string_view index);

/// Returns the lobbies that pass the first three filters, in the requested order. Pass the lobbies oldest first, and
/// apply the limit yourself. An invalid filter throws an ApiError, even if there are no lobbies.
std::vector<const LobbyData*> SearchLobbies(std::vector<const LobbyData*> lobbies, const FindLobbyOptions& options);

}  // namespace tessary::local
