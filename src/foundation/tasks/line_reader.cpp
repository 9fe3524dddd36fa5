/*
 * Turns the octets of a pipe into calls of onLine_. Read takes one chunk and passes it to Split,
 * which reports each finished line and keeps the rest in line_ until more input or Flush completes
 * it. The end of the pipe is seen only after every write end is closed, so the owner must call
 * CloseWriteEnd once a child has its copy.
 */
#include "foundation/tasks/line_reader.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "foundation/errors.h"
#include "foundation/log/unhandled.h"

namespace tessary {

LineReader::LineReader(std::function<void(std::string_view line)> onLine) : onLine_(std::move(onLine)) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw IOException(Format("No pipe: {0}", std::strerror(errno)));
    readEnd_ = ends[0];
    writeEnd_ = ends[1];
}

LineReader::~LineReader() {
    close(readEnd_);
    CloseWriteEnd();
}

void LineReader::CloseWriteEnd() {
    if (writeEnd_ >= 0) close(std::exchange(writeEnd_, -1));
}

size_t LineReader::Available() const {
    int count = 0;
    return ioctl(readEnd_, FIONREAD, &count) == 0 ? count : 0;
}

bool LineReader::Read(size_t most) {
    char buffer[4096];
    const ssize_t count = read(readEnd_, buffer, std::min(most, sizeof buffer));
    // An interrupted read counts as success, so that the caller tries again. Other errors look
    // like the end.
    if (count < 0) return errno == EINTR;
    Split({buffer, static_cast<size_t>(count)});
    return count > 0;
}

void LineReader::Split(std::string_view text) {
    // Skip the second half of a line break that was split.
    if (endedWithReturn_ && text.starts_with('\n')) text.remove_prefix(1);
    endedWithReturn_ = text.ends_with('\r');
    for (size_t end; (end = text.find_first_of("\r\n")) != std::string_view::npos;) {
        line_ += text.substr(0, end);
        Report();
        // "a\r\nb" reports "a", skips two octets and leaves "b" in line_.
        text.remove_prefix(end + (text.substr(end).starts_with("\r\n") ? 2 : 1));
    }
    line_ += text;
}

void LineReader::Flush() {
    if (!line_.empty()) Report();
}

void LineReader::Report() {
    if (onLine_) GuardedCall("LineReader", [this] { onLine_(line_); });
    line_.clear();
}

}  // namespace tessary
