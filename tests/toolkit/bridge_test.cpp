/*
 * Connects whole games to a network that the test fixture provides, and checks what happens to
 * bridges, scenes and synchronized objects when connections begin, fail and end. A typical test
 * adds templates, then games, spawns objects, lets frames pass with Run or RunUntil and compares
 * what the games hold. Listeners append to one list of strings, so the checks cover the order of
 * events as well as their content. Expected problems are fetched with TakeProblems at the point
 * where they should have been logged. The later tests look at the parts around a bridge: the store
 * that finds it for a scene, the stages of the frame loop, the floating origin and the shared
 * instances.
 */
#include <cmath>

#include "core/client_core.h"
#include "engine/describe.h"
#include "tests/support/toolkit_support.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/frame_stages.h"
#include "toolkit/entities/entities_manager.h"
#include "toolkit/impl.h"
#include "toolkit/scene_utils.h"
#include "toolkit/shared_instances.h"
#include "toolkit/templates/instantiation_scope.h"

namespace tessary {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using Bridge = engine::Ref<TessaryBridge>;

class BridgeTest : public NetworkTest {
protected:
    // Writes all three kinds of event into the same list, so a lost connection shows as "error"
    // followed by its reason, such as "Timeout". Listeners that a test adds afterwards come behind
    // these.
    void RecordEventsOf(TessaryBridge& bridge) {
        subscriptions.Listen(bridge.onConnected, [this](auto) { events.push_back("connected"); });
        subscriptions.Listen(bridge.onConnectionError, [this](auto&&...) { events.push_back("error"); });
        subscriptions.Listen(bridge.onDisconnected, [this](auto, auto reason) { events.push_back(ToText(reason)); });
    }
    // Create takes no scene, so the given one is made active for as long as the scope lives, which
    // is until the bridge has been added.
    static Bridge AddBridge(const TestGame& game, const engine::Scene& scene) {
        const ActiveSceneScope scope(*game.engine, scene);
        return game.engine->Create("Bridge").Add<TessaryBridge>();
    }
    /// In a new scene of that game.
    static Bridge AddBridge(const TestGame& game, const std::string& scene) {
        return AddBridge(game, game.engine->scenes.Create(scene));
    }
    // In the order of arrival and never cleared, so a test with several connections sees the
    // events of all of them.
    std::vector<std::string> events;
};

TEST_F(BridgeTest, AReconnectRecreatesAllEntities) {
    AddTemplate("lamb");
    AddTemplate("cart");
    TestGame &anna = Join(), &bert = AddGame();
    RecordEventsOf(*bert.bridge);
    // Spawned before the connection exists. The cart therefore has to get its entity when Bert
    // connects, and again when he reconnects.
    const Sync own = bert.Spawn("cart");
    anna.Spawn("lamb");
    Connect(bert);
    Run();
    // Both references test as false once their object is destroyed, which is how the loss of the
    // copies is seen below.
    const Sync copy = bert.First("lamb");
    const auto query = bert.bridge->GlobalQueryGameObject;
    ASSERT_TRUE(copy && query);
    EXPECT_TRUE(bert.bridge->EntitiesManager()->ConnectionEntityID().IsValid());

    // A freeze of 8 outlasts the timeout, so the connection is lost without either side asking for
    // it.
    bert.isFrozen = true;
    Run(8);
    bert.isFrozen = false;
    Run();
    EXPECT_THAT(events, ElementsAre("connected", "error", "Timeout"));
    // The copy of Anna's lamb and the query go with the connection. Bert's own cart has to stay,
    // because it is dereferenced here, and only loses its link to the network.
    EXPECT_FALSE(copy || query || own->IsSynchronizedWithNetwork());
    EXPECT_EQ(bert.bridge->EntityCount(), 0u);
    EXPECT_FALSE(bert.bridge->EntitiesManager()->ConnectionEntityID().IsValid());
    EXPECT_EQ(bert.engine->clock.TimeScale(), 1);
    EXPECT_THAT(anna.All("cart"), IsEmpty());
    TakeProblems();

    // Takes no endpoint, so the bridge has to remember the one from its earlier connect.
    bert.bridge->Reconnect();
    Run(1);
    EXPECT_TRUE(own->IsSynchronizedWithNetwork());
    // Exactly one of each on both sides: a copy left over from the first connection would make it
    // two, and an entity that was not created again would make it none.
    for (const TestGame* game : {&anna, &bert})
        for (const char* id : {"lamb", "cart", "GlobalQuery"}) EXPECT_THAT(game->All(id), SizeIs(1)) << id;
}

TEST_F(BridgeTest, ARefusedConnectionChangesNoObject) {
    AddTemplate("lamb");
    TestGame& anna = AddGame();
    RecordEventsOf(*anna.bridge);
    // Exists before the attempt, so the test can tell that a refusal neither destroys it nor binds
    // it to an entity.
    const Sync lamb = anna.Spawn("lamb");
    EndpointData endpoint = Endpoint();
    endpoint.authToken = "forged";
    anna.bridge->Connect(endpoint);
    Run();
    // No "connected" and no reason for a disconnect, because the connection never came about.
    EXPECT_THAT(events, ElementsAre("error"));
    EXPECT_FALSE(anna.bridge->IsConnected() || anna.bridge->IsConnecting() || lamb->IsSynchronizedWithNetwork());
    TakeProblems();
    // The same lamb is bound by a later connect that succeeds, so the failed one left nothing
    // behind that stands in the way.
    Connect(anna);
    EXPECT_TRUE(lamb->IsSynchronizedWithNetwork());
}

TEST_F(BridgeTest, AFailingListenerIsLogged) {
    TestGame& anna = AddGame();
    RecordEventsOf(*anna.bridge);
    // Added after the recording listener, so "connected" is already in the list when this one
    // throws.
    subscriptions.Listen(anna.bridge->onConnected, [](auto) { throw Exception("of the game"); });
    Connect(anna);
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("function=HandleConnected")));
    anna.bridge->Disconnect();
    // Throws at an earlier point than the listener above. The second connect logs one problem
    // instead of two and adds no further "connected", so the public event is not reached after
    // this exception.
    subscriptions.Listen(anna.bridge->OnConnectedInternal, [](auto&) { throw Exception("of the toolkit"); });
    Connect(anna);
    EXPECT_THAT(TakeProblems(), SizeIs(1));
    EXPECT_THAT(events, ElementsAre("connected", "GracefulClose"));
}

