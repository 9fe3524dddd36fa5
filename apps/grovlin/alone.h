#pragma once

#include <filesystem>

namespace tessary::game {

/// Plays the whole game loop in this process, as fast as possible, and prints a report with measurements. The report
/// and the pictures are saved in the folder; without a folder nothing is drawn. The player then plays on until the
/// game has lasted `minutes`. Throws, naming the chapter, if a chapter does not complete or a warning is logged.
void PlayAlone(const std::filesystem::path& pictures, double minutes, uint64_t seed);

}  // namespace tessary::game
