#pragma once

#include "tests/soak/story.h"

namespace tessary::local {

/// Two to five clients do all that clients can, for twenty seconds over a bad network; then it is quiet. Throws when
/// they do not end with the same entities, values and holders as the server and one who joins then, when an entity has
/// two holders or a new holder lacks a value, or when a command is lost, repeated or out of its order.
void PlayRandomWorld(uint32_t seed, const Story& story = {});

}  // namespace tessary::local
