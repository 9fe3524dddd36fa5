#pragma once

#include <string>
#include <string_view>

#include "foundation/log/log.h"

namespace tessary {

/// Formats a log record, or a part of one, as a console line.
struct LogFormatter {
    static void AppendTimestamp(std::string& out);                 ///< the local time now: 18:04:59.023
    static void AppendTimeOfDay(std::string& out, DateTime time);  ///< the same of another time, to the second
    static void AppendLevel(std::string& out, LogLevel level);     ///< [Warning]
    static void AppendPrefix(std::string& out, bool useWatermark, std::string_view source);  ///< (tessary) ClientCore
    /// Appends the separator, then "key=value" for each argument with a key, separated by blanks.
    static void AppendArgs(std::string& out, LogArgs args, char separator);

    /// Returns the complete line for a plain console.
    static std::string BuildDefaultLog(LogLevel level, std::string_view text, LogArgs args, const Logger& logger);
};

/// Formats a log record as one line of JSON, including the newline. Arguments keep their order, and repeated keys are
/// kept.
struct JsonLogFormatter {
    static std::string Format(LogLevel level, std::string_view message, LogArgs args, std::string_view source);
};

}  // namespace tessary
