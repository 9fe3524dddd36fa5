// uses: toolkit_extras core

// The smallest thing to play: a local server, two players who walk about, and a window in the terminal on their world.
//   playground [--seconds 30] [--port 32001]

#include <unistd.h>

#include <cmath>
#include <csignal>
#include <cstdio>
#include <deque>
#include <thread>

#include "avatar.h"
#include "core/client_core.h"
#include "foundation/command_line.h"
#include "foundation/settings/runtime_settings.h"
#include "foundation/tasks/main_thread.h"
#include "toolkit_extras/launcher.h"
#include "toolkit_extras/native_process.h"
#include "toolkit_extras/replication_server.h"

using namespace tessary;
using Clock = std::chrono::steady_clock;

namespace {

volatile std::sig_atomic_t isStopping = 0;

/// Draws what one more client sees: a map from above and the last lines that the players said.
class Window {
public:
    Window() {
        EngineConsole::SetSink([this](const ConsoleEntry& entry) { Say(std::string(entry.text)); });
        ClientOptions options;
        options.makeLocalToken = avatar::MakeLocalToken;
        client_ = ClientCore::Create(Log::GetLogger("playground"), std::move(options));
        const auto listen = [this](auto& event, auto handler) { subscriptions_.push_back(event.Subscribe(handler)); };
        const auto read = [this](Entity entity, IncomingEntityUpdate& update) {
            crowd_.Read(entity, update.Components);
        };
        listen(client_->OnEntityCreated, read);
        listen(client_->OnEntityUpdated, read);
        listen(client_->OnEntityDestroyed, [this](Entity entity, DestroyReason) { crowd_.Remove(entity); });
    }

    ~Window() { EngineConsole::SetSink({}); }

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
    void Say(std::string line) {
        if (!isTerminal_) std::puts(line.c_str());
        lines_.push_back(line.substr(0, 100));
        if (lines_.size() > 8) lines_.pop_front();
    }

    void Draw() const {
        if (!isTerminal_) return;
        constexpr int width = 64, height = 21;
        std::vector<std::string> map(height, std::string(width, '.'));
        std::string names;
        crowd_.ForEach([&](const avatar::Avatar& avatar) {
            const int x = static_cast<int>(std::lround(width / 2 + avatar.place.x * 3)),
                      y = static_cast<int>(std::lround(height / 2 + avatar.place.z));
            const char sign = avatar.name.empty() ? '?' : avatar.name[0];
            if (x >= 0 && x < width && y >= 0 && y < height) map[y][x] = sign;
            names += Format("  {0} = {1}", sign, avatar.name);
        });
        std::string picture = "\033[H\033[J" + names + "\n\n" + Join(map, "\n") + "\n\n" + Join(lines_, "\n") + "\n";
        std::fwrite(picture.data(), 1, picture.size(), stdout);
        std::fflush(stdout);
    }

private:
    std::shared_ptr<ClientCore> client_;
    avatar::Crowd crowd_;
    std::deque<std::string> lines_;
    const bool isTerminal_ = isatty(STDOUT_FILENO) != 0;
    std::vector<Subscription> subscriptions_;
};

std::unique_ptr<NlProcess> StartPeer(const std::string& name, int32_t port) {
    ProcessStart start;
    start.executable = Platform::Current().applicationPath / "peer";
    start.arguments = {"--name", name, "--port", ToText(port)};
    auto peer = std::make_unique<NlProcess>(std::move(start));
    if (!peer->Start()) throw Exception("A player cannot be started.");
    return peer;
}

void Play(int32_t port, double seconds) {
    Launcher::ConfigProvider().ExecutablePath = Platform::Current().applicationPath / "replication-server";
    ReplicationServerConfig config;
    config.UDPPort = static_cast<uint16_t>(port);
    config.LogTargets = {{.LogLevel = LogLevel::Info}};
    const std::shared_ptr<ReplicationServer> server = Launcher::Create(config);

    Window window;
    bool isServing = false, hasEnded = false;
    const Subscription onLog = server->OnLog.Subscribe([&](std::string_view line) {
        window.Say("server: " + std::string(line));
        isServing |= line.find("serving") != std::string_view::npos;
    });
    const Subscription onExit = server->OnExit.Subscribe([&](int32_t code) {
        window.Say(Format("the server has ended with code {0}", code));
        hasEnded = true;
    });
    if (!server->Start()) throw Exception("The server cannot be started.");

    std::vector<std::unique_ptr<NlProcess>> peers;
    const auto start = Clock::now();
    for (int64_t frame = 0; !isStopping && !hasEnded; ++frame) {
        const double time = std::chrono::duration<double>(Clock::now() - start).count();
        if (time >= seconds) break;
        MainThreadQueue::Instance().Drain();
        if (isServing && peers.empty()) {
            window.Connect(port);
            for (const char* name : {"Anna", "Ben"}) peers.push_back(StartPeer(name, port));
        }
        for (const auto& peer : peers) {
            peer->ReadOutput();
            while (const auto line = peer->TakeLine()) window.Say(*line);
        }
        window.Update(time);
        if (frame % 12 == 0) window.Draw();
        std::this_thread::sleep_until(start + (frame + 1) * std::chrono::microseconds(16'667));
    }
    const bool hasFailed = hasEnded && !isStopping;
    for (const auto& peer : peers) peer->Terminate(2000);
    server->Stop(2000);
    if (hasFailed)
        throw Exception(isServing ? "The server ended too early." : "The server did not start. Is its port in use?");
}

}  // namespace

int main() {
    for (const int signal : {SIGINT, SIGTERM}) std::signal(signal, [](int) { isStopping = 1; });
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);  // lines in order also where they go to a file
    try {
        const auto number = [](std::string_view option, double otherwise) {
            return ParseDouble(CommandLine::FindValue(option).value_or("")).value_or(otherwise);
        };
        Play(static_cast<int32_t>(number("--port", Constants::localWorldUDPPort)), number("--seconds", 30));
        std::puts("Everything that was started has ended.");
        return 0;
    } catch (const std::exception& exception) {
        std::fprintf(stderr, "%s\n", exception.what());
        return 1;
    }
}
