// uses: toolkit_extras core

// The smallest thing to play: a local server, two players who walk about, and a window in the terminal on their world.

#include <thread>

#include "apps/avatar.h"
#include "apps/project_settings.h"
#include "apps/terminal_map.h"
#include "core/client_core.h"
#include "foundation/program.h"
#include "foundation/tasks/main_thread.h"
#include "toolkit_extras/launcher.h"
#include "toolkit_extras/native_process.h"
#include "toolkit_extras/replication_server.h"

using namespace tessary;
using Clock = std::chrono::steady_clock;

namespace {

/// One more client, which only looks.
class Onlooker {
public:
    Onlooker() {
        ClientOptions options;
        options.makeLocalToken = MakeLocalToken;
        client_ = ClientCore::Create(Log::GetLogger("playground"), std::move(options));
        const auto read = [this](Entity entity, IncomingEntityUpdate& update) {
            crowd_.Read(entity, update.Components);
        };
        subscriptions_.Listen(client_->OnEntityCreated, read);
        subscriptions_.Listen(client_->OnEntityUpdated, read);
        subscriptions_.Listen(client_->OnEntityDestroyed,
                              [this](Entity entity, DestroyReason) { crowd_.Remove(entity); });
    }

    void Connect(int32_t port) {
        EndpointData endpoint;
        endpoint.host = std::string(Constants::localHost);
        endpoint.port = port;
        endpoint.region = EndpointData::LocalRegion;
        endpoint.schemaId = Definition::schemaId;
        client_->Connect(endpoint);
    }
    void Update(double time) {
        client_->NetworkTime().Step(time);
        client_->UpdateReceiving();
        client_->UpdateSending();
    }
    std::vector<TerminalMap::Mark> Marks() const {
        std::vector<TerminalMap::Mark> marks;
        crowd_.ForEach([&](const avatar::Avatar& seen) { marks.push_back({seen.name, seen.place.x, seen.place.z}); });
        return marks;
    }

private:
    std::shared_ptr<ClientCore> client_;
    avatar::Crowd crowd_;
    Subscriptions subscriptions_;
};

std::unique_ptr<NlProcess> StartPeer(const std::string& name, int32_t port) {
    ProcessStart start;
    start.executable = Platform::Current().applicationPath / "peer";
    start.arguments = {"--name", name, "--host", std::string(Constants::localHost), "--port", ToText(port)};
    auto peer = std::make_unique<NlProcess>(std::move(start));
    if (!peer->Start()) throw Exception("A player cannot be started.");
    return peer;
}

/// The port of the API keeps its distance to that of the players, so that a second playground needs one option.
std::shared_ptr<ReplicationServer> MakeServer(const RuntimeSettings& settings, uint16_t port) {
    const int32_t distance = settings.worldsAPIPort - settings.localWorldUDPPort;
    Launcher::ConfigProvider().ExecutablePath = Platform::Current().applicationPath / "replication-server";
    ReplicationServerConfig config;
    config.UDPPort = port;
    config.APIPort =
        static_cast<uint16_t>(std::in_range<uint16_t>(port + distance) ? port + distance : port - distance);
    config.LogTargets = {{.LogLevel = LogLevel::Info}};
    return Launcher::Create(config);
}

void Play(const RuntimeSettings& settings, uint16_t port, double seconds) {
    TerminalMap map("Grovlin: Anna and Ben walk through a world on this machine. Ctrl-C ends it.", /*reach*/ 9);
    const std::shared_ptr<ReplicationServer> server = MakeServer(settings, port);
    bool isServing = false, hasEnded = false;
    std::string lastWords;
    Subscriptions subscriptions;
    subscriptions.Listen(server->OnLog, [&](std::string_view line) {
        lastWords = line;
        isServing |= line.find("serving") != std::string_view::npos;
        if (isServing) map.Say(line);
    });
    subscriptions.Listen(server->OnExit, [&](int32_t) { hasEnded = true; });
    if (!server->Start()) throw Exception("The server cannot be started.");

    Onlooker onlooker;
    std::vector<std::unique_ptr<NlProcess>> peers;
    const auto start = Clock::now();
    for (int64_t frame = 0; !Program::IsStopping() && !hasEnded; ++frame) {
        const double time = std::chrono::duration<double>(Clock::now() - start).count();
        if (time >= seconds) break;
        MainThreadQueue::Instance().Drain();
        if (isServing && peers.empty()) {
            onlooker.Connect(port);
            for (const char* name : {"Anna", "Ben"}) peers.push_back(StartPeer(name, port));
        }
        for (const auto& peer : peers) {
            peer->ReadOutput();
            while (const auto line = peer->TakeLine()) map.Say(*line);
        }
        onlooker.Update(time);
        if (isServing && frame % 12 == 0) map.Draw(onlooker.Marks());
        std::this_thread::sleep_until(start + (frame + 1) * std::chrono::microseconds(16'667));
    }
    if (hasEnded && !Program::IsStopping())
        throw Exception(isServing ? "The server ended too early." : "No server; try another --port. " + lastWords);
    for (const auto& peer : peers) peer->Terminate(2000);
    server->Stop(2000);
}

}  // namespace

int main() {
    uint16_t port = 0;
    double seconds = 30;
    Program program("Starts a local server and two players, and shows their world.");
    program.Option("--seconds N", "how long", seconds)
        .Option("--port N", "of the server (default: as in runtime.json)", port, 1);
    return program.CatchStopSignals().Run([&] {
        const ProjectSettings project;
        Play(project.Get(), port ? port : static_cast<uint16_t>(project.Get().localWorldUDPPort), seconds);
        Say("Everything that was started has ended.");
        return 0;
    });
}
