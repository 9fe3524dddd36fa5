/*
 * Turns a command line into typed variables and runs the program's body between the start-up and
 * an exit code. Each Option call appends an Entry whose reader checks and stores one value, and
 * Run later hands the arguments to these readers through ReadArguments. Arguments are parsed
 * before the preferences are reset and the log starts, so an invalid command line affects neither.
 * The stop flag is separate from this path: signals and IsStopping set it, nothing here clears it,
 * and the body has to poll it.
 */
#include "foundation/program.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <csignal>
#include <filesystem>

#include "foundation/command_line.h"
#include "foundation/log/log_settings.h"
#include "foundation/settings/prefs.h"

namespace tessary {

// One declared option or argument, whose kind follows from its form alone. "--port N" has the name
// "--port" and takes a value, "--fast" is a switch, and "FILE" is required because it has no
// dashes.
struct Program::Entry {
    std::string form, help;
    Reader read;

    std::string_view Name() const { return std::string_view(form).substr(0, form.find(' ')); }
    bool IsRequired() const { return !form.starts_with("--"); }
    bool HasValue() const { return form.find(' ') != std::string::npos; }
};

namespace {

// Atomic, because a signal handler may set it while the program's loop reads it.
std::atomic<bool> isProgramStopping = false;

// The options that the log, the runtime settings, simulators, game servers and transports read from the command line.
constexpr std::string_view systemSwitches[] = {"--tessary-simulator", "--tessary-simulation-server", "--dev-blockudp"};
// Each of these is followed by a value, which ReadArguments must skip too. Otherwise the "eu" of
// "--tessary-region eu" would be taken for a required argument or rejected.
constexpr std::string_view systemOptions[] = {"--tessary-log-file-path",
                                              "--tessary-file-log-level",
                                              "--tessary-play-api-endpoint",
                                              "--tessary-play-endpoint",
                                              "--tessary-http-server-port",
                                              "--tessary-multi-room-sim-host",
                                              "--tessary-multi-room-sim-port",
                                              "--tessary-simulator-type",
                                              "--tessary-region",
                                              "--tessary-play-region",
                                              "--tessary-ip",
                                              "--tessary-port",
                                              "--tessary-room-id",
                                              "--tessary-unique-room-id",
                                              "--tessary-world-id",
                                              "--tessary-auth-token",
                                              "--tessary-room-tags",
                                              "--tessary-room-kv-json",
                                              "--tessary-id",
                                              "--tessary-api-port",
                                              "--tessary-game-port",
                                              "--tessary-state-file",
                                              "--tessary-tag",
                                              "--tessary-kv"};

void StartUpProcess() {
    Prefs::ResetPoolInOrvel();
    try {
        StartLog(keepsTraceRecords ? LogLevel::Trace : keepsDebugRecords ? LogLevel::Debug : LogLevel::Info);
    } catch (const ArgumentException& error) {
        // As a UsageException, this makes Run return 2 and point to --help, instead of returning
        // 1.
        throw UsageException(Format("{0}: {1}", error.ParamName(), error.Message()));
    }
}

/// Returns the messages of an error and of its first cause, without class names.
std::string MessagesOf(const Exception& error) {
    // Follows the chain to the innermost error, which is the error itself if it has no cause. Its
    // message is added only if the outer one does not contain it already: "Cannot start" caused by
    // "Port in use" gives "Cannot start: Port in use".
    const Exception* cause = &error;
    while (cause->Inner()) cause = cause->Inner().get();
    const bool isTold = error.Message().find(cause->Message()) != std::string::npos;
    return isTold ? error.Message() : Format("{0}: {1}", error.Message(), cause->Message());
}

}  // namespace

Program::Program(std::string about) : about_(std::move(about)) {}
// Defined here because destroying options_ needs the complete Entry, which the header only
// declares.
Program::~Program() = default;

Program& Program::Option(std::string_view form, std::string help, Reader read) {
    options_.push_back({std::string(form), std::move(help), std::move(read)});
    return *this;
}

Program& Program::Option(std::string_view form, std::string help, bool& isGiven) {
    return Option(form, std::move(help), [&isGiven](const std::string&) { return isGiven = true; });
}

Program& Program::Option(std::string_view form, std::string help, std::string& text) {
    return Option(form, WithDefault(std::move(help), text), [&text](const std::string& value) {
        text = value;
        return true;
    });
}

Program& Program::Option(std::string_view form, std::string help, double& number) {
    return Option(form, WithDefault(std::move(help), ToText(number)), [&number](const std::string& text) {
        // Text that is not a number becomes -1, which the next line rejects along with negative,
        // infinite and NaN values. The variable is overwritten even then, but ReadArguments
        // throws, so the body does not run.
        number = ParseDouble(text).value_or(-1);
        return std::isfinite(number) && number >= 0;
    });
}

// An empty or zero default is not mentioned. With 32001, "where it listens" becomes "where it
// listens (default: 32001)".
std::string Program::WithDefault(std::string help, std::string_view value) {
    return value.empty() || value == "0" ? help : Format("{0} (default: {1})", help, value);
}

Program& Program::CatchStopSignals() {
    const auto stop = [](int) { isProgramStopping = true; };
    std::signal(SIGINT, stop);
    std::signal(SIGTERM, stop);
    std::signal(SIGPIPE, stop);  // affects only our output, because writing to a socket never raises this signal
    // std::signal returns the previous handler, so SIGHUP is first ignored and gets the handler
    // only if it was not ignored before.
    if (std::signal(SIGHUP, SIG_IGN) != SIG_IGN) std::signal(SIGHUP, stop);  // keep ignoring it under nohup
    return *this;
}

bool Program::IsStopping() {
    // SIGPIPE comes only when the program prints, which an idle server does not do.
    pollfd output{STDOUT_FILENO, 0, 0};
    // POLLERR is reported although no events are requested, and means that the pipe's reader is
    // gone. With nothing to report, poll waits up to 1 ms, which each call may add to the loop.
    if (::poll(&output, 1, 0) > 0 && (output.revents & POLLERR)) isProgramStopping = true;
    return isProgramStopping;
}

int Program::Run(const std::function<int()>& body) const {
    const std::vector<std::string>& arguments = CommandLine::Arguments();
    const std::string name = std::filesystem::path(arguments.at(0)).filename();
    // Checked before parsing, so help appears even if required arguments are missing. It matches
    // anywhere, even in the place of an option's value.
    if (std::ranges::count(arguments, "--help") > 0) {
        EngineConsole::Log(Help(name));
        return 0;
    }
    try {
        ReadArguments(arguments);
        StartUpProcess();
        return body();
    } catch (const UsageException& error) {
        EngineConsole::Error(Format("{0}: {1} See --help.", name, error.Message()));
        return 2;
    } catch (...) {
        EngineConsole::Error(Format("{0}: {1}", name, MessagesOf(*CurrentException())));
        return 1;
    }
}

std::string Program::Help(std::string_view name) const {
    // A copy, because the entries added below are for display only. They have no reader, so they
    // must not get into options_.
    std::vector<Entry> entries = options_;
    entries.push_back({"--tessary-log-file-path FILE", "also append the log to this file, as JSON lines"});
    entries.push_back(
        {"--tessary-file-log-level LEVEL", "the lowest level written to that file: info, warning or error"});
    entries.push_back({"--help", "show this help"});

    std::string usage(name), list;
    size_t width = 0;
    // Forms are padded to the longest one. Further lines of a help text are indented by width + 4,
    // for the two spaces before and the two after the form, so a width of 10 gives 14.
    for (const Entry& entry : entries) width = std::max(width, entry.form.size());
    for (const Entry& entry : entries) {
        if (entry.IsRequired()) usage += ' ' + entry.form;
        list += Format("\n  {0}{1}  {2}", entry.form, std::string(width - entry.form.size(), ' '),
                       Join(Split(entry.help, '\n'), "\n" + std::string(width + 4, ' ')));
    }
    return Format("{0}\n\nUsage: {1} [options]{2}", about_, usage, list);
}

void Program::ReadArguments(const std::vector<std::string>& arguments) const {
    // Points to the next required argument without a value, in order of declaration, or to the end
    // once all are filled.
    auto required = std::ranges::find_if(options_, &Entry::IsRequired);
    for (size_t i = 1; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        // Advances the loop's index, so the value is not parsed again as an argument and may
        // itself begin with dashes. The reference named argument was bound earlier and still names
        // the option in messages.
        const auto takeValue = [&]() -> const std::string& {
            if (++i == arguments.size()) throw UsageException(Format("{0} needs a value.", argument));
            return arguments[i];
        };
        // A required argument cannot begin with a dash: "-5" is looked up as an option. Once all
        // required ones are filled, a further argument without a dash matches no branch but the
        // last and is rejected.
        if (!argument.starts_with('-') && required != options_.end()) {
            if (!required->read(argument))
                throw UsageException(Format("Expected {0}, not \"{1}\".", required->form, argument));
            required = std::find_if(required + 1, options_.end(), std::mem_fn(&Entry::IsRequired));
        } else if (const auto option = std::ranges::find(options_, argument, &Entry::Name);
                   option != options_.end() && !option->IsRequired()) {
            const std::string value = option->HasValue() ? takeValue() : "";
            if (!option->read(value))
                throw UsageException(Format("{0} does not take the value \"{1}\".", argument, value));
        } else if (std::ranges::count(systemOptions, argument) > 0) {
            takeValue();
        } else if (std::ranges::count(systemSwitches, argument) == 0) {
            throw UsageException(Format("There is no option {0}.", argument));
        }
    }
    if (required != options_.end()) throw UsageException(Format("Expected {0}.", required->form));
}

}  // namespace tessary
