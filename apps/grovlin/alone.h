#pragma once

#include <filesystem>

namespace tessary::game {

/// Plays the whole loop in this process, as fast as the machine can, and tells it with its figures. Lines and pictures
/// go into the folder; without one nothing is drawn. Then the player goes on fighting until the game has lasted so
/// many minutes. Throws, with the name of the chapter, when one does not come or the log has a warning.
void PlayAlone(const std::filesystem::path& pictures, double minutes, uint64_t seed);

}  // namespace tessary::game
