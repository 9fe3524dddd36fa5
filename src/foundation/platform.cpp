#include "foundation/platform.h"

#include <cstdlib>

namespace tessary {
namespace {

namespace fs = std::filesystem;

fs::path UserDataFolder() {
    if (const char* data = std::getenv("XDG_DATA_HOME"); data && *data) return data;
    if (const char* home = std::getenv("HOME"); home && *home) return fs::path(home) / ".local/share";
    return fs::temp_directory_path();
}

/// Finds the content folder: beside the program or, if that was built inside the repository, in a parent folder.
fs::path FindContent(const fs::path& applicationPath) {
    std::error_code ignored;
    for (fs::path folder = applicationPath; folder.has_relative_path(); folder = folder.parent_path())
        if (fs::is_directory(folder / "content/settings", ignored)) return folder / "content";
    return applicationPath / "content";
}

}  // namespace

Platform::Platform()
    : persistentDataPath(UserDataFolder() / "grovlin"),
      applicationPath(fs::read_symlink("/proc/self/exe").parent_path()),
      contentPath(FindContent(applicationPath)) {}

Platform& Platform::Current() {
    static Platform& current = *new Platform;
    return current;
}

}  // namespace tessary
