// uses: game

// The game, in all its roles: the scene World makes it the game server, the scene Client a player.

#include "apps/grovlin/stroller.h"
#include "apps/grovlin/warden.h"
#include "apps/output.h"
#include "cloud/cloud_service.h"
#include "cloud/core/auth_client.h"
#include "cloud/services/worlds_service.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "foundation/settings/runtime_settings.h"
#include "foundation/settings/simulator.h"
#include "game/start.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/shared_instances.h"

using namespace tessary;
using namespace tessary::engine;

namespace {

/// One run of the game. It lasts until it is stopped or has no world any more.
class Game {
public:
    explicit Game(const std::string& scene) {
        game::Start(engine_);
        engine_.scenes.LoadNow(scene);
        bridge_ = engine_.scenes.FindFirst<TessaryBridge>();
        subscriptions_.Listen(bridge_->onConnectionError,
                              [this](auto, const ConnectionException& error) { Fail(error.Message()); });
        subscriptions_.Listen(bridge_->onDisconnected, [this](auto, ConnectionCloseReason reason) {
            Fail(Format("The connection has ended: {0}.", reason));
        });
        RoutineRunner::StartRoutine(engine_, QuitWhenAsked());
    }

    void Serve() {
        engine_.Create("Warden").Add<outing::Warden>();
        bridge_->JoinWorld(WorldData::GetLocalWorld(RuntimeSettings::Instance().localHost));
        Run();
    }

    void Play(const std::string& name) {
        const Ref<game::MPlayerController> trainer = engine_.scenes.FindFirst<game::MPlayerController>();
        outing::NameOf(*trainer) = name;
        trainer->GetObject().Add<outing::Stroller>();
        RoutineRunner::StartRoutine(engine_, JoinFirstWorld(name));
        Run();
    }

private:
    Routine JoinFirstWorld(std::string name) {
        const std::shared_ptr<CloudService> cloud = bridge_->CloudService();
        co_await cloud->WaitForLogin();
        const auto fetch = cloud->Worlds().WaitForFetchWorlds();
        co_await fetch;
        const WorldsService::Worlds& worlds = fetch.Response().Result;
        if (worlds.empty()) co_return Fail("The cloud has named no world.");
        Say("{0} logs in as guest {1} and joins \"{2}\".", name, cloud->AuthClient().UserId(), worlds.front().Name);
        bridge_->JoinWorld(worlds.front());
    }

    Routine QuitWhenAsked() {
        co_await Until(&Program::IsStopping);
        engine_.Quit();
    }

    void Fail(std::string why) {
        if (failure_.empty()) failure_ = std::move(why);
        engine_.Quit();
    }

    void Run() {
        engine_.Run();
        if (!failure_.empty() && !Program::IsStopping()) throw Exception(failure_);
    }

    std::string failure_;
    Engine engine_{{.content = Platform::Current().contentPath}};
    Ref<TessaryBridge> bridge_;
    Subscriptions subscriptions_;
};

}  // namespace

int main() {
    SendConsoleToOutput();
    std::string scene = "Client", name = "Anna";
    Program program("The game: a player, who finds his world in the cloud, or the game server of the local world.");
    program.Option("--scene NAME", "Client for a player, World for the game server", scene)
        .Option("--name NAME", "of the player", name);
    return program.CatchStopSignals().Run([&] {
        if (scene != "Client" && scene != "World") throw UsageException("The scene is Client or World.");
        if (scene == "World") {
            SimulatorUtility::SetIsSimulator(true);
            Game(scene).Serve();
        } else {
            Game(scene).Play(name);
        }
        return 0;
    });
}
