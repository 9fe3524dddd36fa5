/*
 * Plays scene changes of networked games against a test world, and checks which scenes, objects
 * and connections are left. A TessarySceneLoader gives a loaded scene a bridge and a connection of
 * its own, which the tests get hold of in onLoaded and watch through LoadedScenes.
 * TessarySceneManager keeps one main bridge and takes chosen objects along; its LoadScene yields a
 * routine that has to be started on a bridge and needs frames to finish. Logged problems are
 * collected, and the tests take those they expect. The random tests interrupt both ways of loading
 * at arbitrary moments.
 */
#include <random>

#include "core/client_core.h"
#include "engine/describe.h"
#include "engine_extras/classes.h"
#include "tests/support/fake_transport.h"
#include "tests/support/toolkit_support.h"
#include "tests/support/world.h"
#include "toolkit/connections/connection_event_handler.h"
#include "toolkit/scenes/scene_loader.h"
#include "toolkit/scenes/scene_manager.h"
#include "toolkit/scenes/tessary_scene.h"
#include "wire/transports/transport_conditioner.h"
#include "wire/transports/udp_transport.h"

namespace tessary {
namespace {

using engine::Ref;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// The scene "Second" has a bridge, a TessaryScene, a networked post, a falling stone and an attached loader of itself.
class SceneLoaderTest : public NetworkTest {
protected:
    SceneLoaderTest() {
        engine::RegisterExtraClasses();
        AddTemplate("post");
        const std::string bridge =
            R"({"name": "Link", "components": [{"class": "Tessary.Toolkit.TessaryBridge", "controlTimeScale": false}]})";
        WriteContent("scenes/Bare", R"({"objects": [)" + bridge + "]}");
        WriteContent("scenes/Empty", R"({"objects": []})");
        // The lamp starts inactive and is switched on by onLoaded, while the camera is switched
        // off by deactivateOnLoad, so both effects can be seen with Find. The loader inside would
        // load its own scene again and again if it acted.
        WriteContent("scenes/Second", R"({"objects": [)" + bridge + R"(, {"name": "Camera"},
            {"name": "Lamp", "active": false},
            {"name": "Post", "template": "templates/post"},
            {"name": "Stone", "components": [{"class": "OrvelEngine.Rigidbody"}]},
            {"name": "Listener", "components": [
                {"class": "Tessary.Toolkit.TessaryScene", "reconnectDelay": 0.5, "deactivateOnLoad": ["Camera"],
                 "onLoaded": [{"target": "Lamp", "method": "SetActive", "argument": true}]}]},
            {"name": "Loader", "components": [
                {"class": "Tessary.Toolkit.TessarySceneLoader", "attach": true, "sceneName": "Second"}]}]})");
        game = &AddGame();
        loader = TessarySceneLoader::CreateInstance(*game->engine).Configure("Second");
        // Runs for each load, before the new bridge connects, so the connection goes through the
        // factory that network holds at that moment. A test that wants another network has to
        // replace it before calling Load. Afterwards, second is the bridge of the latest load.
        subscriptions.Listen(loader->onLoaded, [this](const Ref<TessaryBridge>& loaded) {
            second = loaded;
            second->SetTransportFactory(network);
        });
    }

    bool AwaitConnected(double seconds = 10) {
        return RunUntil([&] { return second && second->IsConnected(); }, seconds);
    }
    bool AwaitUnloaded() {
        return RunUntil([&] { return !loader->Scene().IsValid(); }, 60);
    }
    Ref<engine::SceneObject> Find(std::string_view name) const { return game->engine->scenes.FindByName(name); }
    LoadedScenes& Loaded() const { return game->engine->Get<LoadedScenes>(); }

    TestGame* game;
    Ref<TessarySceneLoader> loader;
    Ref<TessaryBridge> second;
    std::shared_ptr<ITransportFactory> network = world->MakeNetwork();
};

