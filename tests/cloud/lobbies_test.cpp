/*
 * Plays whole lobby visits through real client objects against the fixture's server and compares
 * answers, cached sessions, raised events and log lines. Calls return at once, as tasks or with
 * callbacks, so the order in which a test awaits, settles and advances the clock decides which
 * requests overlap. Behaviour scripted with server->Run has to be set up before the request it is
 * meant for. Events and console lines gather in two lists of the shared test class, and taking the
 * events empties theirs, so each expectation covers only the stretch since the last one. The last
 * test drops the scripts and lets seeded random players act at once, then compares each session
 * with the server's own view.
 */
#include <random>

#include "cloud/core/matchmaker_client.h"
#include "cloud/services/cloud_rooms.h"
#include "cloud/services/game_server_records.h"
#include "cloud/services/lobbies/lobbies_service.h"
#include "cloud/services/lobbies/lobby_session.h"
#include "tests/support/cloud_fixture.h"
#include "tests/support/seed_count.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using Op = FilterOperator;

// A session has to be passed to Watch before the action under test, since events raised earlier
// are not noted. Events of all watched sessions land in one list in the order raised, without a
// mark of which session they came from.
class LobbiesTest : public CloudFixture {
protected:
    using Session = LobbiesService::Session;
    using Events = std::vector<std::string>;

    /// A player who is past the throttle.
    struct Member {
        std::shared_ptr<CloudService> cloud;
        // Initialised from `cloud`, which works only because `cloud` is declared first; swapping
        // the two would read a pointer that is not yet set. The id is a copy, so it can still be
        // compared after the player has logged out.
        std::string id = cloud->AuthClient().UserId();
        LobbiesService* operator->() const { return &cloud->Rooms().LobbyService(); }
    };
    // Replaces the throttling settings with empty ones, so that requests can follow each other
    // without moving the clock. Tests about cooldowns and reconnects write Member{NewPlayer()}
    // instead and keep the settings the client came with.
    Member NewMember() {
        const Member member{NewPlayer()};
        member.cloud->RequestFactory().SetRequestThrottling({});
        return member;
    }

    LobbiesTest() {
        EngineConsole::SetSink([this](const ConsoleEntry& entry) { console.emplace_back(entry.text); });
    }
    // The sink captures `this`, so it has to go before the object does. This body runs before
    // `console` and the base fixture are destroyed, so a console line written during that teardown
    // does not reach a dead list.
    ~LobbiesTest() override { EngineConsole::SetSink({}); }

    /// Notes what the session raises.
    void Watch(LobbySession& session) {
        // Makes a listener that ignores its arguments, whatever their number, so one helper fits
        // events of different signatures. The name is kept as a pointer, which is fine for the
        // literals passed here but not for a temporary string.
        const auto note = [this](const char* name) { return [this, name](auto&&...) { events.push_back(name); }; };
        listening.Listen(session.OnPlayerJoined, note("joined"));
        listening.Listen(session.OnPlayerAttributesChanged, note("player"));
        listening.Listen(session.OnLobbyOwnerChanged, note("owner"));
        listening.Listen(session.OnLobbyAttributesChanged, note("lobby"));
        listening.Listen(session.OnLobbyUpdated, note("updated"));
        listening.Listen(session.OnLobbyDisposed, note("disposed"));
        // A departure is noted by its reason instead of a fixed name, which is why the expected
        // lists hold "left", "kicked" or "disconnected".
        listening.Listen(session.OnPlayerLeft, [this](auto&, auto&, const std::string& why) { events.push_back(why); });
        // One push makes one entry, with its texts joined: {"to", "all"} becomes "to+all", while
        // two separate pushes would make two entries.
        listening.Listen(session.OnMessageReceived,
                         [this](auto&, const MessagesReceived& push) { events.push_back(Join(push.Messages, "+")); });
    }
    // Settles first, so that pushes still under way are counted, then hands out the list and
    // leaves an empty one behind.
    Events TakeEvents() {
        Settle();
        return std::exchange(events, {});
    }
    // Waits for the task without rethrowing its failure. The result is empty both for a success
    // and for a failure of another type, so a test that expects a value also proves that the
    // failure is a RequestException.
    template <class T>
    std::optional<ErrorCode> RefusalOf(const Task<T>& task) {
        RunUntil([&] { return task.IsCompleted(); });
        const auto* refusal = dynamic_cast<const RequestException*>(task.Error().get());
        return refusal ? std::optional(refusal->ErrorCode) : std::nullopt;
    }

    Events events, console;
    // The last member, hence destroyed first, while `events`, which the listeners write to, still
    // exists.
    Subscriptions listening;
};

