/*
 * Displays the companion's battles, its experience and short notices to the player. SetBattleUI
 * and ClearBattleUI flip isBattle_, which also decides whether move banners appear and whether an
 * attack button cools down. AddStat writes the stat values that arrive, after StatNamed has set
 * the maximum, and passes those of the companion on to the bars of the screen. The level-up panel
 * and the spheres wait in sequences, which end with the sign-in at the latest.
 */
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "foundation/fixed_text.h"
#include "foundation/log/console.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/level.h"
#include "game/screen/motion.h"
#include "game/screen/move_banners.h"
#include "game/screen/notifications.h"
#include "game/trainer/dialogue_sync.h"
#include "game/trainer/flying_spheres.h"
#include "game/trainer/sign_in.h"
#include "game/trainer/trainer.h"
#include "game/trainer/trainer_camera.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/damageable.h"
#include "packages/animals/runtime_set.h"
#include "packages/dialogue/dialogue.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {

using engine::Ref;
using engine::SceneObject;

namespace {

// The synchronized object wins over the local one. The result is none only if both are missing or
// the local one alone was given as none.
Ref<SceneObject> CreatureMeant(const Ref<TessarySync>& sync, const Ref<SceneObject>& local) {
    return sync ? Ref(sync->GetObject()) : local;
}

/// Returns the stat with the maximum that the creature's level gives it, or null.
engine::Stat* StatNamed(const Ref<SceneObject>& creature, std::string_view name) {
    // Looking up a stat also writes to it. The maximum is taken from the creature each time,
    // because it changes with the level, and a share computed from an old maximum would be wrong.
    const Ref<engine::Stats> stats = PartOf<engine::Stats>(creature);
    const Ref<GrovlinController> brain = PartOf<GrovlinController>(creature);
    engine::Stat* const stat = stats ? stats->Find(name) : nullptr;
    if (stat && brain && name == "Health") stat->maximum = brain->maxHealth;
    if (stat && brain && name == "Mana") stat->maximum = brain->maxMana;
    return stat;
}

// Runs the slider from 1 down to 0 in five seconds of the game's clock. The objects can be
// destroyed while the routine sleeps, so the slider is tested after each frame and the button
// again at the end.
engine::Routine CoolDown(Ref<engine::Control> button, Ref<engine::Slider> slider) {
    if (button) button->isInteractable = false;
    slider->SetValue(1);
    slider->GetObject().SetActive(true);
    for (Motion wait(5); !wait.IsOver();) {
        co_await engine::NextFrame();
        if (!slider) co_return;
        wait.Advance(slider->GetEngine().clock.DeltaTime());
        slider->SetValue(1 - wait.Share());
    }
    slider->GetObject().SetActive(false);
    if (button) button->isInteractable = true;
}

}  // namespace

// Only the first call of a battle raises the event and moves the camera. Repeating that in each
// round would restart the camera's routine again and again.
void MPlayerController::SetBattleUI() {
    // A companion sends this in each round, and another trainer may have appeared since the last one.
    if (std::exchange(isBattle_, true)) return camera_->YieldToCamera();
    OnBattleStart.Raise();
    Notify("");  // because the line may say that there is nobody to attack
    RefreshUI();
    // Only the trainer's own client moves its camera, and without a companion there is nothing to
    // look at.
    if (companion && IsOwn()) camera_->SwitchCameraTarget(false, 0);
}

// May be called without a battle, as EndSequences does. Then no event is raised, but the rest
// still happens. With avoidEvents the battle ends silently. The camera stays four seconds longer,
// and SetBattleUI replaces that pending switch if the next battle starts earlier.
void MPlayerController::ClearBattleUI(bool avoidEvents) {
    if (std::exchange(isBattle_, false) && !avoidEvents) OnBattleEnd.Raise();
    RefreshUI();
    if (companion && IsOwn()) camera_->SwitchCameraTarget(true, 4);
}

