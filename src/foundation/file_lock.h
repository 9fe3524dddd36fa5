#pragma once

#include <filesystem>
#include <memory>

namespace tessary {

/// An exclusive lock on a lock file. It excludes other processes as well as other FileLocks in this process, and the
/// operating system releases it if the process dies. The file and its folder are created if needed. Failures throw
/// IOException.
class FileLock {
public:
    /// Waits until the lock is free, and takes it.
    explicit FileLock(const std::filesystem::path& path) : FileLock(path, true) {}
    /// Returns null if the lock is already held.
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
