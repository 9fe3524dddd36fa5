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

/// Two honest players play for half a minute on the real game server and keep a ledger, while cheats do their worst.
/// The same game without cheats is the baseline for the times.
CheatedGameResult PlayCheatedGame(uint32_t seed, uint32_t cheatCount = 1);

}  // namespace tessary::game