// Sets a stat to an absolute value, so a repeated command does no harm. A creature without that
// stat is ignored, and a missing creature only leaves a warning.
void MPlayerController::AddStat(Ref<TessarySync> syncObj, const std::string& statName, float value,
                                ObjectRef localGvl) {
    const ObjectRef creature = CreatureMeant(syncObj, localGvl);
    if (!creature) return EngineConsole::Warning("[AddStat] Failed to find gvl object");
    engine::Stat* const stat = StatNamed(creature, statName);
    if (!stat) return;
    const bool isMana = statName == "Mana";
    const float before = stat->value;
    stat->Change(engine::StatChange::Set, value);
    // On a remote copy, the listeners are told even if the value stays as it was, for example
    // because only the maximum has changed.
    if (syncObj && !syncObj->HasStateAuthority() && stat->value == before) stat->onChanged.Raise(value);

    // Zero health takes a creature out of the set, and other values put it in. Mana must not count
    // here, because a creature that has used it up still fights. The companion is never added,
    // because the set holds the foes.
    if (statSet && !isMana && value == 0) statSet->Remove(creature);
    if (statSet && !isMana && value != 0 && creature != companion) statSet->Add(creature);
    // The screen follows only a companion that was named by its synchronized object.
    // RefreshGrovlinStats raises the same events without a command.
    if (syncObj && creature == companion) (isMana ? UIMPEvent : UIHealthEvent).Raise(stat->Normalized());
}

void MPlayerController::RemoveStat(Ref<TessarySync> syncObj, const std::string&, float, ObjectRef localGvl) {
    if (const ObjectRef creature = CreatureMeant(syncObj, localGvl))
        EngineConsole::Log(Format("remove gvl found: {0}", *creature));
}

// Reports both stats although no value has changed. Without a companion, or without one of the
// stats, StatNamed returns null and that bar keeps its state.
void MPlayerController::RefreshGrovlinStats() {
    if (const engine::Stat* health = StatNamed(companion, "Health")) UIHealthEvent.Raise(health->Normalized());
    if (const engine::Stat* mana = StatNamed(companion, "Mana")) UIMPEvent.Raise(mana->Normalized());
}

/// Shows a hit on a remote copy. Its Damageable is disabled and does not change Health, which AddStat sets.
void MPlayerController::NewDamageEvent(Ref<TessarySync> syncObj, float damage, bool isCritical) {
    // The peer with authority has already applied the hit itself, so it would count twice there.
    if (!syncObj || syncObj->HasStateAuthority()) return;
    EngineConsole::Log(Format("receiving damage event:{0}", damage));
    const Ref<engine::Damageable> victim = FindAround<engine::Damageable>(syncObj->GetObject());
    if (!victim) return;
    EngineConsole::Log(Format("applying damage event:{0}", damage));
    if (damageableSet) damageableSet->Add(victim->GetObject());
    victim->Receive(
        {.modifier = {engine::Stat::Health, engine::StatChange::Add, damage, damage}, .isCritical = isCritical});
}

// The level is derived from the total experience, but whether it is new is decided by the sender.
void MPlayerController::UpdateCompanionExp(int32_t exp, bool newLevel) {
    const int32_t level = LevelOf(exp);
    EngineConsole::Log(Format("[player] updating companion exp: {0} | {1}", exp, level));
    SetText(companionLevelText, ToText(level));
    if (expSlider) {
        const int64_t current = ExperienceOf(level), next = ExperienceOf(level + 1);
        EngineConsole::Log(Format("[player] currentLevelExp: {0} | nextLevelExp: {1}", current, next));
        // The share of the way from this level to the next. If this level began at 100 and the
        // next at 300, a total of 150 would give 50 / 200 = 0.25.
        const float progress = static_cast<float>(exp - current) / static_cast<float>(next - current);
        EngineConsole::Log(Format("[player] progress: {0}", progress));
        expSlider->SetValue(progress);
    }
    if (newLevel) ShowLevelUp(level);
    // Conditions of the story are checked again whenever the experience changes, not only at a new
    // level.
    if (const auto story = FindOne<GvlDialogueSync>(GetEngine())) story->ExecuteConditions();
}

void MPlayerController::ShowLevelUp(int32_t level) {
    SetText(ChildAt(levelUpPanel, "LevelUp_Badge/LevelUpBadge/Level Text"), ToText(level));
    // Each gain is base * factor * level. With the default bases, level 4 shows "+4.0 ATK", "+1.0
    // DEF", "+40.0 HP" and "+40.0 MP". The order must match the rows of the panel, which are found
    // by their index.
    const std::pair<double, std::string_view> gains[] = {{companionBaseAttack * 0.1, "ATK"},
                                                         {companionBaseDefense * 0.05, "DEF"},
                                                         {companionBaseHealth * 0.1, "HP"},
                                                         {companionBaseMana * 0.1, "MP"}};
    const ObjectRef list = ChildAt(levelUpPanel, "RewardItem");
    for (size_t i = 0; list && i < list->GetTransform().ChildCount(); ++i) {
        SceneObject& row = list->GetTransform().Child(i).GetObject();
        // The first four rows get a text. The fifth is shown or hidden, and further rows keep
        // their state.
        if (i < std::size(gains))
            SetText(ChildAt(row, "Text"), Format("+{0} {1}", ToFixed(gains[i].first * level, 1), gains[i].second));
        if (i == std::size(gains)) Show(row, level == 2);  // the new move
    }
    StartSequence(ShowLevelUpPanel());
}

