#pragma once

#include "engine/engine.h"
#include "foundation/program.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/runtime_settings.h"
#include "local/replication/server.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/shared_instances.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"
#include "toolkit/toolkit.h"

namespace tessary {

/// The shared set-up of the toolkit examples: a local server, and one engine with two scenes whose bridges connect to
/// it.
struct TwoPlayers {
    using Story = engine::Routine (*)(TwoPlayers&);

    engine::Engine& engine;
    TessaryBridge &anna, &ben;

    /// A config names its template for all peers.
    TessarySyncConfig& Config(const std::string& path) const {
        const engine::Ref<TessarySyncConfig> config = engine.assets.LoadOrThrow<TessarySyncConfig>(path);
        engine.Get<TessarySyncConfigRegistry>().Register(config);
        return *config;
    }

    /// All of main: runs frames until the story has ended.
    static int Run(const std::string& description, Story story, local::ServerSettings settings = {}) {
        return Program(description).Run([&] {
            settings.secret = DevelopmentSettings::Load().LocalDevelopmentSecret;
            local::Server server(settings, Log::GetLogger("Server"));
            engine::Engine engine({.content = Platform::Current().contentPath});
            Toolkit::Start(engine, settings.definition);
            RuntimeSettings::Instance().projectID.clear();  // no cloud is needed
            const EndpointData endpoint{.host = "127.0.0.1", .port = server.UdpPort(), .region = "local"};
            TwoPlayers players{engine, AddPlayer(engine, "Anna", endpoint), AddPlayer(engine, "Ben", endpoint)};
            const engine::RoutineHandle told = RoutineRunner::StartRoutine(engine, story(players));

            engine::FrameLoop loop = engine.GetFrameLoop();
            loop.emplace_back("Example", [&] {
                server.Update();
                if (told.IsDone()) engine.Quit();
            });
            engine.SetFrameLoop(loop);
            engine.Run();
            return 0;
        });
    }

private:
    /// A game has its bridge in a scene file, and one is enough for it.
    static TessaryBridge& AddPlayer(engine::Engine& engine, const std::string& name, const EndpointData& server) {
        engine.scenes.SetActive(engine.scenes.Create(name));
        TessaryBridge& bridge = engine.Create("Bridge").Add<TessaryBridge>();
        bridge.controlTimeScale = false;  // the two share one clock
        bridge.Connect(server);
        return bridge;
    }
};

}  // namespace tessary
