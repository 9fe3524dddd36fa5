#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "foundation/enums.h"

namespace tessary {

/// The interface through which the log and the console refer to a scene object. They hold a weak reference, and treat a
/// destroyed object as absent.
class LogContextObject {
public:
    virtual ~LogContextObject() = default;
    /// Whether the object exists. False after its destruction, even if its memory is still valid.
    virtual bool IsAlive() const { return true; }
    /// Returns the object's name. Also works for a destroyed object.
    virtual std::string ToString() const = 0;
};
using LogContext = std::weak_ptr<const LogContextObject>;

TESSARY_ENUM(ConsoleEntryType, uint8_t, Log = 0, Warning = 1, Error = 2)

struct ConsoleEntry {
    ConsoleEntryType type;
    std::string_view text;  ///< printed without formatting
    LogContext context;
    bool withStackTrace = false;  ///< only for the type Log
    bool isLogRecord = false;     ///< the log's own line, which begins with the time of day
};

/// The engine's console shows messages to the developer. Any thread may write to it. Each entry also goes to the log's
/// file, if there is one.
class EngineConsole {
public:
    static void Write(const ConsoleEntry& entry);
    static void Log(std::string_view text) { Write({ConsoleEntryType::Log, text, {}}); }
    static void Warning(std::string_view text) { Write({ConsoleEntryType::Warning, text, {}}); }
    static void Error(std::string_view text) { Write({ConsoleEntryType::Error, text, {}}); }

    /// Receives the entries. The default sink writes to standard output and standard error; an empty one restores it.
    using Sink = std::function<void(const ConsoleEntry&)>;
    static void SetSink(Sink sink);
};

}  // namespace tessary
