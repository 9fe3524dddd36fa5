/*
 * Runs a real server and its clients in one process and moves them forward frame by frame, so that
 * a test decides when work happens. Frame is the basic step; Settle, RunUntil and the methods that
 * advance the clock repeat it until things are quiet or a condition holds. The constructor changes
 * state that the whole process shares, and the destructor undoes this once the players and the
 * server are gone. Subscriptions record requests and log lines in private_ for tests to inspect.
 */
#include "local/harness/test_cloud.h"

#include <future>

#include "cloud/core/identity.h"
#include "foundation/log/log_settings.h"
#include "foundation/random.h"
#include "foundation/settings/development_settings.h"
#include "foundation/settings/prefs.h"
#include "foundation/tasks/main_thread.h"
#include "foundation/tasks/network_thread.h"
#include "game_schema/definition.h"
#include "wire/transports/socket.h"

namespace tessary {
namespace {

/// Runs the network thread a few times. The loopback interface delivers at once, so this handles everything that was
/// sent.
void TurnNetworkThread(int turns, const std::shared_ptr<std::promise<void>>& done) {
    // Posting the next turn instead of looping lets other tasks of the thread run in between. The
    // promise is fulfilled when the count reaches zero, so 8 turns take 9 tasks.
    NetworkThread::Post([=] {
        if (turns > 0) {
            TurnNetworkThread(turns - 1, done);
        } else {
            done->set_value();
        }
    });
}

void LetNetworkThreadWork() {
    // Shared, because each posted task holds its own copy. Never call this on the network thread,
    // since the wait would block the tasks that end it.
    const auto done = std::make_shared<std::promise<void>>();
    const std::future<void> isDone = done->get_future();
    TurnNetworkThread(8, done);
    isDone.wait();
}

std::string LineOf(const Logger::Record& record) {
    std::string event, args;
    for (const LogArg& arg : record.args) {
        // The ID goes next to the level and the other arguments go behind the text, in their
        // order: "Warning SomeID Some text path=/rooms".
        if (arg.key == Logger::IDArg) {
            arg.value.AppendTo(event.append(" "));
        } else {
            arg.value.AppendTo(args.append(" ").append(arg.key).append("="));
        }
    }
    return Format("{0}{1} {2}{3}\n", record.level, event, record.text, args);
}

}  // namespace

struct TestCloud::Private {
    // Both values are copied when Private is created, which is before the constructor's body
    // changes them.
    const Platform platformBefore = Platform::Current();
    const LogLevel levelBefore = Log::GetSettings().LogLevel;
    std::vector<std::shared_ptr<CloudService>> players;
    std::vector<SeenRequest> requests;
    std::mutex logLock;
    std::string log;
    Subscription onRequest, onLog;
    std::vector<Socket> keptPorts;  ///< so that no other program takes them before the next start
};

TestCloud::TestCloud()
    : clock(std::make_shared<SettableClock>(DateTime(std::chrono::seconds(1'700'000'000)))),
      folder(std::filesystem::temp_directory_path() / ("tessary-cloud-" + NewGuid())),
      private_(std::make_unique<Private>()) {
    // The variable only has to exist to keep the usual log level; its value is not looked at.
    if (!std::getenv("TESSARY_TEST_LOG")) Log::GetSettings().LogLevel = static_cast<LogLevel>(INT32_MAX);
    private_->onLog = Logger::OnLog().Subscribe([this](const Logger::Record& record) {
        const std::lock_guard guard(private_->logLock);
        private_->log += LineOf(record);
    });
    // Moves the device's data into this test's folder before the pools are reset, so that they
    // start afresh there.
    Platform::Current().persistentDataPath = folder / "device";
    Prefs::ResetPoolInOrvel();
    UniqueIdPool::ResetPoolInOrvel();
    // The queue gets a plain pointer, so the destructor has to take it back before the clock is
    // destroyed.
    MainThreadQueue::Instance().SetClock(clock.get());

    serverSettings = {.dataPath = folder / "server",
                      .definition = game_schema::definition,
                      .runtimeKey = "test-key",
                      .schemaId = std::string(game_schema::definition.schemaId),
                      .secret = DevelopmentSettings::Load().LocalDevelopmentSecret,
                      .requestBurst = 1e9,  // because the clock does not advance
                      .passwordHashRounds = 1};
    // Must come before the client settings below, because it writes the ports that the server
    // really uses into serverSettings.
    StartServer();
    settings.playApiEndpoint = Format("http://localhost:{0}{1}", serverSettings.port, local::CloudServer::ApiPath);
    settings.runtimeKey = serverSettings.runtimeKey;
    settings.schemaID = serverSettings.schemaId;
    settings.projectID = "test-project";
    settings.projectName = "Test";
    settings.versionInfo = VersionInfo{.sdk = "1.2.3", .engine = "v4.5.6"};
    settings.localWorldUDPPort = serverSettings.worldPort;
    settings.worldsAPIPort = serverSettings.worldApiPort;
    settings.localRoomsUDPPort = serverSettings.roomsPort;
    settings.apiPort = serverSettings.roomsApiPort;
    settings.OnEnable();
}

TestCloud::~TestCloud() {
    for (const auto& player : std::exchange(private_->players, {})) player->Dispose();
    CloudCredentialsFactory::Reset();
    // From here on Frame drains the queue itself and no longer calls into the test, whose engine
    // may be gone.
    eachFrame = {};
    Settle();  // a client whose disposal never ends would keep the update loop from running in later tests
    server = nullptr;
    LetNetworkThreadWork();
    MainThreadQueue::Instance().Drain();
    MainThreadQueue::Instance().Clear();
    MainThreadQueue::Instance().SetClock(nullptr);
    UniqueIdPool::ResetPoolInOrvel();
    Prefs::ResetPoolInOrvel();
    Platform::Current() = private_->platformBefore;
    Log::GetSettings().LogLevel = private_->levelBefore;
    // Comes last, when the server and the kept players no longer use the files.
    std::filesystem::remove_all(folder);
}

void TestCloud::StartServer() {
    // Frees the ports that StopServer occupied, just before the server needs them.
    private_->keptPorts.clear();
    server = std::make_unique<local::CloudServer>(serverSettings, Log::GetLogger("TestCloud"), clock);
    // Keeps the ports in use, so that a later start gets the same ones.
    serverSettings = server->Settings();
    private_->onRequest = server->OnRequest.Subscribe([this](const local::ApiCall& call) {
        // A request without an account is recorded with an empty user ID.
        private_->requests.push_back(
            {call.method, call.target, call.body, call.account ? call.account->id : "", call.connection != 0});
    });
}

void TestCloud::StopServer() {
    if (!server) return;
    // The server has to release its ports before they can be bound again below. A stream socket
    // that is bound but does not listen refuses connections, so clients find the server gone.
    server = nullptr;
    const auto keep = [this](Socket::Kind kind, uint16_t port) {
        const IPEndpoint address = *IPEndpoint::Parse(serverSettings.bind, port);
        Socket& kept = private_->keptPorts.emplace_back(kind, address);
        kept.Bind(address);
        // Connected to itself, it refuses the datagrams of others, as a closed port does.
        if (kind == Socket::Kind::Datagram) kept.Connect(address);
    };
    for (const uint16_t port : {serverSettings.port, serverSettings.worldPort, serverSettings.worldApiPort,
                                serverSettings.roomsPort, serverSettings.roomsApiPort})
        keep(Socket::Kind::Stream, port);
    // Stream and datagram ports are separate even with equal numbers, so these two are occupied a
    // second time.
    for (const uint16_t port : {serverSettings.worldPort, serverSettings.roomsPort}) keep(Socket::Kind::Datagram, port);
}

std::shared_ptr<CloudService> TestCloud::NewClient(bool autoLoginAsGuest, std::string uniqueId) const {
    return CloudService::ForClient(&settings, std::move(uniqueId), autoLoginAsGuest);
}

std::shared_ptr<CloudService> TestCloud::NewPlayer() {
    // The player joins the list before the login, so it is disposed even if the wait throws.
    // `player` is a copy of the pointer and stays valid when the list grows.
    const auto player = private_->players.emplace_back(NewClient(/*autoLoginAsGuest*/ true));
    RunUntil([&] { return player->IsLoggedIn(); });
    return player;
}

void TestCloud::Frame() {
    // The first turn brings requests in, Update handles them, the second turn delivers the
    // responses, and the queue then runs what they caused. A function in eachFrame replaces the
    // drain, so it has to drain the queue itself.
    LetNetworkThreadWork();
    if (server) server->Update();
    LetNetworkThreadWork();
    if (eachFrame) {
        eachFrame();
    } else {
        MainThreadQueue::Instance().Drain();
    }
}

void TestCloud::Settle() {
    constexpr int quietFrames = 6;  // enough for a connect, and for a chain of tasks that ends with a request
    // A new request starts the count again: if one arrives after five quiet frames, six more are
    // needed. After 1000 frames it gives up without an exception.
    for (int quiet = 0, frames = 0; quiet < quietFrames && frames < 1000; ++frames) {
        const size_t before = private_->requests.size();
        Frame();
        quiet = private_->requests.size() == before ? quiet + 1 : 0;
    }
}

void TestCloud::RunUntil(const std::function<bool()>& holds) {
    // Measured in real time, because the test's clock stands still here and would never reach a
    // limit.
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!holds()) {
        if (std::chrono::steady_clock::now() > limit)
            throw TimeoutException("The condition never became true.\n" + LogText());
        Frame();
    }
}

void TestCloud::Advance(TimeSpan span) {
    // What was sent before arrives at the old time; the second Settle then handles what the jump
    // has made due.
    Settle();
    clock->now += span;
    Settle();
}

TimeSpan TestCloud::AdvanceUntil(const std::function<bool()>& holds, TimeSpan limit, TimeSpan step) {
    const DateTime start = clock->now;
    // The clock moves in whole steps and may pass the limit: with a limit of 1 s and steps of 300
    // ms, it stops at 1.2 s. The loop itself does not throw; RunUntil does.
    for (Settle(); !holds() && clock->now - start < limit; Settle()) clock->now += step;
    RunUntil(holds);  // because the system repeats a lost connection request only after a second of real time
    return clock->now - start;
}

TextResponse TestCloud::Ask(CloudService& player, std::string method, std::string path, std::string body) {
    return Call<std::string>([&](TextCallback done) {
        RequestThrottle& throttle = player.RequestFactory().Throttle();
        // The interval is zero just while this request is sent, so the player's other requests are
        // throttled as usual.
        const TimeSpan interval = std::exchange(throttle.RequestInterval, {});
        player.RequestFactory().SendRequest({.method = method,
                                             .path = path,
                                             .body = body,
                                             .sessionToken = player.AuthClient().SessionToken().Serialize()},
                                            std::move(done));
        throttle.RequestInterval = interval;
    });
}

std::vector<TestCloud::SeenRequest> TestCloud::Requests(std::string_view path) const {
    std::vector<SeenRequest> found;
    // Compares plain text, so "/rooms" also finds "/rooms/7".
    for (const SeenRequest& request : private_->requests)
        if (request.target.starts_with(path)) found.push_back(request);
    return found;
}

std::string TestCloud::LogText() const {
    const std::lock_guard guard(private_->logLock);
    return private_->log;
}

size_t TestCloud::CountInLog(std::string_view text) const {
    const std::string log = LogText();
    // Counts lines, so a line that contains the text twice counts once.
    return std::ranges::count_if(Split(log, '\n'), [&](std::string_view line) { return line.find(text) != line.npos; });
}

void TestCloud::ClearLog() {
    const std::lock_guard guard(private_->logLock);
    private_->log.clear();
}

}  // namespace tessary
