/*
 * Delivers log records to the engine console, the standard streams or a file. Callers enter
 * through BuiltInTarget::Log, which hands the record to the Write of the concrete target and
 * swallows whatever that throws. The file target holds a lock while it writes, and remembers
 * whether the file ends in an unfinished line, so that the next record can start on a line of its
 * own.
 */
#include "foundation/log/log_targets.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "foundation/errors.h"
#include "foundation/log/log_format.h"
#include "foundation/log/write_line.h"

namespace tessary {

void BuiltInTarget::Log(LogLevel level, std::string_view message, LogArgs args, const Logger& logger) {
    try {
        Write(level, message, args, logger);
    } catch (...) {
        // Ignored, because logging must not throw.
    }
}

void OrvelConsoleTarget::Write(LogLevel level, std::string_view message, LogArgs args, const Logger& logger) {
    const auto isObject = [](const LogArg& arg) { return arg.value.GetKind() == LogValue::Kind::Context; };
    const auto object = std::find_if(args.begin(), args.end(), isObject);
    // Without an engine object among the arguments, the entry gets an empty context.
    const LogContext context = object != args.end() ? object->value.Context() : LogContext();

    std::string line;
    LogFormatter::AppendTimestamp(line);
    line += ' ';
    LogFormatter::AppendPrefix(line, logger.UseWatermark(), logger.Source());
    line += ": ";
    line += message;
    line += ' ';
    logger.AppendPrefixArgs(line);
    LogFormatter::AppendArgs(line, args, '\t');

    // Levels above Error count as errors too, and those below Warning become plain entries, the
    // only ones that can carry a stack trace.
    const auto type = level >= LogLevel::Error     ? ConsoleEntryType::Error
                      : level == LogLevel::Warning ? ConsoleEntryType::Warning
                                                   : ConsoleEntryType::Log;
    EngineConsole::Write({type, line, context, type == ConsoleEntryType::Log && logStackTrace_, true});
}

void ConsoleTarget::Write(LogLevel level, std::string_view message, LogArgs args, const Logger& logger) {
    WriteLine(level == LogLevel::Error ? stderr : stdout, LogFormatter::BuildDefaultLog(level, message, args, logger));
}

FileTarget::FileTarget(const std::string& path) {
    const std::filesystem::path folder = std::filesystem::path(path).parent_path();
    std::error_code ignored;  // opening the file reports the error
    if (!folder.empty()) std::filesystem::create_directories(folder, ignored);
    // Readable only for its owner, because the log can contain the players' addresses.
    file_ = ::open(path.c_str(), O_RDWR | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
    if (file_ < 0) throw IOException(Format("Cannot open the log file {0}: {1}", path, std::strerror(errno)));

    // A process killed while writing can leave a partial last line. An empty file, or one whose
    // last byte can't be read, counts as whole.
    char last = '\n';
    const off_t size = ::lseek(file_, 0, SEEK_END);
    isLineTorn_ = size > 0 && ::pread(file_, &last, 1, size - 1) == 1 && last != '\n';
}

FileTarget::~FileTarget() { ::close(file_); }

void FileTarget::Write(LogLevel level, std::string_view message, LogArgs args, const Logger& logger) {
    // Formatting happens before the lock is taken, so threads wait for each other only during the
    // write.
    std::string line = JsonLogFormatter::Format(level, message, args, logger.Source());
    const std::lock_guard guard(lock_);
    // The extra newline ends the fragment, which would otherwise merge with this record into one
    // unreadable line.
    if (isLineTorn_) line.insert(0, 1, '\n');
    for (std::string_view rest = line; !rest.empty();) {
        const ssize_t written = ::write(file_, rest.data(), rest.size());
        // A signal interrupted the call before any byte was written, so the same bytes are tried
        // again.
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) {  // the disk is full
            // If 40 of 100 bytes were written, 60 remain and the file now ends inside a line. If
            // none were written, the earlier state still holds.
            isLineTorn_ = isLineTorn_ || rest.size() < line.size();
            return;
        }
        // The system may accept only part of the data; the loop goes on with the remainder.
        rest.remove_prefix(static_cast<size_t>(written));
    }
    isLineTorn_ = false;
}

}  // namespace tessary
