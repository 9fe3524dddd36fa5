/*
 * Runs random sequences of client calls against a failing test server, and checks that no recorded
 * call ends twice or is forgotten while its client lives, and that the clients work again
 * afterwards. Play logs in one to three players and takes 100 steps; after each it runs a frame
 * and checks every player's data. Make and MakeTask record a Call in `calls`, End counts its end
 * and judges its failure, and Play goes through the list once the troubles are over. Two flags are
 * shared: isTroubled lets callbacks retry or destroy a client, and sendsGarbage permits parse
 * errors. The final order matters: repair the server, reconnect, log in, let late calls end, and
 * only then compare clients with the server.
 */
#include <random>
#include <set>

#include "cloud/core/matchmaker_client.h"
#include "cloud/game_services.h"
#include "cloud/services/cloud_rooms.h"
#include "cloud/services/cloud_rooms_service.h"
#include "cloud/services/game_servers_service.h"
#include "cloud/services/kv_store.h"
#include "cloud/services/lobbies/lobbies_service.h"
#include "cloud/services/lobbies/lobby_session.h"
#include "cloud/services/local_rooms_service.h"
#include "cloud/services/storage/cloud_storage.h"
#include "cloud/services/worlds_service.h"
#include "foundation/platform.h"
#include "tests/support/cloud_fixture.h"
#include "tests/support/seed_count.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using Session = LobbiesService::Session;

/// A few players use all services of the cloud while it fails. Each seed draws half of the operations and half of the
/// troubles. All data of a player contains their id, so the test notices if another player receives it.
class RandomClientsTest : public CloudFixture, public testing::WithParamInterface<int> {
protected:
    // Players are known by address: callbacks capture them by reference and Call points at them.
    // They must not move while a client or a call exists, so Play creates the whole vector before
    // it starts the first client.
    struct Player {
        std::string id;  ///< of the identity on the device
        std::shared_ptr<CloudService> cloud;
        std::unique_ptr<ReplicationServerRoomsService> localRooms;
        std::string guestId;         ///< of the account that is remembered for the identity
        std::string chosenId;        ///< of the account that the game has logged in, until the player is logged out
        int newestLogin = 0;         ///< the number of the last login of the game that has succeeded
        std::set<uint64_t> removed;  ///< the unique ids of the rooms that the player has removed
        // Set when the cloud rejects the parameters of the web socket. LogIn and the end of Play
        // then replace the whole client, and Start clears the flag.
        bool isRefused = false;
        Subscriptions listening;

        AuthClient& Auth() const { return cloud->AuthClient(); }
        const std::string& UserId() const { return Auth().UserId(); }
        CloudRoomsService& Rooms() const { return cloud->Rooms().GetRoomServiceForRegion("local"); }
        LobbiesService& Lobbies() const { return cloud->Rooms().LobbyService(); }
        // Returns its own copy of the list, so a loop over it may leave lobbies while the service
        // changes its list.
        std::vector<Session> Sessions() const { return Lobbies().GetLobbySessions(); }
    };
    // Shared by the list in `calls` and the callback or coroutine that waits for the end, so an
    // end that comes late still finds a valid object.
    struct Call {
        std::string name;
        const Player* player;
        bool isTask;
        int ends = 0;
        bool isDropped = false;  ///< whether the service was destroyed before the call ended
    };
    using CallRef = std::shared_ptr<Call>;
    using Deed = std::function<void(Player&)>;

    // Gives 0 to count - 1, so Draw(20) is at most 19. The count must not be 0, as that would
    // divide by zero.
    size_t Draw(size_t count) { return random() % count; }
    template <class T>
    T OneOf(const std::vector<T>& list) {
        // An empty list gives a default value: a null Session, which withSession skips, or an
        // empty RoomData, which withRoom passes on.
        return list.empty() ? T() : list[Draw(list.size())];
    }
    // Shuffles its own copy and keeps the front, rounded down: the 33 operations leave 16, the 18
    // troubles 9. With fewer kinds in a run, each occurs more often and meets the same others
    // again and again.
    std::vector<Deed> HalfOf(std::vector<Deed> all) {
        std::ranges::shuffle(all, random);
        all.resize(all.size() / 2);
        return all;
    }

    // The players.

