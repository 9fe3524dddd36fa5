/*
 * Tests the store of past states by itself, then whole races under lost messages, frozen games,
 * exceptions, scene changes and disconnects, and finally the debugger's dump. A race goes on
 * without the late inputs of others, rolls back when one turns out to differ, and pauses when a
 * player's inputs stay away for too long. A typical test enters its players, lets them move,
 * disturbs them and calls ExpectAgreement, which needs the disturbance to be over. TakeProblems
 * collects what was logged, so expected failures are told apart from unexpected ones.
 */
#include <nlohmann/json.hpp>

#include "tests/support/seed_count.h"
#include "tests/toolkit_extras/rollback_fixture.h"

namespace tessary {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(StateStoreTest, ItKeepsConsecutiveFrames) {
    SimulationStateStore<int> store;
    const auto states = [&] { return std::vector<int>(store.begin(), store.end()); };
    int state = 1;
    // A failed rollback resets the state it was given: the 1 becomes 0.
    EXPECT_FALSE(store.TryRollback(10, state));
    EXPECT_EQ(state, 0);
    for (int frame = 10; frame < 16; ++frame) store.Add(frame, frame);
    // Add takes the state first and then the frame. After frame 15 only 16 may follow, so 17 is
    // refused.
    EXPECT_THAT([&] { store.Add(0, 17); }, testing::ThrowsMessage<ArgumentException>(HasSubstr("16, Was: 17")));
    // Frame 9 is older than the store, so nothing happens. Acknowledging 11 drops frame 10 but
    // keeps 11 itself, which a rollback to frame 12 still needs.
    store.Acknowledge(9);
    store.Acknowledge(11);
    // Returning to frame 11 takes the state of frame 10, which is gone, and 17 takes that of 16,
    // which was never added.
    EXPECT_FALSE(store.TryRollback(11, state) || store.TryRollback(17, state));
    EXPECT_THAT(states(), ElementsAre(11, 12, 13, 14, 15));
    // Simulating frame 14 again starts from the state after 13, so the store hands that out and
    // drops 14 and 15, which the new simulation will add again.
    EXPECT_TRUE(store.TryRollback(14, state));
    EXPECT_EQ(state, 13);
    EXPECT_THAT(states(), ElementsAre(11, 12, 13));
    store.Add(14, 14);
    // Acknowledging a frame beyond the newest still keeps the newest state, so the store doesn't
    // become empty.
    store.Acknowledge(99);
    EXPECT_THAT(states(), ElementsAre(14));
    EXPECT_EQ(store.OldestFrame(), 14);
}

/// TESSARY_SEEDS says how many are played.
class RandomRacesTest : public RollbackTest, public testing::WithParamInterface<int> {};

TEST_P(RandomRacesTest, EndInAgreementDespiteFailures) {
    // Seeded before Enter, because the races draw their own seeds from this generator as they are
    // added.
    chance.seed(static_cast<uint32_t>(GetParam()));
    // Seeds 0, 1 and 2 give two, three and four players, then the cycle repeats.
    Enter(static_cast<size_t>(2 + GetParam() % 3));
    for (const auto& game : games) {
        game->network->Seed(chance());
        game->network->Lose(0.1f, 0.05f);
    }
    for (TroubledRace* race : races)
        race->trouble = [this] {
            // About one callback in a hundred fails, in whichever of them the call happens to
            // come.
            if (chance() % 100 == 0) throw Exception("of the game");
        };
    Move(true);
    Run(2);
    TessaryInput& unready = *races[1]->LocalClient()->Sync()->Input();
    unready.ProcessingEnabled = false;
    Run(0.2);
    unready.ProcessingEnabled = true;

    ClientCore& cutOff = *games[chance() % games.size()]->bridge->Client();
    // Odd seeds cut off all that this player sends, even seeds all that it receives.
    cutOff.DebugSetNetworkCondition(GetParam() % 2 ? Condition{.sendDropRate = 1} : Condition{.receiveDropRate = 1});
    Run(1);
    cutOff.DebugSetNetworkCondition({});
    Run(2);
    // The races can only settle once their callbacks have stopped throwing.
    for (TroubledRace* race : races) race->trouble = [] {};
    ExpectAgreement();
    int pauses = 0;
    for (const TroubledRace* race : races) {
        EXPECT_GT(race->rollbacks, 5);
        pauses += race->pauses;
    }
    // One pause among all players is enough, since the outage doesn't have to stop each of them.
    EXPECT_GT(pauses, 0);
    // Each would also pass on an empty list, hence the first condition. Taking the problems here
    // also clears them for the second half.
    EXPECT_THAT(TakeProblems(), AllOf(Not(testing::IsEmpty()), testing::Each(HasSubstr("of the game"))));

    // Listening starts only now, so a clock reset during the outage above doesn't count.
    for (const auto& game : games)
        subscriptions.Listen(game->bridge->OnTimeReset(), [] { ADD_FAILURE() << "A clock has jumped."; });
    Move(true);
    Run(0.5);
    const size_t crashed = chance() % games.size();
    games[crashed]->isFrozen = true;
    // Without the frozen race, the wait below ends when the remaining players see nobody but each
    // other.
    races.erase(races.begin() + static_cast<ptrdiff_t>(crashed));
    ASSERT_TRUE(RunUntil([&] {
        return std::ranges::all_of(races, [&](const Race* race) { return race->AllClients().size() == races.size(); });
    }));

    // The others may have dropped the player in different frames, so they begin a new round.
    Move(false);
    Run(2);
    // State and history are cleared in all races while nobody moves, so the comparison at the end
    // covers only the new round.
    for (Race* race : races) {
        race->state = {};
        race->history.clear();
    }
    Run(1);
    Move(true);
    Run(2);
    ExpectAgreement();
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomRacesTest, testing::Range(0, SeedCount(3)));

TEST_F(RollbackTest, InputsForInvalidFramesAreIgnored) {
    Enter(2);
    Move(true);
    for (int round = 0; round < 10; ++round) {
        Run(0.1);
        TessaryInput& remote = races[0]->InputOf(1);
        const int64_t last = remote.LastReceivedFrame();
        // These are frames far in the past, already received or far in the future, and the
        // extremes could overflow a difference of frames. An accepted 100 would change this race
        // alone and break the agreement.
        for (const int64_t frame : {INT64_MIN, 0L, last - 10, last, last + 5000, INT64_MAX})
            remote.HandleInputReceived({100}, frame);
    }
    ExpectAgreement();
}

TEST_F(RollbackTest, NobodyWaitsForAWatcherOrAGameServer) {
    Enter(2);
    Move(true);
    // These clients connect without a race and so send no inputs. Each leaves before the next one
    // comes, which keeps the count at two players and one watcher.
    for (const ConnectionType type : {ConnectionType::Client, ConnectionType::Client, ConnectionType::Simulator}) {
        ClientCore& watcher = *world->AddClient().core;
        watcher.Connect(Endpoint(type), {}, type);
        Run(3);
        EXPECT_EQ(races[0]->AllClients().size(), 3u);
        watcher.Disconnect();
    }
    ExpectAgreement();
    for (const TroubledRace* race : races) EXPECT_EQ(race->pauses, 0);
}

TEST_F(RollbackTest, NobodyWaitsForAWatcherWhoCrashes) {
    Enter(2);
    TestGame& watcher = AddPlayer();
    // Set before the watcher connects, so that it doesn't send a single input: the others wait
    // only for players who have sent some.
    races[2]->setsInputs = [] { return false; };
    Connect(watcher);
    Move(true);
    Run(1);
    watcher.isFrozen = true;
    // The frozen race can't catch up, so it is left out of the comparison.
    races.pop_back();
    Run(5);
    ExpectAgreement();
    for (const TroubledRace* race : races) EXPECT_EQ(race->pauses, 0);
}

TEST_F(RollbackTest, InputsGoOnAfterTheirObjectWasInactive) {
    Enter(2);
    Move(true);
    Run(1);
    engine::SceneObject& racer = races[1]->LocalClient()->Sync()->GetObject();
    racer.SetActive(false);
    RunFrame();
    racer.SetActive(true);
    // The others already count on this player's inputs and would pause if they stopped. No pause
    // shows that its frames are still sent after the object was inactive, even though the game
    // sets no new values.
    races[1]->setsInputs = [] { return false; };
    Run(2);
    EXPECT_EQ(races[0]->pauses, 0);
    races[1]->setsInputs = [] { return true; };
    ExpectAgreement();
}

TEST_F(RollbackTest, TheFirstMovesOfANewPlayerMayBeLate) {
    Enter(2);
    TestGame& late = AddPlayer();
    late.network->Lose(0, 0.1f);
    // The player already moves when it connects, so its very first inputs matter to the others.
    races[2]->isMoving = true;
    Connect(late);
    Run(3);
    ExpectAgreement();
}

TEST_F(RollbackTest, AChangeOfSceneKeepsTheOtherPlayers) {
    Enter(2);
    // Only the first game changes its scene; if that destroyed the connection objects of the other
    // player, this would be called.
    subscriptions.Listen(games[0]->bridge->ClientConnections()->OnDestroyed,
                         [](const auto&) { ADD_FAILURE() << "A player seems to leave."; });
    games[0]->bridge->SceneManager()->SetClientScene(3);
    Move(true);
    Run(1);
    ExpectAgreement();
}

TEST_F(RollbackTest, APlayerWhoFailsForTooLongIsDisconnected) {
    Enter(2);
    races[0]->trouble = [] { throw Exception("of the game"); };
    Run(11);
    // Throwing callbacks alone don't end the connection. It ends once they work again, because the
    // rollback that is then due needs a state the store can't give.
    EXPECT_TRUE(games[0]->bridge->IsConnected());
    races[0]->trouble = [] {};
    Run(0.1);
    EXPECT_FALSE(games[0]->bridge->IsConnected());
    EXPECT_THAT(TakeProblems(), testing::Contains(HasSubstr("Failed to rollback state store")));
}

TEST_F(RollbackTest, ARollbackWithoutItsSnapshotDisconnects) {
    Enter(2);
    games[1]->isFrozen = true;
    Run(1);
    ASSERT_TRUE(games[0]->bridge->NetworkTime()->Pause);
    // Leaves only the newest state in the store, so a rollback to an earlier frame must fail.
    races[0]->StateStore.Acknowledge(INT64_MAX);
    TessaryInput& remote = races[0]->InputOf(1);
    // Ten frames in a row, as if the frozen player had moved, which contradicts what was simulated
    // for it and calls for a rollback.
    for (int i = 0; i < 10; ++i) remote.HandleInputReceived({1}, remote.LastReceivedFrame() + 1);
    // Kept only to compare addresses after the new connection; it must not be used once the race
    // has disconnected.
    const TessaryInputDebugger* const debugger = races[0]->Debugger();
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("Failed to rollback state store")));
    // The failure clears everything tied to the connection: the local client, its object and the
    // stored states.
    EXPECT_FALSE(games[0]->bridge->IsConnected() || races[0]->LocalClient() || games[0]->First("racer"));
    EXPECT_EQ(races[0]->StateStore.Count(), 0);

    games[1]->isFrozen = false;
    Connect(*games[0]);
    Run(2);
    EXPECT_NE(races[0]->Debugger(), debugger);
    Move(true);
    Run(1);
    ExpectAgreement();
}

