// Plays seeded random worlds over the real server and a bad network. Each must end in agreement.
#include <algorithm>

#include "tests/soak/bridged_world.h"
#include "tests/soak/mixed_world.h"
#include "tests/soak/random_world.h"
#include "tests/soak/seeds.h"

namespace {

using namespace tessary;

struct Kind {
    std::string_view name;
    void (*play)(uint32_t seed, const Story& story);  ///< throws if it finds a fault
    // Null for kinds that cannot be shrunk; main then plays the seed as usual, even with --shrink.
    void (*shrink)(uint32_t seed, const Story& story) = nullptr;
};
// The features are a template argument because play and shrink are plain function pointers, and a
// lambda converts to one only if it captures nothing.
template <Features features>
constexpr Kind MixedKind(std::string_view name) {
    return {name, [](uint32_t seed, const Story& story) { PlayMixedWorld(seed, features, story); },
            [](uint32_t seed, const Story& story) { ShrinkMixedWorld(seed, features, story); }};
}
// The first row is the default, and the help of --kind lists the names in this order.
constexpr Kind kinds[] = {
    {"clients", local::PlayRandomWorld},
    {"bridges", PlayBridgedWorld},
    MixedKind<Features::All>("everything"),
    MixedKind<Features::RandomHalf>("half"),
};

}  // namespace

int main() {
    const Kind* kind = kinds;
    const auto write = [](const std::string& line) { Say("{0}", line); };
    Story story;
    std::vector<std::string> names;
    for (const Kind& each : kinds) names.emplace_back(each.name);

    Program program("Plays random worlds over a bad network and checks that all peers agree at the end.");
    program.Option("--kind NAME", "the kind of world: " + Join(names, ", ") + " (default: the first)",
                   [&](const std::string& name) {
                       // For an unknown name, find returns the end of the table, which is no row,
                       // so the option returns false.
                       kind = std::ranges::find(kinds, name, &Kind::name);
                       return kind != std::end(kinds);
                   });
    program.Option("--story N", "prints everything that happens to entity N, and the log",
                   [&](const std::string& text) {
                       // Text that is no number becomes 0 and is refused like a negative one.
                       // Setting write turns on both the story and the log.
                       story = {ParseInteger<int32_t>(text).value_or(0), write};
                       return story.entity > 0;
                   });
    bool shrinks = false;
    program.Option("--shrink",
                   "with --kind everything or half: prints the fewest actions with which a seed still fails", shrinks);
    return PlaySeeds(program, [&](uint32_t seed) {
        EngineConsole::SetSink([&](const ConsoleEntry& entry) {
            if (story.write) Say("{0}", entry.text);
        });
        // This story has entity 0, so its Tell passes on only global events, whatever --story
        // chose.
        if (shrinks && kind->shrink) return kind->shrink(seed, {.write = write});
        kind->play(seed, story);
    });
}
