#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/asset.h"

/// A conversation is an asset made of lines and responses. Conditions are Lua expressions, and an empty one is true.
/// Scripts are Lua chunks. In a text, "[var=PlayerName]" is replaced by the value of that variable.
namespace tessary::engine {

struct Sprite;

/// An answer that the player can choose while its condition is true.
struct Response {
    static const ClassInfo& Class();

    std::string text, condition, script;
    std::string next;  ///< the name of the next line; if empty, the conversation ends
};

struct Line {
    static const ClassInfo& Class();

    std::string name = "start";  ///< if several lines share a name, the first whose condition is true is spoken
    std::string text, condition, script;
    std::string sequence;  ///< commands that have not run when the line ends are dropped
    std::vector<Response> responses;
    std::string next;  ///< the next line if there is no response to choose
};

/// A conversation starts with the line "start".
struct Conversation : Asset {
    static const ClassInfo& Class();
    /// Throws if a "next" names a line that does not exist.
    void OnAfterDeserialize();

    std::string speaker;
    Ref<Sprite> portrait;
    std::vector<Line> lines;
};

}  // namespace tessary::engine
