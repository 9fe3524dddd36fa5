// A game of several scenes: a title, a lobby, two levels, back to the lobby, and a second game. Both players and their
// cloud run in this program.
#include <thread>

#include "cloud/cloud_service.h"
#include "cloud/game_services.h"
#include "cloud/services/cloud_rooms.h"
#include "cloud/services/kv_store.h"
#include "cloud/services/lobbies/lobbies_service.h"
#include "cloud/services/lobbies/lobby_session.h"
#include "cloud/services/storage/cloud_storage.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "foundation/log/log_settings.h"
#include "foundation/output.h"
#include "foundation/program.h"
#include "foundation/random.h"
#include "foundation/settings/development_settings.h"
#include "foundation/tasks/main_thread.h"
#include "local/cloud/cloud_server.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/project_settings.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"

using namespace tessary;
using namespace tessary::engine;

constexpr Definition definition{.schemaId = "evening-1"};
constexpr int32_t partySize = 2;
const StorageObjectId progressId("progress", 1);

/// The object of a player's connection. It passes through all levels, and ends with the game.
struct Hero : Component {
    static const ClassInfo& Class();
    std::string player;
    int32_t finishedLevel = 0;
};

struct Hat : Component {
    static const ClassInfo& Class();
    std::string colour;
};

struct Round : Component {
    static const ClassInfo& Class();
    int32_t level = 0;
};

/// Lets a routine wait for a condition, but for at most ten seconds.
template <class Condition>
auto TenSecondsFor(Condition condition, const Clock& clock) {
    const double end = clock.UnscaledTime() + 10;
    return Until([condition, &clock, end] { return condition() || clock.UnscaledTime() > end; });
}

/// Returns the main bridge. The bridge in the file of a later scene only hands the scene over to it.
TessaryBridge& BridgeOf(const Component& script) {
    return *script.GetEngine().Get<TessaryBridgeStore>().TryGetBridge(script.GetObject().GetScene());
}

/// The title, and what outlives the scenes. It is on the object of the main bridge.
struct Evening : Component {
    static const ClassInfo& Class();

    void OnStart() override {
        // A player who has closed the game is still in its lobbies, and would join their next game from the title.
        Listen(Cloud().AuthClient().OnLogin, [this](const LoginResponse& login) {
            for (const std::string& id : login.LobbyIds)
                Cloud().Rooms().LobbyService().GetActiveLobbySessionForLobbyId(id).Then([](const auto& lobby) {
                    if (!lobby.Error() && lobby.Result()) lobby.Result()->LeaveLobby(nullptr);
                });
        });
        StartRoutine(Begin());
    }
    Routine Begin() {
        // Before the login, loading fails, and the purse seems to be empty.
        co_await Cloud().WaitForLogin();
        const auto load = Storage().LoadObjectAsync<std::vector<std::string>>(progressId);
        co_await load;
        if (load.HasFailed() && *load.Error() != StorageErrorType::ObjectNotFound) {
            StartRoutine(Begin());
            load.Error()->Throw();
        }
        levels = load.Result();
        GetEngine().scenes.Load("Evening/Lobby");
    }
    void Finish(const std::string& level) {
        levels.push_back(level);
        Storage().SaveObjectAsync(progressId, levels);
        KvStoreClient& purse = Cloud().GameServices().KvStoreService();
        purse.Set("coins", ToText(ParseInteger<int32_t>(*purse.Get("coins", "0")).value() + 1));
    }
    Routine End() {
        // The bridge stays, because other scripts still run.
        const Task<> storing = Cloud().DisposeAsync(/*waitForOngoingOperationsToFinish*/ true);
        co_await Until([&] { return storing.IsCompleted(); });
        GetEngine().Quit();
    }
    CloudService& Cloud() const { return *BridgeOf(*this).CloudService(); }
    CloudStorage& Storage() const { return Cloud().GameServices().CloudStorage(); }

    std::string player, favouriteColour;
    std::vector<std::string> levels;  ///< what the player has seen in each level
};

struct Lobby : Component {
    static const ClassInfo& Class();

