#pragma once

#include <cstdint>

#include "tests/soak/story.h"

namespace tessary {

/// Runs three games, each with a bridge, over the real server and a bad network, then lets them settle. Throws if they
/// disagree, if an ordered command did not run as it should, or if anything was logged.
void PlayBridgedWorld(uint32_t seed, const Story& story);

}  // namespace tessary
