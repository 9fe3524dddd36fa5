/*
 * Follows button presses from the peer that makes them to the peer that simulates the object. The
 * first tests drive an InputBuffer by hand with literal frame numbers, so that delays, gaps, late
 * arrivals and hand-overs can be followed singly. The fixture then runs whole games: JumpCode
 * sends each input as an ordered command, Arrive puts it into the receiver's TessaryInput, and the
 * tests read it there under packet loss, pooling, reconnects and clock resets. The last tests
 * replay keystroke scripts on the sampler that turns key events of frames into events of steps.
 */
#include "engine_extras/input.h"
#include "bindings/marks.h"
#include "core/client_core.h"
#include "engine/describe.h"
#include "local/replication/server.h"
#include "tests/support/toolkit_support.h"
#include "tests/support/world.h"
#include "toolkit/input/fixed_update_input.h"
#include "toolkit/input/input_manager.h"
#include "toolkit/input/tessary_input.h"
#include "toolkit/sync/baked_script.h"
#include "toolkit/templates/object_pool.h"

namespace tessary {
namespace {

using engine::Key;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

// Reads field 0 of a frame and thereby consumes it. The 100, also passed as the last argument of
// Receive, is the frame against which others count as late or far ahead, such as 700.
int32_t ReadNumber(InputBuffer& buffer, int64_t frame) { return std::get<int32_t>(buffer.Consume(frame, 100)[0]); }

// With a delay of 3 the value set at 100 is due at 103. The next one is due at 106, so 104 and 105
// go out first as repeats of 1 and the receiver gets a row without holes.
TEST(InputBufferTest, OwnValuesApplyAfterTheDelayAndNeverChangeOnceSent) {
    InputBuffer buffer({0}, 8, 3);
    std::string sent;
    const auto set = [&](int32_t value, int64_t frame) {
        buffer.Set(0, value, frame);
        while (const InputRecord* input = buffer.TakeUnsent())
            sent += Format("{0}={1} ", buffer.LastSentFrame(), std::get<int32_t>(input->at(0)));
    };
    set(1, 100);
    set(2, 103);  // two steps were missed
    // 104 + 2 is 106, which has gone out as 2 and keeps that value. The 3 is not lost, though: it
    // applies from 107 on.
    buffer.SetDelay(2);
    set(3, 104);  // its frame has gone out
    // 104 + 4 is 108. The gap at 107 is filled with the newest value set before, 3, and not with
    // the 2 that was sent last.
    buffer.SetDelay(4);
    set(4, 104);
    EXPECT_EQ(sent, "103=1 104=1 105=1 106=2 107=3 108=4 ");
    EXPECT_EQ(ReadNumber(buffer, 102), 0);
    EXPECT_EQ(ReadNumber(buffer, 105), 1);
    EXPECT_EQ(buffer.LastReceivedFrame(), -1);
    EXPECT_FALSE(buffer.MispredictionFrame());

    sent.clear();
    // Without a restart, frame 14 would count as sent long ago, because the row has reached 108.
    // The new row starts at 10 + 4, with no repeats for 11 to 13.
    buffer.RestartOwnRow(10);  // the clock has jumped back
    set(5, 10);
    EXPECT_EQ(sent, "14=5 ");
}

// Both peers must end with the same row: 103 from the former owner, 104 and 105 from the next one.
// A value that was set but not sent is given up, or the two would simulate frame 104 differently.
TEST(InputBufferTest, APeerThatTakesTheObjectOverContinuesItsRow) {
    InputBuffer former({0}, 8), next({0}, 8);
    const auto send = [](InputBuffer& from, InputBuffer& to) {
        while (const InputRecord* const input = from.TakeUnsent()) to.Receive(*input, from.LastSentFrame(), 100);
    };
    former.Set(0, 1, 100);
    send(former, next);
    former.Set(0, 2, 101);  // too late to be sent
    // The former owner consumes its unsent 2 at frame 104 before the hand-over. HandOver then
    // turns the sent frames into received ones, so the row ends at 103.
    for (int64_t frame = 100; frame <= 105; ++frame) ReadNumber(former, frame);
    former.HandOver();
    EXPECT_EQ(former.LastReceivedFrame(), 103);

    // The 3 set at 102 is due at 105. Repeat(101) covers frame 104 with the last received input,
    // 1, so that no hole is left between the rows of the two owners.
    next.Repeat(101);
    next.Set(0, 3, 102);
    send(next, former);
    for (const auto& [frame, value] : {std::pair{102, 0}, {103, 1}, {104, 1}, {105, 3}}) {
        EXPECT_EQ(ReadNumber(former, frame), value) << frame;
        EXPECT_EQ(ReadNumber(next, frame), value) << frame;
    }
}

TEST(InputBufferTest, AMispredictionEndsWhenItsFrameIsReadAgain) {
    InputBuffer buffer({0}, 8);
    buffer.Receive({7}, 95, 100);
    // Frame 95 has arrived; 96 to 100 are predictions that repeat its 7. The buffer remembers what
    // was read, so that later arrivals can be compared with it.
    for (int64_t frame = 95; frame <= 100; ++frame) EXPECT_EQ(ReadNumber(buffer, frame), 7);
    // The frames come out of order and without 96, and the end of the received row cannot pass a
    // hole. 98 confirms its prediction, 99 and 97 contradict theirs.
    for (const auto& [frame, value] : {std::pair{98, 7}, {99, 2}, {97, 1}}) buffer.Receive({value}, frame, 100);
    EXPECT_EQ(buffer.LastReceivedFrame(), 95) << "one is missing";
    buffer.Receive({7}, 96, 100);
    EXPECT_EQ(buffer.LastReceivedFrame(), 99);
    EXPECT_EQ(buffer.Peek(97), InputRecord{1});
    EXPECT_EQ(buffer.MispredictionFrame(), 97);
    // The earliest wrong frame, 97, is the one reported, and reading it again ends the
    // misprediction although 99 was wrong too: a simulation that restarts at 97 passes 99 anyway.
    // Frame 100 has still not arrived and now repeats 2 instead of 7.
    for (const auto& [frame, value] : {std::pair{97, 1}, {98, 7}, {99, 2}, {100, 2}}) {
        EXPECT_EQ(ReadNumber(buffer, frame), value);
        EXPECT_FALSE(buffer.MispredictionFrame());
    }
}

TEST(InputBufferTest, InvalidInputsChangeNothing) {
    InputBuffer buffer({0}, 8);
    std::vector<int64_t> stale;
    const Subscription listener = buffer.OnStaleInput.Subscribe([&](auto&, int64_t frame) { stale.push_back(frame); });
    buffer.Receive({7}, 99, 100);
    // Frames up to the received 99, negative ones included, are stale and raise the event. 700 and
    // INT64_MAX are too far ahead of 100 and are dropped without it. The two extremes also catch
    // frame arithmetic that would overflow.
    for (const int64_t frame : {INT64_MIN, -1L, 5L, 99L, 700L, INT64_MAX}) buffer.Receive({1}, frame, 100);
    // A record needs the shape of the default {0}: no field, a bool in place of the number, or a
    // second field gets it refused.
    for (const InputRecord& input : {InputRecord{}, {true}, {1, 1}}) buffer.Receive(input, 100, 100);
    for (const int64_t frame : {INT64_MIN, 22L, 700L, INT64_MAX}) ReadNumber(buffer, frame);
    EXPECT_THAT(stale, ElementsAre(INT64_MIN, -1, 5, 99));
    EXPECT_EQ(buffer.LastFrame(), 99);
    EXPECT_EQ(buffer.QueueCount(), 1);
    EXPECT_EQ(ReadNumber(buffer, 100), 7);
}

TEST(InputBufferTest, NobodyRollsBackToASettledFrame) {
    InputBuffer buffer({0}, 8);
    int stale = 0;
    const Subscription listener = buffer.OnStaleInput.Subscribe([&](auto&, int64_t) { ++stale; });
    for (int64_t frame = 90; frame <= 100; ++frame) ReadNumber(buffer, frame);
    // Settling 96 closes 95 and 96 for good, even though no input had arrived for them, so their
    // inputs are stale. 97 is still open, and its 1 differs from the 0 that was read, which makes
    // it the misprediction.
    buffer.Settle(96);
    for (int64_t frame = 95; frame <= 97; ++frame) buffer.Receive({1}, frame, 100);
    EXPECT_EQ(stale, 2);
    EXPECT_EQ(buffer.MispredictionFrame(), 97);
}

TEST(InputBufferTest, FramesBeforeARowRepeatTheLastInput) {
    InputBuffer buffer({0}, 8);
    buffer.Receive({7}, 99, 100);
    for (const int64_t frame : {99, 100, 101, 102, 103}) ReadNumber(buffer, frame);
    // The first argument is the frame at which the sender's row begins. A row from 90 adds nothing
    // to one that reaches 99, and one from 700 is out of reach, so both leave the end where it is.
    buffer.ContinueRow(90, 99, 100);
    buffer.ContinueRow(700, 701, 100);  // far ahead
    EXPECT_EQ(buffer.LastReceivedFrame(), 99);
    // A row that begins at 103 means that nothing will come for 100 to 102. They count as received
    // with the repeated 7, which moves the end to 102 and lets 103 follow without a hole.
    buffer.ContinueRow(103, 104, 100);
    EXPECT_EQ(buffer.LastReceivedFrame(), 102);
    buffer.Receive({8}, 103, 100);
    EXPECT_EQ(buffer.MispredictionFrame(), 103);
    EXPECT_EQ(ReadNumber(buffer, 102), 7);
    EXPECT_EQ(ReadNumber(buffer, 103), 8);

    buffer.ContinueRow(50, 51, 100);  // the sender's clock has jumped back
    EXPECT_EQ(buffer.LastReceivedFrame(), 49);
}

/// Sends each frame of the button "jump" to the peer that simulates the object.
class JumpCode final : public BufferedInputCode {
public:
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<JumpCode, BufferedInputCode>("JumpCode")
                                                  .Method<&JumpCode::Arrive>("Arrive", "frame", "jump")
                                                  .Mark(CommandAttribute{MessageTarget::AuthorityOnly});
        return info;
    }
    void Arrive(int32_t frame, bool jump) { Input()->HandleInputReceived({jump}, frame); }

private:
    // The frame is narrowed to int32_t because the command's "frame" field has that type. The
    // command runs Arrive on the peer with authority over the object, which files the input under
    // the same frame.
    void Send(const InputRecord& input, int64_t frame) override {
        GetObject().Get<TessarySync>()->SendOrderedCommand<&JumpCode::Arrive>(
            *this, MessageTarget::AuthorityOnly, static_cast<int32_t>(frame), std::get<bool>(input[0]));
    }
};

namespace jumpers {
constexpr auto arrive = Fields(Field<int32_t>("frame"), Field<bool>("jump"));
// The name joins the script id "jumper" and the command "Arrive", the pair that RegisterScript
// ties to JumpCode::Arrive. The fields follow the parameters of that method.
constexpr auto commands = GameTypes(std::to_array<CommandType>({{"_jumper_Arrive", arrive, SentBy::Anybody}}));
}  // namespace jumpers

class InputTest : public NetworkTest {
protected:
    InputTest() : NetworkTest({.definition = {.commands = jumpers::commands}}) {
        engine::RegisterClasses({&JumpCode::Class()});
        Add("stepper", R"("UseFixedSimulationFrames": true)");
        Add("guarded", R"("DisconnectOnTimeReset": true)");
        Add("fixed", R"("UseFixedSimulationFrames": true)", "ServerSideWithClientInput");
        Add("framed", R"("UseFixedSimulationFrames": false)", "ServerSideWithClientInput");
        AddTemplate("unbaked", {.components = R"({"class": "Tessary.Toolkit.TessaryInput"})"});
    }
    // Builds a template from JSON fragments. The settings land inside the TessaryInput object,
    // which the last brace closes, so they must be bare members without braces. The simulation
    // type is quoted here and must come without quotes.
    void Add(const std::string& id, const std::string& settings, const std::string& simulation = "ClientSide") {
        AddTemplate(id, {.sync = R"("usingReflection": false, "bakedScriptType": "TessarySync_jumper", )"
                                 R"("simulationType": ")" +
                                 simulation + '"',
                         .components = R"({"class": "JumpCode"}, {"class": "Tessary.Toolkit.TessaryInput", )"
                                       R"("fields": [{"name": "jump", "type": "Button"}], )" +
                                       settings + "}"});
    }
    static void RegisterScript(TessaryBridge& bridge) {
        static constexpr BakedCommand commands[] = {{"jumper", "Arrive", "JumpCode", "Arrive"}};
        bridge.GetEngine().Get<BakedScripts>().Register({.commands = commands});
    }
    TestGame& JoinAsHost() {
        world->server->AddRoom(local::RoomSettings{.secret = "of the room"});  // in place of the world
        TestGame& host = AddGame(RegisterScript);
        EndpointData endpoint = Endpoint();
        endpoint.roomSecret = "of the room";
        host.bridge->ConnectAsHost(endpoint);
        return host;
    }
};

