// Runs the real programs and reads what they print. Each test has its own data folder and ports.

#include <gmock/gmock.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <thread>

#include "foundation/files.h"
#include "foundation/platform.h"
#include "foundation/random.h"
#include "foundation/settings/prefs.h"
#include "foundation/tasks/main_thread.h"
#include "foundation/tasks/process.h"
#include "toolkit_extras/launcher/launcher.h"

namespace tessary {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::Contains;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;
using testing::StartsWith;
using Lines = std::vector<std::string>;

/// Only a failing test waits this long, so it can be generous with a loaded machine.
constexpr auto patience = 4min;

/// A running program, with its output and errors as a terminal would show them.
class Terminal {
public:
    // Output and errors go to one list, in the order in which they arrive. The callbacks share
    // ownership of the screen instead of capturing this, so a late line still has somewhere to go.
    explicit Terminal(ProcessStart start) {
        start.onOutput = [screen = screen_](std::string_view line) {
            const std::lock_guard guard(screen->lock);
            screen->lines.emplace_back(line);
        };
        // The callback is copied before start is moved into the process.
        start.onErrors = start.onOutput;
        process_.emplace(std::move(start));
    }
    // Asks the program to end and uses force only after a minute, so that a failed test does not
    // leave it running.
    ~Terminal() {
        process_->RequestExit();
        if (!process_->Wait(1min)) SignalAll(SIGKILL);
    }

    Lines Output() const {
        // Returns a copy made under the lock, since lines may be added while the test reads.
        const std::lock_guard guard(screen_->lock);
        return screen_->lines;
    }
    std::string Text() const { return Join(Output(), "\n"); }

    // Searches everything printed since the start, so words that came before the call count too.
    // It gives up when the program has ended or patience has run out.
    testing::AssertionResult Prints(std::string_view words) const {
        const auto end = std::chrono::steady_clock::now() + patience;
        for (bool isOver = false; !isOver;) {
            // Must be decided before the text is read. In the other order, words printed just
            // before the exit could be missed.
            isOver = process_->Wait(20ms) || std::chrono::steady_clock::now() > end;
            if (Text().find(words) != std::string::npos) return testing::AssertionSuccess();
        }
        return testing::AssertionFailure() << "It printed:\n" << Text();
    }
    testing::AssertionResult EndsWithCode(int code) const {
        if (!process_->Wait(patience)) return testing::AssertionFailure() << "It still runs:\n" << Text();
        if (process_->ExitCode() == code) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "It ended with " << process_->ExitCode() << ":\n" << Text();
    }

    /// Sends the signal to the program's children that have these words in their command line. The youngest comes
    /// first: a game server reports a failure if its cloud ends long before it is told to stop.
    void SignalChildren(int signal, std::string_view words = {}) const {
        // Sorted from the highest process id down, which normally means from the youngest.
        std::set<pid_t, std::greater<>> children;
        for (const fs::directory_entry& entry : fs::directory_iterator("/proc")) {
            // Other entries of /proc, such as "self", are no numbers and give no id.
            const std::optional<pid_t> id = ParseInteger<pid_t>(entry.path().filename().string());
            try {
                // The line break behind the id keeps parent 12 from matching 123. Zero bytes
                // separate the arguments in cmdline, so the words must lie within one argument;
                // empty words match each child. Grandchildren are not found.
                if (id && ReadFile(entry.path() / "status").find(Format("PPid:\t{0}\n", process_->Id())) != npos &&
                    ReadFile(entry.path() / "cmdline").find(words) != npos)
                    children.insert(*id);
            } catch (const IOException&) {
                // The process has just ended.
            }
        }
        for (const pid_t child : children) kill(child, signal);
    }
    void Signal(int signal) const { kill(process_->Id(), signal); }
    /// As a terminal does for Ctrl+C, or when it is closed.
    void SignalAll(int signal) const {
        // The program gets its signal before its children do, so it has been told to stop by the
        // time they end.
        Signal(signal);
        SignalChildren(signal);
    }

private:
    static constexpr size_t npos = std::string::npos;

    // The lock guards the lines, which the process callbacks write and the test reads.
    struct Screen {
        std::mutex lock;
        Lines lines;
    };
    std::shared_ptr<Screen> screen_ = std::make_shared<Screen>();
    // Optional because the callbacks must be in place before the process starts.
    std::optional<ChildProcess> process_;
};

// Gives each test a folder with a unique name and removes it afterwards. Programs started by one
// test share its data, so a second run finds what the first has saved.
class ProgramsTest : public testing::Test {
protected:
    ProgramsTest() {
        fs::create_directories(folder);
        std::signal(SIGHUP, SIG_DFL);  // under nohup, the programs would inherit that it is ignored
    }
    ~ProgramsTest() override { fs::remove_all(folder); }

