// The smallest networked program: it joins a world, shares a ball, and prints the balls of others. Start
// `replication-server world`, and then this program twice.
#include "cloud/services/endpoint_records.h"
#include "engine/engine.h"
#include "foundation/output.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "foundation/settings/runtime_settings.h"
#include "game_schema/definition.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"
#include "toolkit/toolkit.h"

using namespace tessary;
using namespace tessary::engine;

// Sets up the engine, attaches the listeners, and only then joins. Run blocks until the error
// listener calls Quit, so the result is 1 whenever this function returns.
int Join(uint16_t port) {
    Engine engine({.content = Platform::Current().contentPath});
    Toolkit::Start(engine, game_schema::definition);
    RuntimeSettings::Instance().projectID.clear();  // no cloud is needed
    // GetLocalWorld below is given only a host, so the port has to be in the settings before that
    // call.
    RuntimeSettings::Instance().localWorldUDPPort = port;
    const Ref<TessarySyncConfig> ball = engine.assets.LoadOrThrow<TessarySyncConfig>("examples/BallConfig");
    // Registered before the join, so that the config is already known when the balls of others
    // arrive.
    engine.Get<TessarySyncConfigRegistry>().Register(ball);

    engine.scenes.Create("Meadow");
    TessaryBridge& bridge = engine.Create("Bridge").Add<TessaryBridge>();
    bridge.Listen(bridge.onConnected, [](auto) { Say("Joined the world. Start another program to see its ball."); });
    // Captures port and engine by reference, which holds because Run is called within this same
    // function, while both are alive.
    bridge.Listen(bridge.onConnectionError, [&](auto, const ConnectionException& error) {
        Say("No connection to the server at port {0}: {1}.", port, error.Message());
        engine.Quit();
    });
    bridge.Listen(bridge.onNetworkEntityCreated, [](auto, const NetworkEntityState& entity) {
        Say("There is another {0}, at {1}.", entity.Sync->Name(), entity.Sync->GetTransform().Position());
    });
    bridge.JoinWorld(WorldData::GetLocalWorld("127.0.0.1"));
    ball->GetInstance({.bridge = bridge, .position = {1, 0, 2}});
    engine.Run();
    return 1;  // it runs until the connection fails
}

int main() {
    uint16_t port = 32001;
    Program program("Joins the world of a local replication server and shares a ball.");
    program.Option("--port N", "the server's port", port, 1);
    // Captures port by reference, so that Join gets the value given with --port, or 32001 if the
    // option is absent.
    return program.Run([&] { return Join(port); });
}