TEST_F(BridgeTest, AnObjectThatCannotBindDoesNotBlockOthers) {
    AddTemplate("lamb");
    TestGame& anna = AddGame();
    // Comes before the lamb, so that the failure has a chance to stop the objects after it. The
    // logged context starts with the name of this object.
    anna.engine->Create("Without a config").Add<TessarySync>();
    const Sync lamb = anna.Spawn("lamb");
    Connect(anna);
    EXPECT_THAT(TakeProblems(),
                ElementsAre(AllOf(Logged("ToolkitSyncException"), HasSubstr("context=Without a config ("))));
    EXPECT_TRUE(lamb->IsSynchronizedWithNetwork());
}

TEST_F(BridgeTest, ReportsWhenALiveQueryIsSynced) {
    AddTemplate("lamb");
    TestGame &anna = Join(), &bert = AddGame();
    anna.Spawn("lamb");
    Run();
    // Counts Bert's lambs at the moment of the event. The text "1" therefore shows both that the
    // event came once and that the lamb was already there.
    subscriptions.Listen(bert.bridge->onLiveQuerySynced,
                         [&](auto) { events.push_back(ToText(bert.All("lamb").size())); });
    Connect(bert);
    Impl::CreateLiveQuery(*bert.bridge->Client(), 10, {}, 1);
    Run(1);
    EXPECT_THAT(events, ElementsAre("1"));
}

TEST_F(BridgeTest, TheTimeScaleFollowsTheNetworkUntilTheConnectionEnds) {
    TestGame &follows = Join(), &free = Join([](TessaryBridge&bridge) { bridge.controlTimeScale = false; });
    // A value of the game's own choice, which a bridge that does not control the time scale must
    // leave alone, also when it disconnects.
    free.engine->clock.SetTimeScale(0.25);
    follows.isFrozen = true;
    Run(0.4);  // it falls behind
    follows.isFrozen = false;
    // Having fallen behind, the game runs faster than normal to catch up. Waiting for more than
    // 1.05 makes sure that there is a changed scale to reset.
    ASSERT_TRUE(RunUntil([&] { return follows.engine->clock.TimeScale() > 1.05; }));
    follows.bridge->Disconnect();
    free.bridge->Disconnect();
    EXPECT_EQ(follows.engine->clock.TimeScale(), 1);
    EXPECT_EQ(free.engine->clock.TimeScale(), 0.25);

    EndpointData refusing = Endpoint();
    // Makes the server refuse the connect, so the attempt ends without a connection.
    refusing.schemaId = "another schema";
    follows.bridge->Connect(refusing);
    ASSERT_TRUE(RunUntil([&] { return !follows.bridge->IsConnecting(); }));
    // One more frame after the failure, in case the scale is only touched during a frame.
    RunFrame();
    EXPECT_EQ(follows.engine->clock.TimeScale(), 1) << "also when a connect fails";
    TakeProblems();
}

