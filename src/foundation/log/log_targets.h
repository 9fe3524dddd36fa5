#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "foundation/log/log.h"

/// The built-in destinations for log records. Log installs the engine console and, if configured, the log file. A host
/// may add other targets.
namespace tessary {

/// The base class of the built-in targets. Their level may change while other threads log, and they never throw.
class BuiltInTarget : public ILogTarget {
public:
    LogLevel Level() const final { return level_.load(std::memory_order_relaxed); }
    void SetLevel(LogLevel level) final { level_.store(level, std::memory_order_relaxed); }
    void Log(LogLevel level, std::string_view message, LogArgs args, const Logger& logger) final;

private:
    virtual void Write(LogLevel level, std::string_view message, LogArgs args, const Logger& logger) = 0;
    std::atomic<LogLevel> level_{LogLevel::Trace};
};

/// Writes to the engine's console. The first engine object among the arguments is the entry's context.
class OrvelConsoleTarget final : public BuiltInTarget {
public:
    /// Whether records up to Info carry a stack trace.
    void SetLogStackTrace(bool logStackTrace) { logStackTrace_ = logStackTrace; }

private:
    void Write(LogLevel level, std::string_view message, LogArgs args, const Logger& logger) override;
    std::atomic<bool> logStackTrace_{false};
};

/// Writes plain lines to standard output, errors to standard error, for hosts without an engine.
class ConsoleTarget final : public BuiltInTarget {
    void Write(LogLevel level, std::string_view message, LogArgs args, const Logger& logger) override;
};

/// Appends a JSON line for each record. Nothing is buffered, so a killed process leaves every record that it logged;
/// only the one that it was just writing may lack its end. Several writers may share one path.
class FileTarget final : public BuiltInTarget {
public:
    /// Opens the file, and creates its folder if necessary. Throws if the file cannot be written.
    explicit FileTarget(const std::string& path);
    ~FileTarget() override;

private:
    void Write(LogLevel level, std::string_view message, LogArgs args, const Logger& logger) override;

    std::mutex lock_;
    int file_;
    bool isLineTorn_ = false;  ///< whether the file ends in the middle of a line
};

}  // namespace tessary
