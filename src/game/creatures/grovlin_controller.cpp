#include "game/creatures/grovlin_controller.h"

#include "engine/describe.h"
#include "game/level.h"

namespace tessary::game {

const engine::ClassInfo& GrovlinController::Class() {
    using Self = GrovlinController;
    static const engine::ClassInfo info =
        engine::Describe<Self, Component>("Harvell.Controller.AI.GrovlinController")
            .Field<&Self::expYield>("expYield")
            .Field<&Self::level>("level")
            .Field<&Self::exp>("exp")
            .Field<&Self::maxHealth>("maxHealth")
            .Field<&Self::maxMana>("maxMana")
            .Field<&Self::currentTarget>("currentTarget")
            .Method<static_cast<void (Self::*)()>(&Self::AttackNow)>("AttackNow")
            .Method<static_cast<void (Self::*)(int32_t)>(&Self::AttackNow)>("AttackNow", "modeId")
            .Method<&Self::SetGrovlinTarget>("SetGrovlinTarget", "target")
            .Method<&Self::SetPlayerTargetAndFollow>("SetPlayerTargetAndFollow")
            .Method<&Self::DestroyGrovlin>("DestroyGrovlin", "time")
            .Method<&Self::AddExp>("AddExp", "newExp")
            .Method<static_cast<void (Self::*)(engine::Ref<engine::SceneObject>)>(&Self::AttackNow)>("AttackNow", "obj")
            .Method<&Self::SetPlayerTarget>("SetPlayerTarget");
    return info;
}

void GrovlinController::SetExp(int32_t initExp) { exp = initExp, level = LevelOf(initExp); }
void GrovlinController::StopMoving() {}
void GrovlinController::EatFood() {}
void GrovlinController::AttackNow() {}
void GrovlinController::AttackNow(int32_t) {}
void GrovlinController::SetGrovlinTarget(engine::Ref<engine::SceneObject>) {}
void GrovlinController::SetPlayerTargetAndFollow() {}
void GrovlinController::DestroyGrovlin(float time) { engine::Destroy(GetObject(), time); }
void GrovlinController::AddExp(int32_t newExp) { SetExp(newExp); }
void GrovlinController::AttackNow(engine::Ref<engine::SceneObject>) {}
void GrovlinController::SetPlayerTarget() {}

}  // namespace tessary::game