TEST_F(SceneLoaderTest, AnAttachedSceneExistsWhileClientsAreConnected) {
    engine::SceneObject& object = game->engine->Create("Handler");
    // Inactive while it is put together, so that the handler has its loader when it is enabled.
    object.SetActive(false);
    auto& handler = object.Add<ConnectionEventHandler>();
    handler.loader = loader;
    object.SetActive(true);
    std::vector<std::string> events;
    const auto note = [&](const char* what) {
        return [&, what](const Ref<TessaryBridge>& bridge, auto...) { events.push_back(what + bridge->Name()); };
    };
    subscriptions.Listen(handler.onConnected, note("connected "));
    subscriptions.Listen(handler.onDisconnected, note("disconnected "));
    subscriptions.Listen(loader->onBeforeUnload, note("unloading "));

    loader->SetAttach(true);
    Connect(*game);
    ASSERT_TRUE(AwaitConnected());
    Run();
    EXPECT_THAT(Loaded().Scenes(), ElementsAre(loader->Scene()));  // its own loader has done nothing
    EXPECT_NE(second->ClientID(), game->bridge->ClientID());
    EXPECT_EQ(game->All("post").size(), 2u);  // that of the scene, and the first client's copy of it
    EXPECT_FALSE(Find("Camera"));
    EXPECT_TRUE(Find("Lamp"));

    game->bridge->Disconnect();
    ASSERT_TRUE(AwaitUnloaded());
    Run();
    // The order matters: the end of the first client brings down the connection of the scene, and
    // the scene is unloaded after that.
    EXPECT_THAT(events, ElementsAre("connected Bridge", "connected Link", "disconnected Bridge", "disconnected Link",
                                    "unloading Link"));
    EXPECT_FALSE(second);
    EXPECT_THAT(game->All("post", engine::Inactive::Include), IsEmpty());
    EXPECT_THAT(Loaded().Scenes(), IsEmpty());
    // The listeners write to the local events, and must not be called once it is gone.
    subscriptions.Reset();
}

TEST_F(SceneLoaderTest, ItReconnectsOnlyAfterALoss) {
    network = std::make_shared<MadeTransports>(
        [this] { return std::make_shared<UdpTransport>(nullptr, Logger(), world->clock); });
    loader->Configure("Second", ConnectionType::Simulator).Load(Endpoint(ConnectionType::Simulator));
    ASSERT_TRUE(AwaitConnected());
    Run();
    // Everything is dropped in both directions, so the connection dies without a goodbye and
    // counts as lost. The condition is lifted on the same client, or the new attempt would fail as
    // well.
    second->Client()->DebugSetNetworkCondition({.sendDropRate = 1, .receiveDropRate = 1});
    ASSERT_TRUE(RunUntil([&] { return !second->IsConnected(); }, 30));
    second->Client()->DebugSetNetworkCondition({});
    ASSERT_TRUE(AwaitConnected());
    EXPECT_EQ(second->ConnectionType(), ConnectionType::Simulator);
    EXPECT_THAT(TakeProblems(), Contains(HasSubstr("Trying to reconnect in 0.5 seconds...")).Times(1));

    // An intended disconnect is no loss. Two seconds are four times the reconnect delay of 0.5,
    // enough for an attempt to show.
    second->Disconnect();
    EXPECT_FALSE(AwaitConnected(2));
    EXPECT_TRUE(loader->Scene().IsLoaded());
}

TEST_F(SceneLoaderTest, ADeniedSceneIsUnloadedWithoutAnotherAttempt) {
    EndpointData endpoint = Endpoint();
    endpoint.schemaId = std::string(40, '0');
    loader->Load(endpoint);
    ASSERT_TRUE(AwaitUnloaded());
    const std::vector<std::string> problems = TakeProblems();
    EXPECT_THAT(problems, Contains(Logged("ToolkitSceneConnectionDenied")));
    EXPECT_THAT(problems, Contains(Logged("ToolkitSceneReconnect")).Times(0));
}

TEST_F(SceneLoaderTest, ItGivesUpAfterFailedAttempts) {
    network = std::make_shared<MadeTransports>(
        []() -> std::shared_ptr<ITransport> { throw Exception("There is no network."); });
    // The second round reuses the loader and shows that the count of attempts starts afresh: again
    // two reconnects, and then the message of giving up with retries=2.
    for (const EndpointData& endpoint : {Endpoint(), EndpointData()}) {
        loader->Load(endpoint);
        ASSERT_TRUE(AwaitUnloaded());
        const std::vector<std::string> problems = TakeProblems();
        EXPECT_THAT(problems, Contains(Logged("ToolkitSceneReconnect")).Times(2));
        EXPECT_THAT(problems.back(), AllOf(Logged("ToolkitSceneFailedToReconnect"), HasSubstr("retries=2")));
        RunFrame();
    }
}