TEST_F(BridgeTest, TheMainBridgeTakesOverTheNextScene) {
    AddTemplate("lamb");
    // The scene brings a lamb and a bridge of its own. The identifier 7 belongs to that second
    // bridge, so finding it on Anna's bridge later proves that it was handed over.
    WriteContent("scenes/Yard", R"({"objects": [{"name": "Lamb", "template": "templates/lamb"},
        {"name": "Second", "components": [{"class": "Tessary.Toolkit.TessaryBridge", "sceneIdentifier": 7}]}]})");
    TestGame &anna = Join([](TessaryBridge&bridge) { bridge.mainBridge = true; }), &bert = Join();
    const Sync old = anna.Spawn("lamb");
    const engine::Scene yard = anna.engine->scenes.Load("Yard").GetScene();
    Run();
    EXPECT_FALSE(old);
    // Only the bridge component of the loaded scene goes. The object "Second" that carried it
    // stays, as the next check shows.
    EXPECT_THAT(anna.engine->scenes.FindAll<TessaryBridge>(), ElementsAre(anna.bridge));
    EXPECT_TRUE(anna.engine->scenes.FindByName("Second"));
    EXPECT_EQ(anna.bridge->InstantiationScene(), yard);
    EXPECT_EQ(anna.bridge->ResolveSceneId(), 7u);
    EXPECT_TRUE(anna.bridge->IsConnected());
    // The lamb from the scene file is bound to the surviving bridge and its open connection,
    // although a different bridge was saved beside it.
    EXPECT_EQ(anna.First("lamb")->TessaryBridge(), anna.bridge);
    EXPECT_TRUE(anna.First("lamb")->IsSynchronizedWithNetwork());
    EXPECT_THAT(SceneUtils::FindInScene<TessarySync>(yard), SizeIs(1));
    EXPECT_TRUE(bert.bridge->IsConnected());
}

TEST_F(BridgeTest, AMainBridgeBelowAnotherObjectStaysInItsScene) {
    TestGame& anna = AddGame([](TessaryBridge& bridge) {
        bridge.mainBridge = true;
        // The parent is set while the game is being prepared, so the bridge is already a child
        // when it has to decide whether it can outlive its scene.
        bridge.GetTransform().SetParent(bridge.GetEngine().Create("Above").GetTransform());
    });
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitBridgeMasterNotRoot")));
    EXPECT_EQ(anna.bridge->Scene(), anna.scene);

    // A bridge that is added while a main bridge exists is not initialized itself. Connect logs
    // this, and the other calls answer with false or zero instead of failing.
    const Bridge handedOver = AddBridge(anna, "Yard");
    handedOver->Connect(Endpoint());
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitBridgeNotInitialized")));
    EXPECT_FALSE(handedOver->IsConnecting() || handedOver->SetFloatingOrigin({}) || handedOver->EntityCount());
    EXPECT_EQ(anna.bridge->Client()->InitialScene(), 0u);
}

TEST_F(BridgeTest, TheStoreFindsTheBridgeInThisOrder) {
    TestGame& game = AddGame();
    auto& store = game.engine->Get<TessaryBridgeStore>();
    const engine::Scene empty = game.engine->scenes.Create("Empty"), yard = game.engine->scenes.Create("Yard");
    // Two bridges share the yard. Destroying the older one must not remove the entry of the newer
    // one.
    const Bridge first = game.bridge, replaced = AddBridge(game, yard), second = AddBridge(game, yard);
    engine::DestroyNow(*replaced);
    // A scene without a bridge gets no answer, even though other bridges exist in the game.
    EXPECT_FALSE(store.TryGetBridge(empty));
    store.RegisterBridge(first, empty, true);
    EXPECT_EQ(store.TryGetBridge(empty), first);
    EXPECT_EQ(store.TryGetBridge(yard), second);
    {
        // While a scope is open, its bridge answers even for a scene that has another one
        // registered: the game's own scene yields second instead of first. The end of the inner
        // scope restores the bridge and the active scene of the outer one.
        const InstantiationScope outer(*second, yard);
        { const InstantiationScope inner(*first, empty); }
        EXPECT_EQ(store.TryGetBridge(game.scene), second);
        EXPECT_EQ(game.engine->scenes.Active(), yard);
    }
    EXPECT_EQ(game.engine->scenes.Active(), game.scene);

    // Holds the only place for a resolver. A further one is refused with an empty subscription and
    // a log entry until this one is reset.
    Subscription resolver = store.SetBridgeResolve([&](auto&) { return second; });
    EXPECT_FALSE(store.SetBridgeResolve([&](auto&) { return first; }));
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitBridgeStoreBridgeResolveTooManyCallbacks")));
    // The callback of the call returns nothing, so the resolver is asked next. It wins over first,
    // which is registered for this scene.
    EXPECT_EQ(store.TryGetBridge(
                  empty, [](auto&) { return Bridge(); }, *first),
              second);
    // A callback that does return a bridge comes before everything else: both the resolver and the
    // registration would have given second.
    EXPECT_EQ(store.TryGetBridge(
                  yard, [&](auto&) { return first; }, *first),
              first);
    // From here on only registrations count again, which the last two lookups depend on.
    resolver.Reset();

    store.RegisterBridge(second, empty, true);
    engine::DestroyNow(*second);
    EXPECT_FALSE(store.TryGetBridge(empty, {}, *first));  // the dead one answers for that scene
    EXPECT_EQ(store.TryGetBridge(yard), first);
}

