#include "bench/support.h"
#include "tests/soak/cheated_game.h"

/// What a cheat costs the game server and the honest players, beside the same games without one.
namespace tessary::game {
namespace {

/// One seed in each iteration. The columns are the worst values of all seeds; no frame should take more than 50 ms.
void LongestFrames(benchmark::State& state, uint32_t cheatCount) {
    const auto keepWorst = [&](const char* column, double value) {
        state.counters[column] = std::max<double>(state.counters[column], value);
    };
    uint32_t seed = 0;
    for (auto _ : state) {
        const CheatedGameResult result = PlayCheatedGame(++seed, cheatCount);
        keepWorst("serverFrameMs", 1e3 * result.longestServerFrame);
        keepWorst("playerFrameMs", 1e3 * result.longestPlayerFrame);
        keepWorst("answerMs", 1e3 * result.longestAnswer);
    }
}
BENCHMARK_CAPTURE(LongestFrames, withCheat, 1)->Unit(benchmark::kSecond)->Iterations(20);
BENCHMARK_CAPTURE(LongestFrames, withEightCheats, 8)->Unit(benchmark::kSecond)->Iterations(20);
BENCHMARK_CAPTURE(LongestFrames, honestOnly, 0)->Unit(benchmark::kSecond)->Iterations(20);

}  // namespace
}  // namespace tessary::game