    /// Its windows open on no screen, and its sound goes nowhere.
    Terminal Run(const std::string& program, Lines arguments = {}) const {
        // An absolute program such as /bin/sh replaces the folder in this path expression, so the
        // shell can be started the same way.
        return Terminal(
            {.executable = programs / program,
             .arguments = std::move(arguments),
             .environment = {
                 {"XDG_DATA_HOME", folder / "data"}, {"SDL_VIDEODRIVER", "offscreen"}, {"ALSOFT_DRIVERS", "null"}}});
    }
    Terminal WalkThrough() const {
        return Run("playground", {"--any-ports", "--walkthrough", "--pictures", "", "--verbose"});
    }

    /// From now on the programs run from a copy of the game, whose content the test may damage.
    void CopyTheGame() {
        // The content goes next to the copied programs, which then read it from there. The
        // installed game stays untouched.
        const fs::path content = Platform::Current().contentPath;
        fs::copy(content, folder / "content", fs::copy_options::recursive);
        for (const char* program : {"playground", "cloud-server", "player-services", "replication-server", "grovlin"})
            fs::copy(programs / program, folder);
        // Affects only later calls of Run, so a test has to copy the game before it starts
        // anything.
        programs = folder;
    }

    // Canonical, because tests compare this path as text with the paths that the programs print.
    // The new id keeps tests that run at the same time apart.
    const fs::path folder = fs::canonical(testing::TempDir()) / ("programs-" + NewGuid());
    fs::path programs = Platform::Current().applicationPath;
};

// The playground.

constexpr std::string_view hasArrived = "mira: The new player has an account, ten coins and a companion.";
constexpr std::string_view hasTakenTheQuest = "updating quest var: var#main.progress -> 1";

TEST_F(ProgramsTest, ProgressSurvivesKilledServicesAndAClosedTerminal) {
    {
        // The block ends the first game completely before the second one opens the same data.
        const Terminal game = WalkThrough();
        ASSERT_TRUE(game.Prints(hasArrived));
        // SIGKILL cannot be handled, so the services get no chance to save anything on their way
        // out.
        game.SignalChildren(SIGKILL, "player-services");
        ASSERT_TRUE(game.Prints("The player services started again."));
        ASSERT_TRUE(game.Prints(hasTakenTheQuest));
        game.SignalAll(SIGHUP);
        ASSERT_TRUE(game.EndsWithCode(0));
    }
    const Terminal game = WalkThrough();
    ASSERT_TRUE(game.Prints("The game server: item: "));
    // Both texts must be in one line: the stored record itself has to contain the progress of the
    // first session.
    EXPECT_THAT(game.Output(), Contains(AllOf(StartsWith("The game server: item: "), HasSubstr("main.progress"))));
    ASSERT_TRUE(game.Prints(hasTakenTheQuest));
    game.SignalAll(SIGTERM);  // as the system does at a shutdown
    EXPECT_TRUE(game.EndsWithCode(0));
}

TEST_F(ProgramsTest, ASecondGameServerIsRefusedUntilTheFirstHasEnded) {
    const Terminal game = WalkThrough();
    ASSERT_TRUE(game.Prints("serving the game"));
    // Uses the deployment file from the first game's data folder, so both servers would work on
    // the same records.
    const Terminal second =
        Run("grovlin", {"--scene", "World", "--deployment", folder / "data/grovlin/player_services/deployment.json"});
    EXPECT_TRUE(second.EndsWithCode(1));
    EXPECT_THAT(second.Output().back(), HasSubstr("Another game server uses "));
    // The killed server cannot give up its claim, yet its successor must be accepted.
    game.SignalChildren(SIGKILL, "World");
    EXPECT_TRUE(game.Prints("The game server started again."));
}

TEST_F(ProgramsTest, AGameServerNeedsNoDataFolder) {
    // A plain file takes the place of the data folder, so no folder can be created there.
    std::ofstream(folder / "data") << "in the way";
    std::ofstream(folder / "deployment.json")
        << R"({"appClientId": "a", "APP_CLIENT_SECRET": "b", "accessKeyId": "c", "CRED_SECRET": "d",
               "identityEndpoint": "http://localhost:1", "tableEndpoint": "http://localhost:1"})";
    const Terminal server =
        Run("grovlin", {"--scene", "World", "--world-port", "1", "--deployment", folder / "deployment.json"});
    ASSERT_TRUE(server.Prints("serving the game"));
    // The server has to say that it cannot guard against a second one, but it serves all the same.
    EXPECT_THAT(server.Text(), AllOf(HasSubstr("A second game server would not be refused"), Not(HasSubstr("OnWake"))));
}