TEST_F(BridgeTest, EachStageIsInTheFrameLoopOnce) {
    engine::Engine& engine = *AddGame().engine;
    // Injecting by hand as well must not double a step. The lists below would show a second copy.
    engine.Get<TessaryLoop>().Inject();
    // This is a copy, so changes to it have no effect until SetFrameLoop hands it back.
    engine::FrameLoop frame = engine.GetFrameLoop();
    // Puts a space behind each name, also the last, which is why the expected texts end with one.
    // The sub loop has to exist, since the result of FindStep is not checked.
    const auto stepsOf = [&](std::string_view subLoop) {
        std::string names;
        for (const engine::FrameStep& step : FindStep(frame, subLoop)->steps) names += step.name + " ";
        return names;
    };
    // Received data is applied before the components run, and sampling comes after physics, so
    // that it sees the positions of this step.
    EXPECT_EQ(stepsOf("FixedUpdate"),
              "TessaryReceiver TessaryInterpolation ComponentFixedUpdate Physics DelayedFixedWork TessarySampler ");
    EXPECT_THAT(stepsOf("Update"), testing::MatchesRegex("TessaryReceiver TessaryInterpolation ComponentUpdate .*"
                                                         "DelayedTasks TessarySampler .*"));
    EXPECT_THAT(stepsOf("PreLateUpdate"),
                HasSubstr("TessaryInterpolation ComponentLateUpdate TessarySampler TessarySender "));

    // The entry "Update" is still there but has no steps left. Inject needs those to find its
    // places and reports the whole sub loop as not contained.
    FindStep(frame, "Update")->steps.clear();
    engine.SetFrameLoop(frame);
    EXPECT_THAT([&] { engine.Get<TessaryLoop>().Inject(); },
                testing::ThrowsMessage<ArgumentException>("PlayerLoop does not contain Update"));
}

TEST_F(BridgeTest, BridgesJoinAndLeaveTheStagesThroughQueues) {
    TestGame& game = AddGame();
    const Bridge first = game.bridge, second = AddBridge(game, "Yard");
    BridgeList list;
    list.QueueAdd(first);
    list.QueueAdd(second);
    list.QueueRemove(second);
    // Empties the list but not the queues, so the bridge queued above still joins at the next
    // Resolve.
    list.Clear();
    EXPECT_THAT(list.Resolve(), ElementsAre(first));
    // The removal is queued before the addition and still wins: first is missing from the result.
    // Additions are applied before removals, whatever the order of the calls.
    list.QueueRemove(first);
    list.QueueAdd(first);
    list.QueueAdd(second);
    EXPECT_THAT(list.Resolve(), ElementsAre(second));
}

TEST_F(BridgeTest, AFailingBridgeEndsTheStageForTheRemainingOnes) {
    AddTemplate("lamb");
    TestGame& game = Join();
    const Bridge second = AddBridge(game, "Yard");
    Run();
    game.Spawn("lamb");
    // The stamp of the last outgoing statistics is a frame number, so it tells in which frame the
    // second bridge last took part in sending.
    const auto lastSend = [&] { return second->NetStats()->FetchSimpleOutStats().Stamp; };
    Subscription failure = game.bridge->Client()->DebugOnPacketSent.Subscribe([](auto&) { throw Exception("broken"); });
    std::vector<std::string> problems;
    // Takes the problems inside the condition and keeps them, because the wait has to stop in the
    // very frame of the failure for the stamp to be one frame behind.
    ASSERT_TRUE(RunUntil([&] { return !(problems = TakeProblems()).empty(); }));
    EXPECT_THAT(problems, ElementsAre(Logged("ToolkitPlayerLoopSendException")));
    EXPECT_EQ(lastSend(), game.engine->clock.FrameCount() - 1);
    // With the cause gone, the next frame serves both bridges again, so a failure does not remove
    // any of them from the stage.
    failure.Reset();
    RunFrame();
    EXPECT_EQ(lastSend(), game.engine->clock.FrameCount());
}

