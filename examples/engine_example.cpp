// A first look at the engine: a scene and a template from content/, a component that moves, a routine and an event.
#include <iostream>

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine/stored_event.h"
#include "foundation/platform.h"
#include "foundation/program.h"

using namespace tessary;
using namespace tessary::engine;

/// Walks ahead and raises an event when it has arrived.
struct Walker : Component {
    static const ClassInfo& Class();

    void OnUpdate() override {
        Transform& transform = GetTransform();
        transform.SetPosition(transform.Position() + transform.Forward() * speed * GetEngine().clock.DeltaTime());
        if (transform.Position().z < 3) return;
        SetEnabled(false);
        onArrived.Raise();
    }
    float speed = 1;
    StoredEvent<> onArrived;
};

/// Lets walkers out of the pen, one after the other.
struct Shepherd : Component {
    static const ClassInfo& Class();

    void OnStart() override { StartRoutine(OpenPen()); }
    Routine OpenPen() {
        for (int i = 1; i <= 3; ++i) {
            SceneObject& walker = Instantiate(animal, {.position = Vector3(i, 0, 0)});
            Listen(walker.Get<Walker>()->onArrived, [i] { std::cout << "Number " << i << " has arrived\n"; });
            co_await Seconds(1);
        }
        co_await Until([this] { return GetEngine().scenes.FindAll<Walker>().empty(); });
        GetEngine().Quit();
    }
    Ref<SceneObject> animal;  ///< set in content/scenes/Meadow.json
};

const ClassInfo& Walker::Class() {
    static const ClassInfo info = Describe<Walker, Component>("Example.Walker")
                                      .Field<&Walker::speed>("speed")
                                      .Field<&Walker::onArrived>("onArrived");
    return info;
}
const ClassInfo& Shepherd::Class() {
    static const ClassInfo info = Describe<Shepherd, Component>("Example.Shepherd").Field<&Shepherd::animal>("animal");
    return info;
}

int main() {
    return Program("A first look at the engine: three lambs leave their pen.").Run([] {
        RegisterClasses({&Walker::Class(), &Shepherd::Class()});
        Engine engine({.content = Platform::Current().contentPath});
        engine.scenes.LoadNow("Meadow");
        engine.Run();
        return 0;
    });
}
