#include "game/creatures/owner.h"

#include "engine/describe.h"
#include "game/creatures/grovlin_controller.h"
#include "game/creatures/move.h"
#include "game/find.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {
namespace {

/// Turns the particles of a shot to its shooter's heading, if the shooter has a move that demands that.
void TurnParticles(const GrovlinController& shooter, const engine::Ref<engine::SceneObject>& shot) {
    const auto configOf = [](const engine::Ref<engine::SceneObject>& object) {
        const auto sync = PartOf<TessarySync>(object);
        return sync ? sync->tessarySyncConfig : nullptr;
    };
    // Remote copies do not know the current move.
    const auto isTurned = [&](const engine::Ref<Move>& move) {
        return move && move->AdjustProjectileRotation && configOf(move->Projectile) == configOf(shot);
    };
    const auto particles = FindAround<engine::ParticleSystem>(shot);
    if (particles && std::ranges::any_of(shooter.Moves, isTurned))
        particles->startRotation.y = glm::radians(shooter.GetTransform().EulerAngles().y - 360);
}

}  // namespace

const engine::ClassInfo& Owner::Class() {
    using Self = Owner;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("Owner").Field<&Self::owner>("owner");
    return info;
}

void Owner::OnUpdate() {
    if (!owner) return;
    if (const auto creature = PartOf<GrovlinController>(owner)) TurnParticles(*creature, GetObject());
    SetEnabled(false);
}

}  // namespace tessary::game