TEST_F(ProgramsTest, AFailedLastSnapshotIsReported) {
    const Terminal game = WalkThrough();
    ASSERT_TRUE(game.Prints("mira: Address: "));
    // Stopped, the services keep their connections but answer nothing.
    game.SignalChildren(SIGSTOP, "player-services");  // so that no earlier snapshot has the quest
    ASSERT_TRUE(game.Prints(hasTakenTheQuest));
    // The stop comes before the kill. The other way round, the playground could start the services
    // again, as it does in the first test.
    game.Signal(SIGTERM);
    game.SignalChildren(SIGKILL, "player-services");
    ASSERT_TRUE(game.EndsWithCode(1));
    EXPECT_THAT(game.Output().back(), StartsWith("playground: The game server failed: The last snapshot could not"));
}

TEST_F(ProgramsTest, AGameServerThatCrashesAtTheEndIsReported) {
    const Terminal game = WalkThrough();
    ASSERT_TRUE(game.Prints("client joined"));
    game.Signal(SIGTERM);
    // The server is already shutting down when it aborts, and the playground must still end with 1
    // and not take this for a normal end.
    game.SignalChildren(SIGABRT, "World");
    ASSERT_TRUE(game.EndsWithCode(1));
    EXPECT_EQ(game.Output().back(), "playground: The game server ended on signal 6 (Aborted).");
}

TEST_F(ProgramsTest, PlayersGetInAfterTheCloudWasKilled) {
    const Terminal game = WalkThrough();
    ASSERT_TRUE(game.Prints("serving the cloud"));
    // The kill may interrupt players who are just signing in; they must arrive through the new
    // cloud.
    game.SignalChildren(SIGKILL, "cloud-server");
    ASSERT_TRUE(game.Prints("The cloud started again."));
    ASSERT_TRUE(game.Prints(hasArrived));
    EXPECT_THAT(game.Text(), Not(HasSubstr("apiPort=64001")));  // it may belong to another game
}

TEST_F(ProgramsTest, AKilledWorldStartsAgain) {
    const Terminal game = WalkThrough();
    ASSERT_TRUE(game.Prints("client joined"));
    // Works only because the world's server is a direct child of the playground.
    game.SignalChildren(SIGKILL, "replication-server");
    EXPECT_TRUE(game.Prints(" The world ended on signal 9 (Killed).")) << "its last log line is not the reason";
    EXPECT_TRUE(game.Prints("The world started again."));
}

/// A game server prints all records when it has loaded them, which can be 400 kB.
TEST_F(ProgramsTest, ThePlaygroundKeepsUpWithALongOutput) {
    CopyTheGame();
    // Writing into the copied file keeps its permission to execute. The script sends a million
    // bytes without a line break, far more than a pipe holds. If the playground stopped reading,
    // timeout would end the script after 10 s with a failure code, and the test would not see 0.
    std::ofstream(folder / "grovlin") << "#!/bin/sh\nexec timeout 10 head -c 1000000 /dev/zero\n";
    const Terminal game = Run("playground", {"--avatars"});
    EXPECT_TRUE(game.EndsWithCode(0));
}

TEST_F(ProgramsTest, ThePlaygroundPrintsARepeatedWarningOnce) {
    CopyTheGame();
    // The two warnings differ only in their time, so they count as the same. The line without an
    // exclamation mark is ordinary output.
    std::ofstream(folder / "grovlin") << "#!/bin/sh\n"
                                         "echo 'no warning'\n"
                                         "echo '! 18:04:59.023 (tessary) Room: Full'\n"
                                         "echo '! 18:05:01.946 (tessary) Room: Full'\n"
                                         "exit 3\n";
    const Terminal game = Run("playground", {"--avatars", "--tessary-log-file-path", folder / "log"});
    EXPECT_TRUE(game.EndsWithCode(1));
    const std::string end = "Player 1 ended with exit code 3.";
    // Without --verbose the ordinary line is left out here, but the log file has it.
    EXPECT_THAT(game.Output(), ElementsAre("Player 1: 18:04:59.023 (tessary) Room: Full", end));
    EXPECT_THAT(ReadFile(folder / "log"),
                AllOf(HasSubstr("Player 1: no warning"), HasSubstr("Room: Full"), HasSubstr(end)));
}

