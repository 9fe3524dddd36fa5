/*
 * Changes numeric stats within their limits and reports real changes. Apply finds a stat by its
 * id, rolls an amount with the engine's dice and passes it to Change, which limits the result and
 * raises the event.
 */
#include "packages/animals/stats.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "packages/dice.h"

namespace tessary::engine {

const ClassInfo& Stat::Class() {
    static const ClassInfo info = Describe<Stat>("OrvelEngine.Stat")
                                      .Field<&Stat::id>("id")
                                      .Field<&Stat::name>("name")
                                      .Field<&Stat::value>("value")
                                      .Field<&Stat::maximum>("maximum")
                                      .Field<&Stat::onChanged>("onChanged");
    return info;
}

void Stat::Change(StatChange change, float amount) {
    const float wanted = change == StatChange::Set   ? amount
                         : change == StatChange::Add ? value + amount
                                                     : value - amount;
    // Not-a-number would pass through both min and max, and every later addition or subtraction
    // would keep it.
    if (std::isnan(wanted)) return;
    // The lower limit is applied last, so even a negative maximum gives 0. Subtracting 50 from 30
    // stores 0 and raises the event; subtracting again raises nothing.
    const float before = std::exchange(value, std::max(std::min(wanted, maximum), 0.0f));
    if (value != before) onChanged.Raise(value);
}

const ClassInfo& StatModifier::Class() {
    static const ClassInfo info = Describe<StatModifier>("OrvelEngine.StatModifier")
                                      .Field<&StatModifier::stat>("stat")
                                      .Field<&StatModifier::change>("change")
                                      .Field<&StatModifier::minimum>("minimum")
                                      .Field<&StatModifier::maximum>("maximum");
    return info;
}

float StatModifier::Roll(IRandom& random) const {
    // From 10 to 20, a draw of 0.25 gives 12.5. A fixed amount draws no random number.
    return maximum > minimum ? minimum + (maximum - minimum) * static_cast<float>(random.NextDouble()) : minimum;
}

const ClassInfo& Stats::Class() {
    static const ClassInfo info = Describe<Stats, Component>("OrvelEngine.Stats").Field<&Stats::all>("all");
    return info;
}

Stat* Stats::Find(std::string_view name) {
    // The first match wins. The result points into the vector, so it must not be kept while stats
    // are added or removed.
    const auto found = std::ranges::find(all, name, &Stat::name);
    return found == all.end() ? nullptr : &*found;
}

Stat* Stats::Find(int32_t id) {
    const auto found = std::ranges::find(all, id, &Stat::id);
    return found == all.end() ? nullptr : &*found;
}

void Stats::Apply(const StatModifier& modifier) {
    if (Stat* const stat = Find(modifier.stat)) stat->Change(modifier.change, modifier.Roll(GetEngine().Get<Dice>()));
}

}  // namespace tessary::engine