TEST_F(InputTest, TheHostReadsEachPressOnce) {
    TestGame &host = JoinAsHost(), &client = Join(RegisterScript);
    const Sync own = client.Spawn("fixed");
    TessaryInput& input = *own->Input();
    int detections = 0, presses = 0;
    // The listener throws on purpose. The exception is logged, the input still becomes ready, and
    // the final count shows that the event is not raised a second time because of it.
    subscriptions.Listen(own->OnInputSimulatorConnected, [&] {
        ++detections;
        throw Exception("of a listener");
    });
    EXPECT_FALSE(input.IsReadyToProcessInputs());
    ASSERT_TRUE(RunUntil([&] { return input.IsReadyToProcessInputs(); }));
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitInputCallbackException")));

    TessaryInput& atHost = *host.First("fixed")->Input();
    subscriptions.Listen(client.bridge->OnFixedNetworkUpdate(),
                         [&] { input.SetButton("jump", client.bridge->FixedUpdateInput().GetKeyDown(Key::Space)); });
    subscriptions.Listen(host.bridge->OnFixedNetworkUpdate(), [&] {
        // Reads from the frame after the last consumed one up to the last received one, so that no
        // prediction is counted: with 9 consumed and 12 received, it reads 10, 11 and 12. Before
        // the first read it starts at the last received frame, and the test for frame >= 0 skips
        // the loop while nothing has arrived.
        const int64_t last = atHost.LastReceivedFrame(), consumed = atHost.LastConsumedFrame();
        for (int64_t frame = consumed < 0 ? last : consumed + 1; frame >= 0 && frame <= last; ++frame)
            presses += atHost.GetButton("jump", frame);
    });
    Run();
    client.Lose(0.1f);
    auto& keys = client.engine->Get<engine::Input>().keys;
    // A tap holds the key for 0 to 2 frames and leaves it up for 1 to 5. With 0, press and release
    // fall between two frames and still have to count as one press.
    for (int tap = 0; tap < 40; ++tap) {
        keys.Report(Key::Space, true);
        for (int frame = 0; frame < tap % 3; ++frame) RunFrame();
        keys.Report(Key::Space, false);
        for (int frame = 0; frame <= tap % 5; ++frame) RunFrame();
    }
    Run(2);
    EXPECT_EQ(presses, 40);
    EXPECT_EQ(detections, 1);

    atHost.SetButton("jump", true);
    EXPECT_THAT(TakeProblems(), ElementsAre(AllOf(Logged("ToolkitInputServerNoAuth"), HasSubstr("the SetButton f"))));
    EXPECT_THROW(atHost.GetButton("duck"), ArgumentException);
    EXPECT_THROW(input.SetAxis("jump", 1), ArgumentException);
    EXPECT_FALSE(atHost.ShouldPause(0));

    client.Lose(0);
    client.bridge->Disconnect();
    EXPECT_TRUE(RunUntil([&] { return !host.First("fixed"); })) << "it goes with its player";
}

