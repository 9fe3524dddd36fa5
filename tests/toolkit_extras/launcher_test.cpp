/*
 * Tests the launcher from the text of the command line to the life of a real child process. Most
 * of the process tests let a shell script play the server: the fixture subscribes to its output
 * and exit, and draining the main thread queue brings these events to the handlers. Stop also
 * delivers what is outstanding. Throughout, output must come before the exit, the exit must be
 * reported once, and death by a signal is reported as 128 plus the signal number.
 */
#include "toolkit_extras/launcher/launcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <fstream>
#include <thread>

#include "foundation/errors.h"
#include "foundation/platform.h"
#include "foundation/settings/runtime_settings.h"
#include "foundation/tasks/main_thread.h"
#include "tests/support/log_fixture.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using Lines = std::vector<std::string>;

class LauncherTest : public LogFixture {
protected:
    // The provider is global, so each test starts from these values and the destructor clears them
    // again.
    LauncherTest() {
        Launcher::ConfigProvider() = StandaloneLauncherConfig("/data");
        Launcher::ConfigProvider().schemaPaths = {"/data/a.schema", "/data/b.schema"};
    }
    ~LauncherTest() override { Launcher::ConfigProvider() = {}; }
};

TEST_F(LauncherTest, GenerateArguments) {
    const std::string schemas = "\"/data/a.schema,/data/b.schema\"";
    // In the second case the path saves/world.json is split into folder and name, and the log path
    // logs\" --bind all becomes "logs\\\" --bind all", so that it remains one argument. Rooms mode
    // uses --default-schema and omits --debug-streams although the flag is set. The third case
    // shows that an interval alone turns persistence on.
    const struct {
        ReplicationServerConfig config;
        const char* additional;
        // With no additional text the separating space stays at the end. The shutdown timeout
        // comes after the additional text.
        std::string expected;
    } cases[] = {
        {{},
         "",
         "world --api-port 0 --udp-port 0 --signalling-port 0 --send-frequency 0 --recv-frequency 0 --schema " +
             schemas + " "},
        {{.Mode = ReplicationServerMode::Rooms,
          .APIPort = 64001,
          .UDPPort = 42001,
          .SignallingPort = 42002,
          .SendFrequency = 20,
          .ReceiveFrequency = 60,
          .DisableThrottling = true,
          .DisconnectTimeout = 6000,
          .PersistenceIntervalSeconds = 30,
          .PersistenceStoragePath = "saves/world.json",
          .LogTargets = {{.LogLevel = LogLevel::Info},
                         {LogTarget::File, LogFormat::JSON, LogLevel::Debug, "logs\\\" --bind all"}},
          .UseDebugStreams = true,
          .AutoShutdownTimeout = 500},
         "--more",
         "rooms --api-port 64001 --udp-port 42001 --signalling-port 42002 --send-frequency 20 --recv-frequency 60 "
         "--default-schema " +
             schemas +
             " --disable-throttling --disconnect-timeout 6000 --persistence-enabled --persistence-target-format "
             "\"json\" --persistence-save-folder \"saves\" --persistence-save-file-name \"world\" "
             "--persistence-save-frequency 30 --log-target console:plain:info --log-target "
             "file:json:debug:\"logs\\\\\\\" --bind all\" --more --auto-shutdown-timeout-ms 500"},
        {{.PersistenceIntervalSeconds = 1, .UseDebugStreams = true},
         "",
         "world --api-port 0 --udp-port 0 --signalling-port 0 --send-frequency 0 --recv-frequency 0 --schema " +
             schemas +
             " --debug-streams --persistence-enabled --persistence-target-format \"json\" --persistence-save-folder "
             "\"\" --persistence-save-file-name \"\" --persistence-save-frequency 1 "},
    };
    for (const auto& [config, additional, expected] : cases) {
        EXPECT_EQ(Launcher::GenerateArguments(config, additional), expected);
        EXPECT_EQ(Launcher::ToCommand(config, additional), "\"/data/replication-server\" " + expected);
    }
}

