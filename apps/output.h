#pragma once

#include <cstdio>

#include "foundation/log/console.h"

namespace tessary {

/// For programs whose output another one reads line by line: warnings and errors go there too, each line at once.
inline void SendConsoleToOutput() {
    EngineConsole::SetSink([](const ConsoleEntry& entry) {
        std::fwrite(entry.text.data(), 1, entry.text.size(), stdout);
        std::fputc('\n', stdout);
        std::fflush(stdout);
    });
}

}  // namespace tessary