// WithAnd and WithOr open a group, later conditions go into the innermost open one, and End closes
// that one. So the End here closes the "or", and maxPlayers lands in the outer "and", which may
// stay open when the filter is written.
TEST_F(LobbiesTest, FiltersAreBuiltAsOneChain) {
    const LobbyFilter filter = LobbyFilter()
                                   .WithAnd()
                                   .WithRegion(Op::Any, {"eu", "us"})
                                   .WithOr()
                                   .WithIntAttribute(Op::GreaterThan, IntAttributeIndex::n2, 5)
                                   .WithIsPrivateLobby(Op::Equals, true)
                                   .End()
                                   .WithMaxPlayers(Op::LessOrEqualThan, 8);
    EXPECT_EQ(filter.ToString(), "region any  [eu, us] and (n2 >  5 or private =  True) and maxPlayers <=  8");
    // Groups and conditions share one shape: a group has a null key and its children as value, a
    // condition has a key and its operands. The operands form a list even when there is just one,
    // as in "value":[5].
    EXPECT_EQ(TessaryJson::SerializeObject(filter),
              R"({"op":"and","key":null,"value":[{"op":"any","key":"region","value":["eu","us"]},)"
              R"({"op":"or","key":null,"value":[{"op":">","key":"n2","value":[5]},)"
              R"({"op":"=","key":"private","value":[true]}]},{"op":"<=","key":"maxPlayers","value":[8]}]})");
    EXPECT_EQ(TessaryJson::SerializeObject(LobbyFilter()), R"({"op":null,"key":null,"value":null})");

    LobbyFilter single;
    // Without a group the filter holds a single condition, and the calls below show what is
    // refused from then on.
    single.WithTag(Op::Equals, {"a"});
    // A yes-or-no condition cannot be ordered. The filter is already full here, so getting
    // ArgumentException and not InvalidOperationException shows that the operator is checked
    // before the state.
    EXPECT_THROW(single.WithIsPrivateLobby(Op::GreaterThan, true), ArgumentException);
    EXPECT_THROW(single.WithTag(Op::Equals, {"b"}), InvalidOperationException);
    EXPECT_THROW(single.WithAnd(), InvalidOperationException);
    EXPECT_THROW(single.End(), InvalidOperationException);
    // A group has to hold something before it can be closed.
    EXPECT_THROW(LobbyFilter().WithOr().End(), InvalidOperationException);
    // The four refused calls on this filter have left it as it was.
    EXPECT_EQ(single.ToString(), "tag =  a");
}

TEST_F(LobbiesTest, AttributesMergeByKey) {
    // The merge changes both lists. In the first row b is known to the target, so its value
    // becomes 3 and it is taken out of the incoming list, while c is new, is appended and stays
    // there. In the second row b comes twice: the first value, 3, wins, and neither entry remains.
    const CloudAttributes cases[][4] = {
        // target, incoming, and the two afterwards
        {{{"a", 1}, {"b", 2}}, {{"b", 3}, {"c", 4}}, {{"a", 1}, {"b", 3}, {"c", 4}}, {{"c", 4}}},
        {{{"b", 2}}, {{"b", 3}, {"b", 5}}, {{"b", 3}}, {}}};
    for (const auto& row : cases) {
        CloudAttributes target = row[0], incoming = row[1];
        MergeAttributesWith(target, incoming);
        EXPECT_EQ(incoming, row[3]);
        // Merging a list with itself must change nothing, although the merge shortens its second
        // argument. The comparison comes after this call and so covers both merges.
        MergeAttributesWith(target, target);
        EXPECT_EQ(target, row[2]);
    }
    // Asking for the wrong type gives 0 or "" and one console line, whereas an attribute without a
    // value gives nullopt and none. Hence three calls and two lines.
    EXPECT_EQ(CloudAttribute("k", "text").GetLongValue(), 0);
    EXPECT_EQ(CloudAttribute("k", 7).GetStringValue(), "");
    EXPECT_EQ(CloudAttribute().GetStringValue(), std::nullopt);
    EXPECT_THAT(console, ElementsAre("Invalid Cast: Attribute k is not a long value.",
                                     "Invalid Cast: Attribute k is not a string value."));
}

/// Client and local server use the same records, so a misspelt member would go unnoticed elsewhere.
TEST_F(LobbiesTest, RecordsHaveTheirNamesOnTheWire) {
    const auto text = [](const auto& record) { return TessaryJson::SerializeObject(record); };
    // Most records are built by default, so a row also fixes how an unset member is written: "tag"
    // is null in a LobbyCreationRequest but "" in LobbyData. Tags, Sort, KvStoreState and Players
    // get one entry each, as an empty list would not show the names inside it.
    const std::pair<std::string, const char*> cases[] = {
        {text(CloudAttribute("k", 7, IntAttributeIndex::n2, IntAggregator::Sum)),
         R"({"key":"k","val":7,"pub":null,"idx":"n2","aggr":"sum"})"},
        {text(LobbyData()),
         R"({"id":"","name":"","region":"","tag":"","max_players":0,"closed":false,"unlisted":false,)"
         R"("private":false,"owner_id":"","sim_slug":"","room_id":0,"players":[],"attributes":[]})"},
        {text(LobbyStats{{.Tags = {{}}}}), R"({"players":{"online":0,"in_lobbies":0,"in_rooms":0,"regions":[],)"
                                           R"("tags":[{"in_lobbies":0,"in_rooms":0,"filter":""}]}})"},
        {text(LobbyCreationRequest()), R"({"tag":null,"name":null,"max_players":0,"unlisted":false,"secret":null,)"
                                       R"("region":null,"sim_slug":null,"lobby_attr":null,"player_attr":null})"},
        {text(FindLobbyRequest{.find = {.Sort = {{{SortOptions::numPlayers, true}}}}}),
         R"({"tag":null,"max_players":0,"region":null,"sim_slug":null,"filters":null,)"
         R"("sort":[{"key":"numPlayers","desc":true}],"lobby_attr":null,"player_attr":null})"},
        {text(FetchLobbiesRequest()), R"({"filters":null,"limit":10,"public_only":true,"sort":null})"},
        {text(JoinLobbyRequest()), R"({"secret":null,"attributes":null})"},
        {text(StatsRequest()), R"({"tags":null,"regions":null})"},
        {text(SendMessageRequest()), R"({"messages":[],"targets":null})"},
        {text(SetAttributesRequest()), R"({"attributes":[]})"},
        {text(MessagesReceived()), R"({"lobby_id":"","player_id":"","time":0,"messages":[]})"},
        {text(PlayerJoinedPayload()), R"({"lobby_id":"","player":{"id":"","username":"","attributes":[]}})"},
        {text(PlayerLeftPayload()), R"({"lobby_id":"","player_id":"","reason":""})"},
        {text(PlayerAttributesChangedPayload()), R"({"lobby_id":"","player_id":"","attributes":[]})"},
        {text(OwnerChangedPayload()), R"({"lobby_id":"","player_id":""})"},
        {text(LobbyAttributesChangedPayload()), R"({"lobby_id":"","attributes":[]})"},
        {text(PlayCallbackResponse()),
         R"({"lobby_id":"","room":{"room_id":0,"unique_id":0,"host":{"ip":"","port":0,"region":"","rs_version":""},)"
         R"("max_players":0,"connected_players":0,"kv":{},"tags":[],"sim_slug":"","secret":"","created_at":""}})"},
        {text(LoginResponse{.KvStoreState = {{"k", "v"}}}),
         R"({"session_token":"","user_id":"","kv":[{"key":"k","value":"v"}],"lobbies":[]})"},
        {text(MatchResponse{.Players = {{}}}),
         R"({"match_id":"","players":[{"user_id":"","team":"","score":0,"payload":""}],"error":""})"},
        {text(OptionalGameServerData()), R"({"gameserver":null})"},
        {text(GameServerMatchOptions()), R"({"max_players":0,"region":null,"size":null,"slug":null,"tag":null})"},
        {text(RequestMeta{.resumeId = "r"}), R"({"id":0,"method":"","path":"","resume_id":"r"})"},
        {text(ResponseMeta()), R"({"id":0,"requestId":"","code":0,"ts":0,"resume_id":""})"},
        {text(WorldData()), R"({"id":0,"name":"","host":{"ip":"","udp_port":0,"sig_url":"","sig_port":0,"web_port":0,)"
                            R"("region":""},"tags":[],"region":""})"}};
    for (const auto& [written, expected] : cases) EXPECT_EQ(written, expected);
}