// Three rounds let the pool hand out instances again. An instance must start each life as if new:
// not ready, its connect event raised once, and the button that the round before left pressed
// reading as false.
TEST_F(InputTest, TheHostSimulatesEachObjectOfAPool) {
    TestGame &host = JoinAsHost(), &client = Join(RegisterScript);
    for (const TestGame* game : {&host, &client})
        game->Config("fixed").SetInstantiator(std::make_unique<NetworkPool>());
    for (int round = 0; round < 3; ++round) {
        SCOPED_TRACE(round);
        int detections = 0;
        const Sync own = client.Spawn("fixed");
        subscriptions.Listen(own->OnInputSimulatorConnected, [&] { ++detections; });
        EXPECT_FALSE(own->Input()->IsReadyToProcessInputs());
        Run();
        EXPECT_TRUE(own->Input()->IsReadyToProcessInputs());
        EXPECT_EQ(detections, 1);
        EXPECT_TRUE(host.First("fixed")->HasStateAuthority());
        EXPECT_FALSE(own->Input()->GetButton("jump"));
        EXPECT_FALSE(host.First("fixed")->Input()->GetButton("jump"));
        own->Input()->SetButton("jump", true);
        Run();
        EXPECT_TRUE(host.First("fixed")->Input()->GetButton("jump"));
        host.First("fixed")->ReleaseInstance();
        Run();
        // The listener refers to detections, which ends with this round.
        subscriptions.Reset();
    }
    host.Spawn("fixed");
    Run();
    EXPECT_TRUE(host.First("fixed")) << "the host may use the object itself";
}