TEST_F(SceneLoaderTest, ItWaitsWhileItsTransportIsOpening) {
    network = MakeUnopenedTransports();
    loader->Load(Endpoint());
    // Ten times the reconnect delay passes; a transport that is still opening is not taken for a
    // failed one.
    Run(5);
    EXPECT_TRUE(loader->Scene().IsLoaded());
    EXPECT_THAT(TakeProblems(), IsEmpty());
}

TEST_F(SceneLoaderTest, ItUnloadsDespiteAFailingListener) {
    loader->Load(Endpoint());
    ASSERT_TRUE(AwaitConnected());
    subscriptions.Listen(loader->onBeforeUnload, [](const auto&) { throw Exception("of a listener"); });
    loader->Unload();
    EXPECT_TRUE(AwaitUnloaded());
    EXPECT_THAT(Loaded().Scenes(), IsEmpty());
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("of a listener")));
}

TEST_F(SceneLoaderTest, EachLoadGetsItsOwnScene) {
    // Taken away again while the load is under way, so the list of scenes shifts before the new
    // one is ready. The loader must hold on to the scene it began.
    const engine::Scene other = game->engine->scenes.Create("Other");
    loader->Load(Endpoint());
    const engine::Scene first = loader->Scene();
    game->engine->scenes.Unload(other);
    // The same loader is used without unloading first. From now on loader->Scene() is the second
    // scene, and the first is looked up in LoadedScenes by its handle. The connection types tell
    // the two apart, as both come from the same file.
    loader->Configure("Second", ConnectionType::Simulator).Load(Endpoint(ConnectionType::Simulator));
    ASSERT_TRUE(AwaitConnected());
    Run();
    ASSERT_THAT(Loaded().Scenes(), ElementsAre(first, loader->Scene()));
    const Ref<TessaryScene> listener = Loaded().Find(first)->listener;
    EXPECT_TRUE(listener->IsConnected());
    EXPECT_EQ(listener->Bridge()->ConnectionType(), ConnectionType::Client);
    EXPECT_EQ(second->ConnectionType(), ConnectionType::Simulator);

    // The one that is denied goes, not the one that was loaded last.
    listener->Bridge()->Client()->OnConnectionError.Raise(ConnectionDeniedException(ConnectionCloseReason::Unknown));
    Run();
    EXPECT_THAT(Loaded().Scenes(), ElementsAre(loader->Scene()));
    EXPECT_THAT(TakeProblems(), Contains(Logged("ToolkitSceneConnectionDenied")));
}

TEST_F(SceneLoaderTest, OnlyAnExactPhysicsModeIsStepped) {
    // In two's complement -1 has all bits set, that of 2 included, and yet the stone must not
    // fall: the mode counts as a whole, not bit by bit.
    for (const auto& [mode, falls] : {std::pair{2, true}, {1, false}, {-1, false}}) {
        loader->localPhysicsMode = mode;
        loader->Load(Endpoint());
        Run();
        EXPECT_EQ(Find("Stone")->GetTransform().Position().y < -0.5f, falls) << mode;
        loader->Unload();
        ASSERT_TRUE(AwaitUnloaded());
        RunFrame();
    }
}

TEST_F(SceneLoaderTest, ErrorsNameMissingAndSurplusParts) {
    loader->Configure("Nowhere").Load(Endpoint());
    // No frame has run: an unknown name is reported by Load itself, and must not leave a load
    // operation counted.
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("There is no scene \"Nowhere\"")));
    EXPECT_EQ(Loaded().loadOperations, 0);

    loader->Configure("Empty").Load(Endpoint());
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSceneMissingBridge"), Logged("ToolkitSceneMissingClient"),
                                            Logged("ToolkitSceneMissingScene")));

    loader->Configure("Bare").Load(Endpoint());
    ASSERT_TRUE(AwaitConnected());
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSceneMissingScene")));
    EXPECT_EQ(game->engine->scenes.Active(), game->scene);
    // A TessaryScene that is added after the loading comes too late: it is reported and stays
    // disabled.
    EXPECT_FALSE(second->GetObject().Add<TessaryScene>().IsEnabled());
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSceneAlreadyExists")));
    EXPECT_FALSE(game->bridge->GetObject().Add<TessaryScene>().IsEnabled());  // no loader has loaded this scene
}

/// The first client comes and goes at random moments. The variable TESSARY_SEEDS says how many seeds are played.
class RandomLoadsTest : public SceneLoaderTest, public testing::WithParamInterface<int> {};

