/*
 * Opens the lock file anew for each object and takes flock on that handle. Because the lock
 * belongs to the opened handle, two objects in one process exclude each other, and closing it
 * releases the lock.
 */
#include "foundation/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "foundation/errors.h"

namespace tessary {

FileLock::FileLock(const std::filesystem::path& path, bool waits) {
    std::error_code folderError;
    std::filesystem::create_directories(path.parent_path(), folderError);
    handle_ = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (handle_ >= 0) {
        do isHeld_ = ::flock(handle_, waits ? LOCK_EX : LOCK_EX | LOCK_NB) == 0;
        while (!isHeld_ && errno == EINTR);
        // A lock held elsewhere is no failure here: isHeld_ stays false and TryTake turns that
        // into null.
        if (isHeld_ || errno == EWOULDBLOCK) return;
    }
    // The error is read before close, which may change errno.
    const int error = folderError ? folderError.value() : errno;
    if (handle_ >= 0) ::close(handle_);
    throw IOException(Format("Cannot lock {0}: {1}", path.string(), std::strerror(error)));
}

FileLock::~FileLock() { ::close(handle_); }

std::unique_ptr<FileLock> FileLock::TryTake(const std::filesystem::path& path) {
    std::unique_ptr<FileLock> lock(new FileLock(path, false));
    return lock->isHeld_ ? std::move(lock) : nullptr;
}

}  // namespace tessary
