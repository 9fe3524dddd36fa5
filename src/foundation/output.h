#pragma once

#include "foundation/log/console.h"
#include "foundation/log/log_format.h"
#include "foundation/log/write_line.h"
#include "foundation/text.h"

/// Helpers for the standard output of command-line programs.
namespace tessary {

/// Prints a line to standard output, with the arguments in place of {0}, {1} and so on.
template <class... Args>
void Say(std::string_view pattern, const Args&... args) {
    WriteLine(stdout, Format(pattern, args...));
}

/// Also sends warnings and errors to standard output, for programs whose output is read by another program.
inline void SendConsoleToOutput() {
    EngineConsole::SetSink([](const ConsoleEntry& entry) { WriteLine(stdout, entry.text); });
}

constexpr std::string_view troubleMark = "! ";

/// Like SendConsoleToOutput, but marks warnings and errors, so that the playground can recognise them, and adds the
/// time of day, so that those of a long run can be found.
inline void SendMarkedConsoleToOutput() {
    EngineConsole::SetSink([](const ConsoleEntry& entry) {
        std::string line;
        if (entry.type != ConsoleEntryType::Log) {
            line = troubleMark;
            if (!entry.isLogRecord) {
                LogFormatter::AppendTimestamp(line);
                line += ' ';
            }
        }
        WriteLine(stdout, line.append(entry.text));
    });
}

}  // namespace tessary
