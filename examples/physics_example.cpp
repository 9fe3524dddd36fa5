// A ball falls on a floor, rolls through a trigger and rings it. The objects are all in content/scenes/Bell.json, and
// the physics starts automatically.
#include <iomanip>
#include <iostream>

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/classes.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/rigidbody.h"
#include "foundation/platform.h"
#include "foundation/program.h"

using namespace tessary;
using namespace tessary::engine;

/// The scene binds these methods to the events of the trigger beside it.
struct Bell : Component {
    static const ClassInfo& Class();

    void Ring(const Ref<Collider>& visitor) { std::cout << "Ding! " << visitor->Name() << " has come\n"; }
    void FallSilent() {
        std::cout << "Dong! It has gone\n";
        GetEngine().Quit();
    }
};

const ClassInfo& Bell::Class() {
    static const ClassInfo info = Describe<Bell, Component>("Example.Bell")
                                      .Method<&Bell::Ring>("Ring", "visitor")
                                      .Method<&Bell::FallSilent>("FallSilent");
    return info;
}

int RollTheBall() {
    RegisterExtraClasses();
    RegisterClasses({&Bell::Class()});
    Engine engine({.content = Platform::Current().contentPath});
    engine.scenes.LoadNow("Bell");

    const Ref<Rigidbody> ball = engine.scenes.FindFirst<Rigidbody>();
    ball->AddForce({150, 0, 0});
    while (engine.clock.Time() < 10 && engine.RunFrame(0.2)) {
        const Vector3 position = ball->Position();
        std::cout << std::fixed << std::setprecision(1) << engine.clock.Time() << " s: " << position.x << " m along, "
                  << position.y << " m high\n";
    }
    return engine.IsRunning() ? 1 : 0;
}

int main() { return Program("A ball falls on a floor, rolls through a trigger and rings it.").Run(RollTheBall); }
