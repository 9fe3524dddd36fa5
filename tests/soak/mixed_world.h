#pragma once

#include <cstdint>

#include "tests/soak/story.h"

namespace tessary {

/// Which features of the toolkit a world plays. One feature can hide the faults of another, so half of them are worth a
/// run of their own.
enum class Features { All, RandomHalf };

/// Plays three games that use parents, pools, groups, unique objects, scenes, queries and the floating origin together,
/// over the real server and a bad network. A fourth game joins at the end. Throws if they do not agree, or if something
/// unexpected was logged.
void PlayMixedWorld(uint32_t seed, Features features, const Story& story);

/// Drops actions from a failing seed for as long as it still fails, then plays the rest with the story.
void ShrinkMixedWorld(uint32_t seed, Features features, const Story& story);

}  // namespace tessary
