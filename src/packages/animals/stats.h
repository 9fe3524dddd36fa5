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

    /// The value stays within 0 and the maximum; not-a-number changes nothing.
    void Change(StatChange change, float amount);
    float Normalized() const { return maximum > 0 ? value / maximum : 0; }

    int32_t id = 0;
    std::string name;
    float value = 100, maximum = 100;
    StoredEvent<float> onChanged;  ///< to another value
};

struct StatModifier {
    static const ClassInfo& Class();

    /// An amount between the two; the minimum when the maximum is not above it.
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

    /// Null for none.
    Stat* Find(std::string_view name);
    Stat* Find(int32_t id);
    /// Nothing for a stat that is not there. This never kills the animal; only a hit does.
    void Apply(const StatModifier& modifier);

    std::vector<Stat> all;
};

}  // namespace tessary::engine