TEST_F(LauncherTest, AFailedLaunchThrows) {
    // The value 2 lies outside the known modes.
    EXPECT_THROW(Launcher::Create({.Mode = ReplicationServerMode(2)}), ArgumentException);
    // A file target needs a path, and this one has none.
    EXPECT_THROW(Launcher::Create({.LogTargets = {{LogTarget::File}}}), Exception);
    EXPECT_THROW(Launcher::Start({}, true), PlatformNotSupportedException);
    EXPECT_THROW(Launcher::Start({}, false), IOException);

    // Drops what the calls above logged, so that the count below is exact.
    console.clear();
    const auto server = Launcher::Create({});
    // Create does not look for the executable. Starting it through the server object logs and
    // returns false, where Launcher::Start throws.
    EXPECT_FALSE(server->Start());
    // Stopping a server that never ran counts as success.
    EXPECT_TRUE(server->Stop(0));
    ASSERT_EQ(console.size(), 2u);
    EXPECT_THAT(console[0].text, HasSubstr("Failed to start process."));
    EXPECT_THAT(console[0].text, HasSubstr("/data/replication-server"));
    EXPECT_THAT(console[1].text, HasSubstr("Failed to start the Replication Server."));
}

/// A server that a shell plays, and what it reported.
class ConcurrentServerTest : public LauncherTest {
protected:
    // Follows one server at a time, because a second call replaces both subscriptions.
    std::shared_ptr<ReplicationServer> Listen(std::shared_ptr<ReplicationServer> server) {
        onLog_ = server->OnLog.Subscribe([this](std::string_view line) {
            // Checked for each line, so output that arrives after the exit fails the test and
            // names the line.
            EXPECT_THAT(exitCodes, ElementsAre()) << line;
            lines.emplace_back(line);
        });
        onExit_ = server->OnExit.Subscribe([this](int32_t code) { exitCodes.push_back(code); });
        return server;
    }
    std::shared_ptr<ReplicationServer> Run(std::string script) {
        auto server = Listen(std::make_shared<ReplicationServer>(
            ProcessStart{.executable = "sh", .arguments = {"-c", std::move(script)}}));
        EXPECT_TRUE(server->Start());
        return server;
    }
    /// Lets frames pass until the condition holds.
    template <class Condition>
    void RunUntil(Condition holds) {
        // Bounds the wait, so that a server that never answers fails the test instead of hanging
        // it.
        const auto deadline = std::chrono::steady_clock::now() + 20s;
        while (!holds() && std::chrono::steady_clock::now() < deadline) {
            MainThreadQueue::Instance().Drain();
            std::this_thread::sleep_for(1ms);
        }
        // Evaluates the condition once more after the loop, so it must have no side effects.
        ASSERT_TRUE(holds());
    }
    void RunUntilExit() {
        RunUntil([this] { return !exitCodes.empty(); });
    }

    Lines lines;
    // A list and not a single value, so that an exit reported twice is noticed.
    std::vector<int32_t> exitCodes;

private:
    // Declared after the vectors that their handlers write to, and therefore destroyed before
    // them.
    Subscription onLog_, onExit_;
};

