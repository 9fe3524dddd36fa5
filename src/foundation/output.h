#pragma once

#include "foundation/log/console.h"
#include "foundation/log/write_line.h"
#include "foundation/text.h"

/// Helpers for the standard output of command-line programs.
namespace tessary {

/// Prints a line to standard output, with the arguments in place of {0}, {1} and so on.
template <class... Args>
void Say(std::string_view pattern, const Args&... args) {
    WriteLine(stdout, Format(pattern, args...));
}

/// For programs whose output another one reads line by line: warnings and errors go there too.
inline void SendConsoleToOutput() {
    EngineConsole::SetSink([](const ConsoleEntry& entry) { WriteLine(stdout, entry.text); });
}

constexpr std::string_view troubleMark = "! ";

/// The same for the programs that the playground runs: it recognises warnings and errors by their mark.
inline void SendMarkedConsoleToOutput() {
    EngineConsole::SetSink([](const ConsoleEntry& entry) {
        Say("{0}{1}", entry.type == ConsoleEntryType::Log ? "" : troubleMark, entry.text);
    });
}

}  // namespace tessary
