#pragma once

#include "game/find.h"
#include "game/service/player_handler.h"
#include "game/service_commands.h"

namespace tessary::game {

/// Sends an ordered command to the player service. Returns false while there is no player service.
template <auto command, class... Arguments>
bool AskService(engine::Engine& engine, Arguments&&... arguments) {
    return SendToAuthority<command>(FindOne<PlayerHandler>(engine), std::forward<Arguments>(arguments)...);
}

/// The longest text that a command can contain. A longer one is truncated.
inline constexpr size_t mostOctetsInCommand = 63;

}  // namespace tessary::game