TEST_F(RollbackTest, SkippedFramesAreNotSimulatedLater) {
    Enter(1);
    TroubledRace& race = *races[0];
    NetworkTime& clock = *games[0]->bridge->NetworkTime();
    race.SetSimulationEnabled(false);
    const size_t simulated = race.history.size();
    Run();
    EXPECT_EQ(race.history.size(), simulated);
    race.SetSimulationEnabled(true);
    Run();
    // The clock jumps ahead and later back. The race must follow it both times without simulating
    // the 100,000 frames between or rolling back.
    clock.SetServerSimulationFrame(clock.ClientSimulationFrame().Frame + 100'000, {});
    Run(2);  // in which the server puts it back
    EXPECT_EQ(race.rollbacks, 0);
    EXPECT_EQ(race.StateStore.NewestFrame(), clock.ClientFixedSimulationFrame().Frame);
}

TEST_F(RollbackTest, DisablingTheSimulationKeepsTheState) {
    Enter(2);
    for (const auto& game : games) game->network->Lose(0, 0.05f);
    TroubledRace& race = *races[0];
    // Each rollback must restore exactly the state recorded for the frame it returns to.
    subscriptions.Listen(race.onRollback, [&](int64_t, int64_t to) { EXPECT_EQ(race.state, race.history[to]); });
    Move(true);
    for (int round = 0; round < 60; ++round) {
        Run(0.3);
        race.SetSimulationEnabled(false);
        // The simulation rests for 0 to 11 frames, so it is also switched off and on again with no
        // frame between.
        for (int frame = 0; frame < round % 12; ++frame) RunFrame();
        race.SetSimulationEnabled(true);
    }
    EXPECT_GT(race.rollbacks, 5);
    EXPECT_TRUE(games[0]->bridge->IsConnected());
}

TEST_F(RollbackTest, ADestroyedSimulationReleasesTheClock) {
    Enter(2);
    games[1]->isFrozen = true;
    const NetworkTime& clock = *games[0]->bridge->NetworkTime();
    ASSERT_TRUE(RunUntil([&] { return clock.Pause; }));
    races[0]->SetSimulationEnabled(false);
    // Disabling must release the clock at once, without another frame; a destroyed race gets one
    // frame to do so.
    EXPECT_FALSE(clock.Pause);

    races[0]->SetSimulationEnabled(true);
    ASSERT_TRUE(RunUntil([&] { return clock.Pause; }));
    engine::Destroy(*races[0]);
    RunFrame();
    EXPECT_FALSE(clock.Pause);
}

TEST_F(RollbackTest, GameCodeMayDisconnectInEachCallback) {
    Enter(1);
    // With a single player nothing is rolled back, which leaves four callbacks that run the test's
    // code, one for each turn.
    for (int turn = 0; turn < 4; ++turn) {
        races[0]->trouble = [this, left = turn]() mutable {
            // The counter picks the call that disconnects: turn 0 the first, turn 3 the fourth.
            // Afterwards it is below zero, so the new connection isn't cut again.
            if (left-- == 0) games[0]->bridge->Disconnect();
        };
        Run(0.1);
        EXPECT_EQ(races[0]->StateStore.Count(), 0);
        Connect(*games[0]);
        Run();
        EXPECT_GT(races[0]->StateStore.Count(), 0);
    }
}

TEST_F(RollbackTest, AMissingBridgeIsLogged) {
    engine::Engine& engine = *AddGame().engine;
    engine.scenes.SetActive(engine.scenes.Create("Without bridge"));
    engine.Create("Race").Add<Race>();
    RunFrame();
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitInputBridgeNotFound")));
}

TEST_F(RollbackTest, ARollbackIsRecordedOnlyInABuildThatDebugsInputs) {
    Enter(2);
    TroubledRace& race = *races[0];
    int64_t noticed = 0, mispredicted = 0;
    // The race returns to the last correct frame, so the first wrong one comes right after it.
    subscriptions.Listen(race.onRollback, [&](int64_t from, int64_t to) {
        noticed = from;
        mispredicted = to + 1;
    });
    games[1]->network->Lose(0, 0.1f);
    races[1]->isMoving = true;
    ASSERT_TRUE(RunUntil([&] { return race.rollbacks > 0; }));
    Json dump;
    race.Debugger()->OnDump = [&](const std::string& text) { dump = Json::parse(text); };
    race.Debugger()->Dump();
    // A build without input debugging doesn't call OnDump, and the JSON stays empty.
    ASSERT_EQ(dump.empty(), !debugsInputs);
    if (!debugsInputs) return;

    const std::string other = ToText(games[1]->bridge->ClientID());
    const Json &wrong = dump.at(ToText(mispredicted)), &late = dump.at(ToText(noticed));
    // Nothing had arrived from the other player when the frame was first simulated; the update
    // holds the input that came later.
    EXPECT_EQ(wrong.at("InitialInputs").at(other), "");
    EXPECT_EQ(wrong.at("UpdatedInputs").at(other), ToText(race.InputOf(1).GetInteger("move", mispredicted)));
    EXPECT_EQ(wrong.at("InitialState").at("wind"), 0);
    EXPECT_EQ(wrong.at("UpdatedState").at("wind"), race.history.at(mispredicted).wind);
    EXPECT_EQ(wrong.at("UpdatedAt"), noticed);
    EXPECT_EQ(wrong.at("AckedAt"), noticed);
    EXPECT_EQ(late.at("InputBufferStates").at(other).at("MispredictionFrame"), mispredicted);
    EXPECT_EQ(late.at("Events").at(0).at("Event"), "Rollback");
    EXPECT_EQ(late.at("Events").at(0).at("Data"), mispredicted - 1);
    EXPECT_THAT(dump.dump(), AllOf(HasSubstr("ClientJoined"), HasSubstr("InputSent"), HasSubstr("InputReceived")));
}

// A state whose hash shows its place in the lower half: 255 ends in ff. Place 0 can't be written
// as JSON, which the test uses to make the dump fail.
struct HashedPlace : IHashable {
    explicit HashedPlace(uint64_t place) : place(place) {}
    Hash128 ComputeHash() const override { return {1, place}; }
    void DescribeJson(JsonRecord& json) {
        if (place == 0) throw Exception("of the state");
        json("place", place);
    }
    uint64_t place;
};

TEST_F(RollbackTest, TheDumpKeepsItsFormatAndLogsItsFailures) {
    Enter(1);
    NetworkTime& clock = *games[0]->bridge->NetworkTime();
    TessaryInput& input = races[0]->InputOf(0);
    std::string dump;
    auto debugger = std::make_unique<TessaryInputDebugger>(*games[0]->bridge->InputManager(),
                                                           [&](const std::string& text) { dump = text; });
    input.SetDelay(0);
    // Of the frames 9, 10 and 11 only the last two remain in the dump.
    debugger->FramesToKeep = 2;
    debugger->AddInput(input, "me");
    for (int64_t frame = 9; frame <= 11; ++frame) {
        // Whole-number division turns frames 9, 10 and 11 into clock frames 11, 13 and 14, and the
        // assertion confirms that the input sees the frame meant.
        clock.Reset(frame * 6 / 5 + 1, true);
        ASSERT_EQ(input.CurrentSimulationFrame(), frame);
        input.SetInteger("move", static_cast<int32_t>(frame));
        debugger->PushSample();
        debugger->AddState(frame, HashedPlace(1));
        // Only frame 10 passes true, and the inputs of frame 11 are null in the dump.
        debugger->AddInputs(frame, debugger->Inputs(), frame == 10);
        debugger->PushSample();
    }
    debugger->SetInputBufferStates();
    debugger->AddEvent(InputDebugEvent::Rollback, 9);
    // Frame 10 keeps its first state, place 1, as the initial one; of the two later ones the last
    // wins, so the updated state is 255.
    for (const uint64_t place : {2, 255}) debugger->AddState(10, HashedPlace(place));
    debugger->AddInputs(10, debugger->Inputs(), true);
    debugger->AcknowledgeFrame(INT64_MAX);
    debugger->Dump();

    EXPECT_THAT(dump, testing::StartsWith("{\n  \"10\": {\n    \"Frame\": 10,"));
    std::erase_if(dump, [](char c) { return c == ' ' || c == '\n' || c == '"'; });
    // Times differ from run to run, so the 12 characters left of each are replaced by T. Moving
    // the position past the key keeps the search from finding it again.
    for (size_t at = 0; (at = dump.find("Time:", at)) != std::string::npos;) dump.replace(at += 5, 12, "T");
    EXPECT_EQ(dump,
              "{10:{Frame:10,AckFrame:9,ReceiveFrame:9,AckedAt:0,MispredictionFrame:-1,"
              "Hash:000000000000000100000000000000ff,Time:T,UpdatedAt:11,UpdatedState:{place:255},"
              "UpdatedInputs:{me:10},InitialState:{place:1},InitialInputs:{me:10},InputBufferStates:null,Events:[]},"
              "11:{Frame:11,AckFrame:10,ReceiveFrame:10,AckedAt:11,MispredictionFrame:-1,Hash:null,Time:T,"
              "InitialState:{place:1},InitialInputs:null,InputBufferStates:{me:{LastFrame:11,LastSentFrame:10,"
              "LastReceivedFrame:-1,LastAcknowledgedFrame:-1,MispredictionFrame:null,QueueCount:3,ShouldPause:false}},"
              "Events:[{Event:Rollback,Time:T,Data:9}]}}");

    // Neither a failing receiver nor a state that can't be written may throw out of Dump; each is
    // logged once.
    debugger->OnDump = [](const std::string&) { throw IOException("The disk is full"); };
    debugger->Dump();
    debugger->AddState(11, HashedPlace(0));
    debugger->Dump();
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("Failed to dump the"), HasSubstr("Failed to serialize the")));
    debugger.reset();
    // The input points to its debugger, so the debugger must clear that pointer when it goes, or
    // the input would use freed memory.
    EXPECT_EQ(input.Debugger, nullptr);
}

}  // namespace
}  // namespace tessary
