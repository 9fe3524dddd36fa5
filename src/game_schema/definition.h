#pragma once

#include "game_schema/commands.h"
#include "game_schema/components.h"

namespace tessary::game_schema {

/// The schema of our game. Choose a new schema id whenever a record type changes, and store the fingerprint of the new
/// types with it, which the compiler then prints.
inline constexpr Definition definition{
    .schemaId = "92f82edabf446ba42e31c884059ee7705f945197",
    .components = components,
    .commands = commands,
    .playerService = playerService,
    .playerTemplate = trainer,
};
inline constexpr uint32_t schemaFingerprint = 755080797;

/// The routing that the toolkit declares for the commands 0 to 64. Each command still contains its own routing.
inline constexpr auto CommandRoutingByType = [] {
    std::array<MessageTarget, 65> routing;
    routing.fill(MessageTarget::All);
    return routing;
}();

}  // namespace tessary::game_schema
