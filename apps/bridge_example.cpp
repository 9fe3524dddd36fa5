// uses: toolkit local_replication
// A first look at the toolkit: two scenes, each with a bridge to one server. A ball appears, changes hands, and goes.
#include "apps/output.h"
#include "engine/engine.h"
#include "foundation/program.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/runtime_settings.h"
#include "local/replication/server.h"
#include "schema/definition.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/shared_instances.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"
#include "toolkit/toolkit.h"

using namespace tessary;
using namespace tessary::engine;

/// A game has its bridge in a scene file, and one is enough for it.
TessaryBridge& AddPlayer(Engine& engine, const std::string& name, const EndpointData& server) {
    engine.scenes.SetActive(engine.scenes.Create(name));
    TessaryBridge& bridge = engine.Create("Bridge").Add<TessaryBridge>();
    bridge.controlTimeScale = false;  // the two share one clock
    bridge.Connect(server);
    return bridge;
}

Routine Play(Engine& engine, EndpointData server) {
    // The config names the template content/examples/Ball.json for all peers.
    const Ref<TessarySyncConfig> config = engine.assets.Load<TessarySyncConfig>("examples/BallConfig");
    engine.Get<TessarySyncConfigRegistry>().Register(config);
    TessaryBridge &anna = AddPlayer(engine, "Anna", server), &ben = AddPlayer(engine, "Ben", server);
    Ref<TessarySync> copy;
    ben.Listen(ben.onNetworkEntityCreated, [&](auto, const NetworkEntityState& entity) { copy = entity.Sync; });

    const Ref<TessarySync> ball = config->GetInstance({.bridge = anna, .position = {1, 0, 2}});
    Say("Anna makes \"{0}\" at {1}.", ball->Name(), ball->GetTransform().Position());
    co_await Until([&] { return bool(copy); });
    Say("Ben sees \"{0}\" at {1}, and asks for it.", copy->Name(), copy->GetTransform().Position());
    copy->RequestAuthority(AuthorityType::Full);
    co_await Until([&] { return copy->HasStateAuthority(); });
    Say("Now Ben has \"{0}\" and Anna \"{1}\". He destroys it.", copy->Name(), ball->Name());
    Destroy(copy->GetObject());
    co_await Until([&] { return !ball; });
    Say("It has gone from Anna's scene too.");
    engine.Quit();
}

int main() {
    return Program("A first look at the toolkit: a ball travels between two scenes.").Run([] {
        const std::string schemaId(Definition::schemaId), secret = DevelopmentSettings::Load().LocalDevelopmentSecret;
        local::Server server({.schemaId = schemaId, .secret = secret}, Log::GetLogger("Server"));
        Engine engine({.content = Platform::Current().contentPath});
        Toolkit::Start(engine);
        RuntimeSettings::Instance().projectID.clear();  // no cloud is needed
        FrameLoop loop = engine.GetFrameLoop();
        loop.emplace_back("Server", [&] { server.Update(); });
        engine.SetFrameLoop(loop);
        const EndpointData endpoint{
            .host = "127.0.0.1", .port = server.UdpPort(), .region = "local", .schemaId = schemaId};
        RoutineRunner::StartRoutine(engine, Play(engine, endpoint));
        engine.Run();
        return 0;
    });
}
