#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <vector>

#include "foundation/output.h"
#include "foundation/program.h"

namespace tessary {

/// The main loop of programs that play seeded random runs. A run fails by throwing; the later runs are still played.
///     int main() {
///         Program program("Plays random worlds, which must end in agreement.");
///         return PlaySeeds(program, [](uint32_t seed) { ... });
///     }
/// Adds the option --seeds, prints a summary line, and returns the exit code: 1 if a run failed.
inline int PlaySeeds(Program& program, const std::function<void(uint32_t seed)>& play) {
    uint32_t first = 1, last = 100;
    program.Option("--seeds A-B", "the range of seeds to play, or a single seed (default: 1-100)",
                   [&](const std::string& text) {
                       const std::vector<std::string_view> ends = Split(text, '-');
                       const auto from = ParseInteger<uint32_t>(ends.front()), to = ParseInteger<uint32_t>(ends.back());
                       if (ends.size() > 2 || !from || !to || *from > *to) return false;
                       first = *from;
                       last = *to;
                       return true;
                   });
    return program.Run([&] {
        std::vector<uint64_t> failed;
        for (uint64_t seed = first; seed <= last; ++seed) {
            try {
                play(static_cast<uint32_t>(seed));
            } catch (...) {
                Say("seed {0} fails: {1}", seed, *CurrentException());
                failed.push_back(seed);
            }
        }
        Say("seeds played: {0}, CPU time: {1} s, failed: {2}{3}", uint64_t{last} - first + 1,
            std::clock() / (CLOCKS_PER_SEC / 10) / 10.0, failed.size(),
            failed.empty() ? "" : " (" + Join(failed, " ") + ")");
        return failed.empty() ? 0 : 1;
    });
}

/// Returns the jitter of the links in a random world, in seconds. Most worlds have none, also those that the tests play
/// because they found rare faults.
inline double JitterOf(uint32_t seed) { return seed % 6 == 3 ? 0.1 : 0; }

}  // namespace tessary
