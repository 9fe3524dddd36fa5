/*
 * Runs the built programs cloud-server and cloud-example as child processes and checks that stored
 * data and accounts outlive them. The fixture starts the server, reads its port from its output
 * and points the client settings at it. One test kills and restarts the server while saves are
 * under way, then loads each object to compare. The other runs the example twice. All the
 * processes share one data folder and, after the first start, one port.
 */
#include <future>
#include <nlohmann/json.hpp>

#include "cloud/game_services.h"
#include "cloud/services/storage/cloud_storage.h"
#include "foundation/files.h"
#include "foundation/platform.h"
#include "foundation/tasks/process.h"
#include "tests/support/cloud_fixture.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;

/// The program cloud-server in the place of the fixture's own server.
class CloudProgramsTest : public CloudFixture {
protected:
    CloudProgramsTest() {
        StopServer();
        // The endpoint below needs the port that this start finds out, and OnEnable comes last,
        // when the settings are complete.
        StartProcess();
        const Json project = Json::parse(ReadFile(Platform::Current().contentPath / "settings/runtime.json"));
        settings.runtimeKey = project["runtimeKey"].get<std::string>();
        settings.playApiEndpoint = Format("http://localhost:{0}{1}", port, local::CloudServer::ApiPath);
        settings.OnEnable();
    }
    ~CloudProgramsTest() override { KillProcess(); }

    // XDG_DATA_HOME leads the programs to a folder of the test, so a restarted server and a second
    // visit find what was stored before.
    ProcessStart Command(const char* program, std::vector<std::string> arguments) const {
        return {.executable = Platform::Current().applicationPath / program,
                .arguments = std::move(arguments),
                .environment = {{"XDG_DATA_HOME", folder / "home"}}};
    }
    /// The first start lets the system choose the port, and later ones take the same.
    void StartProcess() {
        // The output callback lives on in the process after this method has returned, so it shares
        // the promise instead of referring to a local one.
        const auto served = std::make_shared<std::promise<uint16_t>>();
        ProcessStart start = Command("cloud-server", {"--port", ToText(port), "--any-game-ports"});
        start.onOutput = [served](std::string_view line) {
            if (line.find("serving the cloud") == line.npos) return;
            // The number starts at the first digit other than zero behind the last "port", and
            // stoi stops at the first character that is no digit. A second line with the same
            // announcement would make set_value throw.
            line.remove_prefix(line.find_first_of("123456789", line.rfind("port")));
            served->set_value(static_cast<uint16_t>(std::stoi(std::string(line))));
        };
        std::future<uint16_t> chosen = served->get_future();
        process.emplace(std::move(start));
        if (chosen.wait_for(60s) != std::future_status::ready) throw TimeoutException("The server has not started.");
        port = chosen.get();
    }
    void KillProcess() {
        process->Kill();
        // The next start uses the same port and folder, so the killed process gets time to end
        // first.
        process->Wait(60s);
    }

    uint16_t port = 0;
    std::optional<ChildProcess> process;
};

TEST_F(CloudProgramsTest, StoredDataSurvivesAKill) {
    const auto player = NewPlayer();
    player->RequestFactory().SetRequestThrottling({});
    CloudStorage& storage = player->GameServices().CloudStorage();
    const SessionToken session = player->AuthClient().SessionToken();
    // The number at the start makes each text different, so a mixed-up object is noticed.
    const auto textOf = [](size_t number) { return ToText(number) + std::string(2000, '.'); };

    std::vector<StorageOperation<>> saves;
    for (int round = 0; round < 4; ++round) {
        // New saves come in every frame, so the kill meets some that are on their way and others that wait.
        const auto saveUntil = [&](const std::function<bool()>& holds) {
            // Each save is followed by a frame, and at most ten are added even if the condition
            // never holds.
            for (int added = 0; added < 10 && !holds(); ++added, Frame())
                saves.push_back(storage.SaveObjectAsync({"text", saves.size()}, textOf(saves.size())));
        };
        const size_t first = saves.size();
        // The size is compared first because the round's first save does not exist until the loop
        // has added it.
        saveUntil([&] { return saves.size() > first && saves[first].IsCompleted(); });
        RunUntil([&] { return saves[first].IsCompleted(); });
        ASSERT_FALSE(saves[first].HasFailed()) << saves[first].ToString();
        // The end is computed once, when the lambda is made, so the rounds add 1, 3, 5 and 7 saves
        // before the kill, all within the limit of ten.
        saveUntil([&, end = saves.size() + 1 + 2 * round] { return saves.size() == end; });
        KillProcess();
        // The restart waits until the client has noticed the loss, so each round also tests how it
        // connects again.
        AdvanceUntil([&] { return !storage.IsBusy() && !storage.IsReady(); }, 120s, 4s);
        StartProcess();
        RunUntil([&] {
            // The client's waiting runs on the test clock, so the condition itself has to move it.
            if (!storage.IsReady()) clock->now += 100ms;
            return storage.IsReady();
        });
    }

    std::vector<StorageOperation<std::string>> loads;
    for (size_t i = 0; i < saves.size(); ++i) loads.push_back(storage.LoadObjectAsync<std::string>({"text", i}));
    RunUntil([&] { return loads.back().IsCompleted(); });
    for (size_t i = 0; i < saves.size(); ++i) {
        // A failed save may still have reached the disk before its answer was lost. So it may be
        // missing or complete, but a save that succeeded must be there with its exact text.
        const bool wasLost = saves[i].HasFailed() && loads[i].HasFailed();
        EXPECT_TRUE(wasLost || loads[i].Result() == textOf(i)) << i << " " << saves[i].ToString();
    }
    // The restarts must not have cost the player the session.
    EXPECT_TRUE(player->AuthClient().SessionToken() == session);
}

TEST_F(CloudProgramsTest, TheExampleReusesItsAccount) {
    for (const char* visit : {"visit 1", "visit 2"}) {
        const auto output = std::make_shared<std::string>();
        ProcessStart start = Command("cloud-example", {"--tessary-play-api-endpoint", settings.playApiEndpoint});
        start.onOutput = [output](std::string_view line) { output->append(line).append("\n"); };
        ChildProcess example(std::move(start));
        // The output is read after the process has ended, so it is complete.
        ASSERT_TRUE(example.Wait(60s));
        EXPECT_EQ(example.ExitCode(), 0);
        EXPECT_THAT(*output, testing::AllOf(testing::HasSubstr(visit), testing::HasSubstr("opened the lobby")));
    }
}

}  // namespace
}  // namespace tessary