TEST_F(LobbiesTest, ASessionFollowsTheLifeOfItsLobby) {
    const Member anna = NewMember(), bert = NewMember(), cleo = NewMember();
    const Session ofAnna = Await(anna->CreateLobbyAsync({.Name = "Meadow", .MaxPlayers = 4}));
    const Session elsewhere = Await(bert->CreateLobbyAsync({.Unlisted = true}));
    // The search leaves out the unlisted lobby, so its first hit is Meadow. The other session is
    // watched as well, to show that events of one lobby do not turn up in another.
    const Session ofBert = Await(bert->JoinLobbyAsync(Await(bert->FindLobbiesAsync()).at(0)));
    Watch(*ofBert);
    Watch(*elsewhere);
    EXPECT_FALSE(ofBert->LobbyOwnerActions());
    EXPECT_THAT(bert->GetLobbySessions(), ElementsAre(elsewhere, ofBert));

    const Session ofCleo = Await(cleo->JoinLobbyAsync(ofAnna->LobbyData(), CloudAttributes{{"hat", "red"}}));
    // The particular event comes first and "updated" follows it, once per change.
    EXPECT_THAT(TakeEvents(), ElementsAre("joined", "updated"));
    Await(ofCleo->AddOrUpdateMyAttributesAsync({{"level", 3}, {"hat", "blue"}}));
    Await(ofAnna->LobbyOwnerActions()->AddOrUpdateLobbyAttributesAsync({{"map", "hills"}}));
    EXPECT_THAT(TakeEvents(), ElementsAre("player", "updated", "lobby", "updated"));
    // Players stand in the order they joined, so index 2 is cleo. Her hat keeps its place and only
    // changes its value, while the new level goes to the end.
    EXPECT_EQ(ofBert->LobbyData().Players().at(2).Attributes(), (CloudAttributes{{"hat", "blue"}, {"level", 3}}));
    EXPECT_EQ(ofCleo->MyPlayer()->GetAttribute("level")->GetLongValue(), 3);
    EXPECT_EQ(ofAnna->LobbyData().Attributes(), (CloudAttributes{{"map", "hills"}}));

    Await(ofAnna->SendMessageAsync({"to", "all"}));
    Await(ofAnna->SendMessageAsync({"psst"}, std::vector{*ofCleo->MyPlayer()}));
    Await(ofBert->SendMessageAsync({"my own"}));
    // Of the three messages bert gets one: "psst" was addressed to cleo alone, and his own is not
    // sent back to him.
    EXPECT_THAT(TakeEvents(), ElementsAre("to+all"));

    EXPECT_TRUE(Await(ofAnna->LeaveLobbyAsync()));
    // The owner's departure makes two changes, first the player leaving and then the new owner,
    // each with its own "updated". Ownership goes to bert, who joined before cleo.
    EXPECT_THAT(TakeEvents(), ElementsAre("left", "updated", "owner", "updated"));
    EXPECT_EQ(ofCleo->OwnerPlayer().UserId, bert.id);
    // The callback form refuses an ended session by throwing from the call itself, while the task
    // form below carries the refusal in the task.
    EXPECT_THROW(ofAnna->SendMessage({}, nullptr), RequestException);
    EXPECT_EQ(RefusalOf(ofAnna->LeaveLobbyAsync()), ErrorCode::Unknown);
    EXPECT_THAT(anna->GetLobbySessions(), IsEmpty());

    // The push comes before the answer, and replaces the owner actions that wait for it.
    Watch(*ofCleo);
    EXPECT_TRUE(Await(ofBert->LobbyOwnerActions()->KickPlayerAsync(*ofCleo->MyPlayer())));
    // Cleo's own session gives "disposed", "kicked" and "updated", bert's gives "kicked" and
    // "updated". They belong to two clients, whose order against each other is not fixed, so the
    // five are compared without order.
    EXPECT_THAT(TakeEvents(), testing::UnorderedElementsAre("disposed", "kicked", "updated", "kicked", "updated"));
    // The creation is still under way when bert logs out. Its task must complete nonetheless, with
    // a session that has already ended. That session is not watched, so the two "disposed" below
    // belong to his Meadow session and the unlisted one.
    const Task<Session> late = bert->CreateLobbyAsync({});
    bert.cloud->AuthClient().Logout();
    EXPECT_TRUE(Await(late)->IsDisposed());
    EXPECT_THAT(TakeEvents(), ElementsAre("disposed", "disposed"));
    EXPECT_EQ(CountInLog("Warning") + CountInLog("Error"), 0u) << LogText();
}