TEST_P(RandomLoadsTest, TheSceneExistsExactlyWhileTheFirstClientIsConnected) {
    std::mt19937 random(GetParam());
    loader->SetAttach(true);
    for (int change = 0; change < 20 + GetParam() % 2; ++change) {
        if (game->bridge->IsConnected())
            game->bridge->Disconnect();
        else
            Connect(*game);
        // Three times in four the wait is 0 to 3 frames, otherwise 0 to 29. The short ones let
        // changes overlap with a load or unload in progress, and after 0 frames two changes fall
        // into the same frame.
        for (int frames = random() % 4 ? random() % 4 : random() % 30; frames > 0; --frames) RunFrame();
    }
    Run(3);
    // Used as a number, 0 or 1. While connected, there are two scenes and two posts, the scene's
    // own and the first client's copy; otherwise there is just the first scene and no post.
    const size_t expected = game->bridge->IsConnected();
    EXPECT_EQ(game->engine->scenes.Count(), 1 + expected);
    EXPECT_EQ(Loaded().Scenes().size(), expected);
    EXPECT_EQ(second && second->IsConnected(), expected);
    EXPECT_EQ(game->All("post").size(), 2 * expected);
    EXPECT_EQ(Loaded().loadOperations, 0);
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomLoadsTest, testing::Range(0, SeedCount(4)));

/// Anna has a main bridge and changes scenes; Bert watches.
class SceneManagerTest : public NetworkTest {
protected:
    SceneManagerTest() {
        AddTemplate("post");
        AddTemplate("chest", {.sync = R"("lifetimeType": "Persistent")"});
        AddTemplate("hen", {.sync = R"("lifetimeType": "Persistent", "orphanedBehavior": "AutoAdopt")"});
        AddTemplate("hero", {.sync = R"("authorityTransferType": "NotTransferable")"});
        AddTemplate("wagon", {.sync = R"("bindings": [{"component": "wagon:Tessary.Toolkit.TessarySync",
                                                       "name": "tessaryPosition"}])"});
        WriteContent("scenes/Meadow", R"({"objects": [{"name": "Post", "template": "templates/post"}]})");
        WriteContent("scenes/Cave", R"({"objects": []})");
        // The bridge in here names 9 as its scene, so Tower is reported as 9 and not by its index
        // 2.
        WriteContent("scenes/Tower", R"({"objects": [{"name": "Link", "components": [
            {"class": "Tessary.Toolkit.TessaryBridge", "sceneIdentifier": 9}]}]})");
        // The order of this list gives the indexes by which tests load: Meadow is 0, Cave 1 and
        // Tower 2.
        WriteContent("project", R"({"preloaded": ["registry"], "scenes": ["Meadow", "Cave", "Tower"]})");
        bert = &Join();
        // A plain client sees the raw components, so the scene is checked as it arrives at another
        // peer, not as Anna's own manager states it.
        local::TestClient& watcher = JoinPlain();
        watcher.Create(Definition::GenerateGlobalQueryComponent());
        Run();
        const auto receive = [this](Entity, IncomingEntityUpdate& update) {
            if (const auto scene = update.Components.TryGet(FindField<uint32_t>("ConnectionScene", "value")))
                received.push_back(*scene);
        };
        subscriptions.Listen(watcher.core->OnEntityCreated, receive);
        subscriptions.Listen(watcher.core->OnEntityUpdated, receive);
        anna = &AddGame([](TessaryBridge& bridge) { bridge.mainBridge = true; });
    }

    /// Anna's scene, as a plain client has received it last.
    uint32_t ReceivedScene() {
        Run();
        return received.empty() ? UINT32_MAX : received.back();
    }
    bool Finish(std::optional<engine::Routine> routine) {
        // value() throws if LoadScene has returned no routine, as it does for an unknown name.
        const engine::RoutineHandle handle = anna->bridge->StartRoutine(std::move(routine.value()));
        return RunUntil([&] { return handle.IsDone(); });
    }

    TestGame *anna, *bert;
    std::vector<uint32_t> received;
};