    void OnStart() override { StartRoutine(Play()); }
    Routine Play() {
        const Ref<Evening> evening = GetEngine().scenes.FindFirst<Evening>();
        if (evening->levels.size() >= 4) {  // two games are enough
            evening->StartRoutine(evening->End());
            co_return;
        }
        TessaryBridge& bridge = BridgeOf(*this);
        const auto areConnected = [&] { return bridge.ClientConnections()->GetAllClients().size() == partySize; };
        LobbiesService& lobbies = evening->Cloud().Rooms().LobbyService();
        const CreateLobbyOptions options{.Region = "local", .Tag = "quick", .MaxPlayers = partySize};
        // A friend may close the game or lose the line at any moment, so ask again until all are connected.
        while (!areConnected()) {
            bridge.Disconnect();  // from a room that the others have not entered
            co_await Until([&] { return lobbies.GetFindOrCreateLobbyCooldown() <= TimeSpan::zero(); });
            const WaitForRequestResponse<LobbiesService::Session> entry(
                [&](const auto& callback) { lobbies.FindOrCreateLobby({}, options, callback); });
            co_await entry;
            const LobbiesService::Session lobby = entry.Response().Result;  // again the same if nobody has come
            for (const LobbiesService::Session& each : lobbies.GetLobbySessions())
                if (each != lobby) each->LeaveLobby(nullptr);  // a player can be in only three
            if (!lobby) continue;

            const auto isFull = [&] { return lobby->LobbyData().Players().size() == partySize; };
            co_await TenSecondsFor(isFull, GetEngine().clock);
            if (!isFull()) continue;
            if (const auto owner = lobby->LobbyOwnerActions()) owner->StartGameSession(nullptr);
            // The bridges of all join the room by themselves.
            co_await TenSecondsFor([&] { return areConnected() || !isFull(); }, GetEngine().clock);
        }
        GetEngine().scenes.Load("Evening/Level 1");
    }
};

struct Level : Component {
    static const ClassInfo& Class();

    void OnStart() override {
        StartRoutine(Play());
        StartRoutine(BeginRound());
        StartRoutine(ReturnToLobby());
    }
    Routine Play() {
        const Ref<Evening> evening = GetEngine().scenes.FindFirst<Evening>();
        TessaryClientConnectionManager& players = *BridgeOf(*this).ClientConnections();
        co_await Until([&] { return bool(players.GetMine()); });
        const Ref<Hero> hero = players.GetMine()->GameObject()->Get<Hero>();
        hero->player = evening->player;
        if (hat) {
            const Ref<TessarySync> mine = hat->GetInstance();
            mine->GetObject().Get<Hat>()->colour = evening->favouriteColour;
            mine->GetTransform().SetParent(hero->GetTransform());  // from now on, it goes where the hero goes
        }
        std::string picture;
        co_await Until([&] { return !(picture = Picture()).empty(); });
        evening->Finish(picture);

        // The round ends when its owner leaves the level, so wait until all players have finished.
        hero->finishedLevel = number;
        co_await Until([&] {
            for (const auto& each : players.GetAllClients())
                if (each->GameObject()->Get<Hero>()->finishedLevel < number) return false;
            return bool(players.GetMine());  // without a connection, the list is empty
        });
        if (next.empty()) {
            BridgeOf(*this).Disconnect();
        } else {
            GetEngine().scenes.Load(next);
        }
    }
    /// All players see the list in the same order, so the round begins once. If its owner leaves, the next one begins.
    Routine BeginRound() {
        TessaryClientConnectionManager& players = *BridgeOf(*this).ClientConnections();
        co_await Until([&] { return players.GetMine() && players.GetAllClients().front() == players.GetMine(); });
        round->GetInstance()->GetObject().Get<Round>()->level = number;
    }
    /// The game is over, or the connection is lost.
    Routine ReturnToLobby() {
        co_await Until([this] { return !BridgeOf(*this).IsConnected(); });
        GetEngine().scenes.Load("Evening/Lobby");
    }
    /// Describes the level as this player sees it. Returns nothing until there are one round and a hat for each player.
    std::string Picture() const {
        int32_t rounds = 0;
        for (const Ref<Round>& each : GetEngine().scenes.FindAll<Round>())
            rounds += each->level == number;  // others may still be in the last level, with its round
        std::vector<std::string> hats;
        for (const auto& each : BridgeOf(*this).ClientConnections()->GetAllClients()) {
            const std::string& name = each->GameObject()->Get<Hero>()->player;
            const Ref<Hat> worn = each->GameObject()->Get<Hat>(Where::Children);
            if (name.empty() || !worn) return {};
            hats.push_back(Format("{0} in a {1} hat", name, worn->colour));
        }
        if (rounds != 1 || hats.empty()) return {};
        std::ranges::sort(hats);
        return Format("Level {0}: {1}", number, Join(hats, ", "));
    }

    // Set in the scene files.
    int32_t number = 0;
    Ref<TessarySyncConfig> round, hat;
    std::string next;  ///< the next scene; none after the last level
};

