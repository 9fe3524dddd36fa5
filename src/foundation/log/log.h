#pragma once

#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "foundation/event.h"
#include "foundation/log/console.h"
#include "foundation/log/log_events.h"
#include "foundation/text.h"
#include "foundation/type_name.h"

/// Structured logging. A class gets its own logger and logs numbered events with named arguments:
///     Logger logger = Log::GetLogger<ClientCore>();
///     logger.Warning(Warning::CoreClientConnectFailed, {{"reason", reason}, {"host", host}});
/// No text is formatted until a target accepts the record. Any thread may log.
namespace tessary {

TESSARY_ENUM(LogLevel, int32_t, Trace = 0, Debug = 1, Info = 2, Warning = 3, Error = 4)

namespace detail {
/// Pointers and optional values. The log shows their content, or that they are empty.
template <class T>
concept PointsToValue = !HasToString<T> && requires(const T& value) {
    static_cast<bool>(value);
    requires std::is_lvalue_reference_v<decltype(*value)>;
};
/// Objects and scenes of the engine.
template <class T>
concept GivesLogContext = requires(const T& value) {
    { value.AsLogContext() } -> std::same_as<LogContext>;
};
}  // namespace detail

/// The value of a log argument: a view that lives as long as the log call.
class LogValue {
public:
    enum class Kind : uint8_t { None, Bool, Char, Signed, Unsigned, Float, Double, Text, Context, Other };

    constexpr LogValue() = default;
    constexpr LogValue(std::nullptr_t) {}
    template <class T>
    LogValue(const T& value) {  // NOLINT: callers pass the value itself
        if constexpr (std::same_as<T, bool>) {
            kind_ = Kind::Bool;
            unsigned_ = value;
        } else if constexpr (std::same_as<T, char>) {
            kind_ = Kind::Char;
            unsigned_ = static_cast<unsigned char>(value);
        } else if constexpr (std::signed_integral<T>) {
            kind_ = Kind::Signed;
            signed_ = value;
        } else if constexpr (std::unsigned_integral<T>) {
            kind_ = Kind::Unsigned;
            unsigned_ = value;
        } else if constexpr (std::same_as<T, float>) {
            kind_ = Kind::Float;
            float_ = value;
        } else if constexpr (std::same_as<T, double>) {
            kind_ = Kind::Double;
            double_ = value;
        } else if constexpr (std::convertible_to<const T&, const char*>) {
            if (const char* text = value) {
                kind_ = Kind::Text;
                text_ = text;
            }
        } else if constexpr (std::convertible_to<const T&, std::string_view>) {
            kind_ = Kind::Text;
            text_ = std::string_view(value);
        } else if constexpr (std::same_as<T, LogContext>) {
            kind_ = Kind::Context;
            object_ = &value;
            context_ = [](const void* object) { return *static_cast<const LogContext*>(object); };
        } else if constexpr (detail::GivesLogContext<T>) {
            kind_ = Kind::Context;
            object_ = &value;
            append_ = &detail::AppendTextOf<T>;
            context_ = [](const void* object) { return static_cast<const T*>(object)->AsLogContext(); };
        } else if constexpr (detail::PointsToValue<T>) {
            if (value) *this = LogValue(*value);
        } else {
            kind_ = Kind::Other;
            object_ = &value;
            append_ = &detail::AppendTextOf<T>;
        }
    }

    Kind GetKind() const { return kind_; }
    /// Appends the value as text, or nothing if it is absent.
    void AppendTo(std::string& out) const;
    /// Appends the value as JSON: a number, a boolean, null if it is absent, or a string.
    void AppendJson(std::string& out) const;
    /// Returns the engine object, or none if the value is something else.
    LogContext Context() const;

private:
    Kind kind_ = Kind::None;
    union {
        int64_t signed_;
        uint64_t unsigned_ = 0;
        float float_;
        double double_;
        const void* object_;
    };
    std::string_view text_;
    void (*append_)(std::string&, const void*) = nullptr;
    LogContext (*context_)(const void*) = nullptr;
};

struct LogArg {
    std::string_view key;
    LogValue value;
};
using LogArgs = std::span<const LogArg>;

class Logger;

/// A destination for log records. The built-in targets never throw.
class ILogTarget {
public:
    virtual ~ILogTarget() = default;
    virtual LogLevel Level() const = 0;  ///< the lowest level that it accepts
    virtual void SetLevel(LogLevel level) = 0;
    virtual void Log(LogLevel level, std::string_view message, LogArgs args, const Logger& logger) = 0;
};

/// A Logger writes the records of one source. It is a small handle: copies share their arguments, context and targets.
/// A child created by With keeps its parent alive, because arguments that are added to the parent later also appear in
/// the child's records.
class Logger {
public:
    static constexpr std::string_view IDArg = "logId";
    using Args = std::initializer_list<LogArg>;

