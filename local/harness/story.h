#pragma once

#include <span>
#include <string>
#include <string_view>

namespace tessary::game {

class ScriptedPlayer;

/// One chapter of a new player's first day. `play` returns a line that describes what happened, and throws if an
/// expected event does not occur.
struct Chapter {
    std::string_view name;
    std::string (*play)(ScriptedPlayer& player);
};

/// Returns the chapters in order, from the sign-in to the companion's return. Other players may be in the world too.
std::span<const Chapter> ChaptersOfTheFirstDay();

/// Does what a player would do next after the first day: a quest, some shopping or a fight. Returns a line about it.
std::string PlayOn(ScriptedPlayer& player);

}  // namespace tessary::game