TEST_F(SceneManagerTest, TheServerReceivesTheLastIndexAfterAReconnect) {
    TessarySceneManager& manager = *anna->bridge->SceneManager();
    anna->bridge->SetInitialScene(2);
    EXPECT_EQ(manager.GetClientScene(), 2u);
    anna->bridge->Connect(Endpoint());
    ASSERT_TRUE(RunUntil([&] { return anna->bridge->IsConnected(); }));
    manager.SetClientScene(3);  // the own connection is not there yet
    manager.SetClientScene(5);
    EXPECT_EQ(ReceivedScene(), 5u);
    // Of what is set while the own connection is missing, the last value counts: 3 is replaced by
    // 5 before anything is sent.
    EXPECT_THAT(received, Contains(3u).Times(0));

    manager.SetClientScene(6);
    manager.SetClientScene(-1);
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSceneNegativeIndex")));
    EXPECT_EQ(ReceivedScene(), 6u);
    anna->bridge->Disconnect();
    // Emptied so that the 6 below must have come over the new connection.
    received.clear();
    Connect(*anna);
    EXPECT_EQ(ReceivedScene(), 6u);
}

TEST_F(SceneManagerTest, TheMainBridgeReportsItsNewScene) {
    Connect(*anna);
    EXPECT_EQ(ReceivedScene(), 0u);
    // Loaded through the engine, past the scene manager. The main bridge must report the change
    // all the same, with the 9 of Tower's own bridge.
    anna->engine->scenes.Load("Tower");
    EXPECT_EQ(ReceivedScene(), 9u);

    anna->bridge->Disconnect();
    // The 4 set by hand while offline is overruled by the scene that is loaded after it.
    anna->bridge->SceneManager()->SetClientScene(4);
    anna->engine->scenes.Load("Tower");
    Run();
    Connect(*anna);
    EXPECT_EQ(ReceivedScene(), 9u);
    EXPECT_EQ(anna->bridge->SceneManager()->GetClientScene(), 9u);
}

TEST_F(SceneManagerTest, ObjectsBroughtAlongKeepTheirEntities) {
    Connect(*anna);
    const Sync own = anna->Spawn("post"), left = anna->Spawn("chest"), child = anna->Spawn("post");
    child->GetTransform().SetParent(own->GetTransform());
    anna->Spawn("post");  // ends with its scene
    bert->Spawn("chest");
    const Sync orphan = bert->Spawn("chest");
    Run();
    orphan->AbandonAuthority();
    Run();
    TakeProblems();  // the child syncs no placement
    // Four kinds of passengers: an own root, its child, a chest that Bert still owns and an
    // orphan. Authority has to be requested for the third and gained by adoption for the fourth
    // before they can travel. Anna's own chest comes first in the list of chests, hence the
    // indexes 1 and 2.
    const std::vector<Sync> carried{own, child, anna->All("chest").at(1), anna->All("chest").at(2)};
    std::vector<Entity> entities;
    for (const Sync& sync : carried) entities.push_back(sync->EntityID());

    ASSERT_TRUE(Finish(TessarySceneManager::LoadScene(anna->bridge, "Cave", carried, {left})));
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSceneLoadSceneMoveNonRootEntity")));
    const engine::Scene cave = anna->engine->scenes.Find("Cave");
    for (size_t i = 0; i < carried.size(); ++i) {
        EXPECT_EQ(carried[i]->GetObject().GetScene(), cave);
        EXPECT_EQ(carried[i]->EntityID(), entities[i]);
        EXPECT_TRUE(carried[i]->HasStateAuthority());
    }
    EXPECT_FALSE(left);
    EXPECT_EQ(anna->bridge->InstantiationScene(), cave);
    EXPECT_EQ(ReceivedScene(), 1u);
    // Anna had three posts, and the one not taken along is gone with its scene. Three chests
    // remain though she carried two: the one left behind persists as the single orphan.
    EXPECT_EQ(bert->All("post").size(), 2u);
    EXPECT_EQ(bert->All("chest").size(), 3u);
    EXPECT_EQ(std::ranges::count_if(bert->All("chest"), &TessarySync::IsOrphaned), 1);
}

/// Lets its rider off when it ends.
struct Raft : engine::Component {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<Raft, Component>("Test.Raft");
        return info;
    }
    void OnDisabled() override { rider->GetTransform().SetParent({}); }
    Ref<TessarySync> rider;
};

