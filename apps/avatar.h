/*
 * Translates between a walker as a program sees him and the replicated records that carry him. For
 * sending, a name and a place become component records stamped with a simulation frame, and a text
 * becomes a command. On receipt, a crowd folds the changes of each entity into a table keyed by
 * that entity, and a command is turned back into text. Both directions use the same field handles,
 * so they agree on which component and field hold what.
 */
#pragma once

#include <cmath>
#include <optional>
#include <string>
#include <vector>

#include "core/component_changes.h"
#include "core/entity_map.h"
#include "foundation/settings/development_settings.h"
#include "schema/definition.h"
#include "schema/registry.h"

/// The walkers of the small programs: an entity with a name and a place, and a greeting as its one command.
namespace tessary::avatar {

inline constexpr auto place = FindField<Vector3>("WorldPosition", "value");
inline constexpr auto name = FindField<std::string_view>("GenericFieldString0", "name");
inline constexpr auto method = FindArgument<std::string_view>("GenericCommand", "name");
inline constexpr auto data = FindArgument<Octets>("GenericCommand", "commandData");

inline ComponentRecord Position(const Vector3& where, AbsoluteSimulationFrame frame) {
    ComponentRecord record(FindComponent("WorldPosition"));
    record.Set(place, where, frame);
    return record;
}

inline std::vector<ComponentRecord> Records(std::string_view who, const Vector3& where, AbsoluteSimulationFrame frame) {
    std::vector<ComponentRecord> records;
    records.push_back(Position(where, frame));
    // emplace_back returns the element inside the vector, so the name is set on the stored record
    // and not on a copy.
    records.emplace_back(FindComponent("GenericFieldString0")).Set(name, who, frame);
    return records;
}

inline CommandRecord Greeting(std::string_view text) {
    CommandRecord command(FindCommand("GenericCommand"));
    command.Set(method, "Greet");
    command.Set(data, Octets(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
    return command;
}
inline std::optional<std::string> ReadGreeting(const CommandRecord& command) {
    // The type is compared by address and comes first, so `method` is read only from a command
    // that has this argument.
    if (&command.Type() != &FindCommand("GenericCommand") || command.Get(method) != "Greet") return {};
    const Octets text = command.Get(data);
    // The bytes are whatever the sender put into the command, so they are made valid UTF-8 before
    // they count as text.
    return ToValidUtf8({reinterpret_cast<const char*>(text.data()), text.size()});
}

struct Avatar {
    std::string name;
    Vector3 place{};
    std::string ToString() const {
        // Rounds to one decimal: 1.26 becomes 12.6, then 13, then 1.3. The height, y, is left out
        // of the text.
        const auto tenths = [](float value) { return std::round(value * 10) / 10; };
        return Format("{0} at ({1}, {2})", name, tenths(place.x), tenths(place.z));
    }
};

/// The other walkers, as far as one of them has heard.
class Crowd {
public:
    void Read(Entity entity, const ComponentChanges& changes) {
        const ComponentRecord* named = changes.Find(FindComponent("GenericFieldString0").id);
        // An entity enters the table only with a change that has its name. After that, a change
        // may bring the name, the place or both, and whatever it lacks keeps its last value.
        if (!named && !avatars_.Contains(entity)) return;  // something else
        Avatar& avatar = avatars_[entity];
        if (named) avatar.name = ToValidUtf8(named->Get(name));
        if (const ComponentRecord* moved = changes.Find(FindComponent("WorldPosition").id))
            avatar.place = moved->Get(place);
    }
    void Remove(Entity entity) { avatars_.Remove(entity); }
    const Avatar* Find(Entity entity) const { return avatars_.Find(entity); }
    template <class Visit>
    void ForEach(Visit visit) const {
        for (const auto& [entity, avatar] : avatars_) visit(avatar);
    }

private:
    EntityMap<Avatar> avatars_;
};

}  // namespace tessary::avatar
