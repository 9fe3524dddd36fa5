#pragma once

#include <cstdint>
#include <stop_token>
#include <vector>

namespace tessary::engine {

struct Score;

inline constexpr int soundFramesPerSecond = 44100;

/// The sound of a score: left and right by turns, always the same. Empty for a faulty score, and when it is stopped.
/// Any thread; music takes most of a second, so make it outside the frame.
std::vector<int16_t> MakeSamples(const Score& score, const std::stop_token& stop = {});

}  // namespace tessary::engine