TEST_F(ProgramsTest, AClosedOutputEndsTheServersToo) {
    // The pipe closes once head has read its lines. The exit code goes to the error stream, which
    // is not part of the pipe, so it still reaches the test. The argument behind the script
    // becomes $0, the folder of the programs.
    constexpr std::string_view script = R"({
        "$0"/{0}
        echo "It ended with $?" >&2
    } | head -n {1})";
    // The playground meets the closed pipe at its next line. The cloud server prints nothing after
    // its third line, so it has to notice the closing without writing.
    for (const auto& [command, lines] : {std::pair{"playground --any-ports --walkthrough --pictures '' --verbose", 1},
                                         {"cloud-server --port 0", 3}}) {  // then it has nothing more to print
        const Terminal shell = Run("/bin/sh", {"-c", Format(script, command, lines), programs});
        EXPECT_TRUE(shell.Prints("It ended with 0")) << command;
    }
}

TEST_F(ProgramsTest, ADamagedFileEndsTheGameWithOneLineNamingIt) {
    CopyTheGame();
    // In the reverse order of loading, so that each file in turn is the first damaged one.
    for (const char* name : {"content/Moves/Spark.json", "content/settings/runtime.json",
                             "content/settings/development.json", "data/grovlin/player_services/deployment.json"}) {
        // Earlier files stay damaged, but the game must stop at the new one before it reads them.
        // A stream creates no folders, so the one for the deployment has to come from the earlier
        // runs.
        std::ofstream(folder / name) << "{\"damaged";
        const Terminal game = Run("playground", {"--any-ports", "--frames", "1"});
        EXPECT_TRUE(game.EndsWithCode(1));
        // Exactly one line is allowed, with the full path of the damaged file.
        EXPECT_THAT(game.Output(), ElementsAre(HasSubstr(" failed: " + (folder / name).string())));
    }
}

TEST_F(ProgramsTest, EachPlayerGetsANumberedWindowAndTheirOwnAccount) {
    // Saved before the start, where the first player's settings are read. The second player must
    // not pick up the same account.
    FilePrefs prefs(folder / "data/grovlin/prefs.bin");
    for (const char* key : {"email", "password"}) prefs.SetString(key, "ben@example.com");
    prefs.Save();
    const Terminal game = Run("playground", {"--any-ports", "--players", "2", "--frames", "5", "--verbose"});
    EXPECT_TRUE(game.EndsWithCode(0));
    EXPECT_THAT(game.Output(), IsSupersetOf({"Player 1: The window \"Grovlin - Player 1\" has shown 5 frames.",
                                             "Player 2: The window \"Grovlin - Player 2\" has shown 5 frames.",
                                             "Player 1: setting email & pwd: ben@example.com"}));
    EXPECT_THAT(game.Text(), Not(HasSubstr("Player 2: setting email")));
}

TEST_F(ProgramsTest, TheAvatarRoomOpensWithoutServersOrWarnings) {
    const Terminal game = Run("playground", {"--avatars", "--frames", "5"});
    EXPECT_TRUE(game.EndsWithCode(0));
    // A single player's window has no number in its title, unlike those of two players.
    EXPECT_THAT(game.Output(), ElementsAre("Player 1: The window \"Grovlin\" has shown 5 frames."));
    // A missing folder shows that the player services never ran with this data.
    EXPECT_FALSE(fs::exists(folder / "data/grovlin/player_services"));
}

// The other programs. The tests of the local cloud run cloud-example.

TEST_F(ProgramsTest, EachExampleRunsToItsEnd) {
    // The endings are regular expressions: "# +\\|" means a hash, spaces and a bar, and
    // [1-9][0-9]* rejects a count of zero.
    for (const auto& [program, ending] : {std::pair{"bridge-example", "It has gone from Anna's scene too"},
                                          {"engine-example", "Number 3 has arrived"},
                                          {"engine-trace", "Chick.Script destroy"},
                                          {"evening-example", "Both players remember the same evening"},
                                          {"fight-example", "Sprig wins"},
                                          {"interpolation-example", "# +\\| [0-9]+ ms behind"},
                                          {"physics-example", "Dong! It has gone"},
                                          {"rollback-example", "Their states are equal in [1-9][0-9]* of"},
                                          {"schema-example", "Ben sees a fleece of 0.5 cm"},
                                          {"sync-example", "Ben sees a green lamp at 60 %"}}) {
        const Terminal example = Run(program);
        EXPECT_TRUE(example.EndsWithCode(0)) << program;
        // Reaching the end is not enough: a logged problem, marked by logId=, fails the example
        // too.
        EXPECT_THAT(example.Text(), AllOf(ContainsRegex(ending), Not(HasSubstr("logId=")))) << program;
    }
}