TEST_F(InputTest, TheHostKeepsOnlyItsOwnObjectsWhenItReconnects) {
    TestGame &host = JoinAsHost(), &client = Join(RegisterScript);
    client.Spawn("fixed");
    Run();
    const Sync own = host.Spawn("fixed"), given = host.Spawn("fixed"), car = host.Spawn("fixed");
    car->scenePrefabInstanceUUID = "car";  // as if it were in the host's scene
    // Both objects stay simulated by the host while their input comes from the client. The scene
    // id is what tells car from given.
    for (const Sync& lent : {given, car}) lent->TransferAuthority(client.bridge->ClientID(), AuthorityType::Input);
    Run();
    own->GetObject().SetActive(false);
    own->GetObject().SetActive(true);
    Run();
    ASSERT_EQ(client.All("fixed").size(), 4u);
    host.bridge->Disconnect();
    host.bridge->Reconnect();
    Run();
    // The host gives up the objects whose input belongs to the client, with one exception: car
    // stays because it counts as part of the host's scene. The client is left with copies of own
    // and car.
    EXPECT_THAT(host.All("fixed"), ElementsAre(own, car));
    EXPECT_EQ(client.All("fixed").size(), 2u);
}

TEST_F(InputTest, InputsOnOrdinaryFramesAreSentInTheSendStage) {
    TestGame &host = JoinAsHost(), &client = Join(RegisterScript), &other = Join(RegisterScript);
    const Sync own = client.Spawn("framed");
    ASSERT_TRUE(RunUntil([&] { return own->Input()->IsReadyToProcessInputs(); }));
    own->Input()->SetButton("jump", true);
    // The 3 is the input delay in frames, so the frame before still has to read as not pressed.
    const int64_t frame = client.bridge->NetworkTime()->ClientSimulationFrame().Frame + 3;
    Run();
    EXPECT_FALSE(host.First("framed")->Input()->GetButton("jump", frame - 1));
    EXPECT_TRUE(host.First("framed")->Input()->GetButton("jump", frame));

    other.First("framed")->Input()->SetButton("jump", true);
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("on a non-simulated object with `IsServerSimulated` turned on. "
                                                      "Inputs should be set only on a non-simulated entities.")));
    EXPECT_EQ(own->Input()->LastSentFrame(), frame);
    own->TransferAuthority(other.bridge->ClientID(), AuthorityType::Input);
    Run();
    // The former input owner now receives the row it used to send, so its last sent frame counts
    // as received, as it does after InputBuffer::HandOver.
    EXPECT_EQ(own->Input()->LastSentFrame(), -1);
    EXPECT_EQ(own->Input()->LastReceivedFrame(), frame);
}