TEST_F(ConcurrentServerTest, TheServerReceivesItsCommandLine) {
    // The space in the name tests the quoting of the program path, and the process id keeps
    // parallel runs apart.
    const std::filesystem::path program = testing::TempDir() + Format("a server {0}", getpid());
    // Prints the version variable, an empty line and then one argument per line. The empty line is
    // missing from the expected output, as such lines are not reported. The temporary stream
    // closes at the end of the statement, so the script is complete before it is launched.
    std::ofstream(program) << "#!/bin/sh\necho \"$RS_ORVEL_VERSION\"; echo\nfor i; do echo \"$i\"; done\nexit 3\n";
    // A newly written file has no execute permission.
    ProcessUtil::FixUnixPermissions(program);
    Launcher::ConfigProvider().ExecutablePath = program;
    // Quotes and a trailing backslash must survive the trip through the command line as part of
    // one argument.
    Launcher::ConfigProvider().schemaPaths = {"/a \"b\"\\"};

    // The server already runs when Listen subscribes. Nothing is lost, because its events wait for
    // the queue to be drained.
    const auto server = Listen(Launcher::Start({.UDPPort = 7}, false, "--more \"c d\""));
    // Starting a running server succeeds without a second launch; after the exit, the same call
    // returns false.
    EXPECT_TRUE(server->Start());
    RunUntilExit();
    EXPECT_THAT(lines, ElementsAre(Platform::Current().engineVersion, "world", "--api-port", "0", "--udp-port", "7",
                                   "--signalling-port", "0", "--send-frequency", "0", "--recv-frequency", "0",
                                   "--schema", "/a \"b\"\\", "--more", "c d"));
    EXPECT_TRUE(server->Stop(0));
    EXPECT_FALSE(server->Start());
    MainThreadQueue::Instance().Drain();
    EXPECT_THAT(exitCodes, ElementsAre(3));
    std::filesystem::remove(program);
}

TEST_F(ConcurrentServerTest, AFailedStartCanBeRepeated) {
    RuntimeSettings settings;
    settings.OnEnable();
    settings.advancedSettings.ThreadResumer.SearchIntervalMs = 0;
    const auto server =
        Listen(std::make_shared<ReplicationServer>(ProcessStart{.executable = "echo", .arguments = {"ready"}}));
    // An interval of 0 is rejected with an exception, but the server stays usable and starts once
    // the setting is valid.
    EXPECT_THROW(server->Start(), ArgumentException);
    settings.advancedSettings.ThreadResumer.SearchIntervalMs = 50;
    EXPECT_TRUE(server->Start());
    RunUntilExit();
    EXPECT_THAT(lines, ElementsAre("ready"));
}

TEST_F(ConcurrentServerTest, TheLastOutputPrecedesTheExit) {
    // Begins before the server does, so that all of its error output is captured.
    testing::internal::CaptureStderr();
    const auto server = Run("seq 50000 >&2; seq 5000; printf 'out of memory'; kill -9 $$");
    RunUntilExit();
    EXPECT_THAT(testing::internal::GetCapturedStderr(), EndsWith("\n50000\n"));
    // Error output does not count as lines. The 5000 numbers are followed by a last piece without
    // a newline, which is still delivered.
    ASSERT_EQ(lines.size(), 5001u);
    EXPECT_EQ(lines[4999], "5000");
    EXPECT_EQ(lines[5000], "out of memory");
    EXPECT_THAT(exitCodes, ElementsAre(128 + SIGKILL));
}

TEST_F(ConcurrentServerTest, AFailingHandlerLosesNoOutput) {
    const auto server = Run("seq 10000 10999; exec sleep 30");
    const Subscription failing = server->OnLog.Subscribe([](std::string_view) { throw Exception("no"); });
    for (size_t before = 0; lines.size() < 1000; before = lines.size()) {
        RunUntil([&] { return lines.size() > before; });
        // Each line has six bytes with its newline. A portion of 1024 bytes holds 170 of them and
        // can also complete one begun earlier, so at most 171 arrive at a time even though a
        // handler throws.
        ASSERT_LE(lines.size() - before, 1024u / 6 + 1);
    }
    EXPECT_TRUE(server->Stop(5000));
    EXPECT_THAT(exitCodes, ElementsAre(128 + SIGTERM));
}