    void Start(Player& player) {
        // The old client goes first, so that its open calls are marked as dropped and it does not
        // exist beside a new one with the same identity.
        Stop(player);
        player.cloud = NewClient(/*autoLoginAsGuest*/ true, player.id);
        player.localRooms = std::make_unique<ReplicationServerRoomsService>();
        player.isRefused = false;
        // When the account is in use by another connection, the client may lose it without the
        // game asking. CheckOwners then no longer expects the chosen account.
        player.listening.Listen(player.Auth().OnError, [&](const LoginError& error) {
            if (error.Type == ErrorType::ConcurrentConnection) player.chosenId.clear();
        });
        player.listening.Listen(player.cloud->RequestFactory().OnWebSocketParametersNotValid(),
                                [&](const std::string&) { player.isRefused = true; });
    }
    void Stop(Player& player) {
        // Must come before the client is destroyed, because that may cancel calls at once, and End
        // accepts a cancellation only from a dropped call. Calls that have already ended stay
        // unmarked, and `|=` keeps the mark of an earlier Stop.
        for (const CallRef& call : calls) call->isDropped |= call->player == &player && call->ends == 0;
        player.listening.Reset();
        player.chosenId.clear();
        player.cloud = nullptr;
        player.localRooms = nullptr;
    }
    /// What a game does for a player who presses Play.
    void LogIn(Player& player) {
        // A refused client is replaced rather than asked to log in again.
        if (player.isRefused) Start(player);
        player.Auth().LoginForWaitingPlayer();
    }
    static void LogOut(Player& player) {
        player.chosenId.clear();
        player.Auth().Logout();
    }

    // The calls.

