/*
 * Checks how command lines are split and quoted, how child processes are run, killed and reaped,
 * and how a file is made executable. The process tests start real programs and look at output,
 * exit code and timing. Because children, signal masks and user ids belong to the test process or
 * its thread, some tests change this state and put it back.
 */
#include "foundation/tasks/process.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/wait.h>

#include <chrono>
#include <csignal>
#include <fstream>
#include <future>
#include <thread>

#include "foundation/errors.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

TEST(ProcessTest, SplitArguments) {
    const auto split = ProcessUtil::SplitArguments;
    EXPECT_THAT(split(""), ElementsAre());
    EXPECT_THAT(split(" a\t \"b c\" d "), ElementsAre("a", "b c", "d"));
    EXPECT_THAT(split(R"("" x)"), ElementsAre("", "x"));
    // Before a quote, two backslashes give one and the quote still opens a section, while a single
    // backslash makes the quote literal. Backslashes elsewhere stay as they are.
    EXPECT_THAT(split(R"(\\"a b" \"c \d\)"), ElementsAre(R"(\a b)", R"("c)", R"(\d\)"));
    // Inside quotes, a doubled quote gives one quote and the section goes on, so the space after
    // "b" does not split.
    EXPECT_THAT(split(R"("a""b c"d)"), ElementsAre(R"(a"b cd)"));
}

TEST(ProcessTest, AQuotedArgumentIsPreserved) {
    EXPECT_EQ(ProcessUtil::QuoteArgument("/a folder/x"), "\"/a folder/x\"");
    // The extra " x" shows that the closing quote really closes: a backslash at the end of the
    // text must not escape it.
    for (const std::string text : {"", "C:\\folder\\", R"(a "b" --option)", R"(\\\"\\)", R"(")"})
        EXPECT_THAT(ProcessUtil::SplitArguments(ProcessUtil::QuoteArgument(text) + " x"), ElementsAre(text, "x"));
}

TEST(ConcurrentProcessTest, RunProcessReturnsAllOutput) {
    // The numbers make about 109 kB, more than a Linux pipe holds by default, so the output must
    // be read while the child runs, or both would wait forever. White space at the end is trimmed.
    const auto result = ProcessUtil::RunProcess("sh", R"(-c "seq 20000; echo wrong >&2; printf 'end  '; exit 3")");
    EXPECT_EQ(result.exitCode, 3);
    EXPECT_TRUE(result.output.starts_with("1\n2\n"));
    EXPECT_TRUE(result.output.ends_with("\n20000\nend")) << result.output.size();
    EXPECT_EQ(result.errors, "wrong");
    // No shell is involved, so the variable and the semicolon arrive unchanged.
    EXPECT_EQ(ProcessUtil::RunProcess("echo", "$HOME; ls").output, "$HOME; ls");
    EXPECT_THROW(ProcessUtil::RunProcess("/no/such/program", ""), IOException);
}

TEST(ConcurrentProcessTest, AGrandchildWithThePipeDoesNotBlockTheCaller) {
    const auto start = std::chrono::steady_clock::now();
    // The background sleep inherits the pipe and holds it for 3 seconds. The call must end with
    // the shell and not wait for the end of the output.
    EXPECT_EQ(ProcessUtil::RunProcess("sh", "-c \"sleep 3 & echo done\"").output, "done");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2500ms);
}

TEST(ConcurrentProcessTest, AProcessThatOutlivesTheWaitIsReaped) {
    EXPECT_THROW(ProcessUtil::RunProcess("sleep", "0.2", 1), InvalidOperationException);
    // WNOWAIT looks at an ended child without reaping it, so the loop ends only after the code
    // under test has done so. ECHILD then means that no child is left.
    siginfo_t info;
    while (waitid(P_ALL, 0, &info, WEXITED | WNOWAIT) == 0) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(errno, ECHILD);
}

TEST(ConcurrentProcessTest, AKilledProcessReportsItsExitOnce) {
    // A promise takes one value, so a second call of onExit would throw.
    std::promise<int> exitCode;
    // With exec the sleep replaces the shell, so Kill hits the sleeping process itself.
    ChildProcess process({.executable = "sh",
                          .arguments = {"-c", "echo $GREETING; exec sleep 9"},
                          .environment = {{"GREETING", "hello"}},
                          .onOutput = [&](std::string_view line) { EXPECT_EQ(line, "hello"); },
                          .onExit = [&](int code) { exitCode.set_value(code); }});
    EXPECT_FALSE(process.Wait(50ms));
    process.Kill();
    EXPECT_TRUE(process.Wait(2s));
    // An end by signal is reported as 128 plus its number; 9 is SIGKILL.
    EXPECT_EQ(exitCode.get_future().get(), 128 + 9);
    EXPECT_EQ(process.ExitCode(), 128 + 9);
    process.Kill();
}

TEST(ConcurrentProcessTest, AChildDoesNotInheritBlockedSignals) {
    sigset_t blocked, before;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGTERM);
    // A new process inherits the signal mask. If it were passed on, the child would not react to
    // the SIGTERM from RequestExit.
    pthread_sigmask(SIG_BLOCK, &blocked, &before);
    ChildProcess process({.executable = "sleep", .arguments = {"9"}});
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    process.RequestExit();
    EXPECT_TRUE(process.Wait(5s));
    EXPECT_EQ(process.ExitCode(), 128 + SIGTERM);
}

TEST(ProcessTest, FixUnixPermissionsTakesAnyPath) {
    // In a shell command the spaces and the semicolon would break this path apart.
    const std::filesystem::path path = testing::TempDir() + "-x ; a file";
    std::ofstream(path) << "";
    ProcessUtil::FixUnixPermissions(path);
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0755));
    std::filesystem::remove(path);
    EXPECT_THROW(ProcessUtil::FixUnixPermissions(path), IOException);
}

TEST(ProcessTest, FixUnixPermissionsAcceptsTheProgramOfAnotherUser) {
    const int userBefore = ::setfsuid(65534);  // because root may change any file
    // The file belongs to another user, so its mode cannot be changed, and that must not become an
    // error.
    EXPECT_NO_THROW(ProcessUtil::FixUnixPermissions("/bin/sh"));
    ::setfsuid(userBefore);
}

}  // namespace
}  // namespace tessary
