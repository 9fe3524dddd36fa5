#pragma once

#include "apps/gallery/stage.h"
#include "engine/describe.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/animal_controller.h"
#include "packages/dice.h"

/// What the creatures of the gallery do while somebody watches.
namespace tessary::gallery {

/// Walks a circle, strikes, is hurt, falls over and gets up again, through the animal's controller.
struct Rehearsal : engine::AIState {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<Rehearsal, engine::AIState>("Gallery.Rehearsal");
        return info;
    }

    engine::Routine Run(engine::Ref<engine::AIBrain> brain) override {
        using engine::AnimalMode;
        constexpr float degreesPerSecond = 100;
        const engine::Ref<engine::AnimalController> animal = brain->Animal();
        co_await engine::Seconds(1 + 3 * GetEngine().Get<engine::Dice>().NextDouble());

        const float first = animal->GetTransform().EulerAngles().y;
        for (float turned = 0; turned < 360; turned += degreesPerSecond * GetEngine().clock.DeltaTime()) {
            animal->inputAxis = {std::sin(glm::radians(first + turned)), std::cos(glm::radians(first + turned))};
            co_await engine::NextFrame();
        }
        animal->inputAxis = {0, 0};
        for (const int32_t mode : {AnimalMode::Attack, AnimalMode::Hurt, AnimalMode::Hurt}) {
            co_await engine::Seconds(1);
            animal->ActivateMode(mode);
        }
        animal->StartRoutine(FallAndRise(animal));  // death ends this state, and getting up plays it again
    }

    static engine::Routine FallAndRise(engine::Ref<engine::AnimalController> animal) {
        co_await engine::Seconds(0.4);
        animal->Die();
        co_await engine::Seconds(2);
        animal->Reset();
    }
};

/// Gives the creatures on the stage that are still puppets a controller and a brain.
inline void Enliven(Stage& stage, Rehearsal& rehearsal) {
    for (const engine::Ref<engine::SceneObject>& actor : stage.actors) {
        if ((actor->Name() != "sprig" && actor->Name() != "mossback") || actor->Get<engine::AIBrain>()) continue;
        auto& animal = actor->Add<engine::AnimalController>();
        animal.speedIndex = 1;
        for (const int32_t mode : {engine::AnimalMode::Attack, engine::AnimalMode::Hurt})
            animal.modes.push_back({mode});
        animal.Reset();
        actor->Add<engine::AIBrain>().startState = rehearsal;
    }
}

}  // namespace tessary::gallery