TEST_F(ProgramsTest, TheGallerySavesEachFileThatItNames) {
    const Terminal gallery = Run("gallery", {"--pictures", folder / "pictures"});
    ASSERT_TRUE(gallery.EndsWithCode(0));
    Lines saved;
    for (const fs::directory_entry& file : fs::directory_iterator(folder / "pictures")) {
        EXPECT_GT(file.file_size(), 10'000u) << file;  // a blank picture is smaller
        saved.push_back(file.path());
    }
    EXPECT_THAT(saved, AllOf(Contains(EndsWith("/screen_avatar.png")), Contains(EndsWith("/tune.wav"))));
    // Each file found in the folder must appear in the output as a whole line with its full path.
    EXPECT_THAT(gallery.Output(), IsSupersetOf(saved));
}

/// The launcher cannot let the system choose ports, so this tries some below the range from which the system takes
/// them.
std::pair<std::shared_ptr<ReplicationServer>, uint16_t> LaunchOnFreePorts() {
    // Kept across the attempts, so the final exception shows why each of them failed.
    std::string log;
    for (int attempt = 0; attempt < 10; ++attempt) {
        // Gives an even port from 20000 to 29998, and the API takes the odd one above it, so two
        // pairs never overlap by half. Process 12345 first tries 12345 % 5000 * 2 = 4690, so
        // 24690, and next 25688.
        const auto port = static_cast<uint16_t>(20'000 + (getpid() + 499 * attempt) % 5000 * 2);
        const auto server = Launcher::Start({.APIPort = static_cast<uint16_t>(port + 1), .UDPPort = port}, false);
        bool hasEnded = false;
        // Both subscriptions refer to local variables and end with the attempt, before those
        // variables do.
        const Subscription onLog = server->OnLog.Subscribe([&](std::string_view line) { log.append(line) += '\n'; });
        const Subscription onExit = server->OnExit.Subscribe([&](int32_t) { hasEnded = true; });
        // A server that ends early, for example because a port is taken, leads to the next
        // attempt.
        while (!hasEnded) {
            if (log.find("serving a world") != log.npos) return {server, port};
            std::this_thread::sleep_for(10ms);
            // The test has no main loop, so this thread must drain the queue itself while it
            // waits.
            MainThreadQueue::Instance().Drain();
        }
    }
    throw IOException("The server does not start:\n" + log);
}

TEST_F(ProgramsTest, PeersMeetOnAServerThatTheLauncherHasStarted) {
    const auto [server, port] = LaunchOnFreePorts();
    const Terminal anna = Run("peer", {"--name", "Anna", "--port", ToText(port)});
    const Terminal ben = Run("peer", {"--name", "Ben", "--port", ToText(port)});
    // Ben may be stopped only after Anna has heard him, or she might never have met him.
    ASSERT_TRUE(anna.Prints("Anna: hears Ben say \"Hello from Ben\""));
    ben.Signal(SIGINT);
    EXPECT_TRUE(ben.EndsWithCode(0));
    EXPECT_TRUE(anna.Prints("Anna: sees Ben leave"));

    // Empty until an exit is reported, so a missing event is not mistaken for code 0.
    std::optional<int32_t> exitCode;
    const Subscription onExit = server->OnExit.Subscribe([&](int32_t code) { exitCode = code; });
    EXPECT_TRUE(server->Stop(60'000));
    EXPECT_EQ(exitCode, 0);
}

TEST_F(ProgramsTest, TwoJoinExamplesSeeEachOthersBall) {
    const auto [server, port] = LaunchOnFreePorts();
    const Terminal anna = Run("join-example", {"--port", ToText(port)});
    // Anna must be in the world first, so that Ben joins one that already has a player.
    EXPECT_TRUE(anna.Prints("Joined the world."));
    const Terminal ben = Run("join-example", {"--port", ToText(port)});
    EXPECT_TRUE(anna.Prints("Ball, at (1, 0, 2)."));
    EXPECT_TRUE(ben.Prints("Ball, at (1, 0, 2)."));
    // Only the server is stopped; Ben's program has to notice the loss by itself.
    server->Stop(60'000);
    EXPECT_TRUE(ben.Prints("No connection to the server"));
}

}  // namespace
}  // namespace tessary