TEST_F(SceneManagerTest, AConnectionObjectOutlivesEachScene) {
    anna->bridge->ClientConnectionEntry = anna->Config("hero");
    Connect(*anna);
    Run();
    const Sync hero = anna->First("hero");
    // The hero is listed here but not in later loads: the connection object of the bridge has to
    // survive without being asked for.
    ASSERT_TRUE(Finish(TessarySceneManager::LoadScene(anna->bridge, 1, {hero})));
    ASSERT_TRUE(Finish(TessarySceneManager::LoadScene(anna->bridge, 0)));
    ASSERT_TRUE(hero);

    hero->GetTransform().SetParent(anna->engine->Create("Platform").GetTransform());
    ASSERT_TRUE(Finish(TessarySceneManager::LoadScene(anna->bridge, 1)));
    EXPECT_TRUE(hero);

    hero->RigidbodyUpdateMode = RigidbodyMode::Interpolated;
    hero->GetTransform().SetParent(anna->engine->Create("Platform").GetTransform());
    hero->GetTransform().SetParent({});  // in this mode, it stays in the scene of the platform
    // Looks like the hero but is not the object of the connection, so it ends with the scene.
    const Ref<engine::SceneObject> decoy = engine::Instantiate(hero->GetObject());
    const engine::RoutineHandle handle = anna->bridge->StartRoutine(TessarySceneManager::LoadScene(anna->bridge, 0));
    // Spawned after the load was started and attached to the hero, it has to come along though no
    // list names it.
    const Sync carried = anna->Spawn("chest");
    carried->GetTransform().SetParent(hero->GetTransform());
    ASSERT_TRUE(RunUntil([&] { return handle.IsDone(); }));
    ASSERT_TRUE(hero);
    EXPECT_FALSE(decoy);
    EXPECT_TRUE(carried->HasStateAuthority());
    TakeProblems();  // the chest syncs no placement

    Raft& raft = anna->engine->Create("Raft").Add<Raft>();
    raft.rider = hero;
    hero->GetTransform().SetParent(raft.GetTransform());
    // Lasts far longer than the test, so if it is done, the hero was stopped on the way even
    // though he still exists.
    const engine::RoutineHandle life =
        hero->StartRoutine([]() -> engine::Routine { co_await engine::Seconds(1000); }());
    ASSERT_TRUE(Finish(TessarySceneManager::LoadScene(anna->bridge, 1)));
    EXPECT_TRUE(hero && !life.IsDone());
}

TEST_F(SceneManagerTest, ObjectsGainedDuringTheWaitSurviveTheLoad) {
    Connect(*anna);
    const Sync cart = bert->Spawn("post"), load = bert->Spawn("chest"), other = bert->Spawn("chest");
    load->GetTransform().SetParent(cart->GetTransform());
    Run();
    const Sync hen = anna->Spawn("hen"), attached = anna->Spawn("chest"), copy = anna->First("post");
    attached->GetTransform().SetParent(anna->Spawn("post")->GetTransform());
    Run();
    bert->isFrozen = true;  // until Anna has adopted the hen again
    // The load waits for authority over the cart, which Bert cannot give while frozen. In the
    // meantime the hen, which was to be left behind, is adopted by Anna again.
    const engine::RoutineHandle handle =
        anna->bridge->StartRoutine(TessarySceneManager::LoadScene(anna->bridge, 1, {copy, attached}, {hen}));
    // These requests are made apart from the load. They are answered when Bert runs again, so Anna
    // gains two chests that are in neither list, one riding on the cart and one by itself.
    for (const Sync& chest : anna->All("chest"))
        if (chest != attached) chest->RequestAuthority(AuthorityType::Full);
    Run(1);
    EXPECT_TRUE(hen->HasStateAuthority());
    bert->isFrozen = false;
    ASSERT_TRUE(RunUntil([&] { return handle.IsDone(); }));
    Run();
    EXPECT_TRUE(bert->First("hen"));
    EXPECT_EQ(bert->All("chest").size(), 3u);
    EXPECT_TRUE(other->IsOrphaned());
    EXPECT_FALSE(load->IsOrphaned());  // it travels on the cart
    TakeProblems();                    // the chests sync no placement, and one is no root
}