TEST_F(InputTest, AnInactiveObjectSendsNoInputs) {
    struct Recorder : InputRecorder {
        void HandleInputReceived(const TessaryInput&, int64_t, const InputRecord&) override {}
        void HandleInputSent(const TessaryInput&, int64_t, const InputRecord&) override { ++sent; }
        int sent = 0;
    } recorder;
    const Sync own = Join(RegisterScript).Spawn("stepper");
    // Debugger points at a local variable, so it is cleared before the test ends; the object lives
    // on in the fixture's world.
    own->Input()->Debugger = &recorder;
    Run();
    EXPECT_GT(recorder.sent, 0);
    own->GetObject().SetActive(false);
    recorder.sent = 0;
    Run();
    EXPECT_EQ(recorder.sent, 0);
    own->Input()->Debugger = nullptr;
}

TEST_F(InputTest, MissingPartsAreLogged) {
    TestGame& game = AddGame(RegisterScript);
    TessaryInput &unbaked = *game.Spawn("unbaked")->Input(), &unbound = *game.Spawn("stepper")->Input();
    RunFrame();
    EXPECT_FALSE(unbaked.IsEnabled());
    EXPECT_EQ(unbaked.GetAxis2D("any"), Vector2(0));
    EXPECT_EQ(unbaked.GetRotation("any"), Quaternion(1, 0, 0, 0));
    EXPECT_EQ(unbound.GetString("any"), "");
    EXPECT_EQ(unbound.GetInteger("any"), 0);
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitInputNoReflection"),
                                            AllOf(Logged("ToolkitInputBakedMethodMissing"), HasSubstr(".GetAxis2D.")),
                                            Logged("ToolkitInputBridgeDisconnected")));

    // 32 fields are accepted and 33 are one too many, hence a single log entry. The object is
    // inactive while the fields are added, so that the component becomes active with its final
    // count.
    for (const size_t count : {32, 33}) {
        engine::SceneObject& object = game.engine->Create("Many");
        object.SetActive(false);
        object.Add<TessaryInput>().Fields.resize(count);
        object.SetActive(true);
    }
    game.engine->scenes.SetActive(game.engine->scenes.Create("Without bridge"));
    const TessaryInput& lonely = game.engine->Create("Lonely").Add<TessaryInput>();
    EXPECT_FALSE(lonely.IsEnabled() || lonely.IsInputOwner() || lonely.IsReadyToProcessInputs());
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitInputTooManyInputs"), Logged("ToolkitInputNoBridge")));
}

