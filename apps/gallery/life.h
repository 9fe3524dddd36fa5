#pragma once

#include "local/exhibits/stage.h"
#include "packages/animals/ai_brain.h"

namespace tessary::gallery {

/// The AI state that animates the gallery's creatures. Through its `AnimalController`, a creature walks in a circle,
/// attacks, is hurt, falls over and gets up again, and then starts over.
struct Rehearsal : engine::AIState {
    static const engine::ClassInfo& Class();

    engine::Routine Run(engine::Ref<engine::AIBrain> brain) override;
};

/// Adds a controller and a brain that plays `rehearsal` to each creature on the stage that has no brain yet.
void Enliven(Stage& stage, Rehearsal& rehearsal);

}  // namespace tessary::gallery
