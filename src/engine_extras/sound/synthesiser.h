#pragma once

#include <cstdint>
#include <stop_token>
#include <vector>

namespace tessary::engine {

struct Score;

inline constexpr int soundFramesPerSecond = 44100;

/// Renders a score to interleaved stereo samples; the same score always gives the same samples. The result is empty if
/// the score is invalid or a stop is requested. Any thread may call it. Music takes most of a second, so render it
/// outside the frame.
std::vector<int16_t> MakeSamples(const Score& score, const std::stop_token& stop = {});

}  // namespace tessary::engine