TEST_F(InputTest, OneClockResetAfterEachConnectIsTolerated) {
    TestGame& game = AddGame(RegisterScript);
    for (int i = 0; i < 2; ++i) game.Spawn("guarded");
    RunFrame();
    for (int round = 0; round < 2; ++round) {
        Connect(game);
        // The first reset is forgiven, the second disconnects. The second round shows that a new
        // connection is forgiven one reset again.
        game.bridge->OnTimeReset().Raise();
        EXPECT_TRUE(game.bridge->IsConnected());
        game.bridge->OnTimeReset().Raise();
        EXPECT_FALSE(game.bridge->IsConnected());
        EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitInputUnexpectedReset")));
    }
    for (const Sync& own : game.All("guarded")) own->GetObject().SetActive(false);
    Connect(game);
    for (int reset = 0; reset < 2; ++reset) game.bridge->OnTimeReset().Raise();
    EXPECT_TRUE(game.bridge->IsConnected()) << "an inactive object needs no frames";
}

TEST_F(InputTest, TheManagerWaitsForTheSlowestInput) {
    TestGame &game = Join(RegisterScript), &other = Join(RegisterScript);
    other.Spawn("stepper");
    other.Spawn("stepper");
    Run();
    TessaryInput &slow = *game.All("stepper").at(0)->Input(), &fast = *game.All("stepper").at(1)->Input();
    TessaryInputManager& manager = *game.bridge->InputManager();
    manager.SetProcessingEnabled(true);
    const int64_t start = manager.CurrentFixedSimulationFrame();
    std::vector<std::string> events;
    subscriptions.Listen(manager.OnPauseChange, [&](bool isPaused) { events.push_back(isPaused ? "pause" : "go"); });
    subscriptions.Listen(game.bridge->OnFixedNetworkUpdate(), [&] {
        // Acts as the rollback of a game: reading both inputs again from the reported frame up to
        // frame 9 ends the misprediction, so that it is noted once.
        if (const auto frame = manager.MispredictionFrame()) {
            events.push_back(ToText(*frame - start));
            for (int64_t again = *frame; again < start + 10; ++again) {
                slow.GetButton("jump", again);
                fast.GetButton("jump", again);
            }
        }
    });
    const auto receive = [&](TessaryInput& input, int first, int last, int pressedFrom) {
        for (int i = first; i <= last; ++i) input.HandleInputReceived({i >= pressedFrom}, start + i);
        Run(0.1);
    };
    for (int i = 0; i < 10; ++i) {
        slow.GetButton("jump", start + i);
        fast.GetButton("jump", start + i);
    }
    receive(slow, 0, 3, 4);
    // The press in fast from frame 5 on contradicts the prediction, yet no rollback is asked for:
    // slow has arrived up to frame 3 only, and a misprediction counts within the frames that all
    // inputs have received.
    receive(fast, 0, 40, 5);
    Run(1);
    EXPECT_EQ(manager.CommonReceivedFrame(), start + 3);
    EXPECT_THAT(events, ElementsAre("pause"));
    // Now slow turns out wrong from frame 4 on. One rollback to 4, the earlier of 4 and 5,
    // corrects both inputs.
    receive(slow, 4, 80, 4);
    receive(fast, 41, 80, 5);
    EXPECT_THAT(events, ElementsAre("pause", "go", "4"));

    engine::Destroy(other.All("stepper").at(0)->GetObject());
    Run(0.3);
    receive(*game.First("stepper")->Input(), 81, 100, 0);
    EXPECT_EQ(manager.AcknowledgedFrame(), start + 100) << "a peer that has left does not hold the others back";
    Run(2);
    game.bridge->Disconnect();
    EXPECT_FALSE(manager.ShouldPause());
    EXPECT_EQ(events.back(), "go");
}

