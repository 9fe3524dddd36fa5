/*
 * Stops a sleeping child process with a signal and checks that the resumer sets it going again,
 * first through searches the test makes itself and then through periodic ones. Signals take effect
 * with a delay, so the tests wait for the reported change of state before they go on. The last
 * test checks detection by the name of a loaded library, which needs no child process.
 */
#include "toolkit_extras/launcher/thread_resumer.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <link.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <limits>

#include "foundation/errors.h"
#include "foundation/tasks/process.h"
#include "tests/support/log_fixture.h"

namespace tessary {
namespace {

using testing::HasSubstr;

/// A process that sleeps, and can be suspended.
class ConcurrentThreadResumerTest : public LogFixture {
protected:
    ~ConcurrentThreadResumerTest() override { process.Kill(); }

    void Suspend() {
        // The signal is only sent here; a search before the process has really stopped could miss
        // it.
        kill(process.Id(), SIGSTOP);
        WaitFor(WSTOPPED);
    }
    // Waiting also uses up the report, so each call answers to one new change.
    void WaitFor(int change) {
        siginfo_t info;
        ASSERT_EQ(waitid(P_PID, process.Id(), &info, change), 0);
    }

    ChildProcess process{{.executable = "sleep", .arguments = {"30"}}};
};

TEST_F(ConcurrentThreadResumerTest, TwoSearchesInARowResumeAThread) {
    ThreadResumer resumer(process.Id(), {.Enabled = false, .LongSearchWarnThresholdMs = 0});
    console.clear();
    EXPECT_EQ(resumer.FindAndResumeSuspendedThreads(), 0);
    Suspend();
    // The first search only notes the suspended thread. The second finds it still suspended,
    // resumes it and logs it, so a brief stop is left alone.
    EXPECT_EQ(resumer.FindAndResumeSuspendedThreads(), 1);
    EXPECT_EQ(console.size(), 0u);
    EXPECT_EQ(resumer.FindAndResumeSuspendedThreads(), 1);
    ASSERT_EQ(console.size(), 1u);
    EXPECT_THAT(console[0].text, HasSubstr("Suspended thread found, resuming"));
    EXPECT_THAT(console[0].text, HasSubstr(Format("threadId={0}", process.Id())));
    WaitFor(WCONTINUED);
    EXPECT_EQ(resumer.FindAndResumeSuspendedThreads(), 0);

    resumer.SetSettings({.Enabled = false, .LongSearchWarnThresholdMs = 0, .WarnOnSuspension = false});
    Suspend();
    resumer.FindAndResumeSuspendedThreads();
    resumer.FindAndResumeSuspendedThreads();
    WaitFor(WCONTINUED);
    EXPECT_EQ(console.size(), 1u);
}

TEST_F(ConcurrentThreadResumerTest, SearchesPeriodicallyAndStopsAtOnce) {
    EXPECT_THROW(ThreadResumer(process.Id(), {.Enabled = false, .SearchIntervalMs = 0}), ArgumentException);
    ThreadResumer resumer(process.Id(), {.Enabled = true, .SearchIntervalMs = 1, .WarnOnSuspension = false});
    kill(process.Id(), SIGSTOP);
    // Suspend isn't used here: the periodic search may resume the process before a wait for the
    // stop could notice it.
    WaitFor(WCONTINUED);
    // Destroyed right away at the end of the test, which would hang if the destructor waited for
    // the interval to pass.
    const ThreadResumer slow(process.Id(), {.Enabled = true, .SearchIntervalMs = std::numeric_limits<uint32_t>::max()});
}

TEST(ThreadResumerTest, DetectSteamLooksForALoadedLibrary) {
    ThreadResumer::DetectSteam();
    EXPECT_FALSE(ThreadResumerSettings::SteamDetected);

    // Any small library does, once it has the name.
    void* const original = dlopen("libutil.so.1", RTLD_NOW);
    ASSERT_TRUE(original) << dlerror();
    link_map* map = nullptr;
    ASSERT_EQ(dlinfo(original, RTLD_DI_LINKMAP, &map), 0);
    const std::filesystem::path copy = testing::TempDir() + Format("libSteamSample.so.{0}", getpid());
    // The path belongs to the loader's entry for the library, so it is copied from before dlclose
    // may free it.
    std::filesystem::copy_file(map->l_name, copy, std::filesystem::copy_options::overwrite_existing);
    dlclose(original);
    void* const library = dlopen(copy.c_str(), RTLD_NOW);
    ASSERT_TRUE(library) << dlerror();
    ThreadResumer::DetectSteam();
    // The flag is static, so it is reset here for whatever test runs next.
    EXPECT_TRUE(std::exchange(ThreadResumerSettings::SteamDetected, false));
    dlclose(library);
    std::filesystem::remove(copy);
}

}  // namespace
}  // namespace tessary
