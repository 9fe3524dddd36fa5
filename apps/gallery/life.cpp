/*
 * Gives the gallery's creatures a performance that repeats. Actors get a controller and a brain
 * that starts in the rehearsal state, whose routine then steers the controller from act to act.
 * The last act runs as a routine of the animal and not of the state, so it can outlast the state
 * that it ends.
 */
#include "apps/gallery/life.h"

#include "engine/describe.h"
#include "packages/animals/animal_controller.h"
#include "packages/dice.h"

namespace tessary::gallery {
namespace {

engine::Routine FallAndRise(engine::Ref<engine::AnimalController> animal) {
    co_await engine::Seconds(0.4);
    animal->Die();
    co_await engine::Seconds(2);
    animal->Reset();
}

}  // namespace

const engine::ClassInfo& Rehearsal::Class() {
    static const engine::ClassInfo info = engine::Describe<Rehearsal, engine::AIState>("Gallery.Rehearsal");
    return info;
}

engine::Routine Rehearsal::Run(engine::Ref<engine::AIBrain> brain) {
    using engine::AnimalMode;
    constexpr float degreesPerSecond = 100;
    const engine::Ref<engine::AnimalController> animal = brain->Animal();
    // A random start after 1 to 4 seconds keeps the creatures from moving in step.
    co_await engine::Seconds(1 + 3 * GetEngine().Get<engine::Dice>().NextDouble());

    const float first = animal->GetTransform().EulerAngles().y;
    // The step grows with the frame's time, so a circle takes 360 / 100 = 3.6 seconds at any frame
    // rate. It starts at the present heading, which avoids a sudden turn.
    for (float turned = 0; turned < 360; turned += degreesPerSecond * GetEngine().clock.DeltaTime()) {
        animal->inputAxis = {std::sin(glm::radians(first + turned)), std::cos(glm::radians(first + turned))};
        co_await engine::NextFrame();
    }
    animal->inputAxis = {0, 0};
    for (const int32_t mode : {AnimalMode::Attack, AnimalMode::Hurt, AnimalMode::Hurt}) {
        co_await engine::Seconds(1);
        animal->ActivateMode(mode);
    }
    animal->StartRoutine(FallAndRise(animal));  // death ends this state, and a revived animal plays it again
}

void Enliven(Stage& stage, Rehearsal& rehearsal) {
    static constexpr std::string_view creatures[] = {"sprig", "mossback", "burdock", "russet", "cairn", "blowball"};
    for (const engine::Ref<engine::SceneObject>& actor : stage.actors) {
        // The gallery calls this in every frame, so an actor that already has a brain must be left
        // alone.
        if (std::ranges::count(creatures, actor->Name()) == 0 || actor->Get<engine::AIBrain>()) continue;
        auto& animal = actor->Add<engine::AnimalController>();
        animal.speedIndex = 1;
        for (const int32_t mode : {engine::AnimalMode::Attack, engine::AnimalMode::Hurt})
            animal.modes.push_back({mode});
        animal.Reset();
        // All brains share one state object, which is why Run keeps its progress in local
        // variables.
        actor->Add<engine::AIBrain>().startState = rehearsal;
    }
}

}  // namespace tessary::gallery
