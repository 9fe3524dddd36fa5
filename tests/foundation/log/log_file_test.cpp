/*
 * Checks the log file from the options that choose it to what remains after a full disk, a kill or
 * a normal exit. Most tests write through a Logger or the console and then read the file back with
 * Messages, which parses each complete line as JSON. Every test works in a folder that the fixture
 * creates and removes. The concurrent tests also start child processes, which find that folder
 * through an environment variable and leave the file for the parent to read.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <latch>
#include <set>
#include <thread>

#include "foundation/errors.h"
#include "foundation/files.h"
#include "foundation/json.h"
#include "foundation/log/log_settings.h"
#include "foundation/log/log_targets.h"
#include "tests/support/log_fixture.h"

namespace tessary {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

/// The messages of a log file, whose every line must be JSON.
std::vector<std::string> Messages(const fs::path& path) {
    struct Line {
        std::string message;
        void DescribeJson(JsonRecord& json) { json("message", message); }
    };
    std::vector<std::string> messages;
    std::ifstream file(path);
    // Reading the last line sets eof if no line feed follows it, and such a line is dropped. A
    // test that expects a record therefore also proves that its line was finished.
    for (std::string line; std::getline(file, line) && !file.eof();)  // what a kill cut short has no line end
        messages.push_back(TessaryJson::DeserializeObject<Line>(line).message);
    return messages;
}

class LogFileTest : public LogFixture {
protected:
    LogFileTest() { fs::create_directories(folder_); }
    ~LogFileTest() override { fs::remove_all(folder_); }

    /// The processes that a test starts find the same folder.
    static fs::path Folder() {
        // The final 0 keeps a value that is already set. A child process has another process id,
        // so without the inherited variable it would work in a folder of its own.
        setenv("LOG_TEST_FOLDER", (fs::temp_directory_path() / Format("log_test_{0}", getpid())).c_str(), 0);
        return getenv("LOG_TEST_FOLDER");
    }
    const fs::path folder_ = Folder();
    // The subfolder "new" is not created by the fixture, so whatever writes to this path has to
    // create it.
    const fs::path path_ = folder_ / "new" / "log.txt";
};

TEST_F(LogFileTest, OptionsOfTheProcess) {
    struct Case {
        std::vector<std::string> arguments;
        std::string outcome;
    };
    const std::string path = path_;
    // When an option is repeated, the last value wins, unlike in CommandLine::FindValue, which
    // returns the first. A level may be given as a name in any case of letters or as a number, and
    // a path alone switches the file on.
    const Case cases[] = {
        {{"game"}, "False Logs/player_logs.txt Debug"},
        {{"game", "--tessary-log-file-path", path}, "True " + path + " Debug"},
        {{"--tessary-log-file-path", "x", "--tessary-log-file-path", path, "--tessary-file-log-level", "warning"},
         "True " + path + " Warning"},
        {{"--tessary-file-log-level", "4"}, "False Logs/player_logs.txt Error"},
        {{"--tessary-file-log-level", "loud"}, "Value loud is not a valid enum value."},
        {{"--tessary-file-log-level"}, "Missing value of --tessary-file-log-level argument."},
        {{"game", "--tessary-log-file-path"}, "Missing value of --tessary-log-file-path argument."},
    };
    for (const Case& expected : cases) {
        Start(expected.arguments);
        std::string outcome;
        try {
            Log::GetLogger("Source");
            const LogSettings& settings = Log::GetSettings();
            outcome = Format("{0} {1} {2}", settings.LogToFile, settings.LogFilePath, settings.FileLogLevel);
        } catch (const ArgumentException& error) {
            outcome = error.Message();
            // The error is not used up by the first call: asking again must fail again and not
            // return a half-configured logger.
            EXPECT_THROW(Log::GetLogger("Source"), ArgumentException) << "as long as the option is wrong";
        }
        EXPECT_EQ(outcome, expected.outcome);
    }
}

TEST_F(LogFileTest, AReenabledFileKeepsEveryRecord) {
    Start({"game", "--tessary-log-file-path", path_, "--tessary-file-log-level", "info"});
    const Logger before = StartedLogger("Source");
    before.Info("1");
    const auto switchFile = [](bool on) {
        Log::GetSettings().LogToFile = on;
        Log::GetSettings().Save();  // without a path, it prints a warning
    };
    // A logger made while the file was on keeps writing to it, which is why "2" arrives. The
    // logger obtained while the file is off writes to the console alone.
    switchFile(false);
    Log::GetLogger("Source").Info("only in the console");
    before.Info("2");
    switchFile(true);
    Log::GetLogger("Source").Info("3");
    before.Info("4");
    const std::vector<std::string> messages = Messages(path_);
    // Earlier records of the start may come first, so just the last five are compared. They hold
    // one warning of a failed Save: that of switching off still reaches the file, that of
    // switching on does not.
    EXPECT_THAT(std::vector(messages.end() - 5, messages.end()),
                ElementsAre("1", HasSubstr("Failed to write"), "2", "3", "4"));
}

TEST_F(LogFileTest, HoldsEachLineOfTheConsoleOnce) {
    // The second round appends to the same file. At level info three lines arrive, at level
    // warning two, which makes the five expected below.
    for (const char* level : {"info", "warning"}) {
        Start({"game", "--tessary-log-file-path", path_, "--tessary-file-log-level", level});
        StartLog(LogLevel::Info);
        // This record is printed on the console as well, but must not come back from there into
        // the file a second time.
        Log::GetLogger("Source").Error(Error::UnobservedError, "of the log");
        EngineConsole::Warning("of the console");
        EngineConsole::Log("no warning");
    }
    EXPECT_THAT(Messages(path_),
                ElementsAre("of the log", "of the console", "no warning", "of the log", "of the console"));
}

TEST_F(LogFileTest, PathMayNameNoFolder) {
    const fs::path previous = fs::current_path();
    // The working directory belongs to the whole process, so it is restored before anything else
    // is checked.
    fs::current_path(folder_);
    Logger("Source", {}, {std::make_shared<FileTarget>("log.txt")}).Info("text");
    fs::current_path(previous);
    EXPECT_THAT(Messages(folder_ / "log.txt"), ElementsAre("text"));
    // A folder cannot be opened as a file, and the constructor says so instead of failing later at
    // the first record.
    EXPECT_THROW(FileTarget{folder_}, IOException);
}

TEST_F(LogFileTest, AFullDiskLosesOnlyNewRecords) {
    // On Linux every write to /dev/full fails as if the disk had no space left.
    const Logger full("Source", {}, {std::make_shared<FileTarget>("/dev/full")});
    EXPECT_NO_THROW(full.Info("text"));

    const fs::path path = folder_ / "log.txt";
    const Logger logger("Source", {}, {std::make_shared<FileTarget>(path)});
    rlimit unlimited{};
    getrlimit(RLIMIT_FSIZE, &unlimited);
    // By default this signal ends a process that exceeds the file size limit; when it is ignored,
    // the write fails with an error instead.
    std::signal(SIGXFSZ, SIG_IGN);
    // Lowers just the soft limit. The hard limit stays as it was, because an ordinary process
    // could not raise it again.
    const rlimit tiny{20, unlimited.rlim_max};
    setrlimit(RLIMIT_FSIZE, &tiny);
    // The first 20 bytes of this record fit, and nothing of the next one does.
    logger.Info("cut short");
    logger.Info("lost");
    setrlimit(RLIMIT_FSIZE, &unlimited);
    logger.Info("text");

    const std::string content = ReadFile(path);
    // The first record after the shortage begins with a line feed, at index 20 right after the
    // fragment, so the fragment cannot spoil it.
    EXPECT_EQ(content.find('\n'), 20u);
    EXPECT_THAT(content.substr(21), HasSubstr(R"("message":"text")"));
    EXPECT_THAT(content.substr(21), testing::StartsWith("{"));
}

TEST_F(LogFileTest, ARecordAfterAnIncompleteLineStartsANewOne) {
    const fs::path path = folder_ / "log.txt";
    // The temporary stream is closed at the end of the statement and leaves a last line without a
    // line feed. The target must notice this in a file that it did not write itself.
    std::ofstream(path) << R"({"message":"previous"})";
    const Logger logger("Source", {}, {std::make_shared<FileTarget>(path)});
    logger.Info("1");
    logger.Info("2");
    EXPECT_THAT(Messages(path), ElementsAre("previous", "1", "2"));
}

TEST_F(LogFileTest, SettingsAreStored) {
    const std::string path = folder_ / "new" / "settings.json";
    int saved = 0;
    const auto settings = LogSettings::Load(path);
    // Loading from a path without a file creates the file with the defaults.
    EXPECT_EQ(ReadFile(path), R"({"editorLoglevel":2,"loglevel":2,"filtermode":0,"logStackTrace":false,)"
                              R"("sourcefilters":"","logToFile":false,"logFilePath":"Logs/player_logs.txt",)"
                              R"("fileLogLevel":1})");
    const auto subscription = settings->OnSaved.Subscribe([&] { ++saved; });
    settings->FilterMode = LogFilterMode::Exclude;
    settings->SourceFilters = " A, B ,,C";
    settings->Save();
    const auto loaded = LogSettings::Load(path);
    EXPECT_EQ(loaded->FilterMode, LogFilterMode::Exclude);
    // Spaces around a name are trimmed, but the empty entry between two commas stays.
    EXPECT_THAT(*loaded->GetSourceFilter(), ElementsAre("A", "B", "", "C"));

    std::ofstream(path) << R"({"loglevel":"Warning","logToFile":1})";
    // A file that cannot be read as settings is not applied in part: the level is the default and
    // not the stored one. The file itself is left unchanged, so the user's text is not lost.
    EXPECT_EQ(LogSettings::Load(path)->LogLevel, LogLevel::Info);
    ASSERT_EQ(console.size(), 1u);
    EXPECT_THAT(console[0].text, HasSubstr("Failed to read log settings from " + path + ": "));
    EXPECT_THAT(ReadFile(path), HasSubstr("Warning"));

    LogSettings withoutPath;
    const auto subscriptionWithoutPath = withoutPath.OnSaved.Subscribe([&] { ++saved; });
    withoutPath.Save();
    EXPECT_THAT(console.back().text, HasSubstr("Failed to write log settings to : Path cannot be null or empty"));
    // One save succeeded and one failed, and both raised OnSaved; loggers can thus follow a change
    // that could not be stored.
    EXPECT_EQ(saved, 2);
    EXPECT_THROW(LogSettings::Load(""), ArgumentException);
}

class ConcurrentLogFileTest : public LogFileTest {
protected:
    // In this style the child runs the test binary anew instead of continuing after a bare fork,
    // which matters when threads exist.
    ConcurrentLogFileTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

TEST_F(ConcurrentLogFileTest, KilledProcessLeavesACompleteLog) {
    constexpr int threadCount = 4, warningCount = 200;
    const auto logUntilKilled = [&] {
        EngineConsole::SetSink(nullptr);
        // The endless records below would otherwise flood the output of the test run.
        ASSERT_TRUE(std::freopen("/dev/null", "w", stdout));
        Start({"game", "--tessary-log-file-path", path_});
        // Holds the kill back until each thread has written all its warnings.
        std::latch warned(threadCount);
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < threadCount; ++thread) {
            threads.emplace_back([&, thread] {
                const Logger logger = Log::GetLogger("Worker");
                for (int i = 0; i < warningCount; ++i)
                    logger.Warning(Warning::IntegrationTest, Format("{0}:{1}", thread, i));
                warned.count_down();
                while (true) logger.Info("more");
            });
        }
        warned.wait();
        // SIGKILL cannot be handled, so no destructor or exit handler gets a chance to flush. The
        // threads are still writing at this moment, so the last line may be cut short.
        std::raise(SIGKILL);
    };
    EXPECT_EXIT(logUntilKilled(), testing::KilledBySignal(SIGKILL), "");

    std::set<std::string> missing;
    // All 4 times 200 warnings must be in the file, since each call had returned before the kill.
    // Nothing is claimed about the endless info records.
    for (int thread = 0; thread < threadCount; ++thread)
        for (int i = 0; i < warningCount; ++i) missing.insert(Format("{0}:{1}", thread, i));
    for (const std::string& message : Messages(path_)) missing.erase(message);
    EXPECT_THAT(missing, testing::IsEmpty());
}

TEST_F(ConcurrentLogFileTest, WritersThatShareAFileLoseNothing) {
    const fs::path path = folder_ / "shared.txt";
    const auto write = [&] {
        const Logger logger("Source", {}, {std::make_shared<FileTarget>(path)});  // opened anew, as by another process
        // Long records make it likelier that two writers would mix their text if a record were not
        // written in one piece.
        for (int i = 0; i < 300; ++i) logger.Info(std::string(5000, 'x'));
    };
    std::thread other(write);
    write();
    other.join();
    const std::string content = ReadFile(path);
    const auto isWhole = [](std::string_view line) { return line.starts_with('{') && line.ends_with('}'); };
    // Two writers with 300 records each; a lost or torn line lowers the count.
    EXPECT_EQ(std::ranges::count_if(Split(content, '\n'), isWhole), 600);
}

TEST_F(ConcurrentLogFileTest, SettingsCanBeSavedAndReadConcurrently) {
    LogSettings settings(folder_ / "settings.json");
    settings.SourceFilters = "A,B,C";
    const auto saveAndRead = [&] {
        for (int i = 0; i < 5; ++i) {
            settings.Save();
            EXPECT_THAT(*settings.GetSourceFilter(), ElementsAre("A", "B", "C"));
        }
    };
    // The threads are declared after the settings and are thus joined before the settings are
    // destroyed.
    const std::jthread first(saveAndRead), second(saveAndRead);
}

TEST_F(ConcurrentLogFileTest, DestructorsLogWhileTheProcessExits) {
    struct Service {
        ~Service() { Log::GetLogger<Service>().Warning(Warning::IntegrationTest, "last words"); }
    };
    const auto exitWithService = [&] {
        EngineConsole::SetSink(nullptr);
        Start({"game", "--tessary-log-file-path", path_});
        // Static, so that its destructor runs during std::exit, after main-time code has ended but
        // while the log must still work.
        static Service service;
        // Does not destroy the fixture, so the child leaves the folder in place for the parent.
        std::exit(0);
    };
    // The pattern is matched against the standard error of the child, so the warning has to appear
    // there as well as in the file.
    EXPECT_EXIT(exitWithService(), testing::ExitedWithCode(0), "Service: last words");
    EXPECT_EQ(Messages(path_).back(), "last words");
}

}  // namespace
}  // namespace tessary
