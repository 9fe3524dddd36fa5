#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>
#include <vector>

#include "foundation/command_line.h"
#include "foundation/log/log.h"
#include "local/harness/settable_clock.h"

namespace tessary {

/// A fixture with a fresh log whose console stores its entries. The time is 10:20:30.004 UTC; local time is UTC+2.
class LogFixture : public testing::Test {
protected:
    struct Entry {
        ConsoleEntryType type;
        std::string text;
        LogContext context;
        bool withStackTrace = false;
        bool operator==(const Entry& other) const { return type == other.type && text == other.text; }
    };
    LogFixture() {
        setenv("TZ", "TEST-2", 1);
        tzset();
        Start({"game"});
        EngineConsole::SetSink([this](const ConsoleEntry& entry) {
            console.push_back({entry.type, std::string(entry.text), entry.context, entry.withStackTrace});
        });
        Log::SetClock(&clock);
    }
    ~LogFixture() override {
        Log::SetClock(nullptr);
        EngineConsole::SetSink(nullptr);
        Start(arguments_);
        unsetenv("TZ");
        tzset();
    }

    /// Restarts the log as if the process had just started.
    void Start(std::vector<std::string> arguments) {
        CommandLine::SetArguments(std::move(arguments));
        Log::Reset();
    }
    /// Returns a logger, and drops the entries of the start.
    Logger StartedLogger(std::string source) {
        Logger logger = Log::GetLogger(std::move(source));
        console.clear();
        return logger;
    }

    SettableClock clock{std::chrono::sys_days{std::chrono::year{2024} / 5 / 6} + std::chrono::hours(10) +
                        std::chrono::minutes(20) + std::chrono::seconds(30) + std::chrono::milliseconds(4)};
    std::vector<Entry> console;

private:
    const std::vector<std::string> arguments_ = CommandLine::Arguments();
};

}  // namespace tessary
