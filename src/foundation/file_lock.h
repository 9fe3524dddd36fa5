#pragma once

#include <filesystem>
#include <memory>

namespace tessary {

/// Keeps other processes, and other holders in this one, away from whatever a small file of its own stands for. The
/// system lets go of it when the process dies. File and folder are made when needed; failures are IOExceptions.
class FileLock {
public:
    /// Waits until it is free.
    explicit FileLock(const std::filesystem::path& path) : FileLock(path, true) {}
    /// Null when somebody holds it.
    static std::unique_ptr<FileLock> TryTake(const std::filesystem::path& path);

    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;
    ~FileLock();

private:
    FileLock(const std::filesystem::path& path, bool waits);

    int handle_;
    bool isHeld_ = false;
};

}  // namespace tessary
