/*
 * Turns log records into text, either a console line for people or a JSON line for the log file.
 * Both forms are built by appending to one string, so the order of the calls is the order of the
 * output. The console line shows only a local time of day, while the JSON line carries the date
 * and the offset from UTC. No state is kept between calls.
 */
#include "foundation/log/log_format.h"

#include <cstdio>
#include <ctime>

#include "foundation/json.h"

namespace tessary {
namespace {

std::tm ToLocalTime(DateTime time) {
    const std::time_t seconds = std::chrono::floor<std::chrono::seconds>(time.time_since_epoch()).count();
    std::tm local{};
    // The reentrant form fills this local struct, where std::localtime would share one buffer
    // between all threads that log.
    localtime_r(&seconds, &local);
    return local;
}

void AppendMilliseconds(std::string& out, DateTime time) {
    const auto sinceEpoch = std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch());
    // Both steps round down, so the rest stays within 0 to 999 even before 1970: -1 ms lies in
    // second -1 and gives 999.
    const auto milliseconds = sinceEpoch - std::chrono::floor<std::chrono::seconds>(sinceEpoch);
    char text[8];
    std::snprintf(text, sizeof text, ".%03d", static_cast<int>(milliseconds.count()));
    out += text;
}

/// Appends a time such as 2024-05-01T18:04:59.023+02:00.
void AppendRfc3339(std::string& out, DateTime time) {
    const std::tm local = ToLocalTime(time);
    char text[32];
    out.append(text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", &local));
    AppendMilliseconds(out, time);
    // The sign is printed separately, so the division works on the absolute value: -12600 seconds
    // become 210 minutes, printed as -03:30.
    const int minutes = static_cast<int>(std::abs(local.tm_gmtoff) / 60);
    std::snprintf(text, sizeof text, "%c%02d:%02d", local.tm_gmtoff < 0 ? '-' : '+', minutes / 60, minutes % 60);
    out += text;
}

}  // namespace

void LogFormatter::AppendTimeOfDay(std::string& out, DateTime time) {
    const std::tm local = ToLocalTime(time);
    char text[16];
    out.append(text, std::strftime(text, sizeof text, "%H:%M:%S", &local));
}

void LogFormatter::AppendTimestamp(std::string& out) {
    // The clock is read once, so that the seconds and the milliseconds belong to the same moment.
    const DateTime now = Log::UtcNow();
    AppendTimeOfDay(out, now);
    AppendMilliseconds(out, now);
}

void LogFormatter::AppendLevel(std::string& out, LogLevel level) {
    out += '[';
    AppendText(out, level);
    out += ']';
}

void LogFormatter::AppendPrefix(std::string& out, bool useWatermark, std::string_view source) {
    if (useWatermark) out += "(tessary) ";
    out += source;
}

void LogFormatter::AppendArgs(std::string& out, LogArgs args, char separator) {
    for (const LogArg& arg : args) {
        if (arg.key.empty()) continue;
        // The first argument printed takes the given separator and later ones take a blank. A
        // skipped argument without a key doesn't use it up.
        out += std::exchange(separator, ' ');
        out += arg.key;
        out += '=';
        arg.value.AppendTo(out);
    }
}

std::string LogFormatter::BuildDefaultLog(LogLevel level, std::string_view text, LogArgs args, const Logger& logger) {
    std::string line;
    AppendTimestamp(line);
    line += ' ';
    AppendLevel(line, level);
    line += ' ';
    AppendPrefix(line, logger.UseWatermark(), logger.Source());
    line += ' ';
    line += text;
    line += ' ';
    logger.AppendPrefixArgs(line);
    AppendArgs(line, args, '\t');
    return line;
}

std::string JsonLogFormatter::Format(LogLevel level, std::string_view message, LogArgs args, std::string_view source) {
    std::string line = R"({"time":")";
    AppendRfc3339(line, Log::UtcNow());
    line += R"(","level":")";
    AppendText(line, level);
    line += R"(","message":)";
    WriteJson(line, message);
    line += R"(,"logger":)";
    if (source.empty()) {
        line += "null";
    } else {
        WriteJson(line, source);
    }
    for (const LogArg& arg : args) {
        // A key that would repeat one of the four fixed members gets an underscore in front, so
        // "level" is written as "_level". The count of underscores is the bool itself, 1 or 0.
        const bool isTaken = arg.key == "time" || arg.key == "level" || arg.key == "message" || arg.key == "logger";
        line += ',';
        WriteJson(line, std::string(isTaken, '_').append(arg.key));
        line += ':';
        arg.value.AppendJson(line);
    }
    line += "}\n";
    return line;
}

}  // namespace tessary
