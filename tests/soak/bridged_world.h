#pragma once

#include <cstdint>

#include "tests/soak/story.h"

namespace tessary {

/// Plays three games with a bridge each over the real server and a bad network, then lets them come to rest. Throws
/// when they do not agree, when an ordered command did not run as it should, or when something was logged.
void PlayBridgedWorld(uint32_t seed, const Story& story);

}  // namespace tessary
