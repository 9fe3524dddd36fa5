#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/asset.h"
#include "engine/value_type.h"
#include "packages/dialogue/lua_value.h"

namespace tessary::engine {

struct Quest {
    static const ClassInfo& Class();

    std::string title;
    std::string description;  ///< for the tracker; may contain variables, like the text of a line
};

/// An asset that lists the initial variables of a story and its quests, which start as "Unassigned":
///
///     {"class": "OrvelEngine.DialogueDatabase", "variables": {"main.progress": 0, "PlayerName": ""},
///      "quests": [{"title": "First Steps", "description": "Bring the guide an apple"}]}
struct DialogueDatabase : Asset {
    static const ClassInfo& Class();

    struct Variables {
        void Load(const Json& json, const ContentReader& reader);
        void CopyFrom(const Variables& other, const ObjectMap&) { *this = other; }

        std::map<std::string, LuaValue> all;
    };

    Variables variables;
    std::vector<Quest> quests;
};

}  // namespace tessary::engine