TEST_F(BridgeTest, MovingTheOriginShiftsObjectsWithWorldPositions) {
    AddTemplate("rock");
    // This object travels with the origin, so its position in the scene stays 0 while the rock
    // moves from 10 to 7.
    AddTemplate("camera", {.sync = R"("floatingOriginMode": "MoveWithFloatingOrigin")"});
    TestGame &anna = AddGame(), &bert = Join();
    EXPECT_FALSE(anna.bridge->TranslateFloatingOrigin(Vector3(1, 0, 0)));
    Connect(anna);
    const Sync rock = anna.Spawn("rock", {10, 0, 0}), camera = anna.Spawn("camera");
    subscriptions.Listen(rock->OnFloatingOriginShifted,
                         [&](Vector3 less, Vector3 now) { events.push_back(Format("rock {0} {1}", less.x, now.x)); });
    // Subscribed before the event that has to precede it, so the expected order cannot come from
    // the order of subscribing.
    subscriptions.Listen(anna.bridge->OnAfterFloatingOriginShifted(), [&](auto&) { events.push_back("after"); });
    subscriptions.Listen(anna.bridge->OnFloatingOriginShifted(), [&](const FloatingOriginShiftArgs& shift) {
        events.push_back(Format("by {0}", shift.Delta().x));
    });
    // Fails in the middle of the shift. It is logged, and the events of the bridge must still
    // follow.
    subscriptions.Listen(rock->OnFloatingOriginShifted, [](Vector3, Vector3) { throw Exception("listener"); });
    EXPECT_TRUE(anna.bridge->TranslateFloatingOrigin(Vector3(3, 0, 0)));
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSyncException")));
    EXPECT_THAT(events, ElementsAre("rock 4 7", "by 3", "after"));
    EXPECT_EQ(camera->GetTransform().Position().x, 0);
    anna.Spawn("rock", {20, 0, 0});
    Run();
    EXPECT_EQ(bert.All("rock").front()->GetTransform().Position().x, 10) << "the origin moved before it was sent";
    // Spawned at 20 with the origin at 3, which makes 23 for Bert, whose origin is still 0. The
    // first rock is 7 + 3 = 10 for him.
    EXPECT_EQ(bert.All("rock").back()->GetTransform().Position().x, 23);

    // The first value is finite and would even fit into a float, but is beyond the accepted range.
    // NaN has to be refused separately, as it fails every ordered comparison.
    for (const double x : {2e38, std::nan("")})
        EXPECT_THROW(anna.bridge->SetFloatingOrigin({x, 0, 0}), ArgumentOutOfRangeException);
    EXPECT_THAT(TakeProblems(), AllOf(SizeIs(2), testing::Each(Logged("ToolkitFloatingOriginOutOfRange"))));
    anna.bridge->Disconnect();
    // Neither the refused values nor the disconnect changed the origin.
    EXPECT_EQ(anna.bridge->GetFloatingOrigin(), Vector3d(3, 0, 0));
}

// A second kind of shared component, needed to see whether two kinds live on the same object.
struct SharedProbe : engine::Component {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<SharedProbe, Component>("Test.SharedProbe");
        return info;
    }
};

TEST_F(BridgeTest, SharedInstancesUseOneObject) {
    engine::Engine& engine = *AddGame().engine;
    SharedInstances& shared = engine.Get<SharedInstances>();
    const auto runner = shared.SharedInstance<RoutineRunner>();
    const engine::Ref<engine::SceneObject> object = runner->GetObject();
    shared.DisposeSharedInstance<SharedProbe>(true);  // of which there is none
    EXPECT_EQ(shared.SharedInstance<RoutineRunner>(), runner);
    EXPECT_EQ(&shared.SharedInstance<SharedProbe>()->GetObject(), object.OrNull());
    // Takes only the runner away. The object has to stay, because the probe is still on it.
    shared.DisposeSharedInstance<RoutineRunner>(true);
    EXPECT_TRUE(object && !runner);
    shared.DisposeSharedInstance<SharedProbe>(false);
    // After the end of the game the object is gone, and asking for an instance gives nothing
    // instead of creating a new one.
    engine.Quit();
    RunFrame();
    EXPECT_FALSE(object || shared.SharedInstance<SharedProbe>());
}

}  // namespace
}  // namespace tessary