    /// Makes the call in one of its two forms. Its callback may make it again after a failure, or destroy the service.
    template <class T, class InCallback, class AsTask>
    void Make(Player& player, const char* name, InCallback inCallback, AsTask asTask,
              std::function<void()> onSuccess = {}) {
        // Recorded before the call is made, since it may end before asTask or inCallback returns.
        const CallRef call = Begin(player, name, /*isTask*/ Draw(2) == 0);
        // One number decides what follows the end: 0 restarts the client from inside its own
        // callback (1 in 20), 14 to 19 repeat a failed call (6 in 20), and 1 to 13 do nothing
        // more. A repeated call goes through Make again, so it is a new Call with a new form and a
        // new number.
        const size_t next = Draw(20);
        // The end is counted and onSuccess runs even if the client has been destroyed or the
        // troubles are over. Only the restart and the retry are held back then: a dropped call
        // must not touch the client that has replaced its own, and the last phase needs the calls
        // to run out.
        const auto onEnd = [=, this, &player](const ExceptionRef& failure) {
            End(*call, failure);
            if (onSuccess && !failure) onSuccess();
            if (!isTroubled || call->isDropped) return;
            if (next == 0) Start(player);
            if (next > 13 && failure) Make<T>(player, name, inCallback, asTask, onSuccess);
        };
        if (call->isTask) {
            (void)Watch(asTask(player), onEnd);
        } else {
            inCallback(player, [=](const RequestResponse<T>& response) { onEnd(response.Exception); });
        }
    }
    // For calls that are only tested as tasks. Unlike Make, it neither retries nor destroys the
    // client at the end.
    template <class AsTask>
    void MakeTask(Player& player, const char* name, AsTask asTask) {
        const CallRef call = Begin(player, name, /*isTask*/ true);
        (void)Watch(asTask(player), [=, this](const ExceptionRef& failure) { End(*call, failure); });
    }
    /// Makes a login of the game. Once it has succeeded, only a later one or a logout may change the account.
    template <class AsTask>
    void MakeLogin(Player& player, const char* name, AsTask asTask) {
        // The number is taken when the login starts, so numbers follow the order in which the game
        // asked. The counter is shared by all players, which does no harm, as each player's
        // numbers still rise.
        MakeTask(player, name, [=, this](Player& player) { return FollowLogin(player, ++loginCount, asTask(player)); });
    }
    // If logins 4 and 5 are under way and 5 succeeds first, newestLogin is 5 and a later success
    // of 4 fails the test, because an older login would have replaced the newer account. A result
    // other than success changes nothing, and an exception passes through to Watch.
    static Task<> FollowLogin(Player& player, int number, Task<LoginResult> login) {
        const LoginResult result = co_await login;
        if (result != Result::Success) co_return;
        EXPECT_GT(number, player.newestLogin);
        player.newestLogin = number;
        player.chosenId = result.UserId;
    }
    /// Continues at once if the task has already ended, as game code does.
    template <class T, class OnEnd>
    static Task<> Watch(Task<T> task, OnEnd onEnd) {
        // Stays null if the task succeeds, which is how End and onEnd recognize success. The task
        // and onEnd are taken by value because a coroutine keeps its parameters across a
        // suspension, while a reference to the caller's temporary would dangle.
        ExceptionRef failure;
        try {
            co_await task;
        } catch (...) {
            failure = CurrentException();
        }
        // Outside the try block, so that an exception from onEnd is not taken for a failure of the
        // task and cannot make onEnd run twice.
        onEnd(failure);
    }
    CallRef Begin(const Player& player, const char* name, bool isTask) {
        // A call that fails at once and is repeated in its callback could recurse without end.
        // After 1000 calls since the last reset in Play, this reports a failure and clears
        // isTroubled, which stops the retries in Make.
        if (++callsInFrame > 1000) {
            ADD_FAILURE() << "Calls without a pause: " << name;
            isTroubled = false;
        }
        return calls.emplace_back(std::make_shared<Call>(Call{name, &player, isTask}));
    }
    // Judges how a call has ended. Any failure needs a message or must be a MatchMakerException, a
    // cancellation is allowed only if the client was destroyed, and a parse error only if the
    // server has sent garbage in this run.
    void End(Call& call, const ExceptionRef& failure) {
        SCOPED_TRACE(call.name);
        EXPECT_EQ(++call.ends, 1);
        if (!failure) return;
        EXPECT_TRUE(TryExtract<MatchMakerException>(failure.get()) || !failure->Message().empty());
        if (TryExtract<OperationCanceledException>(failure.get())) {
            EXPECT_TRUE(call.isDropped);
        } else if (!sendsGarbage) {
            EXPECT_FALSE(TryExtract<JsonException>(failure.get()) ||
                         TryExtract<ResponseDeserializationException>(failure.get()) ||
                         TryExtract<WorldsResolverException>(failure.get()))
                << failure->Message();
        }
    }
    /// Checks that the player is in the account that the game has chosen, and has no data of another one.
    void CheckOwners(const Player& player) {
        // Checked even while logged out, as a removed room must not come back with a late list
        // either.
        for (const RoomData& room : player.Rooms().CachedRooms())
            EXPECT_FALSE(player.removed.contains(room.UniqueId)) << "room that has been removed";
        if (!player.chosenId.empty()) {
            EXPECT_EQ(player.UserId(), player.chosenId);
        }
        if (!player.Auth().LoggedIn()) return;
        // Works because "create room" names each room after the account that creates it. Rooms
        // without a secret are skipped, since the list also holds rooms of others.
        for (const RoomData& room : player.Rooms().CachedRooms())
            EXPECT_TRUE(room.Secret.empty() || room.RoomName() == player.UserId()) << "room of another player";
        for (const Session& session : player.Sessions())
            if (!session->IsDisposed()) {
                EXPECT_EQ(session->MyPlayer()->UserId, player.UserId());
            }
        // The user id is also the fallback, so the check holds before the player has stored
        // anything and fails only if the value of another account shows up.
        EXPECT_EQ(player.cloud->GameServices().KvStoreService().Get("mine", player.UserId()), player.UserId());
    }

    std::vector<Deed> Operations();
    std::vector<Deed> Troubles();
    void EndTroubles();
    void PressPlay();
    void Play();
    void CheckEverythingWorks(Player& player);

    // Seeded with the test parameter alone, so a failing seed can be run again with the same
    // generator. An added or removed draw changes everything that follows it.
    std::mt19937 random{static_cast<uint32_t>(GetParam())};
    std::vector<Player> players;
    std::vector<CallRef> calls;
    int callsInFrame = 0, loginCount = 0;
    bool isTroubled = false, sendsGarbage = false;
};

