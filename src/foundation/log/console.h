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
    /// False from the moment the object is destroyed, even while its memory lives on.
    virtual bool IsAlive() const { return true; }
    /// Safe for a destroyed object too.
    virtual std::string ToString() const = 0;
};
using LogContext = std::weak_ptr<const LogContextObject>;

TESSARY_ENUM(ConsoleEntryType, uint8_t, Log = 0, Warning = 1, Error = 2)

struct ConsoleEntry {
    ConsoleEntryType type;
    std::string_view text;  ///< taken literally
    LogContext context;
    bool withStackTrace = false;  ///< only for the type Log
};

/// The engine's console shows messages to the developer. Any thread may write to it. It never calls Log, because Log
/// writes to the console.
class EngineConsole {
public:
    static void Write(const ConsoleEntry& entry);
    static void Log(std::string_view text) { Write({ConsoleEntryType::Log, text, {}}); }
    static void Warning(std::string_view text) { Write({ConsoleEntryType::Warning, text, {}}); }
    static void Error(std::string_view text) { Write({ConsoleEntryType::Error, text, {}}); }

    /// Replaces the place where entries go, by default standard output and standard error; an empty sink restores that.
    using Sink = std::function<void(const ConsoleEntry&)>;
    static void SetSink(Sink sink);
};

}  // namespace tessary
