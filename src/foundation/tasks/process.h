#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/text.h"

namespace tessary {

/// Describes how to start a child process. No shell is involved, so an argument cannot inject a command.
struct ProcessStart {
    using LineHandler = std::function<void(std::string_view line)>;

    std::string executable;  ///< a path, or a name that PATH leads to
    std::vector<std::string> arguments;
    std::map<std::string, std::string> environment;  ///< besides what this process has
    std::optional<int> outputTo;                     ///< a file or pipe that takes the output in place of onOutput

    // Called on a thread of the process's own. Each exists before the first line, so that none is missed.
    LineHandler onOutput;                      ///< without one, the lines are read and dropped
    LineHandler onErrors;                      ///< without one, they go where those of this process go
    std::function<void(int exitCode)> onExit;  ///< once, behind the last line; a signal n gives 128 + n
};

/// A running child process. The process keeps running if this object is destroyed, and is reaped when it exits.
class ChildProcess {
public:
    /// Fails with an IOException when the executable cannot be run.
    explicit ChildProcess(ProcessStart start);

    int32_t Id() const;
    /// Waits for the end of the process, then for the rest of its output, a second at most. False when it still runs.
    bool Wait(TimeSpan timeout) const;
    void RequestExit();  ///< sends the polite signal, which the process may ignore
    void Kill();
    /// Fails while the process runs.
    int ExitCode() const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

struct ProcessUtil {
    static std::unique_ptr<ChildProcess> RunOutsideTerminal(const std::string& executable, std::string_view arguments,
                                                            ProcessStart handlers = {});
    /// There is no terminal to open on this platform: always fails.
    [[noreturn]] static void RunInTerminal(std::string_view command, std::string_view projectPath = {});
    static std::string CommandFromExecutableAndArguments(std::string_view executable, std::string_view arguments);
    /// Puts a text between quotes, so that SplitArguments gives it back as one argument, whatever it holds.
    static std::string QuoteArgument(std::string_view argument);
    /// Splits a command line at its blanks. Double quotes keep a piece together; a backslash takes away their meaning.
    static std::vector<std::string> SplitArguments(std::string_view arguments);

    struct Result {
        int exitCode;
        std::string output, errors;  ///< without the white space at the end
    };
    /// Runs a program to its end. Fails when that takes longer; the program then goes on.
    static Result RunProcess(const std::string& application, std::string_view arguments, int32_t waitTimeMs = 5000);
    /// Lets everyone run the file, and its owner change it.
    static void FixUnixPermissions(const std::filesystem::path& path);
};

}  // namespace tessary
