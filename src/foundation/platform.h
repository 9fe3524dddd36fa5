#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "foundation/enums.h"

namespace tessary {

TESSARY_ENUM(RunningPlatform, int32_t, Player, Editor, WebGL, PlayStation, NintendoSwitch)

/// Describes the machine and the process that the program runs in. The members are plain values, which the main program
/// and tests may change. Main thread only.
struct Platform {
    static Platform& Current();

    RunningPlatform running = RunningPlatform::Player;
    bool isBatchMode = false;    ///< whether it runs without a window and a player; set by the program, if at all
    bool hasWebSocket = true;    ///< if false, the cloud client uses only HTTP
    bool isGameRunning = false;  ///< true from before the first scene wakes until the game ends
    int32_t targetFrameRate = 60;
    std::string engineVersion = "1.0.0";

    std::filesystem::path persistentDataPath;  ///< the user's own folder for this game; it may not exist yet
    std::filesystem::path applicationPath;     ///< the folder of the program
    std::filesystem::path contentPath;         ///< the read-only files of the game

    bool IsWebGL() const { return running == RunningPlatform::WebGL; }

private:
    Platform();
};

}  // namespace tessary
