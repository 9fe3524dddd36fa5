#include <thread>

#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

// A thread of the network may write a log line about an object while the game renames and destroys it.
TEST(ConcurrentNames, AnyThreadMayReadAnObjectsName) {
    std::vector<std::string> calls;
    Probe::calls = &calls;
    Engine engine;
    engine.scenes.Create("Test");
    for (int round = 0; round < 50; ++round) {
        SceneObject& object = engine.Create("A");
        std::atomic<bool> isReady = false;
        const Component& component = round % 2 ? object.Add<Probe>() : static_cast<Component&>(object.GetTransform());
        std::thread reader([&, context = component.AsLogContext()] {
            while (const auto held = context.lock()) {
                EXPECT_TRUE(held->ToString().ends_with(")"));
                held->IsAlive();
                isReady = true;
            }
        });
        while (!isReady) std::this_thread::yield();
        object.SetName("A much longer name than before");
        Destroy(object);
        engine.RunFrame(0.01);
        reader.join();
    }
}

}  // namespace
}  // namespace tessary::engine