engine::Routine MPlayerController::ShowLevelUpPanel() {
    co_await engine::Seconds(1);
    Show(levelUpPanel, false);  // restarts a panel that is still visible
    Show(levelUpPanel, true);
    RefreshGrovlinStats();  // because the maxima have grown
    PlaySound(GetObject(), "SFX/level-up");
}

void MPlayerController::SendFloatingSpheresToCompanionExpUI(Ref<TessarySync> from) {
    EngineConsole::Log("[player] sending floating spheres to companion exp ui");
    if (from) SendFloatingSpheresToCompanionExpUI(ObjectRef(from->GetObject()));
}

void MPlayerController::SendFloatingSpheresToCompanionExpUI(ObjectRef from) {
    // SendSpheres uses the object before its first wait, so none must not get that far.
    if (from) StartSequence(SendSpheres(from));
}

engine::Routine MPlayerController::SendSpheres(ObjectRef from) {
    // The place is kept, because the source, perhaps a beaten creature, can vanish during the
    // second of waiting. If it still exists then, its newer place is used.
    Vector3 place = from->GetTransform().Position();
    if (const auto animal = Animal()) animal->TurnToward(place - GetTransform().Position());
    co_await engine::Seconds(1);
    if (from) place = from->GetTransform().Position();
    spheres_->CreateTravelingSpheres(place, companionExpUI, 10);
    OnFloatingSpheresSent.Raise();
}

void MPlayerController::SendBattleMoveNotification(const std::string& type, const std::string& gvlName,
                                                   const std::string& moveName) {
    // A move that arrives after the end of the battle gets no banner.
    if (moveName.empty() || !isBattle_) return;
    EngineConsole::Log(
        ToValidUtf8(Format("[player] sending battle move notification: {0} | {1} | {2}", type, gvlName, moveName)));
    if (const auto banners = FindOne<BattleNotificationsManager>(GetEngine()))
        banners->ShowNotification(type, gvlName, moveName);
}

void MPlayerController::Notify(const std::string& text) {
    constexpr size_t longestLine = 50;  // because an alert is larger and stays longer
    // The size counts octets, not letters: 50 still make a line and 51 an alert. An empty text is
    // passed on too, which SetBattleUI uses to clear the line.
    if (text.size() > longestLine) return ShowAlert(text, 8);
    if (const auto lines = FindOne<Notifications>(GetEngine())) lines->Notify(text);
}

void MPlayerController::ShowAlert(std::string_view text, double seconds) const {
    engine::Dialogue& story = GetEngine().Get<engine::Dialogue>();
    // The text travels in a variable, not in the sequence itself, where a bracket or semicolon in
    // it would be read as part of the commands.
    story.Set("Alert", ToValidUtf8(text));
    story.PlaySequence(Format("ShowAlert({0})", seconds));
}

void MPlayerController::ShowTimeSlider(ObjectRef targetObject) {
    if (!targetObject) return EngineConsole::Log("ShowTimeSlider: Target object is null");
    const ObjectRef bar = ChildAt(targetObject, "Time Slider");
    if (!bar) return EngineConsole::Log("ShowTimeSlider: 'Time Slider' not found in " + targetObject->Name());
    const Ref<engine::Slider> slider = bar->Get<engine::Slider>();
    if (!slider)
        return EngineConsole::Log("ShowTimeSlider: Slider component not found on 'Time Slider' in " +
                                  targetObject->Name());
    // Not a sequence, because the end of a sign-in would stop it halfway and leave the button
    // disabled.
    StartRoutine(CoolDown(targetObject->Get<engine::Control>(), slider));
}

void MPlayerController::ShowTimeSliderInBattle(ObjectRef targetObject) {
    StartSequence(CoolDownInBattle(targetObject));
}

/// Waits for a battle, because only that shows that the companion has accepted the order.
engine::Routine MPlayerController::CoolDownInBattle(ObjectRef button) {
    constexpr double secondsForAnswer = 1;
    // Ends at once if a battle is already running, and otherwise after one second at the latest.
    co_await engine::Until([this, end = GetEngine().clock.Time() + secondsForAnswer] {
        return isBattle_ || GetEngine().clock.Time() >= end;
    });
    if (isBattle_) ShowTimeSlider(button);
}

}  // namespace tessary::game