TEST(FixedUpdateInputTest, EachButtonEventIsVisibleInExactlyOneStep) {
    // "+" and "-" press and release, "f" is a frame, "s" a step, and the first "?" or step begins to watch.
    const std::pair<std::string, std::string> cases[] = {
        {"?+fsfsss-fsfs", "DPPPU."}, {"?+f-ffsss", "DU."}, {"?+f-fsssfs", "DU.."}, {"?+f-f+f-ffsssss", "DUDU."},
        {"?+-f+-fffsssss", "DUDU."}, {"+f?fsfs", "DP"},    {"+-f?ffsss", "DU."},   {"+ff?fs-f+fs", ".D"},
    };
    for (const auto& [script, expected] : cases) {
        engine::Engine engine;
        FixedUpdateInput sampler(engine);
        engine::Input& input = engine.Get<engine::Input>();
        std::string keys, mouse, named;
        const auto letter = [](bool down, bool held, bool up) {
            return down && held ? 'D' : held ? 'P' : up ? 'U' : '.';
        };
        for (const char action : script) {
            if (action == '+' || action == '-') {
                input.keys.Report(Key::Space, action == '+');
                input.mouse.Report(2, action == '+');
                input.named.Report("Fire", action == '+');
            } else if (action == 'f') {
                engine.RunFrame(0.01);
                sampler.Update();
                sampler.Update();
            } else {
                // A "?" reads without advancing a step. Whichever comes first, "?" or step, yields
                // the dot that is put before the expected text below.
                if (action == 's') sampler.FixedUpdate(true);
                keys += letter(sampler.GetKeyDown("sPACE"), sampler.GetKey(Key::Space), sampler.GetKeyUp("Space"));
                mouse += letter(sampler.GetMouseButtonDown(2), sampler.GetMouseButton(2), sampler.GetMouseButtonUp(2));
                named += letter(sampler.GetButtonDown("Fire"), sampler.GetButton("Fire"), sampler.GetButtonUp("Fire"));
            }
        }
        EXPECT_THAT((std::array{keys, mouse, named}), testing::Each('.' + expected)) << script;
    }
}

TEST(FixedUpdateInputTest, UnknownButtonsAreErrorsByName) {
    engine::Engine engine;
    FixedUpdateInput sampler(engine);
    const auto says = [](auto text) { return testing::ThrowsMessage<ArgumentOutOfRangeException>(HasSubstr(text)); };
    EXPECT_THAT([&] { sampler.GetKey("Any"); }, says("Unsupported key: Any"));
    EXPECT_THAT([&] { sampler.GetKey(Key(-1)); }, says("Unsupported key: -1"));
    EXPECT_THAT([&] { sampler.GetMouseButton(3); }, says("Unsupported button: 3"));
}

}  // namespace
}  // namespace tessary
