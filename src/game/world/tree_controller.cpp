/*
 * Lets a tree grow in steps, drift its leaves, drop fruits and items, and explode when an animal
 * slides into it. The trigger's events maintain a list of visitors, which OnUpdate searches for a
 * sliding animal until the tree has exploded. The explosion itself is only an event and a flag;
 * the flag is cleared when onExplodeReset is raised. Growth and leaf drift are routines whose
 * handles are kept, so that neither runs twice at once.
 */
#include "game/world/tree_controller.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/looks/renderer.h"
#include "engine_extras/physics/collider.h"
#include "game/creatures/drops.h"
#include "game/find.h"
#include "game/screen/motion.h"
#include "packages/animals/animal_controller.h"
#include "packages/dice.h"

namespace tessary::game {
namespace {

constexpr float growthSeconds = 0.5f;
constexpr float longestLeafDrift = 0.9f * 0.0025f;  ///< per frame

bool IsSliding(const engine::Ref<engine::Collider>& collider) {
    // A visitor may have been destroyed while it was in the list, so an empty reference counts as
    // not sliding.
    const auto animal = collider ? collider->GetObject().Get<engine::AnimalController>() : nullptr;
    return animal && animal->ActiveAbility() == "Slide";
}

}  // namespace

const engine::ClassInfo& TreeController::Class() {
    using Self = TreeController;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("TreeController")
                                              .Field<&Self::scaleMultiplier>("scaleMultiplier")
                                              .Field<&Self::currentScales>("currentScales")
                                              .Field<&Self::maxScales>("maxScales")
                                              .Field<&Self::fruits>("fruits")
                                              .Field<&Self::animated>("animated")
                                              .Field<&Self::matIndexes>("matIndexes")
                                              .Field<&Self::isExploded>("isExploded")
                                              .Field<&Self::onExplode>("onExplode")
                                              .Field<&Self::onExplodeReset>("onExplodeReset")
                                              .Field<&Self::items>("items")
                                              .Method<&Self::Grow>("Grow")
                                              .Method<&Self::DropFruits>("DropFruits")
                                              .Method<&Self::DropItems>("DropItems")
                                              .Method<&Self::SlideExplode>("SlideExplode", "collider")
                                              .Method<&Self::ResetAfter>("ResetAfter", "seconds");
    return info;
}

void TreeController::OnWake() {
    const engine::Ref<engine::Collider> trigger = GetObject().Get<engine::Collider>();
    if (!trigger) return;
    using Visitor = engine::Ref<engine::Collider>;
    Listen(trigger->onEntered, [this](const Visitor& visitor) { visitors_.push_back(visitor); });
    Listen(trigger->onLeft, [this](const Visitor& visitor) {
        // Compares ids and removes every match, so a visitor that was entered twice does not
        // remain.
        std::erase_if(visitors_, [&](const Visitor& each) { return each.InstanceId() == visitor.InstanceId(); });
    });
}

/// Starts the routine here, not in OnWake, because routines end when a relevance cone deactivates the tree.
void TreeController::OnEnabled() {
    // A second routine beside a running one would make the leaves drift twice as fast.
    if (animated && drift_.IsDone()) drift_ = StartRoutine(AnimateLeafs());
}

void TreeController::OnStart() {
    Listen(onExplodeReset, [this] { isExploded = false; });
}

/// Checks this in each frame, because an animal may begin to slide when it is already beside the trunk.
void TreeController::OnUpdate() {
    if (isExploded) return;
    const auto sliding = std::ranges::find_if(visitors_, IsSliding);
    // SlideExplode takes its argument by value, so it keeps its own reference even if the list
    // changes while it runs.
    if (sliding != visitors_.end()) SlideExplode(*sliding);
}

engine::Routine TreeController::AnimateLeafs() {
    const engine::Ref<engine::Renderer> renderer = GetObject().Get<engine::Renderer>();
    // Without a chosen index, the second material drifts if there is one, otherwise the first. The
    // choice is stored, so a restarted routine finds it again.
    if (renderer && matIndexes.empty()) matIndexes.push_back(renderer->materials.size() >= 2 ? 1 : 0);
    IRandom& dice = GetEngine().Get<engine::Dice>();
    while (renderer) {
        for (const int32_t index : matIndexes) {
            // Indexes without a material are skipped in each frame, not removed, so they take
            // effect once a material is there.
            if (index < 0 || !renderer->ShownMaterial(index)) continue;
            renderer->OwnMaterial(index).mainTextureOffset.x +=
                static_cast<float>(dice.NextDouble()) * longestLeafDrift;
        }
        // Has to stay outside the inner loop: if no index were usable, the outer loop would
        // otherwise never give up control.
        co_await engine::NextFrame();
    }
}

// Requests one more step. While a step is running, this only raises plannedScales_, and the
// running routine carries on to the new goal. If growth was interrupted at 1 of 2 planned steps,
// both counts become 2 first, and the new step is the third. Nothing happens at maxScales or on an
// inactive tree.
void TreeController::Grow() {
    EngineConsole::Log("Grow Called!");
    // An interrupted step counts too, because another full step could lead beyond the largest size.
    if (growth_.IsDone()) plannedScales_ = currentScales = std::max(currentScales, plannedScales_);
    if (plannedScales_ >= maxScales || !GetObject().IsActive()) return;
    ++plannedScales_;
    if (growth_.IsDone()) growth_ = StartRoutine(GrowAsPlanned());
}

engine::Routine TreeController::GrowAsPlanned() {
    // Reads plannedScales_ again after each step, which is how calls to Grow during growth are
    // included. ScaleToOverTime raises currentScales, and without that the loop would not end.
    // Each target is computed from the scale at the start of its step.
    while (currentScales < plannedScales_)
        co_await StartRoutine(
            ScaleToOverTime(GetObject(), GetTransform().LocalScale() * scaleMultiplier, growthSeconds));
}

// The parameters are values, not references, because a routine outlives the expression that starts
// it and keeps its own copies between frames.
engine::Routine TreeController::ScaleToOverTime(engine::Ref<engine::SceneObject> objectToScale, Vector3 scaleTo,
                                                float seconds) {
    if (!objectToScale) co_return;
    const Vector3 start = objectToScale->GetTransform().LocalScale();
    // The object is checked again after each wait, because it may be destroyed between frames.
    for (Motion motion(seconds); objectToScale && !motion.IsOver();) {
        objectToScale->GetTransform().SetLocalScale(glm::mix(start, scaleTo, motion.Share()));
        motion.Advance(GetEngine().clock.DeltaTime());
        co_await engine::EndOfFrame();
    }
    ++currentScales;
}

void TreeController::DropFruits() {
    EngineConsole::Log("Drop fruits Called!");
    Show(fruits, true);
}

void TreeController::DropItems() {
    const GvlItem* const row = ChooseDrop(items, GetEngine().Get<engine::Dice>());
    // No row means that nothing is dropped this time.
    if (!row) return;
    EngineConsole::Log(Format("setting amount: {0} | {1}", row->minAmount, row->maxAmount));
    MakeDrop(*row, GetTransform().Position() + Vector3(0, 1, 0));
}

void TreeController::SlideExplode(engine::Ref<engine::Collider> collider) {
    // This can also be called by name with any collider, so it repeats the checks that OnUpdate
    // has already made. The log line below therefore appears for animals that do not slide, too.
    if (isExploded || !collider || !collider->GetObject().Get<engine::AnimalController>()) return;
    EngineConsole::Log("Trying tree explode");
    if (!IsSliding(collider)) return;
    onExplode.Raise();
    // Stops the search in OnUpdate and refuses further explosions until the reset.
    isExploded = true;
}

void TreeController::ResetAfter(float seconds) { StartRoutine(RaiseReset(seconds)); }

engine::Routine TreeController::RaiseReset(float seconds) {
    co_await engine::Seconds(seconds);
    // Raises the event instead of clearing isExploded directly. The listener from OnStart clears
    // it, and other listeners learn of the reset at the same time.
    onExplodeReset.Raise();
}

}  // namespace tessary::game
