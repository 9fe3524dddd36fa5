/*
 * Shows the current opponent's name, level and health during a battle, and a rising number for
 * each hit. OnUpdate follows the trainer's battle state, picks a foe, fills the plate when the foe
 * changes and then passes on its health in each frame. Hits take a separate path: OnStart listens
 * for objects added to the trainer's damageable set, and each hit on one of them starts a routine
 * that moves and fades its own label.
 */
#include "game/screen/battle_screen.h"

#include "engine/describe.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/palette.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/fixed_text.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/screen/effects.h"
#include "game/trainer/trainer.h"
#include "packages/animals/damageable.h"
#include "packages/animals/runtime_set.h"

namespace tessary::game {

using engine::Ref;
using engine::SceneObject;

namespace {

// A creature without stats or without a health stat counts as 0, which shows an empty bar.
float HealthShareOf(const SceneObject& creature) {
    const Ref<engine::Stats> stats = creature.Get<engine::Stats>();
    const engine::Stat* const health = stats ? stats->Find(engine::Stat::Health) : nullptr;
    return health ? health->Normalized() : 0;
}

/// Returns the place for a damage number: well below the name, and on the side of the nearer screen edge, because the
/// opponent stands on the other side.
Vector3 PlaceBeside(const engine::Component& victim) {
    const engine::Transform& body = victim.GetTransform();
    const Ref<engine::Camera> camera = engine::Camera::Main(victim.GetEngine());
    Vector3 outwards = camera ? camera->Right() : Vector3(0);
    // The sign tells on which side of the camera the victim stands. With right at (1, 0, 0) and
    // the victim 2 to the left, the product is -2, so the direction turns to (-1, 0, 0).
    if (camera && glm::dot(outwards, body.Position() - camera->GetTransform().Position()) < 0) outwards = -outwards;
    // The offset grows with the body: at a height scale of 2, that direction gives (-2, 1, 0).
    // Without a camera the number is only raised.
    return body.Position() + (outwards + Vector3(0, 0.5f, 0)) * body.LossyScale().y;
}

}  // namespace

const engine::ClassInfo& BattleScreen::Class() {
    static const engine::ClassInfo info = engine::Describe<BattleScreen, Component>("BattleScreen")
                                              .Field<&BattleScreen::trainer>("trainer")
                                              .Field<&BattleScreen::foePlate>("foePlate")
                                              .Field<&BattleScreen::questTracker>("questTracker");
    return info;
}

void BattleScreen::OnStart() {
    if (trainer && trainer->damageableSet)
        Listen(trainer->damageableSet->onAdded,
               [this](const Ref<SceneObject>& victim) { ShowHitsOf(PartOf<engine::Damageable>(victim)); });
}

void BattleScreen::OnUpdate() {
    if (!trainer || !trainer->statSet) return;
    // The previous state is replaced in each frame, so the foes are cleared once, in the first
    // frame after a battle.
    const bool isBattle = trainer->isInBattle();
    Enable(questTracker, !isBattle);
    // Remove the foes that are still alive, because they never report their death.
    if (std::exchange(wasBattle_, isBattle) && !isBattle)
        while (const Ref<SceneObject> foe = trainer->statSet->First()) trainer->statSet->Remove(foe);

    const Ref<SceneObject> foe = isBattle ? Foe() : nullptr;
    Show(foePlate, bool(foe));
    // The shown foe is replaced even by none, so a foe that returns after a gap is introduced
    // again.
    if (std::exchange(shownFoe_, foe) != foe && foe) Introduce(*foe);
    if (const Ref<GlidingBar> bar = foe ? PartOf<GlidingBar>(ChildAt(foePlate, "Health")) : nullptr)
        bar->SetGoal(HealthShareOf(*foe));
}

/// Returns the companion's target if it has a health bar, or else the first foe that has one.
Ref<SceneObject> BattleScreen::Foe() const {
    const Ref<GrovlinController> own = PartOf<GrovlinController>(trainer->companion);
    const Ref<SceneObject> target = own && own->currentTarget ? &own->currentTarget->GetObject() : nullptr;
    // The set is checked because the companion may target something without a health bar. The
    // result is none if the set is empty.
    return target && std::ranges::count(trainer->statSet->All(), target) > 0 ? target : trainer->statSet->First();
}

void BattleScreen::Introduce(SceneObject& foe) {
    const Ref<GrovlinController> creature = foe.Get<GrovlinController>();
    const Ref<engine::TextLabel> name = FindAround<engine::TextLabel>(foe);
    SetText(ChildAt(foePlate, "Name"), name ? name->text : foe.Name());
    // A foe without a controller gets an empty text, or the level of the previous foe would
    // remain.
    SetText(ChildAt(foePlate, "Level"), creature ? Format("lvl. {0}", creature->level) : "");
    // The slider is set directly, so that the bar starts at this foe's health instead of moving
    // there from the last one's.
    if (const auto bar = PartOf<engine::Slider>(ChildAt(foePlate, "Health"))) bar->SetValue(HealthShareOf(foe));
    if (creature) PlaySound(GetObject(), Format("SFX/{0}", ToLower(creature->grovlinName)));
}

void BattleScreen::ShowHitsOf(const Ref<engine::Damageable>& victim) {
    if (!victim) return;
    // The listener can outlive the screen, so it holds a reference that it can test instead of a
    // bare pointer.
    victim->Listen(victim->onReceived, [self = Ref(this), victim](float amount) {
        if (!self || !self->IsActive()) return;
        // The place is computed at the moment of the hit, so the number does not follow a victim
        // that moves on.
        self->StartRoutine(self->RaiseNumber(PlaceBeside(*victim), amount, victim->wasLastCritical));
    });
}

engine::Routine BattleScreen::RaiseNumber(Vector3 from, float amount, bool isCritical) {
    constexpr float seconds = 0.8f, fadeSeconds = 0.3f, metres = 0.35f;
    const Ref<engine::TextLabel> label = GetEngine().Create("Damage").Add<engine::TextLabel>();
    label->text = ToFixed(amount, 0) + (isCritical ? "!" : "");
    label->size = isCritical ? 44 : 28;
    label->color = isCritical ? engine::palette::honey : engine::palette::cream;
    label->outline = engine::palette::night;
    // The removal is scheduled before the animation, so the label also goes if the routine stops
    // early. The loop therefore tests the label in each round.
    Destroy(label->GetObject(), seconds);
    PlaySound(GetObject(), isCritical ? "SFX/critical-hit" : "SFX/hit");
    for (Motion rise(seconds); label && rise.Advance(GetEngine().clock.DeltaTime());) {
        label->GetTransform().SetPosition(from + Vector3(0, metres * rise.Share(), 0));
        // The label stays opaque until 0.3 of its 0.8 seconds remain. At a share of 0.5 the
        // formula gives 1.33, capped at 1; at 0.8125 it gives 0.5.
        label->color.a = label->outline.a = std::min(1.0f, (1 - rise.Share()) * seconds / fadeSeconds);
        co_await engine::NextFrame();
    }
}

}  // namespace tessary::game
