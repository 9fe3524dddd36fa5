/*
 * Runs the preference store against real files: values are set through FilePrefs or the static
 * Prefs, saved, and mostly read back by a new object, so that what counts is what reached the
 * disk. The fixture gives the process its own folder below the temp directory and removes it
 * around each test. Several tests damage, hide or block the file and check what the next load or
 * save makes of it. Tests of the static functions redirect the process-wide Platform, and reset
 * the pool both after changing it and before putting it back.
 */
#include "foundation/settings/prefs.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "foundation/errors.h"
#include "foundation/files.h"
#include "foundation/hash.h"
#include "foundation/json.h"
#include "foundation/platform.h"
#include "foundation/settings/credential_store.h"
#include "tests/support/failing_disk.h"

namespace tessary {
namespace {

namespace fs = std::filesystem;

class PrefsFile : public testing::Test {
protected:
    // A killed run may have left a folder under the same process id, so the start is cleaned as
    // well as the end.
    PrefsFile() { fs::remove_all(folder_); }
    ~PrefsFile() override { fs::remove_all(folder_); }

    void SaveText(const std::string& value) {
        FilePrefs prefs(path_);
        prefs.SetString("name", value);
        EXPECT_TRUE(prefs.Save());
    }
    // Opens a new object for each call, so the value comes from the file and not from memory. The
    // text "none" tells that the key or the whole content is missing.
    std::string LoadText(const fs::path& path) { return FilePrefs(path).GetString("name", "none"); }

