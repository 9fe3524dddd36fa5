#pragma once

#include "game/find.h"
#include "game/service/player_handler.h"
#include "game/service_commands.h"

namespace tessary::game {

/// Sends a command to the player service, in order with those before it. False while there is none.
template <auto command, class... Arguments>
bool AskService(engine::Engine& engine, Arguments&&... arguments) {
    return TellHolder<command>(FindOne<PlayerHandler>(engine), std::forward<Arguments>(arguments)...);
}

/// A longer text in a command would arrive cut.
inline constexpr size_t mostOctetsInCommand = 63;

}  // namespace tessary::game