TEST_F(LobbiesTest, ARefreshRemovesEndedSessions) {
    const Member anna = NewMember(), bert = NewMember();
    const Session ofAnna = Await(anna->CreateLobbyAsync({}));
    const std::string id = ofAnna->LobbyData().Id;
    // The lobby exists, but bert is no member of it, which is answered with null and not with an
    // error.
    EXPECT_EQ(Await(bert->GetActiveLobbySessionForLobbyId(id)), nullptr);

    const Session first = Await(bert->JoinLobbyAsync(ofAnna->LobbyData()));
    Await(first->RefreshLobbyAsync());
    // After a refresh the service lists a session other than `first`, or this pointer could not
    // expire while `first` is held. It is weak so that the test does not keep that session alive
    // itself.
    const std::weak_ptr<LobbySession> unheld = bert->GetLobbySessions().at(0);
    Await(first->RefreshLobbyAsync());
    const Session newest = Await(bert->GetActiveLobbySessionForLobbyId(id));
    // The next refresh brought yet another session, and the one nobody held is gone. `first` is
    // still held here and goes on receiving events, as the kick below shows.
    EXPECT_TRUE(unheld.expired());
    EXPECT_NE(newest, first);

    Watch(*first);
    Watch(*newest);
    Await(ofAnna->LobbyOwnerActions()->KickPlayerAsync(*first->MyPlayer()));
    // Both sessions hear of the kick. Each one raises its three events together, beginning with
    // "disposed", before the other one starts.
    EXPECT_THAT(TakeEvents(), ElementsAre("disposed", "kicked", "updated", "disposed", "kicked", "updated"));

    // To be refused as no member is as good as to have left.
    for (const char* code : {"ERR_LOBBY_ACTION_NOT_ALLOWED", "ERR_LOBBY_NOT_FOUND"}) {
        const Session session = Await(anna->CreateLobbyAsync({}));
        // Adds a second session for the same lobby, so the leave has to end them both. Only the
        // lobby created at the start remains afterwards, hence a size of 1.
        Await(session->RefreshLobbyAsync());
        server->Run({.method = "DELETE", .path = "/lobbies", .status = 403, .errorCode = code});
        EXPECT_TRUE(Call<bool>([&](auto done) { session->LeaveLobby(done); }).Result);
        EXPECT_THAT(anna->GetLobbySessions(), SizeIs(1));
    }
    server->Run({.path = "/lobbies", .status = 404, .errorCode = "ERR_LOBBY_NOT_FOUND"});
    // An unknown lobby makes the refresh fail, unlike the leave above, but it ends the sessions
    // for that lobby just the same.
    EXPECT_EQ(RefusalOf(ofAnna->RefreshLobbyAsync()), ErrorCode::LobbyNotFound);
    EXPECT_THAT(anna->GetLobbySessions(), IsEmpty());
    EXPECT_EQ(CountInLog("ResourceLeak"), 0u);
}

TEST_F(LobbiesTest, RefreshesDuringTheCooldownShareTheNextResponse) {
    // Anna keeps her throttling, which is the subject here; bert is only needed as a second
    // player.
    const Member anna{NewPlayer()}, bert = NewMember();
    const Session ofAnna = Await(anna->CreateLobbyAsync({}));
    const std::string id = ofAnna->LobbyData().Id;
    // Starts the cooldown, at a time when anna is alone in the lobby. A later answer can be told
    // from this one by its two players.
    Await(ofAnna->RefreshLobbyAsync());
    Await(bert->JoinLobbyAsync({.Id = id}));
    Settle();

    const auto second = ofAnna->RefreshLobbyAsync();
    // Moves the clock only, without running the client, so that the second refresh is due but
    // still waiting when the third one is asked for.
    clock->now += 1100ms;
    const Task<LobbyData> third = anna->RefreshLobbyAsync(id);  // must not push the second into another cooldown
    EXPECT_THAT(Await(third).Players(), SizeIs(2));
    Await(second);
    EXPECT_THAT(ofAnna->LobbyData().Players(), SizeIs(2));

    Await(ofAnna->LeaveLobbyAsync());
    // The lobby lives on with bert in it and can still be fetched, but the answer must not give
    // anna a session for a lobby she has left.
    const Task<Session> revived = anna->GetActiveLobbySessionForLobbyId(id);
    Advance(1100ms);
    EXPECT_EQ(Await(revived), nullptr);

    // This refresh falls into the cooldown again. Disposing the service has to cancel it, as its
    // task would otherwise stay open for good.
    const Task<LobbyData> waiting = anna->RefreshLobbyAsync(id);
    anna->Dispose();
    EXPECT_THROW(Await(waiting), OperationCanceledException);
}

TEST_F(LobbiesTest, ALateRefreshDoesNotUndoALeave) {
    const Member anna = NewMember();
    const Session session = Await(anna->CreateLobbyAsync({}));
    server->Run({.method = "GET", .path = "/lobbies", .delayMs = 3000});
    const Task<LobbyData> late = anna->RefreshLobbyAsync(session->LobbyData().Id);
    // Lets the refresh reach the server before the leave is sent. Without it the answer might
    // already be one from after the leave, and the test would show nothing.
    Settle();
    Await(session->LeaveLobbyAsync());
    Advance(3s);
    // The late answer still completes its task, with anna as the one player it was written for,
    // but it brings no session back.
    EXPECT_THAT(Await(late).Players(), SizeIs(1));
    EXPECT_THAT(anna->GetLobbySessions(), IsEmpty());
}