TEST_F(SceneManagerTest, AttachedObjectsSurviveALaterTransferOfTheirParent) {
    Connect(*anna);
    const Sync carried = anna->Spawn("wagon");
    anna->Spawn("chest")->GetTransform().SetParent(carried->GetTransform());
    Run();
    ASSERT_TRUE(Finish(TessarySceneManager::LoadScene(anna->bridge, 1, {carried})));
    anna->Spawn("chest")->GetTransform().SetParent(anna->Spawn("wagon")->GetTransform());
    Run();
    // One chest was attached before the load, the other after it. Bert asks for the wagons alone,
    // so the chests have to outlast a change of owner that concerns just their parents.
    for (const Sync& wagon : bert->All("wagon")) wagon->RequestAuthority(AuthorityType::Full);
    Run();
    for (const Sync& wagon : bert->All("wagon")) EXPECT_TRUE(wagon->HasStateAuthority());
    EXPECT_EQ(bert->All("chest").size(), 2u);
    TakeProblems();  // the chests sync no placement
}

TEST_F(SceneManagerTest, AnObjectDetachedDuringTheWaitIsLeftBehind) {
    Connect(*anna);
    const Sync cart = anna->Spawn("post"), chest = anna->Spawn("chest");
    chest->GetTransform().SetParent(cart->GetTransform());
    Run();
    const engine::RoutineHandle handle =
        anna->bridge->StartRoutine(TessarySceneManager::LoadScene(anna->bridge, 1, {cart}));
    // The chest still hung on the cart when the load was started. Loose, it is no longer carried
    // along, but it is persistent, so Bert must keep his copy.
    chest->GetTransform().SetParent({});
    ASSERT_TRUE(RunUntil([&] { return handle.IsDone(); }));
    Run();
    EXPECT_TRUE(bert->First("chest"));
    TakeProblems();  // the chest syncs no placement
}

TEST_F(SceneManagerTest, AnObjectAbandonedBeforeTheRequestIsAdopted) {
    Connect(*anna);
    const Sync original = bert->Spawn("chest");
    Run();
    const Sync copy = anna->First("chest");
    // No frame runs before the load starts, so Anna's copy still seems to be Bert's. A request
    // finds no owner any more, and the load must adopt the chest instead of waiting on.
    original->AbandonAuthority();
    ASSERT_TRUE(Finish(TessarySceneManager::LoadScene(anna->bridge, 1, {copy})));
    EXPECT_TRUE(copy->HasStateAuthority());
}

TEST_F(SceneManagerTest, ADestroyedObjectIsNotLeftBehind) {
    Connect(*anna);
    anna->bridge->StartRoutine(TessarySceneManager::LoadScene(anna->bridge, 1));
    engine::Destroy(anna->Spawn("chest")->GetObject());  // ends with the frame in which the load begins
    Run();
    EXPECT_FALSE(bert->First("chest"));
}

TEST_F(SceneManagerTest, ADestroyedObjectIsNotWaitedFor) {
    Connect(*anna);
    const Sync berts = bert->Spawn("post");
    Run();
    const Sync copy = anna->First("post"), own = anna->Spawn("post");
    // A first Cave makes the name ambiguous: the load must put the object into the scene it has
    // made itself.
    const engine::Scene earlier = anna->engine->scenes.Load("Cave", {.mode = engine::LoadMode::Additive}).GetScene();
    // Anna has not heard of this yet, so her copy still exists when the load asks for it. Its end
    // must release the wait.
    engine::DestroyNow(berts->GetObject());

    ASSERT_TRUE(Finish(TessarySceneManager::LoadScene(anna->bridge, 1, {copy, own}, {}, engine::LoadMode::Additive)));
    EXPECT_FALSE(copy);
    EXPECT_EQ(own->GetObject().GetScene().Name(), "Cave");
    EXPECT_NE(own->GetObject().GetScene(), earlier);
}

TEST_F(SceneManagerTest, AnAddedSceneJoinsTheBridgeAndIsMergedOnRequest) {
    TestGame& carl = Join();
    // Both calls load Meadow. The post of the one by number ends up in Carl's scene, that of the
    // one by name in a scene of its own, hence two scenes and not three. By name the routine is
    // optional, as the name may be unknown.
    carl.bridge->StartRoutine(TessarySceneManager::LoadSceneAdditive(carl.bridge, 0));
    carl.bridge->StartRoutine(TessarySceneManager::LoadSceneAdditive(carl.bridge, "Meadow").value());
    Run();
    EXPECT_EQ(bert->All("post").size(), 2u);
    ASSERT_EQ(carl.engine->scenes.Count(), 2u);
    EXPECT_EQ(carl.All("post").at(0)->GetObject().GetScene(), carl.scene);
    EXPECT_EQ(carl.All("post").at(1)->GetObject().GetScene().Name(), "Meadow");
}

