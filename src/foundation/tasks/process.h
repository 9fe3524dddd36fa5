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

    std::string executable;  ///< a path, or a name that is found through PATH
    std::vector<std::string> arguments;
    std::map<std::string, std::string> environment;  ///< added to the environment of this process
    std::optional<int> outputTo;                     ///< a file or pipe that receives the output instead of onOutput

    // Called on a separate thread for this process. Set them before the start, so that no line is missed.
    LineHandler onOutput;                      ///< if empty, the lines are dropped
    LineHandler onErrors;                      ///< if empty, the child shares our standard error
    std::function<void(int exitCode)> onExit;  ///< called once, after the last line; a signal n gives 128 + n
};

/// A running child process. The process keeps running if this object is destroyed, and is reaped when it exits.
class ChildProcess {
public:
    /// Starts the process. Throws an IOException if the executable cannot be run.
    explicit ChildProcess(ProcessStart start);

    int32_t Id() const;
    /// Waits for the process to exit, then for the rest of its output, for at most a second. Returns false if the
    /// process is still running.
    bool Wait(TimeSpan timeout) const;
    void RequestExit();  ///< sends SIGTERM, which the process may ignore
    void Kill();
    /// Returns the exit code. Throws if the process is still running.
    int ExitCode() const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

struct ProcessUtil {
    static std::unique_ptr<ChildProcess> RunOutsideTerminal(const std::string& executable, std::string_view arguments,
                                                            ProcessStart handlers = {});
    /// Always throws, because there is no terminal to open on this platform.
    [[noreturn]] static void RunInTerminal(std::string_view command, std::string_view projectPath = {});
    static std::string CommandFromExecutableAndArguments(std::string_view executable, std::string_view arguments);
    /// Quotes a text, so that SplitArguments returns it as one argument, regardless of its content.
    static std::string QuoteArgument(std::string_view argument);
    /// Splits a command line at its blanks. Text in double quotes is one argument, and a backslash escapes a quote.
    static std::vector<std::string> SplitArguments(std::string_view arguments);

    struct Result {
        int exitCode;
        std::string output, errors;  ///< without trailing white space
    };
    /// Runs a program and waits for its end. Throws if that takes longer than waitTimeMs; the program then keeps
    /// running.
    static Result RunProcess(const std::string& application, std::string_view arguments, int32_t waitTimeMs = 5000);
    /// Makes the file executable for everyone and writable for its owner. If that is not allowed, throws only if the
    /// file cannot be run.
    static void FixUnixPermissions(const std::filesystem::path& path);
};

}  // namespace tessary
