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
    bool isBatchMode = false;    ///< no window, no player
    bool hasWebSocket = true;    ///< without it the cloud is reached over HTTP alone
    bool isGameRunning = false;  ///< from before the first scene wakes until the end
    int32_t targetFrameRate = 60;
    std::string engineVersion = "1.0.0";

    std::filesystem::path persistentDataPath;  ///< the user's own folder for this game; it may not exist yet
    std::filesystem::path applicationPath;     ///< the folder of the program
    std::filesystem::path contentPath;         ///< the files that come with the game, read only

    bool IsWebGL() const { return running == RunningPlatform::WebGL; }

private:
    Platform();
};

}  // namespace tessary