std::vector<RandomClientsTest::Deed> RandomClientsTest::Operations() {
    using Rooms = IRoomsService::Rooms;
    // The session is picked when the deed runs, not when the list is built. Without a usable
    // session the step does nothing.
    const auto withSession = [this](auto use) {
        return [=, this](Player& player) {
            if (const Session session = OneOf(player.Sessions()); session && !session->IsDisposed())
                use(player, session);
        };
    };
    const auto withOwner = [=](auto use) {
        return withSession([=](Player& player, const Session& session) {
            if (const auto actions = session->LobbyOwnerActions()) use(player, actions);
        });
    };
    // Without cached rooms the deed still runs with a default RoomData, so the calls are also made
    // for a room that does not exist.
    const auto withRoom = [this](auto use) {
        return [=, this](Player& player) { use(player, OneOf(player.Rooms().CachedRooms())); };
    };
    const auto change = [this] { return CloudAttributes{{ToText(Draw(3)), static_cast<int64_t>(Draw(100))}}; };
    // Only the ids 0 to 2 exist, so saves, loads and deletes soon meet at the same object.
    const auto objectId = [this] { return StorageObjectId("mine", Draw(3)); };

    return {
        [this](Player& p) { MakeLogin(p, "login", [](Player& p) { return p.Auth().LoginAsGuest(); }); },
        [this](Player& p) {
            // The name depends on the player's id, so each player returns to an account of their
            // own. It differs from the guest account, which is why PressPlay compares with
            // guestId.
            MakeLogin(p, "login with password", [](Player& p) {
                return p.Auth().LoginWithPassword("name" + p.id, "sesame", /*autoSignup*/ true);
            });
        },
        [this](Player& p) {
            MakeLogin(p, "login with token",
                      [](Player& p) { return p.Auth().LoginWithToken(p.Auth().SessionToken()); });
        },
        [](Player& p) { LogOut(p); },
        [this](Player& p) { Start(p); },
        [this](Player& p) { LogIn(p); },
        [this](Player& p) {
            Make<WorldsService::Worlds>(
                p, "worlds", [](Player& p, auto done) { p.cloud->Worlds().FetchWorlds(done); },
                [](Player& p) { return p.cloud->Worlds().FetchWorldsAsync(); });
        },
        [this](Player& p) {
            Make<CloudRooms::Names>(
                p, "regions", [](Player& p, auto done) { p.cloud->Rooms().RefreshRegions(done); },
                [](Player& p) { return p.cloud->Rooms().RefreshRegionsAsync(); });
        },
        [this](Player& p) {
            Make<Rooms>(
                p, "rooms", [](Player& p, auto done) { p.Rooms().FetchRooms(done); },
                [](Player& p) { return p.Rooms().FetchRoomsAsync(); });
        },
        [this](Player& p) {
            // Evaluated at each attempt, so a retry after another login uses the name of the
            // account at that time.
            const auto named = [](const Player& p) {
                RoomCreationOptions options;
                options.KeyValues = {{RoomData::RoomNameKey, p.UserId()}};
                return options;
            };
            Make<RoomData>(
                p, "create room",
                [=](Player& p, auto done) {
                    // A success must carry a room and a failure must not: a unique id of 0 stands
                    // for no room.
                    const auto check = [=](const RequestResponse<RoomData>& response) {
                        EXPECT_EQ(response.IsSuccess(), response.Result.UniqueId != 0);
                        done(response);
                    };
                    p.Rooms().CreateRoom(check, named(p));
                },
                [=](Player& p) { return p.Rooms().CreateRoomAsync(named(p)); });
        },
        [this](Player& p) {
            Make<RoomMatchResponse>(
                p, "match room", [](Player& p, auto done) { p.Rooms().MatchRoom(done); },
                [](Player& p) { return p.Rooms().MatchRoomAsync(); });
        },
        withRoom([this](Player& p, const RoomData& room) {
            Make<std::string>(
                p, "unlist room", [=](Player& p, auto done) { p.Rooms().UnlistRoom(room.UniqueId, room.Secret, done); },
                [=](Player& p) { return p.Rooms().UnlistRoomAsync(room.UniqueId, room.Secret); });
        }),
        withRoom([this](Player& p, const RoomData& room) {
            // A game may refresh its list just before or after.
            if (Draw(2) == 0) p.Rooms().FetchRooms(nullptr);
            // A list requested before the removal may arrive after it and still contain the room.
            // By noting the id on success, the test lets CheckOwners notice if such a list brings
            // the room back.
            Make<std::string>(
                p, "remove room", [=](Player& p, auto done) { p.Rooms().RemoveRoom(room.UniqueId, room.Secret, done); },
                [=](Player& p) { return p.Rooms().RemoveRoomAsync(room.UniqueId, room.Secret); },
                [=, this, &p] {
                    if (!sendsGarbage) p.removed.insert(room.UniqueId);  // otherwise it may still exist
                    if (Draw(2) == 0) p.Rooms().FetchRooms(nullptr);
                });
        }),
        [this](Player& p) {
            Make<RoomData>(
                p, "create local room", [](Player& p, auto done) { p.localRooms->CreateRoom(done); },
                [](Player& p) { return p.localRooms->CreateRoomAsync(); });
            Make<Rooms>(
                p, "local rooms", [](Player& p, auto done) { p.localRooms->FetchRooms(done); },
                [](Player& p) { return p.localRooms->FetchRoomsAsync(); });
        },
        [=, this](Player& p) {
            // With only two tags, players often ask for the same kind of lobby and can meet there.
            const CreateLobbyOptions options{.Tag = ToText(Draw(2)), .PlayerAttributes = change()};
            Make<Session>(
                p, "find or create lobby",
                [=](Player& p, auto done) { p.Lobbies().FindOrCreateLobby({}, options, done); },
                [=](Player& p) { return p.Lobbies().FindOrCreateLobbyAsync({}, options); });
        },
        [this](Player& p) {
            Make<Session>(
                p, "create lobby", [](Player& p, auto done) { p.Lobbies().CreateLobby({}, done); },
                [](Player& p) { return p.Lobbies().CreateLobbyAsync({}); });
        },
        [this](Player& p) {
            // The lobby may come from any player, also from the one who joins. If the chosen one
            // has no session, the call is made with an id that no lobby was given by this test.
            const Session other = OneOf(players[Draw(players.size())].Sessions());
            const LobbyData lobby = other ? other->LobbyData() : LobbyData{.Id = "forgotten"};
            Make<Session>(
                p, "join lobby", [=](Player& p, auto done) { p.Lobbies().JoinLobby(lobby, done); },
                [=](Player& p) { return p.Lobbies().JoinLobbyAsync(lobby); });
        },
        [this](Player& p) {
            Make<LobbiesService::Lobbies>(
                p, "find lobbies", [](Player& p, auto done) { p.Lobbies().FindLobbies(done); },
                [](Player& p) { return p.Lobbies().FindLobbiesAsync(); });
        },
        [this](Player& p) {
            Make<LobbyStats>(
                p, "lobby stats", [](Player& p, auto done) { p.Lobbies().FetchLobbyStats(done); },
                [](Player& p) { return p.Lobbies().FetchLobbyStatsAsync(); });
        },
        withSession([this](Player& p, const Session& session) {
            // Copied, so the calls need only the id and do not depend on what becomes of the
            // session.
            const std::string id = session->LobbyData().Id;
            MakeTask(p, "find session", [=](Player& p) { return p.Lobbies().GetActiveLobbySessionForLobbyId(id); });
            Make<LobbyData>(
                p, "refresh lobby", [=](Player& p, auto done) { p.Lobbies().RefreshLobby(id, done); },
                [=](Player& p) { return p.Lobbies().RefreshLobbyAsync(id); });
        }),
        withSession([this](Player& p, const Session& session) {
            if (session->IsDisposed()) return;
            Make<bool>(
                p, "leave lobby",
                [=](Player&, auto done) {
                    // Only a retry gets here with a disposed session, as the first attempt has
                    // just checked. The player is out of the lobby already, so the call ends as a
                    // success.
                    if (session->IsDisposed()) return done({{}, true});
                    session->LeaveLobby(done);
                },
                [=](Player&) { return session->LeaveLobbyAsync(); });
        }),
        withSession([this](Player& p, const Session& session) {
            MakeTask(p, "send message", [=](Player&) { return session->SendMessageAsync({"hello"}); });
        }),
        withSession([=, this](Player& p, const Session& session) {
            const CloudAttributes mine = change();
            MakeTask(p, "my attributes", [=](Player&) { return session->AddOrUpdateMyAttributesAsync(mine); });
        }),
        withOwner([=, this](Player& p, const auto& actions) {
            const CloudAttributes ours = change();
            Make<bool>(
                p, "lobby attributes", [=](Player&, auto done) { actions->AddOrUpdateLobbyAttributes(ours, done); },
                [=](Player&) { return actions->AddOrUpdateLobbyAttributesAsync(ours); });
        }),
        withOwner([this](Player& p, const auto& actions) {
            const Player& other = players[Draw(players.size())];
            // The qualified name is needed because the test's own Player hides the cloud's type.
            // The drawn player may be the owner or someone outside the lobby.
            const tessary::Player kicked{other.UserId()};
            Make<bool>(
                p, "kick", [=](Player&, auto done) { actions->KickPlayer(kicked, done); },
                [=](Player&) { return actions->KickPlayerAsync(kicked); });
        }),
        withOwner([this](Player& p, const auto& actions) {
            Make<bool>(
                p, "start game", [=](Player&, auto done) { actions->StartGameSession(done); },
                [=](Player&) { return actions->StartGameSessionAsync(); });
        }),
        [=, this](Player& p) {
            MakeTask(p, "save", [=](Player& p) {
                return p.cloud->GameServices().CloudStorage().SaveObjectAsync(objectId(), p.UserId()).GetTask();
            });
        },
        [=, this](Player& p) {
            // Not recorded as a Call, because a failure is expected when nothing was saved under
            // the id. A loaded value must match the account at the time of the request, which is
            // why userId is captured by value: the player may have changed accounts before the
            // answer comes.
            p.cloud->GameServices()
                .CloudStorage()
                .LoadObjectAsync<std::string>(objectId())
                .OnSuccess([userId = p.UserId()](const std::string& loaded) { EXPECT_EQ(loaded, userId); })
                .MarkErrorAsObserved();
        },
        [=, this](Player& p) {
            MakeTask(p, "delete", [=](Player& p) {
                return p.cloud->GameServices().CloudStorage().DeleteObjectAsync(objectId()).GetTask();
            });
        },
        [this](Player& p) {
            KvStoreClient& store = p.cloud->GameServices().KvStoreService();
            // Written only while logged in, so the value belongs to the account that CheckOwners
            // compares it with.
            if (p.Auth().LoggedIn()) store.Set("mine", p.UserId());
            store.Set("other", ToText(Draw(100)));
            if (Draw(4) == 0) store.Unset("other");
        },
        [this](Player& p) {
            MakeTask(p, "match", [](Player& p) { return p.cloud->GameServices().MatchmakerService().Match("eu"); });
        },
        [this](Player& p) {
            MakeTask(p, "deploy", [](Player& p) { return p.cloud->GameServers().DeployAsync({}); });
            MakeTask(p, "game servers", [](Player& p) { return p.cloud->GameServers().ListAsync(); });
        },
        [this](Player& p) {
            // Both calls get the same id without waiting for each other, so they overlap on one
            // server.
            const uint64_t id = Draw(4);
            MakeTask(p, "suspend", [=](Player& p) { return p.cloud->GameServers().SuspendAsync(id); });
            MakeTask(p, "delete server", [=](Player& p) { return p.cloud->GameServers().DeleteAsync(id); });
        },
    };
}

