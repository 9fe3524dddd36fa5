// Runs a local cloud for development, including a world and a server for rooms.

#include "local/cloud/cloud_server.h"

#include <algorithm>
#include <thread>

#include "apps/bind_help.h"
#include "foundation/output.h"
#include "foundation/program.h"
#include "foundation/settings/development_settings.h"
#include "game_schema/definition.h"
#include "toolkit/project_settings.h"

using namespace tessary;

namespace {

/// Uses the runtime key, schema id and ports from the game's settings.
void TakeFromProject(local::CloudServerSettings& settings, bool takesGamePorts) {
    const ProjectSettings project(game_schema::definition);
    const RuntimeSettings& game = project.Get();
    settings.runtimeKey = game.runtimeKey;
    settings.schemaId = game.schemaID;
    settings.definition = game_schema::definition;
    settings.secret = DevelopmentSettings::Load().LocalDevelopmentSecret;
    // The key, the schema and the secret above are taken in any case. Without the game's ports,
    // the port settings keep the values they came with.
    if (!takesGamePorts) return;
    // Of these four ports only the world's has an option, so a value other than 0 is the user's
    // choice and wins over the game's.
    if (settings.worldPort == 0) settings.worldPort = static_cast<uint16_t>(game.localWorldUDPPort);
    settings.worldApiPort = static_cast<uint16_t>(game.worldsAPIPort);
    settings.roomsPort = static_cast<uint16_t>(game.localRoomsUDPPort);
    settings.roomsApiPort = static_cast<uint16_t>(game.apiPort);
}

void Serve(const local::CloudServerSettings& settings) {
    const Logger logger = Log::GetLogger("CloudServer");
    local::CloudServer server(settings, logger);
    while (!Program::IsStopping()) {
        server.Update();
        // The pause keeps the loop from occupying a processor core. It also limits the server to
        // at most 500 updates a second, and delays the reaction to a stop signal by about one
        // round.
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    logger.Info("stopping");
}

}  // namespace

int main() {
    SendMarkedConsoleToOutput();
    local::CloudServerSettings settings{.port = local::CloudServerSettings::DefaultPort};
    std::string data = Platform::Current().persistentDataPath / "cloud";
    // The options work on plain numbers, so both durations are unpacked into counts here, which
    // also makes the settings' own values the defaults. They are packed again once the options
    // have been read.
    int32_t sessionSeconds = static_cast<int32_t>(settings.sessionLife / std::chrono::seconds(1));
    auto disconnectMilliseconds = static_cast<uint32_t>(settings.disconnectTimeout / std::chrono::milliseconds(1));
    bool takesAnyGamePorts = false;
    Program program("Runs a local cloud for development, including a world and a server for rooms.");
    program.Option("--bind ADDRESS", bindHelp, settings.bind)
        .Option("--world-address NAME", "the name or address of the world and the rooms", settings.worldAddress)
        .Option("--world-port N", "the world's port (default: as in runtime.json)", settings.worldPort)
        .Option("--port N", "the cloud's port; with 0 the system chooses all ports", settings.port)
        .Option("--any-game-ports", "let the system choose the ports of the world and the rooms", takesAnyGamePorts)
        .Option("--extra-frequency N", extraFrequencyHelp, settings.maxExtraFrequency)
        .Option("--disconnect-timeout MS", "drop a client that is silent this long", disconnectMilliseconds)
        .Option("--data FOLDER", "where accounts and their data are stored", data)
        .Option("--session-seconds N", "the lifetime of a session", sessionSeconds, 1);
    // The options write to the variables above through references. Whatever is derived from them
    // therefore has to be computed in here, after the command line has been read.
    return program.CatchStopSignals().Run([&] {
        const std::string& name = settings.worldAddress;
        // A URL is caught by its slash, and a name followed by a port by its single colon. A plain
        // name has no colon and passes.
        if (name.find('/') != name.npos || std::ranges::count(name, ':') == 1)  // an IPv6 address has more colons
            throw UsageException("--world-address takes a name such as play.example.org, without https:// or a port.");
        settings.dataPath = data;
        settings.sessionLife = std::chrono::seconds(sessionSeconds);
        settings.disconnectTimeout = std::chrono::milliseconds(disconnectMilliseconds);
        // With --port 0 the system chooses all ports, so the fixed ones of the game must not be
        // filled in. The same holds for --any-game-ports, which leaves the cloud's own port as it
        // is.
        TakeFromProject(settings, settings.port != 0 && !takesAnyGamePorts);
        Serve(settings);
        return 0;
    });
}
