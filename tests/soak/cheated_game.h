#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tessary::game {

struct CheatedGameResult {
    std::vector<std::string> harms;  ///< one line for each kind of harm that the honest side has suffered
    double longestAnswer = 0;        ///< in seconds of game time
    double longestServerFrame = 0, longestPlayerFrame = 0;  ///< in seconds of CPU time
};

/// Two honest players play for half a minute on the real game server and keep a ledger, while a Cheat does its worst.
/// The same game without the cheat is the baseline for the times.
CheatedGameResult PlayCheatedGame(uint32_t seed, bool hasCheat = true);

}  // namespace tessary::game
