#include "tests/soak/lives/world.h"
#include "tests/soak/seeds.h"

int main() {
    using namespace tessary;
    using namespace tessary::engine::lives;

    bool tellsStory = false;
    Program program("Plays random worlds whose callbacks do anything to anybody, beside a model of what must hold.");
    program.Option("--story", "tell every callback and what it does, up to the first fault", tellsStory);
    const Content content;
    const Teller tell = [](const std::string& line) { Say("{0}", line); };
    return PlaySeeds(program, [&](uint32_t seed) {
        const std::string fault = World(seed, content.Folder(), tellsStory ? tell : nullptr).Play();
        if (!fault.empty()) throw Exception(fault);
    });
}