TEST_F(LobbiesTest, AnIdOfDotsCannotChangeThePath) {
    const Member anna = NewMember();
    const Session session = Await(anna->CreateLobbyAsync({}));
    // URL rules drop such segments: "/lobbies/../players" would turn into "/players" and address
    // something else. Refusals are therefore expected for the id of a lobby and for that of a
    // player.
    for (const char* id : {".", ".."}) {
        EXPECT_TRUE(RefusalOf(anna->RefreshLobbyAsync(id)));
        EXPECT_TRUE(RefusalOf(anna->JoinLobbyAsync({.Id = id})));
        EXPECT_TRUE(RefusalOf(session->LobbyOwnerActions()->KickPlayerAsync({id})));
    }
    // Nothing was sent at all. The creation above does not count, since it goes to "/lobbies"
    // without a slash at the end.
    EXPECT_THAT(Requests("/lobbies/"), IsEmpty());
}

TEST_F(LobbiesTest, AnIdleMemberKeepsTheirPlaceOverReconnects) {
    // Both keep their throttling, so that reconnecting meets a cooldown.
    const Member anna{NewPlayer()}, bert{NewPlayer()};
    const Session ofAnna = Await(anna->CreateLobbyAsync({}));
    const Session ofBert = Await(bert->JoinLobbyAsync(ofAnna->LobbyData()));
    Watch(*ofBert);
    Advance(2s);
    // The first new sockets end before they are answered, and the second ones open within the cooldown.
    server->Run({.path = "/analytics", .times = 2, .drop = true});
    server->Run({.abort = true});
    // The first two pauses, 1051 + 49 = 1100 ms, leave room for the reconnects. The 61 seconds
    // then exceed the time after which an absent member is removed, which the next test puts
    // between 58 and 60 seconds.
    for (const TimeSpan pause : {1051ms, 49ms, 61'000ms}) Advance(pause);
    Await(ofAnna->SendMessageAsync({"still there"}));
    // The message is the only event, so neither player was taken for gone in between.
    EXPECT_THAT(TakeEvents(), ElementsAre("still there"));
}

TEST_F(LobbiesTest, AnAbsentMemberLosesTheirPlace) {
    const Member anna = NewMember(), bert = NewMember();
    const std::string id = Await(anna->CreateLobbyAsync({}))->LobbyData().Id;
    const Session ofBert = Await(bert->JoinLobbyAsync({.Id = id}));
    // Copied before the logout, so that anna can come back as the same player.
    const SessionToken token = anna.cloud->AuthClient().SessionToken();
    anna.cloud->AuthClient().Logout();
    // Logging out is not leaving: the login names the lobby she is still in, and she still owns
    // it.
    EXPECT_THAT(Await(anna.cloud->AuthClient().LoginWithToken(token)).LobbyIds, ElementsAre(id));
    EXPECT_TRUE(Await(anna->GetActiveLobbySessionForLobbyId(id))->LobbyOwnerActions());

    Watch(*ofBert);
    // Anna disappears without a word to the server. Her place is kept for at least 58 seconds and
    // is gone after 60, and ownership then passes on as in an ordinary leave, only with another
    // reason.
    anna.cloud->Dispose();
    Advance(58s);
    EXPECT_THAT(TakeEvents(), IsEmpty());
    Advance(2s);
    EXPECT_THAT(TakeEvents(), ElementsAre("disconnected", "updated", "owner", "updated"));
}

TEST_F(LobbiesTest, SearchesFilterAndSort) {
    const Member anna = NewMember(), bert = NewMember();
    const auto skill = [](int64_t value, IntAggregator how) {
        return CloudAttributes{{"skill", value, IntAttributeIndex::n1, how}};
    };
    const CloudAttribute map("map", "hills", StringAttributeIndex::s1, StringAggregator::None);
    const auto sum = IntAggregator::Sum, avg = IntAggregator::Avg;
    // Bert joins below, which fills both places and makes the sum 10 + 30 = 40.
    const Session a = Await(anna->CreateLobbyAsync({.Name = "a", .MaxPlayers = 2, .PlayerAttributes = skill(10, sum)}));
    // Averages to (10 + 30) / 2 = 20 once bert has joined. MaxPlayers stays 0, which counts as no
    // limit: the lobby has free slots and sorts above one with 2 places.
    const Session b = Await(anna->CreateLobbyAsync({.Name = "b", .Tag = "x", .PlayerAttributes = skill(10, avg)}));
    Await(anna->CreateLobbyAsync({.Name = "c", .Tag = "y", .Secret = "s", .LobbyAttributes = CloudAttributes{map}}));
    Await(bert->CreateLobbyAsync({.Name = "d", .Unlisted = true}));
    Await(bert->JoinLobbyAsync(a->LobbyData(), skill(30, sum)));
    Await(bert->JoinLobbyAsync(b->LobbyData(), skill(30, avg)));

    const auto with = [](std::vector<LobbyFilter> filters) { return FindLobbyOptions{.LobbyFilters = filters}; };
    const auto sorted = [](std::vector<LobbySortOption> sort) { return FindLobbyOptions{.Sort = sort}; };
    using F = LobbyFilter;
    // Hits are the lobby names joined in the order found, so order is tested too. The unlisted d
    // never shows, the private c does. Several filters must all hold: tags x and y give b and c,
    // and "not private" leaves b. Between includes its bounds, as x lies within a to x. A fourth
    // filter is dropped, or the region would have excluded all three. In the last row a and b tie
    // with 2 players, and the place limit decides.
    const std::pair<FindLobbyOptions, const char*> cases[] = {
        {{}, "abc"},
        {{.Limit = 2}, "ab"},
        {with({F().WithTag(Op::Any, {"x", "y"}), F().WithIsPrivateLobby(Op::NotEquals, true)}), "b"},
        {with({F().WithAvailableSlots(Op::GreaterThan, 0)}), "bc"},
        {with({F().WithIntAttribute(Op::GreaterOrEqualThan, IntAttributeIndex::n1, 40)}), "a"},
        {with({F().WithIntAttribute(Op::LessThan, IntAttributeIndex::n1, 21)}), "b"},
        {with({F().WithOr()
                   .WithMaxPlayers(Op::Equals, 2)
                   .WithStringAttribute(Op::Equals, StringAttributeIndex::s1, "hills")}),
         "ac"},
        {with({F().WithTag(Op::Between, {"a", "x"})}), "b"},
        {with({F(), F(), F(), F().WithRegion(Op::Equals, {"eu"})}), "abc"},
        {sorted({{SortOptions::createdAt, true}}), "cba"},
        {sorted({{SortOptions::numPlayers, true}, {SortOptions::maxPlayers, true}}), "bac"}};
    for (const auto& [options, expected] : cases) {
        std::string names;
        for (const LobbyData& lobby : Await(bert->FindLobbiesAsync(options))) names += lobby.Name;
        EXPECT_EQ(names, expected) << Requests("/lobbies/search").back().body;
    }
    EXPECT_THAT(console, ElementsAre("Maximum amount of Lobby Filters are three. Additional Filters will be ignored."));
    // Between needs two bounds, so a single one is refused.
    EXPECT_EQ(RefusalOf(bert->FindLobbiesAsync(with({F().WithNumPlayers(Op::Between, 1)}))),
              ErrorCode::LobbyInvalidFilter);

    const Member cleo = NewMember();
    EXPECT_EQ(Await(cleo->FindOrCreateLobbyAsync({}, {}))->LobbyData().Name, "b");            // the first is full
    EXPECT_TRUE(Await(cleo->FindOrCreateLobbyAsync({}, {.Tag = "y"}))->LobbyOwnerActions());  // that one is private
    // Three players are online and all three are in lobbies; someone in several lobbies counts
    // once. Tag y counts two, anna in c and cleo in the lobby she has just made.
    EXPECT_EQ(Await(cleo->FetchLobbyStatsAsync(Events{"y"}, Events{"eu"})).PlayersStats,
              (LobbyPlayerStats{3, 3, 0, {{0, 0, "eu"}}, {{2, 0, "y"}}}));

    const size_t before = Requests("/lobbies/search").size();
    // The second search is asked for while the first still waits and shares its request. Both get
    // the answer for a limit of 1, although the second asked for 2.
    for (const int32_t limit : {1, 2})
        cleo->FindLobbies([&](const auto& found) { events.push_back(ToText(found.Result.size())); }, {.Limit = limit});
    EXPECT_THAT(TakeEvents(), ElementsAre("1", "1"));
    EXPECT_THAT(Requests("/lobbies/search"), SizeIs(before + 1));
}

TEST_F(LobbiesTest, TheServerEnforcesEachPlayersPermissions) {
    const Member owner = NewMember(), guest = NewMember(), stranger = NewMember();
    const CloudAttributes attributes{{"shown", 1}, {"hidden", 2, /*isPublic*/ false}};
    const Session session = Await(owner->CreateLobbyAsync({.Name = "n",
                                                           .MaxPlayers = 2,
                                                           .Secret = "hush",
                                                           .LobbyAttributes = attributes,
                                                           .PlayerAttributes = attributes}));
    const std::string id = session->LobbyData().Id, lobby = LobbyPath(id), ownerPath = LobbyPlayerPath(id, owner.id);
    // Takes the second of two places. The lobby is now full, which the rows below rely on.
    Await(guest->JoinLobbyAsync(session->LobbyData(), {}, "hush"));
    // Brings the owner to three lobbies, so that the next creation is refused with LobbyLimit.
    for (int i = 0; i < 2; ++i) Await(owner->CreateLobbyAsync({}));
    const auto attribute = [](std::string members) { return R"({"attributes":[{"key":"k",)" + members + "}]}"; };

    const auto no = ErrorCode::LobbyActionNotAllowed;
    // These requests are written by hand and so pass by the checks of the client. The first two
    // rows also fix an order: without the secret the full lobby answers LobbyInvalidSecret, and
    // LobbyFull shows only to those who know it. The long message holds 200'000 escaped line
    // breaks of two characters each, 400'000 in the body.
    const std::tuple<Member, const char*, std::string, std::string, ErrorCode> cases[] = {
        {stranger, "POST", lobby + "/players", "", ErrorCode::LobbyInvalidSecret},
        {stranger, "POST", lobby + "/players", R"({"secret":"hush"})", ErrorCode::LobbyFull},
        {stranger, "POST", lobby + "/messages", "", no},
        {stranger, "DELETE", LobbyPlayerPath(id, stranger.id), "", no},
        {guest, "DELETE", ownerPath, "", no},
        {guest, "PATCH", ownerPath + "/attrs", "", no},
        {guest, "PATCH", lobby + "/attrs", "", no},
        {guest, "POST", lobby + "/play", "", no},
        {guest, "GET", "/lobbies/none", "", ErrorCode::LobbyNotFound},
        {guest, "POST", "/lobbies", R"({"name":"n"})", ErrorCode::LobbyNameAlreadyExists},
        {guest, "POST", "/lobbies", R"({"name":")" + std::string(64, 'n') + "\"}", ErrorCode::LobbyNameTooLong},
        {guest, "POST", "/lobbies", R"({"tag":"0123456789abcdef"})", ErrorCode::LobbyTagTooLong},
        {guest, "POST", "/lobbies/match", R"({"region":"eu"})", ErrorCode::LobbyRegionNotFound},
        {guest, "POST", "/lobbies/search", R"({"filters":[{"op":"<","key":"tag","value":[]}]})",
         ErrorCode::LobbyInvalidFilter},
        {guest, "POST", lobby + "/messages", R"({"messages":[")" + Join(Events(200'000, "\\n"), "") + "\"]}",
         ErrorCode::Unknown},
        {owner, "POST", "/lobbies", "", ErrorCode::LobbyLimit},
        {owner, "PATCH", lobby + "/attrs", attribute(R"("val":"text","idx":"n1")"), ErrorCode::LobbyInvalidAttribute},
        {owner, "PATCH", ownerPath + "/attrs", attribute(R"("val":")" + std::string(250, 'v') + '"'),
         ErrorCode::LobbyAttributeSizeLimit}};
    for (const auto& [who, method, path, body, code] : cases) {
        const TextResponse response = Ask(*who.cloud, method, path, body);
        // Ends the test on an unexpected success, since the next check dereferences the failure.
        ASSERT_FALSE(response.IsSuccess()) << method << path;
        EXPECT_EQ(response.FailureAs<RequestException>()->ErrorCode, code) << method << path;
    }

    Await(session->LobbyOwnerActions()->StartGameSessionAsync());
    EXPECT_EQ(Requests(lobby + "/play").back().body, R"({"max_players":2,"unlist_lobby":true,"close_lobby":false})");
    // The same lobby as seen by its owner, a member and an outsider. The room secret goes to the
    // owner alone, a member gets the room without it, and an outsider gets no room and only the
    // public attributes.
    const LobbyData own = Await(owner->RefreshLobbyAsync(id)), inside = Await(guest->RefreshLobbyAsync(id)),
                    outside = Await(stranger->RefreshLobbyAsync(id));
    EXPECT_NE(own.RoomData.value().Secret, "");
    EXPECT_EQ(inside.RoomData.value().Secret, "");
    // The token is the guest's own, so each member enters the room under their own login.
    EXPECT_EQ(inside.RoomData->AuthToken, guest.cloud->AuthClient().SessionToken().Serialize());
    EXPECT_EQ(inside.Players()[0].Attributes(), attributes);
    EXPECT_EQ(outside.RoomData, std::nullopt);
    EXPECT_THAT(outside.Attributes(), ElementsAre(attributes[0]));
    EXPECT_THAT(outside.Players()[0].Attributes(), ElementsAre(attributes[0]));

    Await(session->LobbyOwnerActions()->StartGameSessionAsync({}, /*unlistLobby*/ true, /*closeLobby*/ true));
    // The secret is right and the lobby is full as well, so this answer shows that being closed is
    // checked before the number of players.
    EXPECT_EQ(RefusalOf(stranger->JoinLobbyAsync(session->LobbyData(), {}, "hush")), no);
    // The question mark has to be sent as part of the id. If it started a query, the lobby would
    // be found.
    EXPECT_EQ(RefusalOf(stranger->RefreshLobbyAsync(id + "?")), ErrorCode::LobbyNotFound);
    EXPECT_EQ(CountInLog("hush"), 0u);
}