std::vector<RandomClientsTest::Deed> RandomClientsTest::Troubles() {
    // Turns a script into a trouble. The path and the number of answers, 1 to 4, are drawn each
    // time it runs: status 500 may hit "/rooms" three times and "/lobbies" once later.
    const auto answer = [this](local::CloudScript script) {
        return [=, this](Player&) {
            std::vector<std::string> paths{"/account", "/worlds", "/rooms", "/lobbies", "/cloudstorage"};
            // The answer to these is not read, so the client would believe that a change had taken effect.
            if (!script.body) paths.insert(paths.end(), {"/", "/kv"});
            local::CloudScript drawn = script;
            drawn.path = OneOf(paths);
            drawn.times = static_cast<int32_t>(1 + Draw(4));
            server->Run(drawn);
        };
    };
    const auto garbage = [=, this](const char* text) {
        return [=, this](Player& p) {
            // Stays set for the rest of the run, because a garbled answer may be used long after
            // the script was given.
            sendsGarbage = true;
            answer({.body = text})(p);
        };
    };
    return {
        answer({.status = 500}),
        answer({.status = 503}),
        answer({.status = 401}),
        answer({.delayMs = 3000}),
        answer({.delayMs = 20'000}),
        answer({.drop = true}),
        garbage(""),
        garbage("<html>"),
        garbage(R"({"rooms":[{"room_id":)"),
        garbage("{}"),
        garbage("null"),
        garbage("[7]"),
        [this](Player&) { server->Run({.close = true}); },
        [this](Player&) { server->Run({.abort = true}); },
        [this](Player& p) { server->Run({.endSession = p.UserId()}); },
        [this](Player&) { StopServer(); },
        [this](Player&) {
            // Clients keep the key from `settings`, so they do not match this server. Play
            // restores the key only when it finds the server stopped; otherwise the wrong key
            // stays until EndTroubles.
            StopServer();
            serverSettings.runtimeKey = "another-key";
            StartServer();
        },
        [this](Player&) { clock->now += std::chrono::minutes(Draw(50) * Draw(100)); },
    };
}

void RandomClientsTest::EndTroubles() {
    // Cleared first, so that calls which fail during the repair are not repeated and no callback
    // destroys a client any more.
    isTroubled = false;
    // A running server with the right key is kept in half of the cases, so clients have to recover
    // both with and without a restart. A stopped server or one with another key is always started
    // anew.
    if (server && serverSettings.runtimeKey == settings.runtimeKey && Draw(2) == 0)
        return server->Run({.path = "/", .times = 0});
    StopServer();
    serverSettings.runtimeKey = settings.runtimeKey;
    StartServer();
}

/// Logs out if the cloud refuses the session, as a game does, and logs in again.
void RandomClientsTest::PressPlay() {
    // Needs a working server, as any failed request counts as a refused session here. The local
    // isRefused is not the flag of the same name in Player. Players in another account than their
    // guest one are logged out too, since CheckEverythingWorks expects guestId.
    for (Player& player : players) {
        const bool isRefused = !Ask(*player.cloud, "GET", "/rooms").IsSuccess();
        if (isRefused || player.UserId() != player.guestId) LogOut(player);
        LogIn(player);
    }
    AdvanceUntil(
        [&] { return std::ranges::all_of(players, [](const Player& player) { return player.cloud->IsLoggedIn(); }); },
        5s, 500ms);
}

void RandomClientsTest::Play() {
    // One run in eight has no web sockets. This is set before the first client starts, so all
    // clients of the run see the same platform.
    Platform::Current().hasWebSocket = Draw(8) > 0;
    players = std::vector<Player>(1 + Draw(3));
    for (Player& player : players) {
        player.id = ToText(&player - players.data());
        Start(player);
        // The guest account has to be known before the troubles begin, because the end of the run
        // is compared with it.
        RunUntil([&] { return player.cloud->IsLoggedIn(); });
        player.guestId = player.UserId();
    }
    const std::vector<Deed> operations = HalfOf(Operations()), troubles = HalfOf(Troubles());
    isTroubled = true;
    sendsGarbage = false;
    for (int step = 0; step < 100; ++step) {
        Player& player = players[Draw(players.size())];
        // One step in five is a trouble. Troubles use the server without checking it, so such a
        // step does nothing while it is stopped.
        if (Draw(5) == 0) {
            if (server) OneOf(troubles)(player);
        } else {
            OneOf(operations)(player);
        }
        // A stopped server returns with a chance of 1 in 4 per step, so an outage lasts about four
        // steps on average.
        if (!server && Draw(4) == 0) {
            serverSettings.runtimeKey = settings.runtimeKey;
            StartServer();
        }
        // Adds 0 to 2 × 1499 = 2998 ms. About a third of the steps add nothing, so several
        // operations can fall into the same moment.
        clock->now += std::chrono::milliseconds(Draw(3) * Draw(1500));
        callsInFrame = 0;
        Frame();
        std::ranges::for_each(players, [this](const Player& each) { CheckOwners(each); });
    }

    EndTroubles();
    Settle();
    // The condition also acts: each time it is tested, it replaces clients that were refused,
    // including those refused only while waiting.
    AdvanceUntil(
        [&] {
            for (Player& player : players)
                if (player.isRefused) Start(player);
            return std::ranges::all_of(players,
                                       [](const Player& player) { return player.cloud->IsConnectedToCloud(); });
        },
        11s, 500ms);  // a socket tries again after 10 s at most
    PressPlay();
    // Until the last call has ended. Matchmaking takes 5 s, and over HTTP its response may be 20 s late.
    for (int second = 0; second < 26; ++second) Advance(1s);
    // A task must end even if its client was destroyed, or the code awaiting it would hang. A
    // plain callback may be left out in that case, so a dropped one may have no end.
    for (const CallRef& call : calls)
        EXPECT_TRUE(call->ends == 1 || (call->isDropped && !call->isTask))
            << call->name << (call->isTask ? " as a task" : "") << " has ended " << call->ends << " times";
    calls.clear();
    PressPlay();  // the response to a late login may have changed the account
    for (Player& player : players) CheckEverythingWorks(player);
    // Clients are destroyed before the log is searched, so that messages written during their
    // destruction count as well.
    for (Player& player : players) Stop(player);
    EXPECT_EQ(CountInLog("Unhandled") + CountInLog("Leak"), 0u);
}

// Expects PressPlay to have brought the player back to the guest account and the server to answer
// normally. The room is removed and the lobbies are left again, so that the next player does not
// find them.
void RandomClientsTest::CheckEverythingWorks(Player& player) {
    CheckOwners(player);
    EXPECT_EQ(player.UserId(), player.guestId);
    EXPECT_EQ(Await(player.cloud->Worlds().FetchWorldsAsync()).size(), 1u);
    EXPECT_EQ(Await(player.cloud->Rooms().RefreshRegionsAsync()).size(), 1u);

    const RoomData room = Await(player.Rooms().CreateRoomAsync());
    Await(player.Rooms().FetchRoomsAsync());
    // Compares the serialized cache with the raw answer of the server, so a field that is lost or
    // changed on the way shows up. The room created above keeps the list from being empty.
    EXPECT_EQ(TessaryJson::SerializeObject(RoomFetchResponse{player.Rooms().CachedRooms()}),
              Ask(*player.cloud, "GET", "/rooms").Result);
    Await(player.Rooms().RemoveRoomAsync(room.UniqueId, room.Secret));

    for (const Session& session : player.Sessions()) {
        session->RefreshLobby(nullptr);
        Settle();  // before a lobby's room, which nobody has joined, ends
        // The refresh may find that the lobby has ended, and then there is nothing left to
        // compare.
        if (!session->IsDisposed()) {
            EXPECT_EQ(TessaryJson::SerializeObject(session->LobbyData()),
                      Ask(*player.cloud, "GET", LobbyPath(session->LobbyData().Id)).Result);
        }
        Advance(2s);
    }
    for (const Session& session : player.Sessions()) Await(session->LeaveLobbyAsync());
    EXPECT_TRUE(player.Sessions().empty());
    Await(player.Lobbies().FindLobbiesAsync());

    CloudStorage& storage = player.cloud->GameServices().CloudStorage();
    Await(storage.SaveObjectAsync({"mine", 1}, player.UserId()).GetTask());
    EXPECT_EQ(Await(storage.LoadObjectAsync<std::string>({"mine", 1}).GetTask()), player.UserId());
    KvStoreClient& store = player.cloud->GameServices().KvStoreService();
    store.Set("last", player.id);
    // Refers to the server's own list, not a copy, so the wait below sees the change arrive. The
    // server must not be restarted while it is in use.
    const std::vector<KvPair>& stored = server->Accounts().Find(player.UserId())->kv;
    AdvanceUntil([&] { return std::ranges::count(stored, KvPair{"last", player.id}) == 1; }, 11s);
    // Also covers what the random operations have left in the store: the client must agree with
    // the server on each stored key.
    for (const KvPair& pair : stored) EXPECT_EQ(store.Get(pair.Key), pair.Value);
}

TEST_P(RandomClientsTest, EveryCallEndsAndAllWorksAgainAfterTroubles) { Play(); }
INSTANTIATE_TEST_SUITE_P(Seeds, RandomClientsTest, testing::Range(0, SeedCount(3)));

}  // namespace
}  // namespace tessary
