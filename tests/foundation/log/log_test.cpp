/*
 * Exercises logging from both ends: the records a Logger hands to its targets, and the finished
 * lines that reach the engine console. LoggerTest puts a Logger directly over a RecordingTarget,
 * which turns each record into one string, so a case logs and then compares strings. LogTest
 * relies on LogFixture, where output arrives as entries in console and the expected lines carry a
 * fixed time. Settings are shared through Log, so cases that change them save before logging and
 * clear earlier records where they count entries.
 */
#include "foundation/log/log.h"

#include <gmock/gmock.h>

#include <limits>
#include <optional>

#include "foundation/errors.h"
#include "foundation/log/log_format.h"
#include "foundation/log/log_settings.h"
#include "tests/support/log_fixture.h"

namespace tessary {
namespace {

using testing::ElementsAre;

// weak_from_this is empty until a shared_ptr owns the object, so the cases create it with
// make_shared; a stack object would give an empty context.
struct SceneObject : LogContextObject, std::enable_shared_from_this<SceneObject> {
    std::string ToString() const override { return "Tree"; }
    LogContext AsLogContext() const { return weak_from_this(); }
};
struct Unprintable {
    std::string ToString() const { throw InvalidOperationException("gone"); }
};

/// Keeps each record as "Level text key=value ...".
class RecordingTarget : public ILogTarget {
public:
    explicit RecordingTarget(LogLevel level = LogLevel::Trace) : level_(level) {}
    LogLevel Level() const override { return level_; }
    void SetLevel(LogLevel level) override { level_ = level; }
    // The logger parameter is ignored, so a stored line shows exactly the arguments that were
    // passed in, in their order, including those merged from parent loggers.
    void Log(LogLevel level, std::string_view message, LogArgs args, const Logger&) override {
        std::string line = Format("{0} {1}", level, message);
        LogFormatter::AppendArgs(line, args, ' ');
        records.push_back(line);
    }
    std::vector<std::string> records;

private:
    LogLevel level_;
};

class LoggerTest : public testing::Test {
protected:
    // Members are initialised in declaration order: records and logger both use target, so it must
    // stay first.
    std::shared_ptr<RecordingTarget> target = std::make_shared<RecordingTarget>();
    std::vector<std::string>& records = target->records;
    Logger logger{"Source", {}, {target}};
};

TEST(LogEventsTest, EachNumberHasItsText) {
    EXPECT_EQ(LogTextMap::GetText(Warning::BoundsPositionInvalid), "Detected invalid position.");
    EXPECT_EQ(LogTextMap::GetText(Error{268}), "Can't use WebConnection in a non-WebGL client.");
    // An event may have no text and still be valid: 275 gives an empty text but has a name, while
    // 276 throws.
    EXPECT_EQ(LogTextMap::GetText(Error{275}), "");
    EXPECT_EQ(ToText(Error{275}), "IntegrationTestRS");
    EXPECT_EQ(ToText(Warning{185}), "OmbryInvalidPacket");
    EXPECT_THROW(LogTextMap::GetText(Error{276}), ArgumentOutOfRangeException);
    EXPECT_THROW(LogTextMap::GetText(Warning{186}), ArgumentOutOfRangeException);
    EXPECT_THROW(LogTextMap::GetText(Warning{-1}), ArgumentOutOfRangeException);
}

TEST_F(LoggerTest, EventsContainTheirNameOnce) {
    logger.Warning(Warning::KestinUnknownOOB, {{"a", 1}});
    // Without a text of its own, the record above takes the text of its event. The event's name is
    // added as logId after the call's arguments, unless the call already gives a logId, as here.
    logger.Error(Error::CodeGenError, "own text", {{"logId", "given"}});
    EXPECT_THAT(records,
                ElementsAre("Warning Unknown signal. a=1 logId=KestinUnknownOOB", "Error own text logId=given"));
}

TEST_F(LoggerTest, ParentArgumentsComeFirst) {
    Logger child = logger.With("Child").WithArg("own", true);
    // The child exists before these arguments are added and still prints them, so it reads its
    // parent when it logs. Setting "first" again replaces 1 by 2.5 but keeps its place ahead of
    // "second".
    logger.WithArg("first", 1).WithArg("second", std::string("b")).WithArg("first", 2.5);
    child.Info("text", {{"call", 'c'}});
    // Replacing the parent must not affect the child, which still prints the parent's arguments
    // afterwards.
    logger = Logger();
    child.Info("text");
    EXPECT_THAT(records, ElementsAre("Info text call=c first=2.5 second=b own=True",  //
                                     "Info text first=2.5 second=b own=True"));
}

TEST_F(LoggerTest, RecordsReachTheTargetsOfTheirLevel) {
    std::vector<std::string> raised;
    // The event is raised even for records that reach no target, and filtered tells them apart:
    // "low" is below Warning, and "nowhere" comes from a logger without targets.
    const auto subscription = Logger::OnLog().Subscribe([&](const Logger::Record& record) {
        raised.push_back(Format("{0} {1} {2}", record.text, record.filtered, record.source));
    });
    target->SetLevel(LogLevel::Warning);
    logger.Info("low");
    logger.Warning(Warning::CodeGenWarning, "high");
    Logger().Info("nowhere");
    EXPECT_THAT(records, ElementsAre("Warning high logId=CodeGenWarning"));
    EXPECT_THAT(raised, ElementsAre("low True Source", "high False Source", "nowhere True "));
}

TEST_F(LoggerTest, FailureOfACustomTargetReachesTheCaller) {
    struct FailingTarget : RecordingTarget {
        void Log(LogLevel, std::string_view, LogArgs, const Logger&) override { throw IOException("full"); }
    };
    // Targets are called in list order and the exception leaves the call at once. The recorder
    // stands on both sides of the failing target, so one record, not two, shows that the third was
    // never reached.
    Logger failing("Source", {}, {target, std::make_shared<FailingTarget>(), target});
    EXPECT_THROW(failing.Info("text"), IOException);
    EXPECT_EQ(records.size(), 1u);
}

TEST_F(LoggerTest, ContextIsTheNearestLivingObject) {
    const auto scene = std::make_shared<SceneObject>();
    auto tree = std::make_shared<SceneObject>();
    logger.SetContext(scene);
    Logger child = logger.With("Child").SetContext(tree);
    EXPECT_EQ(child.Context().lock(), tree);
    // Loggers hold their context weakly. With the child's own object gone, the lookup falls back
    // to the parent's, which scene keeps alive.
    tree.reset();
    EXPECT_EQ(child.Context().lock(), scene);
}

class LogTest : public LogFixture {};

TEST_F(LogTest, WarnsAboutLevelsMissingInTheBuild) {
    Log::GetLogger("Source").Info("text");
    // The second request adds nothing: the two warnings come once, ahead of the text, which makes
    // three entries.
    Log::GetLogger("Source");
    ASSERT_EQ(console.size(), 3u);
    EXPECT_THAT(console[0].text, testing::EndsWith("\tlogId=MissingTraceDefine"));
    EXPECT_THAT(console[1].text, testing::EndsWith("\tlogId=MissingDebugDefine"));
    EXPECT_EQ(console[2], (Entry{ConsoleEntryType::Log, "12:20:30.004 (tessary) Source: text "}));
}

TEST_F(LogTest, ConsoleLineShowsArgumentsOfTheLoggerTwice) {
    Logger logger = StartedLogger("Source");
    logger.WithArg("connId", 7);
    // The message is no template, so {0} is printed as it stands. The logger's arguments follow
    // the message, then come a tab and the full list: those of the call, logId, and the logger's
    // again. A null value leaves nothing after its equals sign.
    logger.Error(Error::CodeGenError, "{0}", {{"", 1}, {"none", nullptr}});
    logger.NoWatermark().Info("text");
    EXPECT_THAT(console, ElementsAre(Entry{ConsoleEntryType::Error,
                                           "12:20:30.004 (tessary) Source: {0}  connId=7"
                                           "\tnone= logId=CodeGenError connId=7"},
                                     Entry{ConsoleEntryType::Log, "12:20:30.004 Source: text  connId=7\tconnId=7"}));
}

TEST_F(LogTest, EachLineNamesTheObjectOfItsLogger) {
    const auto tree = std::make_shared<SceneObject>();
    Logger logger = StartedLogger("Source");
    logger.SetContext(tree);
    const Logger child = logger.With("Child");
    child.Warning(Warning::CodeGenWarning, "text", {{"a", 1}});
    // The child has no object of its own and uses its parent's, which is normally appended as
    // context. An argument already named context takes that place, so the name appears once.
    child.Info("text", {{"context", tree}});
    ASSERT_EQ(console.size(), 2u);
    EXPECT_EQ(console[0].text, "12:20:30.004 (tessary) Child: text \ta=1 logId=CodeGenWarning context=Tree");
    EXPECT_EQ(console[0].context.lock(), tree);
    EXPECT_EQ(console[1].text, "12:20:30.004 (tessary) Child: text \tcontext=Tree");
}

TEST_F(LogTest, EngineObjectsAreReadDuringTheCall) {
    auto owner = std::make_shared<SceneObject>(), other = std::make_shared<SceneObject>();
    Logger logger = StartedLogger("Source");
    // The first object becomes the logger's context and is not listed as an argument. The later
    // one is kept as text, so other=Tree is still printed after that object has been destroyed.
    logger.WithArg("owner", owner.get()).WithArg("a", 1).WithArg("other", other.get());
    // The first object among the call's own arguments decides the context of the entry, ahead of
    // the logger's owner.
    logger.Info("text", {{"b", 2}, {"object", *other}, {"later", *owner}});
    EXPECT_EQ(console.at(0).context.lock(), other);
    other.reset();
    logger.Info("text");
    EXPECT_EQ(console.at(1).text, "12:20:30.004 (tessary) Source: text  a=1 other=Tree\ta=1 other=Tree context=Tree");
    EXPECT_EQ(console.at(1).context.lock(), owner);
}

TEST_F(LogTest, DefaultLineOfAPlainConsole) {
    Logger logger("ClientCore", {}, {});
    logger.WithArg("a", 1);
    // The formatter is called directly, so nothing has merged the logger's arguments into these: a
    // stands only before the tab and b only after it.
    const LogArg args[] = {{"b", 2}};
    EXPECT_EQ(LogFormatter::BuildDefaultLog(LogLevel::Warning, "text", args, logger),
              "12:20:30.004 [Warning] (tessary) ClientCore text  a=1\tb=2");
}

TEST_F(LogTest, JsonLinesEscapeAnyText) {
    const auto tree = std::make_shared<SceneObject>();
    // The temporary shared_ptr behind destroyed dies at the end of this statement, which leaves an
    // expired context that must be written as null.
    const LogContext context = tree, destroyed = std::make_shared<SceneObject>();
    const std::optional<int> present = 5, absent;
    const Unprintable unprintable;
    const LogLevel level = LogLevel::Info;
    // A name that collides with a fixed field gets an underscore, while repeated names are both
    // kept. NaN and infinity are not JSON numbers and become strings, the invalid byte \xff
    // becomes the replacement character, and a ToString that throws yields "<no text>" instead of
    // losing the record.
    const LogArg args[] = {{"message", true},
                           {"a", -1},
                           {"a", uint64_t{18446744073709551615u}},
                           {"float", 0.1f},
                           {"nan", std::numeric_limits<float>::quiet_NaN()},
                           {"infinity", -std::numeric_limits<double>::infinity()},
                           {"char", '"'},
                           {"text", "\xff\n\\"},
                           {"enum", level},
                           {"present", present},
                           {"absent", absent},
                           {"object", context},
                           {"destroyed", destroyed},
                           {"unprintable", unprintable}};
    EXPECT_EQ(JsonLogFormatter::Format(LogLevel::Error, "text", args, ""),
              R"({"time":"2024-05-06T12:20:30.004+02:00","level":"Error","message":"text","logger":null,)"
              R"("_message":true,"a":-1,"a":18446744073709551615,"float":0.1,"nan":"NaN","infinity":"-Infinity",)"
              R"("char":"\"","text":"�\u000a\\","enum":"Info","present":5,"absent":null,)"
              R"("object":"Tree","destroyed":null,"unprintable":"<no text>"})"
              "\n");
}

TEST_F(LogTest, SourceFilterIncludesOrExcludesSources) {
    struct Case {
        std::string sources;
        LogFilterMode mode;
        std::vector<std::string> logged;
    };
    // Names are trimmed and empty parts skipped, so " A ,,C" means A and C: Include then drops B,
    // and Exclude drops A.
    const Case cases[] = {{"", LogFilterMode::Include, {"A", "B", "None"}},
                          {" A ,,C", LogFilterMode::Include, {"A", "None"}},
                          {" A ,,C", LogFilterMode::Exclude, {"B", "None"}}};
    const auto target = std::make_shared<RecordingTarget>();
    for (const Case& expected : cases) {
        Log::GetSettings().SourceFilters = expected.sources;
        Log::GetSettings().FilterMode = expected.mode;
        Log::GetSettings().Save();
        target->records.clear();
        Logger("A", {}, {target}).Info("A");
        Logger("B", {}, {target}).Info("B");
        Logger("", {}, {target}).Info("None");
        std::vector<std::string> logged;
        // Cuts off the level, so "Info A" becomes "A".
        for (const std::string& record : target->records) logged.push_back(record.substr(5));
        EXPECT_EQ(logged, expected.logged);
    }
}

TEST_F(LogTest, StackTracesAreForRecordsUpToInfo) {
    const Logger logger = StartedLogger("Source");
    Log::GetSettings().LogStackTrace = true;
    Log::GetSettings().LogLevel = LogLevel::Info;
    Log::GetSettings().Save();
    console.clear();
    // Debug is below the level just saved, so this adds no entry and the two calls after it are
    // console[0] and console[1].
    logger.LogImpl(LogLevel::Debug, "below the level", {});
    logger.Info("text");
    logger.Warning(Warning::CodeGenWarning, "text");
    ASSERT_EQ(console.size(), 2u);
    EXPECT_TRUE(console[0].withStackTrace);
    EXPECT_FALSE(console[1].withStackTrace);

    testing::internal::CaptureStdout();
    // With no sink the console writes to standard output, where the stack trace is part of the
    // text; capturing has to begin before the call.
    EngineConsole::SetSink(nullptr);
    logger.Info("text");
    EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::HasSubstr("Source: text \n  at "));
}

TEST_F(LogTest, ADisposedLoggerKeepsTheSharedTargetsOpen) {
    Logger disposed = StartedLogger("Disposed"), other = Log::GetLogger("Other");
    // Only this logger falls silent. One obtained earlier and one requested later still write,
    // which gives the two entries.
    disposed.Dispose();
    disposed.Info("text");
    other.Info("text");
    Log::GetLogger("New").Info("text");
    EXPECT_EQ(console.size(), 2u);
}

TEST_F(LogTest, HostMayInstallItsOwnLoggers) {
    const auto target = std::make_shared<RecordingTarget>();
    Log::SetLoggerSource([&](std::string source, auto) { return Logger("Host" + source, {}, {target}); });
    // The type's name is passed as the source, and the installed function puts Host in front of
    // it.
    const Logger logger = Log::GetLogger<LogTest>();
    EXPECT_EQ(logger.Source(), "HostLogTest");
    logger.Info("text");
    EXPECT_EQ(target->records.back(), "Info text");
}

}  // namespace
}  // namespace tessary