TEST_F(LobbiesTest, UnreadableResponsesAreLoggedWithoutSecrets) {
    const Member anna = NewMember();
    const Session session = Await(anna->CreateLobbyAsync({}));
    Watch(*session);
    const std::pair<const char*, const char*> pushes[] = {
        {"/lobbies/messages", "MessagesReceived"},      {"/lobbies/player/join", "PlayerJoinedPayload"},
        {"/lobbies/player/leave", "PlayerLeftPayload"}, {"/lobbies/players/attrs", "PlayerAttributesChangedPayload"},
        {"/lobbies/owner", "OwnerChangedPayload"},      {"/lobbies/attrs", "LobbyAttributesChangedPayload"}};
    for (const auto& [path, record] : pushes) {
        // Valid JSON, but a list where a record is expected. It is logged once, under the name of
        // the record, and raises no event.
        server->Push(anna.id, path, "[1]");
        Settle();
        EXPECT_EQ(CountInLog(Format("Request={0} Response=[1]", record)), 1u) << path;
    }
    // These are readable but speak of a player who is not in the lobby, and have to be ignored.
    for (const char* path : {"/lobbies/player/leave", "/lobbies/players/attrs", "/lobbies/owner"})
        server->Push(anna.id, path, R"({"player_id":"nobody","lobby_id":")" + session->LobbyData().Id + "\"}");
    const std::string damaged = R"({"room":{"secret":"hush","room_id":"x"}})";
    server->Push(anna.id, "/lobbies/play", damaged);
    // Three times, for the refresh, the search and the creation below. The task forms throw, while
    // the callback form hands over an empty result.
    server->Run({.path = "/lobbies", .times = 3, .body = damaged});
    EXPECT_THROW(Await(session->RefreshLobbyAsync()), ResponseDeserializationException);
    EXPECT_THROW(Await(anna->FindLobbiesAsync()), ResponseDeserializationException);
    EXPECT_FALSE(Call<Session>([&](auto done) { anna->CreateLobby({}, done); }).Result);
    EXPECT_THAT(TakeEvents(), IsEmpty());
    // This line gives the exception where the ones above give the response, because this response
    // contains the room secret.
    EXPECT_EQ(CountInLog("Request=PlayCallbackResponse exception="), 1u);
    EXPECT_EQ(CountInLog("hush"), 0u);

    // A lobby that does not list the caller among its players gives a session that has ended from
    // the start.
    server->Run({.path = "/lobbies", .body = R"({"id":"without me"})"});
    EXPECT_TRUE(Await(anna->CreateLobbyAsync({}))->IsDisposed());
}

