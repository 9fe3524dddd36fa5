#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/asset.h"

/// A conversation is an asset made of lines and responses. Conditions are Lua expressions, and an empty one is true.
/// Scripts are Lua chunks. In a text, "[var=PlayerName]" is replaced by the value of that variable.
namespace tessary::engine {

struct Sprite;

/// What the player can answer, while its condition holds.
struct Response {
    static const ClassInfo& Class();

    std::string text, condition, script;
    std::string next;  ///< the name of a line; empty ends the conversation
};

struct Line {
    static const ClassInfo& Class();

    std::string name = "start";  ///< of lines with the same name, the first is spoken whose condition holds
    std::string text, condition, script;
    std::string sequence;  ///< what of it has not run when the line is left never does
    std::vector<Response> responses;
    std::string next;  ///< where it goes on when there is no response to give
};

/// Begins with the line "start".
struct Conversation : Asset {
    static const ClassInfo& Class();
    /// Refuses a "next" that names no line.
    void OnAfterDeserialize();

    std::string speaker;
    Ref<Sprite> portrait;
    std::vector<Line> lines;
};

}  // namespace tessary::engine