    const fs::path folder_ = fs::temp_directory_path() / ("prefs_test_" + std::to_string(getpid()));
    // The parent "deep" does not exist at first, so the first save also has to create folders.
    const fs::path path_ = folder_ / "deep" / "prefs.bin";
};

TEST_F(PrefsFile, KeepsSavedValues) {
    {
        FilePrefs prefs(path_);
        EXPECT_EQ(prefs.GetString("a", "d"), "d");
        prefs.SetInt("int", -5);
        prefs.SetFloat("float", 0.1f);
        prefs.SetBool("bool", true);
        prefs.SetString("text", "");
        // A null string still creates the key: HasKey is true below, while GetString falls back to
        // its default.
        prefs.SetString("none", std::nullopt);
        prefs.SetInt("deleted", 1);
        prefs.DeleteKey("deleted");
        // Setters change memory alone; the file first appears with Save.
        EXPECT_FALSE(fs::exists(path_));
        EXPECT_TRUE(prefs.Save());
    }
    const FilePrefs prefs(path_);
    EXPECT_EQ(prefs.GetInt("int"), -5);
    // Integers and booleans read as each other: -5 counts as true, and true as 1. Integers and
    // floats do not, so the wrong getter returns its default, here 2.5 and 7.
    EXPECT_TRUE(prefs.GetBool("int", false));
    EXPECT_EQ(prefs.GetFloat("int", 2.5f), 2.5f);
    EXPECT_EQ(prefs.GetFloat("float"), 0.1f);
    EXPECT_EQ(prefs.GetInt("float", 7), 7);
    EXPECT_EQ(prefs.GetInt("bool"), 1);
    EXPECT_EQ(prefs.GetString("text"), "");
    EXPECT_TRUE(prefs.HasKey("none"));
    EXPECT_EQ(prefs.GetString("none", "d"), "d");
    EXPECT_FALSE(prefs.HasKey("deleted"));
    EXPECT_EQ(prefs.GetString("deleted"), std::nullopt);
    EXPECT_EQ(prefs.GetInt("deleted"), 0);
}

// Existing files must stay readable.
TEST_F(PrefsFile, KeepsItsFormat) {
    FilePrefs prefs(path_);
    prefs.SetInt("k1", 1);
    prefs.SetString("k2", "x");
    prefs.Save();
    // Comparing the exact bytes catches a change made to writer and reader alike, which a round
    // trip would miss.
    EXPECT_EQ(ToBase64(ReadFile(path_)), "86i1U95U/5PQmCCeP2Pq6s+zJfiurMkzUqVAvwOcCZ8EkfQS");
}

TEST_F(PrefsFile, BelongsToItsOwnerAndKeepsABackup) {
    SaveText("first");
    // The wider mode must not pass to the new file or to the backup; both are expected to be 0600
    // below.
    fs::permissions(path_, fs::perms(0644));
    std::ofstream(path_.string() + ".tmp") << "left by a crash";
    SaveText("second");
    EXPECT_EQ(LoadText(path_), "second");
    EXPECT_EQ(LoadText(path_.string() + ".bak"), "first");
    EXPECT_EQ(fs::status(path_).permissions(), fs::perms(0600));
    EXPECT_EQ(fs::status(path_.string() + ".bak").permissions(), fs::perms(0600));

    FilePrefs prefs(path_);
    prefs.DeleteAll();
    // With no keys left, Save removes the file and returns false, also when there is nothing left
    // to remove.
    EXPECT_FALSE(prefs.Save());
    EXPECT_FALSE(prefs.Save());
    EXPECT_FALSE(fs::exists(path_));
    // The backup still holds the value from before the second save, so emptying the preferences
    // did not overwrite it with "second".
    EXPECT_EQ(LoadText(path_.string() + ".bak"), "first");
}

TEST_F(PrefsFile, FailedSaveLeavesThePreviousFile) {
    SaveText("first");
    FilePrefs prefs(path_);
    prefs.SetString("name", std::string(100'000, 'x'));

    // The limit on the size of a file stands for a full disk: the write stops half way.
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // By default this signal ends the process. When it is ignored, the write that crosses the
    // limit fails with an error instead.
    const auto previousHandler = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered. A process without privileges could not raise the hard limit
    // again afterwards.
    const rlimit full{50'000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_THROW(prefs.Save(), IOException);
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, previousHandler);
    EXPECT_EQ(LoadText(path_), "first");

    fs::remove(path_.string() + ".tmp");
    // A directory that is not empty can be neither opened for writing nor removed like a file, so
    // this save fails before any data is written.
    fs::create_directories(path_.string() + ".tmp/in the way");
    EXPECT_THROW(prefs.Save(), IOException);
    EXPECT_EQ(LoadText(path_), "first");

    fs::remove_all(path_.string() + ".tmp");
    // The same object saves at last, so the change has outlived two failed attempts.
    EXPECT_TRUE(prefs.Save());
    EXPECT_EQ(LoadText(path_).size(), 100'000u);
}

TEST_F(PrefsFile, AnUnusableFolderFailsOnlyTheSave) {
    // A plain file takes the place of the folder, so no directory can be created below it.
    // Construction, setters and getters still work.
    std::ofstream(folder_) << "in the way";
    FilePrefs prefs(path_);
    prefs.SetInt("one", 1);
    EXPECT_EQ(prefs.GetInt("one"), 1);
    EXPECT_THROW(prefs.Save(), IOException);
}

TEST_F(PrefsFile, AnUnreadableFileCountsAsEmptyAndIsNotReplaced) {
    SaveText("first");
    const FailingDisk disk(path_.parent_path());
    disk.Hide("prefs.bin");
    FilePrefs prefs(path_);
    EXPECT_FALSE(prefs.HasKey("name"));
    prefs.SetInt("one", 1);
    // Saving now would replace content that was not read, so it has to fail.
    EXPECT_THROW(prefs.Save(), IOException);
    EXPECT_THROW(prefs.Reload(), IOException);

    disk.Show("prefs.bin");
    // The save takes in the file that is readable again and adds the pending key, so both "name"
    // and "one" are there afterwards.
    prefs.Save();
    EXPECT_EQ(LoadText(path_), "first");
    EXPECT_EQ(FilePrefs(path_).GetInt("one"), 1);
}

TEST_F(PrefsFile, DamagedFile) {
    SaveText("first");
    const std::string good = ReadFile(path_);
    // Empty, one byte short, one byte too long, and long nonsense: each loads as if there were no
    // values, without an exception.
    for (const std::string& damaged :
         {std::string(), good.substr(0, good.size() - 1), good + "x", std::string(5000, 'x')}) {
        ReplaceFile(path_, damaged);
        EXPECT_EQ(LoadText(path_), "none");
    }
    // Each place has its own mask, so the {" at the start of the file can be turned into an empty list.
    std::string list = good.substr(0, 2);
    // A stored byte is the character XOR its mask, so XOR with '{' ^ '[' cancels the old character
    // and leaves '[' under the same mask.
    list[0] ^= '{' ^ '[';
    list[1] ^= '"' ^ ']';
    ReplaceFile(path_, list);
    // Intact content of the wrong JSON type is not treated as damage: the constructor throws.
    EXPECT_THROW(FilePrefs{path_}, JsonException);
}

TEST_F(PrefsFile, EachSaverChangesOnlyItsOwnKeys) {
    SaveText("first");
    // Both objects load before either saves, so each starts with "name" in memory.
    FilePrefs one(path_), other(path_);
    one.SetInt("one", 1);
    one.DeleteKey("name");
    other.SetInt("other", 2);
    one.Save();
    // This save must neither bring back "name", which the other object deleted, nor drop its key
    // "one".
    other.Save();
    other.SetInt("one", 3);
    other.Save();
    // Nothing has changed in this object since its last save, so its old 1 must not overwrite the
    // 3.
    one.Save();
    const FilePrefs saved(path_);
    EXPECT_EQ(saved.GetInt("one"), 3);
    EXPECT_EQ(saved.GetInt("other"), 2);
    EXPECT_FALSE(saved.HasKey("name"));
}

TEST_F(PrefsFile, CredentialsAreBoundToTheirKeyAndDevice) {
    const fs::path before = std::exchange(Platform::Current().persistentDataPath, folder_);
    // A store opened under the former path must not be used any longer.
    Prefs::ResetPoolInOrvel();
    CredentialStore::SetString("password", "open sesame");
    const std::string stored = FromBase64(Prefs::GetString("password", ""));
    EXPECT_EQ(stored.find("sesame"), std::string::npos);
    EXPECT_EQ(CredentialStore::GetString("password"), "open sesame");
    EXPECT_EQ(fs::status(folder_ / "credentials.key").permissions(), fs::perms(0600));

    // A valid entry copied to another key is refused, because it belongs to the key it was written
    // for.
    Prefs::SetString("moved", ToBase64(stored));
    Prefs::SetString("plain", "open sesame!");
    CredentialStore::SetString("cut", "open sesame");
    // 44 characters are eleven whole Base64 groups, so the text still decodes and it is the
    // content that gets refused.
    Prefs::SetString("cut", Prefs::GetString("cut", "").substr(0, 44));
    for (const char* key : {"moved", "plain", "cut", "missing"}) EXPECT_FALSE(CredentialStore::GetString(key)) << key;

    fs::remove(folder_ / "credentials.key.lock");
    EXPECT_EQ(CredentialStore::GetString("password"), "open sesame");
    EXPECT_FALSE(fs::exists(folder_ / "credentials.key.lock")) << "reading needs write access";
    // Without the key file the entry yields no value instead of an exception.
    fs::remove(folder_ / "credentials.key");
    EXPECT_FALSE(CredentialStore::GetString("password"));
    Prefs::ResetPoolInOrvel();
    Platform::Current().persistentDataPath = before;
}

// The subclass adds nothing but a suite name of its own, by which a test filter can pick the tests
// with threads.
class ConcurrentPrefsFile : public PrefsFile {};

// Two clients on one machine share the file, and they may quit at the same moment.
TEST_F(ConcurrentPrefsFile, ConcurrentSavesLoseNothing) {
    const auto saveOften = [&] {
        for (int i = 0; i < 10; ++i) SaveText(std::string(10'000, 'x'));
    };
    std::jthread other(saveOften);
    saveOften();
    other.join();
    // A half-written file would load as "none", with length 4 instead of 10,000.
    EXPECT_EQ(LoadText(path_).size(), 10'000u);
}

TEST_F(PrefsFile, EachPlatformHasItsStore) {
    Platform& platform = Platform::Current();
    const Platform before = platform;
    const fs::path workingDirectory = fs::current_path();
    fs::create_directories(folder_);
    // The expected paths are relative, and the editor keeps its file below the working directory,
    // so the test moves there.
    fs::current_path(folder_);
    platform.persistentDataPath = folder_ / "data";

    // An empty path stands for a platform without a file: Save still returns true, but the key is
    // not kept.
    const struct {
        RunningPlatform platform;
        fs::path file;
    } cases[] = {{RunningPlatform::Player, "data/prefs.bin"},
                 {RunningPlatform::Editor, "Library/tessary/prefs.bin"},
                 {RunningPlatform::NintendoSwitch, {}}};
    for (const auto& [running, file] : cases) {
        platform.running = running;
        Prefs::ResetPoolInOrvel();
        Prefs::SetString("name", ToText(running));
        EXPECT_TRUE(Prefs::Save());
        EXPECT_EQ(Prefs::HasKey("name"), !file.empty());
        if (!file.empty()) {
            EXPECT_EQ(LoadText(file), ToText(running));
        }
    }

    Prefs::ResetPoolInOrvel();
    platform = before;
    fs::current_path(workingDirectory);
}

}  // namespace
}  // namespace tessary