TEST_F(LobbiesTest, AListenerMayThrowLogOutOrDestroyTheService) {
    const Member owner = NewMember();
    const Session ofOwner = Await(owner->CreateLobbyAsync({}));
    // The listener throws in pass 0, logs out in pass 1 and destroys the client in pass 2.
    for (int harm = 0; harm < 3; ++harm) {
        auto cloud = NewClient(/*autoLoginAsGuest*/ true, Format("harm {0}", harm));
        RunUntil([&] { return cloud->IsLoggedIn(); });
        Session session = Await(cloud->Rooms().LobbyService().JoinLobbyAsync(ofOwner->LobbyData()));
        Settle();
        // Copied beforehand, as the listener lets go of the session while the kick is being
        // handled.
        const Player player = *session->MyPlayer();
        // Registered before Watch, so the harm is done before the later listeners have their turn.
        // It refers to locals of this pass, so the event has to be raised before the pass ends;
        // TakeEvents below settles for that.
        listening.Listen(session->OnLobbyDisposed, [&](LobbySession&) {
            session = nullptr;
            if (harm == 0) throw InvalidOperationException("of the game");
            if (harm == 1) {
                cloud->AuthClient().Logout();
            } else {
                cloud.reset();
            }
        });
        Watch(*session);
        Await(ofOwner->LobbyOwnerActions()->KickPlayerAsync(player));
        // The events after "disposed" must still come, whatever the listener did. Whether
        // "disposed" itself is noted is left open.
        EXPECT_THAT(TakeEvents(), testing::IsSupersetOf({"kicked", "updated"}));
    }

    // A session outlives its service, but is of no use then.
    auto service = std::make_unique<LobbiesService>(owner.cloud->Credentials());
    const Session orphan = Await(service->GetActiveLobbySessionForLobbyId(ofOwner->LobbyData().Id));
    // Still under way when the service is destroyed, and therefore cancelled. A request made
    // afterwards is refused with a RequestException instead.
    const auto dropped = orphan->RefreshLobbyAsync();
    service = nullptr;
    EXPECT_TRUE(orphan->IsDisposed());
    EXPECT_THROW(Await(dropped), OperationCanceledException);
    EXPECT_THROW(Await(orphan->RefreshLobbyAsync()), RequestException);
    EXPECT_EQ(CountInLog("ResourceLeak"), 0u);
}