TEST_F(SceneManagerTest, UnknownScenesAreErrorsByName) {
    EXPECT_FALSE(TessarySceneManager::LoadScene(anna->bridge, "Moon"));
    EXPECT_FALSE(TessarySceneManager::LoadSceneAdditive(anna->bridge, "Mars"));
    // An unknown number is noticed when the routine runs, so there is a routine, and it has to
    // end.
    EXPECT_TRUE(Finish(TessarySceneManager::LoadSceneAdditive(anna->bridge, 7)));
    const Sync own = anna->Spawn("post");
    EXPECT_TRUE(Finish(TessarySceneManager::LoadScene(anna->bridge, 8, {own})));
    EXPECT_EQ(own->GetObject().GetScene(), anna->scene);
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("scenePath=Moon"), HasSubstr("scenePath=Mars"),
                                            HasSubstr("sceneBuildIndex=7"), HasSubstr("There is no scene 8")));
}

/// Three players take, give, abandon and adopt huts, quit, and change scenes with some of them. Nobody destroys a hut.
class RandomTravelsTest : public NetworkTest, public testing::WithParamInterface<int> {};

TEST_P(RandomTravelsTest, LoseNothingThatNobodyDestroyed) {
    constexpr size_t hutCount = 9;
    std::mt19937 random(GetParam());
    const auto oneIn = [&](size_t count) { return random() % count == 0; };
    const std::string adopts = oneIn(2) ? R"(, "orphanedBehavior": "AutoAdopt")" : "";
    AddTemplate("hut", {.sync = R"("lifetimeType": "Persistent")" + adopts});
    WriteContent("scenes/Cave", R"({"objects": []})");
    WriteContent("project", R"({"preloaded": ["registry"], "scenes": ["Cave"]})");
    for (int i = 0; i < 3; ++i) Join([](TessaryBridge& bridge) { bridge.mainBridge = true; });
    for (size_t i = 0; i < hutCount; ++i) games[i % 3]->Spawn("hut");
    Run();

    std::array<engine::RoutineHandle, 3> journeys;
    for (int deed = 0; deed < 150; ++deed) {
        // Waits of 0 to 0.14 seconds are short enough for deeds to meet requests and journeys that
        // are not finished.
        Run(0.02 * (random() % 8));
        const size_t who = random() % 3;
        const TestGame &game = *games[who], &other = *games[(who + 1) % 3];
        std::vector<Sync> huts = game.All("hut"), taken;
        if (!game.bridge->IsConnected()) {
            if (!game.bridge->IsConnecting()) game.bridge->Reconnect();
        } else if (oneIn(20)) {
            game.bridge->Disconnect();
            for (const Sync& hut : game.All("hut")) engine::DestroyNow(hut->GetObject());  // the server keeps them
        } else if (oneIn(4) && journeys[who].IsDone()) {
            std::ranges::copy_if(huts, std::back_inserter(taken), [&](const Sync&) { return oneIn(6); });
            // What is not taken is passed as left behind, so the two lists share no hut and
            // together name all that the player sees.
            for (const Sync& hut : taken) std::erase(huts, hut);
            journeys[who] = game.bridge->StartRoutine(TessarySceneManager::LoadScene(game.bridge, 0, taken, huts));
        } else if (!huts.empty()) {
            const Sync& hut = huts[random() % huts.size()];
            if (hut->IsOrphaned()) {
                hut->Adopt();
            } else if (!hut->HasStateAuthority()) {
                hut->RequestAuthority(AuthorityType::Full);
            } else if (oneIn(3)) {
                hut->AbandonAuthority();
            } else if (other.bridge->IsConnected()) {
                // The receiver is the next player in turn, 0 after 2, and so never the giver.
                hut->TransferAuthority(other.bridge->ClientID());
            }
        }
    }
    Run(3);
    // Players destroy their copies when they leave, so all have to be back, and get the huts from
    // the server, before the count.
    for (const auto& game : games)
        if (!game->bridge->IsConnected()) game->bridge->Reconnect();
    Run(3);
    for (const auto& game : games) EXPECT_EQ(game->All("hut").size(), hutCount);
    TakeProblems();  // for example, of huts given to a player who had just left
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomTravelsTest, testing::Range(0, SeedCount()));

}  // namespace
}  // namespace tessary
