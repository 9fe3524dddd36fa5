#include "packages/dialogue/dialogue_database.h"

#include "engine/describe.h"

namespace tessary::engine {
namespace {

LuaValue ReadFirstValue(const std::string& name, const Json& json) {
    const auto read = [&](auto value) {
        ReadJson(json, value);
        return Canonical(value);
    };
    switch (GetToken(json)) {
        case JsonToken::Boolean:
            return read(false);
        case JsonToken::Integer:
            return read(int64_t{});
        case JsonToken::Float:
            return read(0.0);
        case JsonToken::String:
            return read(std::string());
        default:
            throw ContentException(Format("The variable \"{0}\" must be a boolean, a number or a string", name));
    }
}

}  // namespace

const ClassInfo& Quest::Class() {
    static const ClassInfo info =
        Describe<Quest>("OrvelEngine.Quest").Field<&Quest::title>("title").Field<&Quest::description>("description");
    return info;
}

const ClassInfo& DialogueDatabase::Class() {
    static const ClassInfo info = Describe<DialogueDatabase, Asset>("OrvelEngine.DialogueDatabase")
                                      .Field<&DialogueDatabase::variables>("variables")
                                      .Field<&DialogueDatabase::quests>("quests");
    return info;
}

void DialogueDatabase::Variables::Load(const Json& json, const ContentReader&) {
    ForEachMember(json,
                  [this](const std::string& name, const Json& first) { all[name] = ReadFirstValue(name, first); });
}

}  // namespace tessary::engine
