/*
 * Plays one random world per seed and turns the broken rule that a world returns into an exception
 * for PlaySeeds.
 */
#include "tests/soak/lives/world.h"
#include "tests/soak/seeds.h"

int main() {
    using namespace tessary;
    using namespace tessary::engine::lives;

    bool tellsStory = false;
    Program program("Runs worlds whose callbacks act at random, and checks the engine's lifecycle rules.");
    program.Option("--story", "print every callback and its actions, up to the first failure", tellsStory);
    // Shared by the worlds of all seeds, so it must be made first and outlive them.
    const Content content;
    const Teller tell = [](const std::string& line) { Say("{0}", line); };
    return PlaySeeds(program, [&](uint32_t seed) {
        const std::string fault = World(seed, content.Folder(), tellsStory ? tell : nullptr).Play();
        if (!fault.empty()) throw Exception(fault);
    });
}
