/*
 * Applies a hit to a creature: Receive rolls the amount, records it, raises the events, changes
 * the stat and then lets the animal die or flinch. The events come before the change, so their
 * listeners still see the old stat. Exceptions from these steps are reported and do not stop the
 * rest.
 */
#include "packages/animals/damageable.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine/guarded_call.h"
#include "packages/animals/animal_controller.h"
#include "packages/dice.h"

namespace tessary::engine {
namespace {

/// Runs one step of a hit. A failing listener must not make the creature invulnerable.
template <class Work>
void DespiteListeners(const Damageable& damageable, Work work) {
    try {
        work();
    } catch (...) {
        ReportFailure(damageable, "Receive");
    }
}

void Flinch(AnimalController& animal, const std::string& reaction) {
    const AnimalMode* const hurt = animal.FindMode(AnimalMode::Hurt);
    // Both fighters attack in the same rhythm. If a hit interrupted an attack, one of them would never land one.
    if (!hurt || animal.IsAttacking()) return;
    const auto named = std::ranges::find(hurt->abilities, reaction, &AnimalAbility::name);
    // An unknown reaction becomes -1, with which ActivateMode plays the first ability.
    animal.ActivateMode(hurt->id, named == hurt->abilities.end() ? -1 : named->id);
}

}  // namespace

const ClassInfo& Damage::Class() {
    static const ClassInfo info = Describe<Damage>("OrvelEngine.Damage")
                                      .Field<&Damage::modifier>("modifier")
                                      .Field<&Damage::direction>("direction")
                                      .Field<&Damage::damager>("damager")
                                      .Field<&Damage::isCritical>("isCritical")
                                      .Field<&Damage::isReacting>("isReacting")
                                      .Field<&Damage::isPure>("isPure")
                                      .Field<&Damage::reaction>("reaction")
                                      .Field<&Damage::element>("element");
    return info;
}

const ClassInfo& Damageable::Class() {
    static const ClassInfo info = Describe<Damageable, Component>("OrvelEngine.Damageable")
                                      .Field<&Damageable::multiplier>("multiplier")
                                      .Field<&Damageable::onHit>("onHit")
                                      .Field<&Damageable::onReceived>("onReceived");
    return info;
}

void Damageable::Receive(const Damage& damage) {
    const Ref<AnimalController> animal = GetObject().Get<AnimalController>(Where::Parents, Inactive::Include);
    const Ref<Stats> stats = GetObject().Get<Stats>(Where::Parents, Inactive::Include);
    if (animal && animal->IsDead()) return;

    // A negative roll counts as 0, so that a hit cannot turn into its opposite.
    const float rolled = std::max(0.0f, damage.modifier.Roll(GetEngine().Get<Dice>()));
    // A roll of 12 with a multiplier of 0.5 gives 6, or 12 if the damage is pure. Stored before
    // the events, so that listeners can read it.
    const float amount = lastAmount = std::max(0.0f, rolled * (damage.isPure ? 1 : multiplier));
    wasLastCritical = damage.isCritical;
    lastDamager = damage.damager;
    DespiteListeners(*this, [&] { onHit.Raise(damage.damager); });
    DespiteListeners(*this, [&] { onReceived.Raise(amount); });

    // While this component is disabled, the stat stays as it is, but the events are still raised
    // and the animal can still flinch.
    Stat* const stat = stats && IsEnabled() ? stats->Find(damage.modifier.stat) : nullptr;
    if (stat) DespiteListeners(*this, [&] { stat->Change(damage.modifier.change, amount); });
    if (!animal) return;
    // The value is read after the change, and only a hit on health can kill here. If a listener
    // has already killed the animal, Die returns at once, and so does ActivateMode in a flinch.
    if (stats && stat && stat->id == Stat::Health && stat->value <= 0) return animal->Die();
    if (damage.isReacting) Flinch(*animal, damage.reaction);
}

}  // namespace tessary::engine