    Logger();  ///< creates a logger without source and targets
    Logger(std::string source, LogContext context, std::vector<std::shared_ptr<ILogTarget>> targets);

    void Info(std::string_view text, Args args = {}) const;
    void Warning(tessary::Warning id, Args args = {}) const;
    void Warning(tessary::Warning id, std::string_view text, Args args = {}) const;
    void Error(tessary::Error id, Args args = {}) const;
    void Error(tessary::Error id, std::string_view text, Args args = {}) const;
    /// Writes a record without an event. Use the macros below for Trace and Debug.
    void LogImpl(LogLevel level, std::string_view text, LogArgs args) const;

    /// Creates a logger for another source, with this one as its parent.
    Logger With(std::string source) const;
    template <class T>
    Logger With() const {
        return With(std::string(TypeName<T>()));
    }
    /// Adds an argument to every record of this logger and its children, or replaces the argument with this key. The
    /// value is read during this call. If the first argument is an engine object, it becomes the context instead.
    Logger& WithArg(std::string key, const LogValue& value);
    Logger& NoWatermark();
    Logger& SetContext(LogContext context);

    const std::string& Source() const;  ///< empty if there is none
    bool UseWatermark() const;
    LogContext Context() const;  ///< the context of this logger or its nearest parent with one
    std::span<const std::shared_ptr<ILogTarget>> LogTargets() const;
    void AddLogTarget(std::shared_ptr<ILogTarget> target);
    /// Removes the targets from this logger. They are shared and stay open.
    void Dispose();

    /// Appends the prefix arguments as " key=value", those of the parents first.
    void AppendPrefixArgs(std::string& out) const;

    /// A record that has passed the source filter. `filtered` means that no target has accepted it.
    struct Record {
        LogLevel level;
        bool filtered;
        std::string_view text;
        std::string_view source;
        LogArgs args;
        const Logger& logger;
    };
    static Event<const Record&>& OnLog();

private:
    struct State;
    void Write(LogLevel level, std::string_view text, LogArgs args, const LogValue& eventId) const;

    std::shared_ptr<State> state_;
};

struct LogSettings;
class IDateTimeProvider;

/// The entry point of logging. It holds the shared targets and their settings, which are set up on first use. Never
/// call it from a static initialiser, because reading the command line can throw.
class Log {
public:
    template <class T>
    static Logger GetLogger(LogContext context = {}) {
        return GetLogger(std::string(TypeName<T>()), std::move(context));
    }
    static Logger GetLogger(std::string source, LogContext context = {});
    static LogSettings& GetSettings();

    /// Creates the loggers. A host may install its own function; an empty one restores the default.
    using Source = std::function<Logger(std::string source, std::vector<std::shared_ptr<ILogTarget>> sharedTargets)>;
    static void SetLoggerSource(Source source);

    /// Writes an entry of the console to the log's file. Does nothing if there is no file.
    static void CopyToFile(const ConsoleEntry& entry);

    /// Returns the time for new records.
    static DateTime UtcNow();
    /// Replaces the system's clock, for tests. Null restores it. The caller keeps ownership.
    static void SetClock(const IDateTimeProvider* clock);

    /// Resets settings, targets and parsed options, for tests.
    static void Reset();
};

/// Trace and Debug records are written with TESSARY_DEBUG(logger, "text", {"key", value}). In a build that does not
/// keep them, these calls vanish, arguments included.
#ifdef TESSARY_LOG_TRACE
inline constexpr bool keepsTraceRecords = true;
#else
inline constexpr bool keepsTraceRecords = false;
#endif
#ifdef TESSARY_LOG_DEBUG
inline constexpr bool keepsDebugRecords = true;
#else
inline constexpr bool keepsDebugRecords = false;
#endif
#define TESSARY_LOG_WHEN(kept, logger, level, text, ...) \
    ((kept) ? (logger).LogImpl(level, text, ::tessary::Logger::Args{__VA_ARGS__}) : void())
#define TESSARY_TRACE(logger, ...) \
    TESSARY_LOG_WHEN(::tessary::keepsTraceRecords, logger, ::tessary::LogLevel::Trace, __VA_ARGS__)
#define TESSARY_DEBUG(logger, ...) \
    TESSARY_LOG_WHEN(::tessary::keepsDebugRecords, logger, ::tessary::LogLevel::Debug, __VA_ARGS__)

}  // namespace tessary
