#pragma once

#include <span>
#include <string>
#include <string_view>

namespace tessary::game {

class Visitor;

/// A part of a new player's first day. It gives the line that tells of it, and throws when something does not come.
struct Chapter {
    std::string_view name;
    std::string (*play)(Visitor& visitor);
};

/// From the sign-in to the companion's return, in their order. Other players may be in the world meanwhile.
std::span<const Chapter> ChaptersOfTheFirstDay();

}  // namespace tessary::game
