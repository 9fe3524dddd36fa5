#pragma once

#include "tests/soak/story.h"

namespace tessary::local {

/// Runs two to five clients that do everything a client can, for twenty seconds over a bad network, then lets them
/// settle. Throws if they end with other entities, values or owners than the server and a client that joins then, if an
/// entity has two owners or a new owner lacks a value, or if a command is lost, repeated or out of order.
void PlayRandomWorld(uint32_t seed, const Story& story = {});

}  // namespace tessary::local