TEST_F(ConcurrentServerTest, StopLetsAServerFinishItsOutput) {
    // The short sleep matters because a shell runs its trap only after the current command ends.
    const auto server = Run("trap 'seq 20000; exit 5' TERM; echo ready; while :; do sleep 0.01; done");
    // Seeing "ready" proves that the trap is set before Stop sends its signal.
    RunUntil([&] { return !lines.empty(); });
    EXPECT_TRUE(server->Stop(20000));
    // One "ready" and 20000 numbers, all delivered by Stop itself, as nothing drains the queue
    // afterwards.
    EXPECT_EQ(lines.size(), 20001u);
    EXPECT_THAT(exitCodes, ElementsAre(5));
}

TEST_F(ConcurrentServerTest, StopKillsAStubbornServer) {
    // An ignored signal stays ignored across exec, so sleep survives the polite request and has to
    // be killed after 20 ms.
    const auto server = Run("trap '' TERM; echo ready; exec sleep 30");
    RunUntil([&] { return !lines.empty(); });
    EXPECT_TRUE(server->Stop(20));
    EXPECT_TRUE(server->Stop(20));
    MainThreadQueue::Instance().Drain();
    EXPECT_THAT(exitCodes, ElementsAre(128 + SIGKILL));
}

TEST_F(ConcurrentServerTest, AHandlerMayStopAndReleaseTheServer) {
    auto server = Run("echo 1; echo 2; exec sleep 30");
    const Subscription subscription = server->OnLog.Subscribe([&](std::string_view) {
        // The first call takes the test's only reference and releases it inside the handler. Calls
        // that arrive during Stop find null and do nothing.
        const auto last = std::exchange(server, nullptr);
        EXPECT_TRUE(!last || last->Stop(5000));
    });
    RunUntilExit();
    EXPECT_THAT(lines.front(), "1");
}

/// Holds the process that a line names, as a debugger does. Its parent does not learn of its death before it lets go.
class Debugger {
public:
    // Forks a child that attaches to the process and reports through the pipe. The constructor
    // waits for that answer, so IsHolding is settled when it returns.
    explicit Debugger(pid_t held) {
        int ready[2];
        if (pipe(ready) != 0) return;
        id_ = fork();
        if (id_ == 0) {
            const char answer = ptrace(PTRACE_SEIZE, held, 0, 0) == 0;
            // The child must stay alive after its report, since its end would let the process go.
            if (write(ready[1], &answer, 1) == 1) pause();
            // Skips the exit handlers and buffered output that the child inherited from the test
            // program.
            _exit(0);
        }
        char answer = 0;
        isHolding_ = read(ready[0], &answer, 1) == 1 && answer;
        close(ready[0]);
        close(ready[1]);
    }
    ~Debugger() {
        // Ends the helper and not the held process; reaping it makes sure that the hold is gone on
        // return.
        kill(id_, SIGKILL);
        waitpid(id_, nullptr, 0);
    }
    bool IsHolding() const { return isHolding_; }

private:
    // The forked helper, not the process it holds.
    pid_t id_ = -1;
    bool isHolding_ = false;
};

TEST_F(ConcurrentServerTest, AServerThatCannotBeKilledYetCanBeStoppedAgain) {
    // With exec, sleep keeps the process id that the shell has printed.
    const auto server = Run("echo $$; exec sleep 30");
    RunUntil([&] { return !lines.empty(); });
    {
        const Debugger debugger(ParseInteger<pid_t>(lines[0]).value());
        if (!debugger.IsHolding()) GTEST_SKIP() << "This machine lets no process hold another.";
        // The death cannot be observed yet, so Stop gives up and no exit is reported.
        EXPECT_FALSE(server->Stop(0));
        MainThreadQueue::Instance().Drain();
        EXPECT_THAT(exitCodes, ElementsAre());
    }
    EXPECT_TRUE(server->Stop(5000));
    // Shows that the first Stop had already sent the kill: sleep does not ignore the polite
    // signal, which would have given 128 + SIGTERM.
    EXPECT_THAT(exitCodes, ElementsAre(128 + SIGKILL));
}

}  // namespace
}  // namespace tessary
