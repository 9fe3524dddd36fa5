#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/component.h"
#include "engine/stored_event.h"
#include "foundation/enums.h"

/// Stats are the values of a creature that rise and fall, such as "Health".
namespace tessary {
class IRandom;
}
namespace tessary::engine {

TESSARY_ENUM(StatChange, int32_t, Set, Add, Subtract)

struct Stat {
    static const ClassInfo& Class();
    static constexpr int32_t Health = 1, Mana = 3;

    /// Changes the value, limited to the range from 0 to the maximum. Ignores not-a-number.
    void Change(StatChange change, float amount);
    float Normalized() const { return maximum > 0 ? value / maximum : 0; }

    int32_t id = 0;
    std::string name;
    float value = 100, maximum = 100;
    StoredEvent<float> onChanged;  ///< raised when the value has changed
};

struct StatModifier {
    static const ClassInfo& Class();

    /// Returns a random amount between the two, or the minimum if the maximum is not greater.
    float Roll(IRandom& random) const;
    void Scale(float factor) {
        minimum *= factor;
        maximum *= factor;
    }

    int32_t stat = Stat::Health;
    StatChange change = StatChange::Subtract;
    float minimum = 0, maximum = 0;
};

struct Stats : Component {
    static const ClassInfo& Class();

    /// Returns the stat with this name, or null.
    Stat* Find(std::string_view name);
    Stat* Find(int32_t id);
    /// Changes a stat. Does nothing if there is no such stat. This never kills the animal; only a hit does.
    void Apply(const StatModifier& modifier);

    std::vector<Stat> all;
};

}  // namespace tessary::engine