// clang-format off
const ClassInfo& Hero::Class() {
    static const ClassInfo info = Describe<Hero, Component>("Hero")
        .Field<&Hero::player>("player").Mark(SyncAttribute{})
        .Field<&Hero::finishedLevel>("finishedLevel").Mark(SyncAttribute{});
    return info;
}
const ClassInfo& Hat::Class() {
    static const ClassInfo info = Describe<Hat, Component>("Hat").Field<&Hat::colour>("colour").Mark(SyncAttribute{});
    return info;
}
const ClassInfo& Round::Class() {
    static const ClassInfo info = Describe<Round, Component>("Round").Field<&Round::level>("level").Mark(SyncAttribute{});
    return info;
}
const ClassInfo& Evening::Class() {
    static const ClassInfo info = Describe<Evening, Component>("Evening");
    return info;
}
const ClassInfo& Lobby::Class() {
    static const ClassInfo info = Describe<Lobby, Component>("Lobby");
    return info;
}
const ClassInfo& Level::Class() {
    static const ClassInfo info = Describe<Level, Component>("Level")
        .Field<&Level::number>("number").Field<&Level::next>("next")
        .Field<&Level::round>("round").Field<&Level::hat>("hat");
    return info;
}
// clang-format on

std::unique_ptr<Engine> StartGame(const std::string& player, const std::string& favouriteColour) {
    auto game = std::make_unique<Engine>(EngineSettings{.content = Platform::Current().contentPath});
    Toolkit::Start(*game, definition);
    for (const char* config : {"examples/HeroConfig", "examples/HatConfig", "examples/RoundConfig"})
        game->Get<TessarySyncConfigRegistry>().Register(game->assets.LoadOrThrow<TessarySyncConfig>(config));
    game->scenes.LoadNow("Evening/Title");
    const Ref<Evening> evening = game->scenes.FindFirst<Evening>();
    evening->player = player;
    evening->favouriteColour = favouriteColour;
    return game;
}

/// Returns what the cloud has kept for a player's next evening.
Task<std::string> Remember() {
    const auto cloud = CloudService::ForClient(nullptr, {}, /*autoLoginAsGuest*/ true);
    co_await cloud->WaitForCloudServiceLoginAsync();
    const auto load =
        co_await cloud->GameServices().CloudStorage().LoadObjectAsync<std::vector<std::string>>(progressId);
    if (load.HasFailed()) load.Error()->Throw();
    co_return Format("{0}\n{1} coins", Join(load.Result(), "\n"),
                     *cloud->GameServices().KvStoreService().Get("coins", "no"));
}

int Play() {
    Log::GetSettings().LogLevel = LogLevel::Warning;
    RegisterClasses(
        {&Evening::Class(), &Lobby::Class(), &Level::Class(), &Hero::Class(), &Hat::Class(), &Round::Class()});
    const ProjectSettings project(definition);
    RuntimeSettings& settings = RuntimeSettings::Instance();
    local::CloudServer server({.dataPath = Platform::Current().persistentDataPath / "cloud",
                               .definition = definition,
                               .runtimeKey = settings.runtimeKey,
                               .schemaId = settings.schemaID,
                               .secret = DevelopmentSettings::Load().LocalDevelopmentSecret},
                              Log::GetLogger("Cloud"));
    settings.localRoomsUDPPort = server.Settings().roomsPort;
    settings.SetApiEndpoint(Format("http://localhost:{0}{1}", server.Settings().port, local::CloudServer::ApiPath));

    const std::unique_ptr<Engine> games[] = {StartGame("Anna", "red"), StartGame("Ben", "blue")};
    const auto start = std::chrono::steady_clock::now();
    auto runFrame = [&, last = start]() mutable {
        const auto now = std::chrono::steady_clock::now();
        if (now - start > std::chrono::seconds(60)) throw TimeoutException("The evening does not end.");
        const double seconds = std::chrono::duration<double>(now - std::exchange(last, now)).count();
        server.Update();
        MainThreadQueue::Instance().Drain();
        for (const auto& game : games) game->RunFrame(seconds);
        std::this_thread::sleep_until(now + std::chrono::milliseconds(16));
    };
    while (games[0]->IsRunning() || games[1]->IsRunning()) runFrame();

    const Task<std::string> memories[] = {Remember(), Remember()};
    while (!memories[0].IsCompleted() || !memories[1].IsCompleted()) runFrame();
    const std::string hats = "Anna in a red hat, Ben in a blue hat\n";
    const std::string game = "Level 1: " + hats + "Level 2: " + hats;
    for (const Task<std::string>& memory : memories)
        if (memory.Result() != game + game + "4 coins") throw Exception("Something is missing:\n" + memory.Result());
    Say("Both players remember the same evening:\n{0}", memories[0].Result());
    return 0;
}

int main() {
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / ("evening-" + NewGuid());
    Platform::Current().persistentDataPath = folder;  // both players are new
    const int code = Program("Two players spend an evening in a game of several scenes.").Run(Play);
    std::filesystem::remove_all(folder);
    return code;
}
