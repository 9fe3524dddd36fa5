/*
 * Starts child processes and follows each one on its own detached thread. That thread runs
 * State::Watch, which reads the pipes, collects the exit code and calls the handlers. It shares
 * State with the ChildProcess object, and State::lock guards the flags and the exit code that both
 * sides use. ProcessUtil builds on this: it splits and quotes command lines, and runs a program to
 * its end while it gathers the output.
 */
#include "foundation/tasks/process.h"

#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <cstring>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "foundation/errors.h"
#include "foundation/log/unhandled.h"
#include "foundation/tasks/line_reader.h"

extern char** environ;

namespace tessary {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// The result points into the texts, so they must outlive it and stay unchanged. The null at the
// end is how exec finds the end of the list.
std::vector<char*> Pointers(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (std::string& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

std::vector<std::string> EnvironmentWith(const std::map<std::string, std::string>& additions) {
    std::vector<std::string> all;
    for (char** entry = environ; *entry; ++entry) {
        const std::string_view text(*entry);
        // An inherited variable is left out if an addition has the same name, so that the child
        // does not see two values for it.
        if (!additions.contains(std::string(text.substr(0, text.find('='))))) all.emplace_back(text);
    }
    for (const auto& [name, value] : additions) all.push_back(name + '=' + value);
    return all;
}

pid_t Spawn(ProcessStart& start, const LineReader& output, const LineReader* errors) {
    std::vector<std::string> arguments = std::move(start.arguments);
    // By convention the first argument is the program itself.
    arguments.insert(arguments.begin(), start.executable);
    std::vector<std::string> environment = EnvironmentWith(start.environment);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // The actions run in the order in which they are added, so the copies must be made before
    // closefrom closes their sources. The copy made by dup2 does not have the close-on-exec flag
    // of the pipe.
    posix_spawn_file_actions_adddup2(&files, start.outputTo.value_or(output.WriteEnd()), STDOUT_FILENO);
    if (errors) posix_spawn_file_actions_adddup2(&files, errors->WriteEnd(), STDERR_FILENO);
    // The child must not inherit sockets and log files.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);

    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK);  // so that it does not inherit our blocked signals

    pid_t id = 0;
    const int failure = posix_spawnp(&id, start.executable.c_str(), &files, &attributes, Pointers(arguments).data(),
                                     Pointers(environment).data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    // posix_spawnp returns the error number and does not report it through errno.
    if (failure != 0) throw IOException(Format("Cannot run {0}: {1}", start.executable, std::strerror(failure)));
    return id;
}

}  // namespace

/// The state that is shared with the thread that watches the process.
struct ChildProcess::State {
    explicit State(ProcessStart& start) : output(std::move(start.onOutput)), onExit(std::move(start.onExit)) {
        if (start.onErrors) errors = std::make_unique<LineReader>(std::move(start.onErrors));
        id = Spawn(start, output, errors.get());
        // The child has its own copies now. If ours stayed open, the pipes would never reach their
        // end and Watch would not see that the output is complete.
        output.CloseWriteEnd();
        if (errors) errors->CloseWriteEnd();
    }

    void Watch();
    bool Collect(bool mayWait);
    void Send(int signal);

    LineReader output;
    std::unique_ptr<LineReader> errors;
    std::function<void(int)> onExit;
    pid_t id = 0;

    std::mutex lock;
    std::condition_variable changed;
    bool hasExited = false;
    bool isOutputRead = false;
    int exitCode = 0;
};

/// Reads until both pipes are closed. After the process has exited, it waits for only one more second, because a
/// grandchild may keep the pipes open for ever.
void ChildProcess::State::Watch() {
    // poll ignores an entry with a negative descriptor and clears its revents. This covers a
    // missing error pipe, and later a pipe that has ended.
    std::array<pollfd, 2> pipes{{{output.ReadEnd(), POLLIN, 0}, {errors ? errors->ReadEnd() : -1, POLLIN, 0}}};
    std::optional<Clock::time_point> deadline;
    while ((pipes[0].fd >= 0 || pipes[1].fd >= 0) && (!deadline || Clock::now() < *deadline)) {
        // The timeout lets the loop check for the exit at least about every 100 ms, even if the
        // child is silent or a grandchild holds the pipes.
        poll(pipes.data(), pipes.size(), 100);
        if (pipes[0].revents && !output.Read()) pipes[0].fd = -1;
        if (pipes[1].revents && !errors->Read()) pipes[1].fd = -1;
        if (!deadline && Collect(false)) deadline = Clock::now() + 1s;
    }
    output.Flush();
    if (errors) errors->Flush();
    // Without a deadline the exit has not been seen yet: the child closed its pipes first and may
    // still be running, so this waits without a limit.
    if (!deadline) Collect(true);
    {
        const std::lock_guard guard(lock);
        isOutputRead = true;
        changed.notify_all();
    }
    // Called without the lock, so the handler may call ExitCode. This thread wrote exitCode itself
    // and can read it here without locking.
    if (onExit) GuardedCall("ChildProcess", [this] { onExit(exitCode); });
}

void ChildProcess::State::Send(int signal) {
    const std::lock_guard guard(lock);
    // As long as hasExited is false under the lock, the child has not been reaped, so the id still
    // belongs to it, even if it has already ended.
    if (!hasExited) kill(id, signal);
}

/// Reads the exit code. After that the system may reuse the process id, so Send holds the same lock.
bool ChildProcess::State::Collect(bool mayWait) {
    // Must be zeroed, because with WNOHANG waitid also succeeds if the child is still running, and
    // si_pid then stays 0. WNOWAIT leaves the child unreaped, so the long wait happens without the
    // lock, and waitpid below returns at once while the lock is held.
    siginfo_t info{};
    while (waitid(P_PID, id, &info, WEXITED | WNOWAIT | (mayWait ? 0 : WNOHANG)) != 0 && errno == EINTR) continue;
    if (info.si_pid == 0 && !mayWait) return false;
    const std::lock_guard guard(lock);
    int status = 0;
    waitpid(id, &status, 0);
    // An end by SIGKILL, signal 9, gives 137.
    exitCode = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    hasExited = true;
    changed.notify_all();
    return true;
}

ChildProcess::ChildProcess(ProcessStart start) : state_(std::make_shared<State>(start)) {
    // The thread holds its own reference to the state, so it can go on reading and reap the child
    // after this object is gone.
    std::thread([state = state_] { state->Watch(); }).detach();
}

int32_t ChildProcess::Id() const { return state_->id; }

// Do not call this from onOutput or onErrors: the thread that runs them is also the one that sets
// both flags.
bool ChildProcess::Wait(TimeSpan timeout) const {
    std::unique_lock guard(state_->lock);
    if (!state_->changed.wait_for(guard, timeout, [this] { return state_->hasExited; })) return false;
    // This needs no timeout of its own, because Watch stops reading a second after it has seen the
    // exit.
    state_->changed.wait(guard, [this] { return state_->isOutputRead; });
    return true;
}

void ChildProcess::RequestExit() { state_->Send(SIGTERM); }

void ChildProcess::Kill() { state_->Send(SIGKILL); }

int ChildProcess::ExitCode() const {
    const std::lock_guard guard(state_->lock);
    if (!state_->hasExited) throw InvalidOperationException("The process has not ended.");
    return state_->exitCode;
}

std::unique_ptr<ChildProcess> ProcessUtil::RunOutsideTerminal(const std::string& executable, std::string_view arguments,
                                                              ProcessStart handlers) {
    // Replaces the executable and the arguments in handlers; its other members are kept.
    handlers.executable = executable;
    handlers.arguments = SplitArguments(arguments);
    return std::make_unique<ChildProcess>(std::move(handlers));
}

void ProcessUtil::RunInTerminal(std::string_view, std::string_view) {
    throw PlatformNotSupportedException("This platform has no terminal to run a command in.");
}

// Only the executable is quoted. The arguments are taken as a finished command line, so the caller
// must have quoted them where needed.
std::string ProcessUtil::CommandFromExecutableAndArguments(std::string_view executable, std::string_view arguments) {
    return Format("{0} {1}", QuoteArgument(executable), arguments);
}

std::string ProcessUtil::QuoteArgument(std::string_view argument) {
    std::string quoted = "\"";
    size_t backslashes = 0;  // backslashes before a quote must be doubled
    for (const char c : argument) {
        // The text a\"b becomes "a\\\"b": the backslash is doubled, and one more escapes the
        // quote.
        if (c == '"') quoted.append(backslashes + 1, '\\');
        backslashes = c == '\\' ? backslashes + 1 : 0;
        quoted += c;
    }
    // Backslashes at the end are doubled too, or the last one would escape the closing quote.
    return quoted.append(backslashes, '\\') += '"';
}

// Quotes only switch the treatment of blanks, so a"b c"d is the single argument ab cd, and "" is
// an empty argument. A quote that is not closed extends to the end of the text.
std::vector<std::string> ProcessUtil::SplitArguments(std::string_view text) {
    std::vector<std::string> arguments;
    const auto isBlank = [](char c) { return c == ' ' || c == '\t'; };
    for (size_t i = 0; i < text.size(); ++i) {
        if (isBlank(text[i])) continue;
        std::string& argument = arguments.emplace_back();
        for (bool isQuoted = false; i < text.size() && (isQuoted || !isBlank(text[i])); ++i) {
            if (text[i] == '\\') {  // before a quote, two backslashes stand for one, and a single one escapes the quote
                const size_t end = std::min(text.find_first_not_of('\\', i), text.size());
                const size_t count = end - i;
                const bool isBeforeQuote = end < text.size() && text[end] == '"';
                argument.append(isBeforeQuote ? count / 2 : count, '\\');
                // Stops at the last backslash, because the loop moves on by one. Three backslashes
                // and a quote give one backslash and a literal quote; two give one backslash, and
                // the quote then opens or closes.
                i = end - 1;
                if (isBeforeQuote && count % 2 == 1) argument += text[++i];
            } else if (text[i] != '"') {
                argument += text[i];
            } else if (isQuoted && text.substr(i + 1).starts_with('"')) {
                // Within quotes, a doubled quote stands for one and does not end the quoted part:
                // "a""b" gives a"b.
                argument += text[++i];
            } else {
                isQuoted = !isQuoted;
            }
        }
    }
    return arguments;
}

ProcessUtil::Result ProcessUtil::RunProcess(const std::string& application, std::string_view arguments,
                                            int32_t waitTimeMs) {
    struct Collected {
        std::mutex lock;
        std::string output, errors;
    };
    const auto collected = std::make_shared<Collected>();  // shared, because the process may outlive this call
    const auto collectInto = [&](std::string Collected::*text) {
        return [collected, text](std::string_view line) {
            const std::lock_guard guard(collected->lock);
            (*collected.*text).append(line) += '\n';
        };
    };
    const auto process =
        RunOutsideTerminal(application, arguments,
                           {.onOutput = collectInto(&Collected::output), .onErrors = collectInto(&Collected::errors)});
    process->Wait(std::chrono::milliseconds(waitTimeMs));
    // This is what throws after a timeout, because the result of Wait is not checked.
    const int exitCode = process->ExitCode();

    const auto withoutEnd = [](std::string_view text) {
        // For blank text find_last_not_of returns npos, and npos + 1 is 0, so the result is empty.
        return std::string(text.substr(0, text.find_last_not_of(" \t\r\n\f\v") + 1));
    };
    const std::lock_guard guard(collected->lock);
    return {exitCode, withoutEnd(collected->output), withoutEnd(collected->errors)};
}

void ProcessUtil::FixUnixPermissions(const std::filesystem::path& path) {
    std::error_code failure;
    // A failure is accepted if the file can already be executed, for example if it belongs to
    // another user.
    std::filesystem::permissions(path, std::filesystem::perms(0755), failure);
    if (failure && ::access(path.c_str(), X_OK) != 0)
        throw IOException(Format("Cannot change the permissions of {0}: {1}", path.string(), failure.message()));
}

}  // namespace tessary
