// What reading a long list of lobbies costs, beside the library's bare parse of the same text.

#include <nlohmann/json.hpp>

#include "bench/support.h"
#include "cloud/services/lobbies/lobby_records.h"
#include "foundation/random.h"

namespace tessary {
namespace {

// The ids are new at each call, while names, attributes and the three players of each lobby follow
// from the counters.
std::string ThousandLobbies() {
    std::vector<LobbyData> lobbies;
    for (int i = 0; i < 1000; ++i) {
        LobbyData& lobby = lobbies.emplace_back(LobbyData{NewGuid(), Format("Lobby {0}", i), "local", "duel", 8});
        *lobby.lobbyAttributes = {{"map", "hills", StringAttributeIndex::s1, StringAggregator::None}, {"round", i}};
        for (int seat = 0; seat < 3; ++seat)
            lobby.players->push_back({NewGuid(), Format("Player {0}", seat),
                                      CloudAttributes{{"skill", seat, IntAttributeIndex::n1, IntAggregator::Avg}}});
        // Has to follow the loop above, as it takes the first of the players added there.
        lobby.OwnerId = lobby.Players().front().UserId;
    }
    return TessaryJson::SerializeObject(lobbies);
}

// This stops at the generic document; what ReadThousandLobbies takes beyond it is the price of
// getting typed records.
void BareParseOfThousandLobbies(benchmark::State& state) {
    const std::string text = ThousandLobbies();
    for (auto _ : state) benchmark::DoNotOptimize(Json::parse(text));
    // Both benchmarks count the octets of their text, so their throughput can be compared
    // directly.
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(BareParseOfThousandLobbies)->Unit(benchmark::kMillisecond);

// The text is made before the loop, so that writing it is not timed.
void ReadThousandLobbies(benchmark::State& state) {
    const std::string text = ThousandLobbies();
    for (auto _ : state) benchmark::DoNotOptimize(TessaryJson::DeserializeObject<std::vector<LobbyData>>(text));
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(ReadThousandLobbies)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessary
