/*
 * Reads whole files in blocks, and replaces them by writing a temporary file and renaming it over
 * the target. The replacement runs under a lock on the folder, in a fixed order: write and sync,
 * back up, rename. Fail takes its reason from errno, so call it right after the call that failed.
 */
#include "foundation/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "foundation/errors.h"

namespace tessary {
namespace {

[[noreturn]] void Fail(std::string_view action, const std::string& path) {
    const int error = errno;
    throw IOException(Format("Cannot {0} {1}: {2}", action, path, std::strerror(error)));
}

// Owns a file handle and closes it at the end of the scope. The handle is negative if opening
// failed, so callers must test it.
class Descriptor {
public:
    Descriptor(const std::string& path, int flags) : handle_(::open(path.c_str(), flags | O_CLOEXEC, 0600)) {}
    Descriptor(const Descriptor&) = delete;
    ~Descriptor() {
        if (handle_ >= 0) ::close(handle_);
    }
    operator int() const { return handle_; }

private:
    int handle_;
};

void WriteNewFile(const std::string& path, std::string_view content) {
    ::unlink(path.c_str());  // a file left behind by a crash may have other permissions
    // O_EXCL ensures that the file is created here, so the mode passed to open applies to it.
    const Descriptor file(path, O_WRONLY | O_CREAT | O_EXCL);
    if (file < 0) Fail("create", path);
    while (!content.empty()) {
        const ssize_t written = ::write(file, content.data(), content.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) Fail("write", path);
        // A write may take only a part: if 4 of 10 octets were written, the loop continues with
        // the other 6.
        content.remove_prefix(static_cast<size_t>(written));
    }
    // The content must be on the disk before the rename, or a crash could leave the final name
    // with incomplete data.
    if (::fsync(file) != 0) Fail("write", path);
}

void KeepBackup(const std::string& path) {
    const std::string backup = path + ".bak";
    // This also tests whether the file exists. A hard link shares the file's mode, so the backup
    // is restricted too.
    if (::chmod(path.c_str(), 0600) != 0) {
        if (errno == ENOENT) return;  // there is no previous content
        Fail("protect", path);
    }
    ::unlink(backup.c_str());
    // Both names now refer to the old content. The later rename replaces only the original name,
    // so the backup keeps it.
    if (::link(path.c_str(), backup.c_str()) == 0) return;
    std::error_code error;  // not every file system has hard links
    std::filesystem::copy_file(path, backup, error);
    if (error) throw IOException(Format("Cannot create {0}: {1}", backup, error.message()));
}

}  // namespace

std::string ReadFile(const std::filesystem::path& path) {
    std::optional<std::string> content = ReadFileIfExists(path);
    if (!content) Fail("open", path);
    return *std::move(content);
}

std::optional<std::string> ReadFileIfExists(const std::filesystem::path& path) {
    const Descriptor file(path, O_RDONLY);
    if (file < 0 && errno == ENOENT) return {};
    if (file < 0) Fail("open", path);
    std::string content;
    char buffer[16384];
    // Zero means the end of the file. A failure is -1, which enters the body and is handled there.
    while (const ssize_t count = ::read(file, buffer, sizeof buffer)) {
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) Fail("read", path);
        content.append(buffer, static_cast<size_t>(count));
    }
    return content;
}

void ReplaceFile(const std::filesystem::path& path, std::string_view content, bool keepBackup) {
    // The temporary file lies in the target's folder because a rename cannot cross file systems.
    const std::string temporary = path.string() + ".tmp";
    // Several clients on one machine may save at the same time, and they share the temporary file.
    const Descriptor folder(path.has_parent_path() ? path.parent_path() : ".", O_RDONLY | O_DIRECTORY);
    ::flock(folder, LOCK_EX);

    WriteNewFile(temporary, content);
    if (keepBackup) KeepBackup(path);
    if (::rename(temporary.c_str(), path.c_str()) != 0) Fail("replace", path);
    ::fsync(folder);
}

}  // namespace tessary