/// Whatever the players do at once, and whatever garbage one of them sends, each session ends up as the server's lobby.
class RandomLobbiesTest : public LobbiesTest, public testing::WithParamInterface<int> {};
// The parameter is the seed, so a failing case can be repeated with the same choices.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomLobbiesTest, testing::Range(0, SeedCount(3)));

TEST_P(RandomLobbiesTest, AllVisitsEndInAgreement) {
    // The vandal is not in the list, so the random picks never choose it and its own sessions are
    // not compared at the end.
    const Member members[] = {NewMember(), NewMember(), NewMember(), NewMember()}, vandal = NewMember();
    std::mt19937 random(GetParam());
    // The list must not be empty, or this would divide by zero. Plain remainders of mt19937 give
    // the same choices with each standard library, which the standard distributions do not
    // promise.
    const auto any = [&](const auto& list) { return list[random() % std::size(list)]; };
    for (int step = 0; step < 60; ++step) {
        const Member member = any(members);
        // Three keys make the players' changes collide often. Braces are evaluated from left to
        // right, so key and value are drawn in a fixed order.
        const CloudAttributes change{{ToText(random() % 3), static_cast<int64_t>(random() % 100)}};
        const std::vector<Session> sessions = member->GetLobbySessions();
        const Session session = sessions.empty() ? nullptr : any(sessions);
        const auto actions = session ? session->LobbyOwnerActions() : nullptr;
        // A player without a session always looks for a lobby. The others draw from eight deeds,
        // and two of these, 0 and 1, do the same.
        const auto deed = session ? random() % 8 : 0;
        if (deed < 2) member->FindOrCreateLobby({}, {.Tag = ToText(random() % 2), .PlayerAttributes = change}, nullptr);
        if (deed == 2) session->LeaveLobby(nullptr);
        if (deed == 3) session->RefreshLobby(nullptr);
        if (deed == 4) session->AddOrUpdateMyAttributes(change, nullptr);
        if (deed == 5 && actions) actions->AddOrUpdateLobbyAttributes(change, nullptr);
        // The other player is drawn in each step, whatever the deed, so adding or removing a draw
        // here changes the rest of the run for a seed. Owners do not kick themselves.
        if (const Member other = any(members); deed == 6 && actions && other.id != member.id)
            actions->KickPlayer({other.id}, nullptr);
        if (deed == 7) {
            // A copy of some earlier lobby request, which must exist, since this deed needs a
            // session.
            auto request = any(Requests("/lobbies"));
            // Overwrites one character, mostly with one that matters to JSON. The size of the
            // literal includes its closing zero, so that may be drawn as well.
            if (!request.body.empty()) request.body[random() % request.body.size()] = any("{}[]\",:-09ne");
            if (request.target.ends_with("/match")) request.target = "/lobbies/search";
            const TextResponse response = Ask(*vandal.cloud, request.method, request.target, request.body);
            const auto* refusal = response.FailureAs<RequestException>();
            // The server may accept the altered request or refuse it as the sender's mistake: 404
            // / 100 is 4, while 500 / 100 is 5 and fails.
            EXPECT_TRUE(!refusal || refusal->HttpStatusCode / 100 == 4) << request.target << request.body;
        }
        // A frame runs in about one step of three, so requests of several players are under way
        // together.
        if (random() % 3 == 0) Frame();
    }
    Settle();
    for (const Member& member : members)
        for (const Session& session : member->GetLobbySessions()) {
            const LobbyData& lobby = session->LobbyData();
            // Asked for as the same member, because what the server shows depends on who is
            // asking.
            EXPECT_EQ(TessaryJson::SerializeObject(lobby), Ask(*member.cloud, "GET", LobbyPath(lobby.Id)).Result);
            // Owner actions must exist exactly for the owner, also after ownership has moved
            // during the run.
            EXPECT_EQ(bool(session->LobbyOwnerActions()), lobby.OwnerId == member.id);
        }
    EXPECT_EQ(CountInLog("ResourceLeak"), 0u);
}

}  // namespace
}  // namespace tessary
