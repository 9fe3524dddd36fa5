/*
 * Adapts a creature to its level: Apply renews the label, then scales Health, Mana and received
 * damage, then the weapons, and logs all factors in one line. The first scaling of each value
 * remembers it as the base, and later ones start from that base again. Apply can therefore run at
 * each change of level without the factors piling up.
 */
#include "game/creatures/level_scaling.h"

#include "foundation/fixed_text.h"
#include "game/creatures/grovlin_controller.h"
#include "game/creatures/telling.h"
#include "game/find.h"
#include "packages/animals/attack_trigger.h"
#include "packages/animals/thrower.h"

namespace tessary::game {
namespace {

constexpr std::string_view internalsOfCreature = "Internal Components";

/// Returns the scaled base. The first call sets the base to the value.
float Scaled(std::optional<float>& base, float value, float factor) {
    // With a base of 100, a factor of 1.5 gives 150. At the next level the call passes 150, but
    // the base is still 100, so a factor of 2 gives 200 and not 300.
    if (!base) base = value;
    return *base * factor;
}

std::string FactorText(std::string_view what, float factor) { return Format("{0} x{1}", what, ToFixed(factor, 2)); }

}  // namespace

void LevelScaling::Apply() {
    UpdateLevelText();
    std::vector<std::string> changes;
    ScaleStats(changes);
    ScaleWeapons(changes);
    Note("[{0}] Level {1} | Modified: {2}", creature_.Name(), creature_.level, Join(changes, ", "));
}

void LevelScaling::UpdateLevelText() const {
    SetText(ChildAt(ChildAt(creature_.GetObject(), internalsOfCreature), "Name/lvl"),
            Format("lvl. {0}", creature_.level));
}

void LevelScaling::ScaleStats(std::vector<std::string>& changes) {
    const float strength = StrengthAt(creature_.level), vulnerability = VulnerabilityAt(creature_.level);
    const auto scale = [&](std::string_view name, std::optional<float>& base, float& synced) {
        engine::Stat* const stat = creature_.FindStat(name);
        // Returns before a base is stored, so a stat that appears later is still recorded with its
        // own maximum.
        if (!stat) return;
        // The stat and the creature's field receive the same number and must stay equal.
        synced = stat->maximum = Scaled(base, stat->maximum, strength);
        stat->Change(engine::StatChange::Set, stat->value);  // because the new maximum may be lower than the value
        changes.push_back(FactorText(name, strength));
    };
    scale("Health", baseHealth_, creature_.maxHealth);
    scale("Mana", baseMana_, creature_.maxMana);
    // Damage received follows the vulnerability of the level, not the strength that scales
    // everything else.
    if (const auto damageable = FindAround<engine::Damageable>(creature_.GetObject())) {
        damageable->multiplier = Scaled(baseDamageMultiplier_, damageable->multiplier, vulnerability);
        changes.push_back(FactorText("Damage Received", vulnerability));
    }
}

void LevelScaling::ScaleWeapons(std::vector<std::string>& changes) {
    const engine::Ref<engine::SceneObject> internals = ChildAt(creature_.GetObject(), internalsOfCreature);
    if (!internals) return;
    const float strength = StrengthAt(creature_.level);

    // Inactive weapons are included, because one that is switched on later would otherwise deal
    // unscaled damage.
    const auto throwers = internals->GetAll<engine::Thrower>(engine::Where::Children, engine::Inactive::Include);
    for (const auto& thrower : throwers) {
        // try_emplace stores the multiplier only if the thrower is new; on later calls it returns
        // the first one.
        const float base = baseDamageMultipliers_.try_emplace(thrower, thrower->damageMultiplier).first->second;
        thrower->damageMultiplier = base * strength;
    }
    if (!throwers.empty()) changes.push_back(FactorText("Projectile Damage", strength));

    const auto triggers = internals->GetAll<engine::AttackTrigger>(engine::Where::Children, engine::Inactive::Include);
    for (const auto& trigger : triggers) {
        engine::StatModifier& blow = trigger->damage.modifier;
        // Writes the base range back before scaling. A blow of 10 to 20 becomes 20 to 40 at
        // strength 2, and at strength 3 it starts from 10 to 20 again and becomes 30 to 60.
        std::tie(blow.minimum, blow.maximum) =
            baseDamages_.try_emplace(trigger, blow.minimum, blow.maximum).first->second;
        blow.Scale(strength);
    }
    if (!triggers.empty()) changes.push_back(FactorText("Melee Damage", strength));
}

}  // namespace tessary::game
