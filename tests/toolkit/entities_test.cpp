/*
 * Checks that networked objects and their entities stay matched when messages, templates and scene
 * changes come at awkward times. A test registers templates, joins peers such as Anna and Bert,
 * acts on one side, runs the world and compares objects, events and logged problems on the other.
 * Late providers hold templates back until told to deliver, hooked instantiators act just before
 * an object wakes, and plain clients send entities that no toolkit object stands behind; the first
 * two must be installed before the entity in question arrives. The last part covers requests,
 * transfers, abandoning and adopting of authority.
 */
#include <random>

#include "bindings/marks.h"
#include "engine/describe.h"
#include "local/replication/server.h"
#include "tests/support/toolkit_support.h"
#include "tests/support/world.h"
#include "toolkit/entities/entities_manager.h"
#include "toolkit/entities/uniqueness_manager.h"
#include "toolkit/impl.h"
#include "toolkit/scenes/scene_manager.h"
#include "toolkit/templates/sync_config_registry.h"

namespace tessary {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class EntitiesTest : public NetworkTest {
protected:
    // Reduces objects to their x coordinate, which the tests use as a label, so that one
    // comparison checks which objects exist and how they are ordered.
    static std::vector<float> PlacesOf(const std::vector<Sync>& objects) {
        std::vector<float> places;
        for (const Sync& object : objects) places.push_back(object->GetTransform().Position().x);
        return places;
    }
    // The extra settings are pasted behind the last value of the JSON text, so they have to begin
    // with a comma. The fixed id makes any two gates rivals for one entity.
    void AddUniqueTemplate(const std::string& more = "") {
        AddTemplate("gate", {.sync = R"("uniquenessType": "NoDuplicates", "scenePrefabInstanceUUID": "north")" + more});
    }
};

TEST_F(EntitiesTest, AnObjectIsSharedTransferredAndDestroyed) {
    AddTemplate("lamb");
    TestGame &anna = Join(), &bert = Join();
    const Sync original = anna.Spawn("lamb", {1, 2, 3});
    ASSERT_TRUE(RunUntil([&] { return bool(bert.First("lamb")); }));
    const Sync copy = bert.First("lamb");
    EXPECT_EQ(copy->GetTransform().Position(), Vector3(1, 2, 3));
    // The prefix marks a copy without state authority. It goes away as soon as the copy has
    // received authority, as the check after the transfer shows.
    EXPECT_EQ(copy->Name(), "[network] lamb");
    EXPECT_FALSE(copy->HasStateAuthority());

    EXPECT_TRUE(copy->RequestAuthority(AuthorityType::Full));
    ASSERT_TRUE(RunUntil([&] { return copy->HasStateAuthority(); }));
    EXPECT_EQ(copy->Name(), "lamb");
    EXPECT_FALSE(original->HasStateAuthority());

    engine::Destroy(copy->GetObject());
    // A Sync turns false once its object is destroyed. Here the new owner's destroy reaches the
    // peer that had made the object.
    EXPECT_TRUE(RunUntil([&] { return !original; }));
}

TEST_F(EntitiesTest, RaisesTheEventsOfARemoteObjectInOrder) {
    AddTemplate("lamb");
    TestGame &anna = Join(), &bert = Join();
    std::vector<std::string> events;
    // The listeners are attached before the copy wakes, or the events of its instantiation would
    // be missed.
    HookedInstantiator::Install(bert.Config("lamb")).beforeWake = [&](TessarySync& sync) {
        RecordEvents(sync, events, subscriptions);
    };
    subscriptions.Listen(bert.bridge->onNetworkEntityCreated,
                         [&](auto, const NetworkEntityState& state) { events.push_back(state.Sync->Name()); });
    subscriptions.Listen(bert.bridge->onNetworkEntityDestroyed,
                         [&](auto, const auto&, DestroyReason reason) { events.push_back(ToText(reason)); });
    const Sync lamb = anna.Spawn("lamb");
    Run();
    // The copy raises its own events first. The bridge reports the entity last, when the name
    // already has its prefix.
    EXPECT_THAT(std::exchange(events, {}), ElementsAre("before", "instantiated", "-state", "-input", "[network] lamb"));
    const Sync copy = bert.First("lamb");
    const Entity entity = copy->EntityID();
    EXPECT_EQ(bert.bridge->EntityIdToGameObject(entity), engine::Ref(copy->GetObject()));
    EXPECT_EQ(TessaryBridge::OrvelObjectToEntityId(copy->GetTransform()), entity);

    lamb->ReleaseInstance();
    ASSERT_TRUE(RunUntil([&] { return !events.empty(); }));
    // The other way round at the end: the bridge reports the reason before the object raises its
    // own event.
    EXPECT_THAT(events, ElementsAre("ClientDestroy", "destroyed"));
    EXPECT_FALSE(bert.bridge->EntityIdToGameObject(entity));
    copy->GetObject().SetActive(false);  // which does not save it
    RunFrame();
    EXPECT_FALSE(copy);
}

/// Records its commands, each with the tag that its object has then.
struct LateListener : engine::Component {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<LateListener, Component>("Test.LateListener")
                                                  .Method<&LateListener::Receive>("Receive", "word")
                                                  .Mark(CommandAttribute{});
        return info;
    }
    void Receive(const std::string& word) {
        // Reads the tag when the command runs, not when it was sent. The text "two one" therefore
        // means that the word one ran after the tag had already become two.
        received.push_back(GetObject().Get<TessarySync>()->tessaryTag + " " + word);
        if (onReceived) onReceived();
    }
    // Lets a test detect commands that run before the component has started.
    void OnStart() override { hasStarted = true; }
    std::vector<std::string> received;
    std::function<void()> onReceived;
    bool hasStarted = false;
};

TEST_F(EntitiesTest, ALateObjectReceivesAllEarlierChanges) {
    engine::RegisterClasses({&LateListener::Class()});
    AddTemplate("lamb", {.sync = R"("bindings": [{"component": "lamb:Tessary.Toolkit.TessarySync",
                                                  "name": "tessaryPosition"}])",
                         .components = R"({"class": "Test.LateListener"})"});
    TestGame &anna = Join(), &bert = Join();
    LateProvider& provider = LateProvider::Install(bert.Config("lamb"));
    const Sync lamb = anna.Spawn("lamb", {10, 0, 0});
    for (const std::string word : {"one", "two"}) {
        // Lets the world run between the words, so that each tag and command travels in an update
        // of its own.
        Run();
        lamb->tessaryTag = word;
        lamb->SendCommand<&LateListener::Receive>(lamb->GetObject().Get<LateListener>(), MessageTarget::Other, word);
    }
    lamb->GetTransform().SetPosition({20, 0, 0});
    Run();
    lamb->TransferAuthority(bert.bridge->ClientID());
    Run();
    bert.bridge->SetFloatingOrigin({4, 0, 0});
    EXPECT_THAT(bert.All("lamb"), IsEmpty());

    provider.Deliver();
    // The last position 20 less the floating origin 4. The origin was set while the object was
    // still waiting, so stored positions must be converted on delivery.
    EXPECT_THAT(PlacesOf(bert.All("lamb")), ElementsAre(16));
    // Stored state shrinks to its latest value, while commands are kept one by one: both run in
    // order, and both see the last tag.
    EXPECT_THAT(bert.First("lamb")->GetObject().Get<LateListener>()->received, ElementsAre("two one", "two two"));
    EXPECT_TRUE(bert.First("lamb")->IsSynchronizedWithNetwork());
    // The transfer arrived during the wait too, so the object begins its life with authority.
    EXPECT_TRUE(bert.First("lamb")->HasStateAuthority());
}

TEST_F(EntitiesTest, AChangeOfSceneLosesNoCommand) {
    engine::RegisterClasses({&LateListener::Class()});
    AddTemplate("bell", {.components = R"({"class": "Test.LateListener"})"});
    WriteContent("scenes/Cave", R"({"objects": []})");
    WriteContent("project", R"({"preloaded": ["registry"], "scenes": ["Cave"]})");
    TestGame& anna = Join();
    TestGame& bert = Join([](TessaryBridge& bridge) { bridge.mainBridge = true; });
    std::vector<std::string> sent, received;
    bool isEarly = false;
    HookedInstantiator::Install(bert.Config("bell")).beforeWake = [&](TessarySync& sync) {
        LateListener& copy = *sync.GetObject().Get<LateListener>();
        copy.onReceived = [&] {
            // This list is shared by all copies that Bert gets. A command that runs twice, or in
            // none of them, makes it differ from the list of sent ones.
            received.push_back(copy.received.back());
            isEarly |= !copy.hasStarted;
        };
    };
    const Sync bell = anna.Spawn("bell");
    Run();
    const auto travel = [&] {
        bert.bridge->StartRoutine(TessarySceneManager::LoadScene(bert.bridge, 0));
        // One command a frame spreads them over the whole change of scene: before it, during it
        // and after the new copy exists.
        for (int frame = 0; frame < 40; ++frame) {
            // The argument is built before the entry is added, so the numbers begin at 0. The
            // first entry is " 0" and the word sent is "0", because Receive puts the empty tag and
            // a space in front.
            const std::string word = sent.emplace_back(" " + ToText(sent.size())).substr(1);
            bell->SendOrderedCommand<LateListener>("Receive", MessageTarget::Other, {word});
            RunFrame();
        }
    };
    for (int journey = 0; journey < 5; ++journey) travel();
    Run();
    EXPECT_EQ(received, sent);
    // No command may run on a copy whose OnStart is still to come.
    EXPECT_FALSE(isEarly);

    LateProvider& provider = LateProvider::Install(bert.Config("bell"));
    travel();
    Run(6);
    provider.Deliver();
    EXPECT_EQ(received, sent) << "also if the template loads slowly";
}

TEST_F(EntitiesTest, StoredCommandsOfAChildOutliveItsGroup) {
    engine::RegisterClasses({&LateListener::Class()});
    const std::string listener = R"({"class": "Test.LateListener"})";
    AddTemplate("lamb", {.components = listener});
    // The group brings its lamb along as a child. That child uses the same config as the separate
    // lamb template, so it can later exist without the flock.
    AddTemplate("flock",
                {.components = R"({"class": "Tessary.Toolkit.PrefabSyncGroup"})",
                 .object = R"("children": [{"name": "lamb", "components": [)" + listener +
                           R"(, {"class": "Tessary.Toolkit.TessarySync", "tessarySyncConfig": "configs/lamb"}]}])"});
    TestGame &anna = Join(), &bert = Join();
    // Nothing delivers this template, so Bert never gets a flock. The lamb can appear there just
    // by its own template, after it has left the group.
    LateProvider::Install(bert.Config("flock"));
    anna.Spawn("flock");
    Run();
    const Sync lamb = anna.First("lamb");
    TakeProblems();  // the lamb does not sync its rotation
    lamb->SendCommand<LateListener>("Receive", MessageTarget::Other, {std::string("baa")});
    Run();
    // Leaving the group makes the lamb an object of its own. The command that was stored while it
    // belonged to the flock has to move along.
    lamb->SetParent({});
    Run();
    ASSERT_TRUE(bert.First("lamb"));
    EXPECT_THAT(bert.First("lamb")->GetObject().Get<LateListener>()->received, ElementsAre(" baa"));
}

TEST_F(EntitiesTest, StoredUpdatesFollowAnOriginThatMoves) {
    const std::string member = R"({"component": "lamb:Tessary.Toolkit.TessarySync", "name": "tessary{0}"})";
    // The scale is bound ahead of the position, because its listener moves the origin in the
    // middle of applying the stored updates.
    AddTemplate("lamb",
                {.sync = "\"bindings\": [" + Format(member, "LocalScale") + ", " + Format(member, "Position") + "]"});
    AddTemplate("stone");
    TestGame &anna = Join(), &bert = Join();
    HookedInstantiator::Install(bert.Config("lamb")).beforeWake = [&](TessarySync& sync) {
        Binding& scaleBinding = *sync.bindings.Find(sync, "tessaryLocalScale");
        subscriptions.Listen(scaleBinding.OnNetworkSampleReceived, [&](const std::any& scale, auto...) {
            // Moves the origin on from 4 to 5 while other stored updates still have to be applied.
            if (std::any_cast<Vector3>(scale).x == 2) bert.bridge->TranslateFloatingOrigin(Vector3(1, 0, 0));
        });
    };
    LateProvider& provider = LateProvider::Install(bert.Config("lamb"));
    const Sync lamb = anna.Spawn("lamb", {10, 0, 0}), second = anna.Spawn("lamb", {10, 0, 0});
    Run();
    lamb->GetTransform().SetLocalScale(Vector3(2));
    second->GetTransform().SetPosition({30, 0, 0});
    Run();
    bert.bridge->SetFloatingOrigin({4, 0, 0});
    bert.Spawn("stone");  // sends the server the new origin, so the next update is stored separately
    Run();
    lamb->GetTransform().SetPosition({20, 0, 0});
    Run();

    provider.Deliver();
    // Both places are relative to the final origin 5: 20 gives 15 and 30 gives 25. With the origin
    // 4 from before the delivery they would be 16 and 26.
    EXPECT_TRUE(RunUntil([&] { return PlacesOf(bert.All("lamb")) == std::vector<float>{15, 25}; }));
}

TEST_F(EntitiesTest, TheNumberOfWaitingCommandsIsLimited) {
    constexpr size_t each = EntitiesManager::MaxHeldCommandsPerEntity, all = EntitiesManager::MaxHeldCommands;
    engine::RegisterClasses({&LateListener::Class()});
    AddTemplate("lamb", {.components = R"({"class": "Test.LateListener"})"});
    TestGame &anna = Join(), &bert = Join();
    LateProvider& provider = LateProvider::Install(bert.Config("lamb"));
    const Sync lamb = anna.Spawn("lamb");
    Run();
    // Sends one command more than one entity may hold. A frame after each keeps them apart, and
    // the single excess command is the one that gets logged.
    for (size_t i = 0; i <= each; ++i, RunFrame())
        lamb->SendCommand<LateListener>("Receive", MessageTarget::Other, {ToText(i)});
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitBridgeCanNotHandleCommand")));
    provider.Deliver();
    EXPECT_THAT(bert.First("lamb")->GetObject().Get<LateListener>()->received, SizeIs(each));

    // Those that have run, and those of entities that are gone, leave their room to others.
    std::vector<Entity> waiting;
    subscriptions.Listen(bert.bridge->Client()->OnEntityCreated, [&](Entity id, auto&) { waiting.push_back(id); });
    for (int round = 0; round < 2; ++round) {
        for (const Sync& old : anna.All("lamb")) old->ReleaseInstance();
        // Makes one lamb more than would fill the total at the limit per entity. With limits of
        // 100 and 10, say, eleven lambs would offer 110 commands.
        for (size_t i = 0; i <= all / each; ++i) anna.Spawn("lamb");
        Run(1);
        size_t held = 0;
        // Fills up each new entity directly. The exchange empties the list, so the next round
        // deals with its own entities alone.
        for (const Entity id : std::exchange(waiting, {}))
            for (size_t i = 0; i < each; ++i)
                held += bert.bridge->EntitiesManager()->AddDelayedCommand(local::Say(""), MessageTarget::Other, id);
        // The second round reaches the full number again, which shows that released entities have
        // given their room back.
        EXPECT_EQ(held, all);
    }
}

TEST_F(EntitiesTest, ATemplateLoadedTooLateCreatesNoObject) {
    AddTemplate("lamb");
    TestGame &anna = Join(), &bert = Join();
    LateProvider& provider = LateProvider::Install(bert.Config("lamb"));
    // Three ways for an entity to end before its template arrives: it is released, its peer
    // reconnects, or the whole bridge is destroyed.
    const std::function<void(const Sync&)> ends[] = {
        [&](const Sync&) {},
        [&](const Sync&) {
            bert.bridge->Disconnect();
            Connect(bert);  // the next entity gets the same number
        },
        [&](const Sync&) { engine::DestroyNow(*bert.bridge); },
    };
    for (const auto& end : ends) {
        const Sync lamb = anna.Spawn("lamb");
        Run();
        // Takes the callbacks out of the provider, so that the test can call the old one itself
        // when its entity is gone.
        const std::vector<SyncCallback> stale = std::exchange(provider.waiting, {});
        lamb->ReleaseInstance();
        // Just the first case lets Bert learn of the release. In the other two he is frozen
        // meanwhile, so the entity ends for him by the reconnect or by the loss of the bridge.
        bert.isFrozen = &end != ends;
        Run();
        bert.isFrozen = false;
        end(lamb);
        const Sync next = anna.Spawn("lamb");
        Run();
        ASSERT_THAT(stale, SizeIs(1));
        stale[0](provider.LoadAsset("lamb"));
        // The old callback must not create an object for the next entity either, although that one
        // has the same template and, after the reconnect, the same number.
        EXPECT_THAT(bert.All("lamb"), IsEmpty());
        next->ReleaseInstance();
        Run();
        // Drops the request of the next lamb, so that the following round again finds exactly one.
        provider.waiting.clear();
    }
}

TEST_F(EntitiesTest, AfterAFailedInstantiationEachObjectStillGetsItsOwnEntity) {
    AddTemplate("lamb");
    TestGame &anna = Join(), &bert = Join();
    HookedInstantiator::Install(bert.Config("lamb")).beforeWake = [](TessarySync& sync) {
        // Just the lamb at x 1 fails, and its object is already destroyed when the exception is
        // thrown.
        if (sync.GetTransform().Position().x != 1) return;
        engine::DestroyNow(sync.GetObject());
        throw Exception("no room");
    };
    anna.Spawn("lamb", {1, 0, 0})->tessaryTag = "first";
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitEntitiesManagerInstantiationException")));
    anna.Spawn("lamb", {2, 0, 0})->tessaryTag = "second";
    Run();
    // The failure before it must not shift the pairing: the second object gets the second entity.
    EXPECT_EQ(bert.First("lamb")->tessaryTag, "second");
    EXPECT_EQ(bert.Spawn("lamb")->tessaryTag, "first");  // it has waited for any object of its template
}

TEST_F(EntitiesTest, ANewObjectDoesNotTakeAnotherObjectsEntity) {
    AddTemplate("lamb");
    TestGame &anna = Join(), &bert = Join();
    Sync nested;
    HookedInstantiator::Install(bert.Config("lamb")).beforeWake = [&](TessarySync& sync) {
        // Spawns a local lamb while a remote one is still being created. The nested lamb must not
        // take the entity that is meant for the outer one.
        if (sync.GetTransform().Position().x == 1) nested = bert.Spawn("lamb", {2, 0, 0});
    };
    anna.Spawn("lamb", {1, 0, 0});
    Run();
    EXPECT_TRUE(nested->HasStateAuthority());
    // Anna sees her own lamb and a second one at 2, so the nested lamb was given an entity of its
    // own.
    EXPECT_THAT(PlacesOf(anna.All("lamb")), ElementsAre(1, 2));
}

TEST_F(EntitiesTest, ATemplateMayBeginInactive) {
    AddTemplate("ghost", {.object = R"("active": false)"});
    // Carl is added but not connected, which leaves time for the hook below.
    TestGame &anna = Join(), &bert = Join(), &carl = AddGame();
    anna.Spawn("ghost")->GetObject().SetActive(true);
    int boundCount = 0;
    HookedInstantiator::Install(carl.Config("ghost")).beforeWake = [&](TessarySync& sync) {
        subscriptions.Listen(sync.onNetworkedInstantiation, [&](const Sync& copy) {
            ++boundCount;
            // Deactivates the copy from within its own instantiation event, which must not raise
            // that event a second time.
            copy->GetObject().SetActive(false);
        });
    };
    Connect(carl);
    Run();
    // The template begins inactive, but the copy of an active object is activated: by default the
    // search leaves out inactive ones.
    EXPECT_THAT(bert.All("ghost"), SizeIs(1));
    EXPECT_EQ(boundCount, 1);
    // This comes from Carl, who deactivates a copy over which he has no authority.
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSyncDestroyNonAuthority")));
}

TEST_F(EntitiesTest, ChildrenAppearAfterTheirParent) {
    AddTemplate("cart");
    AddTemplate("lamb");
    TestGame& bert = Join();
    LateProvider& carts = LateProvider::Install(bert.Config("cart"));
    local::TestClient& plain = JoinPlain();
    const Entity first = CreatePlain(plain, {"cart"}), second = CreatePlain(plain, {"cart"});
    // The x coordinates label the lambs: 1 and 4 belong to the first cart, 2 to the second, and 3
    // to lamb 1.
    const Entity child = CreatePlain(plain, {"lamb", {1, 0, 0}, first});
    CreatePlain(plain, {"lamb", {2, 0, 0}, second});
    CreatePlain(plain, {"lamb", {3, 0, 0}, child});
    const Entity shortLived = CreatePlain(plain, {"lamb", {4, 0, 0}, first});
    Run();
    plain.Destroy(shortLived);
    Run();
    // None may appear yet, since each of them waits for a parent directly or through another lamb.
    EXPECT_THAT(bert.All("lamb"), IsEmpty());

    carts.Deliver();
    bert.bridge->ReceiveFromNetwork();
    EXPECT_THAT(bert.All("lamb"), SizeIs(1));  // those of one parent at a time
    CreatePlain(plain, {"lamb", {5, 0, 0}, second});
    Run();
    // Lambs 1, 2, 3 and 5. Number 4 was destroyed while it waited, and 5 came after the carts had
    // been delivered.
    EXPECT_THAT(bert.All("lamb"), SizeIs(4));
}

TEST_F(EntitiesTest, DestroyedChildrenDoNotBlockOthers) {
    AddTemplate("cart");
    AddTemplate("lamb");
    TestGame& bert = Join();
    LateProvider& carts = LateProvider::Install(bert.Config("cart"));
    local::TestClient& plain = JoinPlain();
    // The inner call runs first, so each lamb has a cart of its own.
    CreatePlain(plain, {"lamb", {}, CreatePlain(plain, {"cart"})});
    Run();
    const Entity shortLived = CreatePlain(plain, {"lamb", {}, CreatePlain(plain, {"cart"})});
    Run();
    plain.Destroy(shortLived);
    Run();
    carts.Deliver();
    bert.bridge->ReceiveFromNetwork();
    // One read creates the children of one parent. The cart whose lamb is gone must not use up
    // that turn.
    EXPECT_THAT(bert.All("lamb"), SizeIs(1));
}

TEST_F(EntitiesTest, AChildWaitsOnlyWhileItsParentIsKnown) {
    AddTemplate("cart", {.config = R"("objectProvider": {"class": "Tessary.Toolkit.AssetDatabaseProvider"})"});
    AddTemplate("lamb");
    TestGame& bert = Join();
    local::TestClient& plain = JoinPlain();
    // The component lets the lamb outlive its cart at the server. Without it, the destroy below
    // would take the lamb along.
    const Entity cart = plain.Create(Component(position, {}), ComponentRecord(FindComponent("PreserveChildren")),
                                     Component(FindField<int32_t>("AssetId", "value"), NetworkIdOf("cart")));
    CreatePlain(plain, {"lamb", {}, cart});
    Run();
    EXPECT_THAT(bert.All("lamb"), IsEmpty());
    plain.Destroy(cart);
    Run();
    // Once the cart's entity is gone there is nothing left to wait for, and the lamb appears
    // without a parent.
    EXPECT_THAT(bert.All("lamb"), SizeIs(1));
}

TEST_F(EntitiesTest, AUniqueObjectOfTwoScenesBecomesOneEntity) {
    AddUniqueTemplate();
    TestGame& anna = Join();
    anna.Spawn("gate", {7, 0, 0});
    Run();
    // Describes how the load of the older gate's template falls in relation to the end of the
    // newer entity, and whether the object that Bert made survives.
    struct Case {
        UniqueObjectReplacementStrategy strategy;
        int framesAfterDestroy;  ///< at which the older entity gets through; negative for before
        bool staysTheObject;
    };
    using enum UniqueObjectReplacementStrategy;
    // With Replace, Bert's object takes over the older entity in each case. With Destroy it gives
    // way to a new copy, except when the template arrives just as its own entity has ended.
    for (const Case& c : {Case{Replace, -1, true},
                          {Replace, 0, true},
                          {Replace, 5, true},
                          {Destroy, -1, false},
                          {Destroy, 0, true},
                          {Destroy, 5, false}}) {
        SCOPED_TRACE(Format("{0} {1}", c.strategy, c.framesAfterDestroy));
        TestGame& bert = AddGame();
        LateProvider& provider = LateProvider::Install(bert.Config("gate"));
        HookedInstantiator::Install(bert.Config("gate")).beforeDestroy = [](TessarySync& sync) {
            // Removes the object at once, so that the checks at the end do not find one that is
            // merely about to go.
            engine::DestroyNow(sync.GetObject());
        };
        Connect(bert);
        // Anna's gate has reached Bert but has no object there yet, so his own spawn does not know
        // of the rival.
        ASSERT_TRUE(RunUntil([&] { return !provider.waiting.empty(); }));
        const Sync gate = bert.Spawn("gate");
        gate->replacementStrategy = c.strategy;
        const Entity own = gate->EntityID();
        if (c.framesAfterDestroy >= 0) {
            // The server keeps the older of the two entities, so Bert's own disappears again.
            ASSERT_TRUE(RunUntil([&] { return !bert.bridge->Client()->EntityExists(own); }));
        }
        for (int i = 0; i < c.framesAfterDestroy; ++i) RunFrame();
        for (int i = 0; i < 2; ++i) {  // the template is loaded again after waiting for the destroy
            provider.Deliver();
            Run();
        }
        // Bert's gate was made without a position, so the 7 shows that the remaining object
        // follows Anna's entity, whichever object it is.
        ASSERT_THAT(PlacesOf(bert.All("gate", engine::Inactive::Include)), ElementsAre(7));
        EXPECT_EQ(bert.First("gate") == gate, c.staysTheObject);
        EXPECT_FALSE(bert.First("gate")->HasStateAuthority());
        EXPECT_THAT(anna.All("gate", engine::Inactive::Include), SizeIs(1));
        // Removes Bert, so that the next case again begins with Anna alone.
        games.pop_back();
    }
}

TEST_F(EntitiesTest, ACarriedUniqueObjectOutlivesItsCarriersCopy) {
    // All three parts of the transform are bound, because a synced child that lacks its rotation
    // logs a problem when it gets a parent.
    AddUniqueTemplate(R"(, "bindings": [{"component": "gate:Tessary.Toolkit.TessarySync", "name": "tessaryPosition"},
                                        {"component": "gate:Tessary.Toolkit.TessarySync", "name": "tessaryRotation"},
                                        {"component": "gate:Tessary.Toolkit.TessarySync", "name": "tessaryLocalScale"}])");
    AddTemplate("lamb");
    AddTemplate("ship", {.sync = R"("uniquenessType": "NoDuplicates")"});
    TestGame &anna = Join(), &bert = AddGame();
    // Bert makes his gate before he connects. On connecting, this object has to take over Anna's
    // entity and follow it onto the lamb.
    const Sync lamb = anna.Spawn("lamb"), gate = bert.Spawn("gate");
    anna.Spawn("gate")->GetTransform().SetParent(lamb->GetTransform());
    Connect(bert);
    const auto isCarried = [&] { return gate && gate->GetTransform().Parent() && gate->GetObject().IsActive(); };
    ASSERT_TRUE(RunUntil(isCarried));
    bert.bridge->Disconnect();
    Run();
    Connect(bert);
    EXPECT_TRUE(RunUntil(isCarried));
    // It is still the object that Bert made. The lamb's copy went away with the disconnect, so the
    // gate must have been detached first.
    EXPECT_THAT(bert.All("gate", engine::Inactive::Include), ElementsAre(gate));

    // The same holds if the two are destroyed one after the other.
    anna.First("gate")->ReleaseInstance();
    Run();
    engine::Destroy(lamb->GetObject());
    Run();
    ASSERT_TRUE(gate);

    // It stays on a carrier that is unique too.
    const Sync ship = bert.Spawn("ship");
    Run();
    anna.Spawn("gate")->GetTransform().SetParent(anna.First("ship")->GetTransform());
    ASSERT_TRUE(RunUntil(isCarried));
    anna.bridge->Disconnect();
    ASSERT_TRUE(RunUntil([&] { return !gate->GetObject().IsActive(); }));
    // The carrier does not go away when Anna leaves, so the gate is deactivated where it is and
    // not detached.
    EXPECT_EQ(gate->GetTransform().Parent(), engine::Ref(ship->GetTransform()));
}

TEST_F(EntitiesTest, ASharedPartStaysOnASharedObjectWhoseOwnerLeaves) {
    AddUniqueTemplate(R"(, "bindings": [{"component": "gate:Tessary.Toolkit.TessarySync", "name": "tessaryPosition"},
                                        {"component": "gate:Tessary.Toolkit.TessarySync", "name": "tessaryRotation"},
                                        {"component": "gate:Tessary.Toolkit.TessarySync", "name": "tessaryLocalScale"}])");
    AddTemplate("ship", {.sync = R"("uniquenessType": "NoDuplicates", "tessaryUUID": "ship")"});
    struct Case {
        const char *older, *newer;
        bool doesOwnerLeave;
    };
    // Covers both orders in which the two entities can reach Bert, each with the owner leaving and
    // with Bert leaving himself.
    for (const auto& [older, newer, doesOwnerLeave] :
         {Case{"ship", "gate", true}, {"gate", "ship", true}, {"ship", "gate", false}, {"gate", "ship", false}}) {
        SCOPED_TRACE(Format("{0} {1}", older, doesOwnerLeave));
        TestGame &anna = Join(), &bert = AddGame();
        // Bert builds the pair offline, with the same ids that Anna uses.
        const Sync ship = bert.Spawn("ship"), gate = bert.Spawn("gate");
        gate->GetTransform().SetParent(ship->GetTransform());
        anna.Spawn(older);
        anna.Spawn(newer);
        anna.First("gate")->GetTransform().SetParent(anna.First("ship")->GetTransform());
        Connect(bert);
        Run();
        // Anna's entities are the older ones, so both of Bert's objects have become copies of
        // hers.
        ASSERT_FALSE(gate->HasStateAuthority() || ship->HasStateAuthority());
        ASSERT_TRUE(gate->GetObject().IsActive());
        (doesOwnerLeave ? anna : bert).bridge->Disconnect();
        Run();
        EXPECT_FALSE(ship->GetObject().IsActive());
        // Both are deactivated and not destroyed, and neither may lose the other on the way.
        EXPECT_EQ(gate->GetTransform().Parent(), engine::Ref(ship->GetTransform()));
        ship->GetObject().SetActive(true);
        gate->GetObject().SetActive(true);
        Run();
        // If Anna has left, Bert's objects get entities of their own. If Bert has left, they have
        // none, and an object without an entity has full authority.
        EXPECT_TRUE(gate->HasStateAuthority() && ship->HasStateAuthority());
        EXPECT_EQ(gate->GetTransform().Parent(), engine::Ref(ship->GetTransform()));
        // Both peers leave the test, so no ship or gate of this case meets the next one.
        games.clear();
    }
}

TEST_F(EntitiesTest, ANewUniqueObjectOutlivesADestroyedRival) {
    AddTemplate("gate", {.sync = R"("uniquenessType": "NoDuplicates", "lifetimeType": "Persistent")"});
    TestGame &anna = Join(), &bert = Join();
    LateProvider& provider = LateProvider::Install(bert.Config("gate"));
    bert.network->Lose(0, 0.2f);
    size_t count = 0;
    for (const bool isAbandoned : {false, true}) {
        // The template is loaded before or after the server has confirmed Bert's gate.
        for (const double secondsToLoad : {0.25, 0.5}) {
            SCOPED_TRACE(Format("{0} {1}", isAbandoned, secondsToLoad));
            for (const TestGame* game : {&anna, &bert})
                game->bridge->UniquenessManager()->RegisterUniqueId(ToText(count));
            const Sync rival = anna.Spawn("gate");
            Run(0.15);
            const Sync gate = bert.Spawn("gate");
            // An abandoned gate has no owner who could keep it, so it has to survive as an orphan.
            if (isAbandoned) gate->AbandonAuthority();
            Run(0.05);
            engine::DestroyNow(rival->GetObject());  // Bert still receives it, but the server never had both
            Run(secondsToLoad);
            provider.Deliver();
            Run(2);
            ++count;
            // Each round leaves one persistent gate behind, so both games hold three of them after
            // the third round.
            for (const TestGame* game : {&anna, &bert}) EXPECT_THAT(game->All("gate"), SizeIs(count));
        }
    }
}

/// Three peers compete for one unique object over a bad network, in short rounds that each end in agreement.
class RandomRivalsTest : public EntitiesTest, public testing::WithParamInterface<int> {
protected:
    // True with a chance of one in count. The count must not be 0, as it is the divisor.
    bool OneIn(size_t count) { return random_() % count == 0; }
    TestGame& AnyGame() { return *games[random_() % games.size()]; }
    void Worsen(const TestGame& game) {
        // The two values are drawn separately: the first is 0, 0.1, 0.2 or 0.3, and the second 0,
        // 0.05, 0.1 or 0.15.
        game.network->Lose(0.1f * static_cast<float>(random_() % 4), 0.05f * static_cast<float>(random_() % 4));
    }
    // The entity state has to be checked as well, because an object without an entity also reports
    // authority.
    static bool Owns(const Sync& gate) { return gate && gate->EntityState() && gate->HasStateAuthority(); }

    // Seeded with the test's parameter, so one seed draws the same sequence of numbers in each
    // run.
    std::mt19937 random_{static_cast<uint32_t>(GetParam())};
};
INSTANTIATE_TEST_SUITE_P(Seeds, RandomRivalsTest, testing::Range(0, SeedCount()));

TEST_P(RandomRivalsTest, PeersAgreeOnTheUniqueObject) {
    const bool isPersistent = OneIn(2), loadsLate = OneIn(2);
    AddUniqueTemplate(std::string(isPersistent ? R"(, "lifetimeType": "Persistent")" : "") +
                      (OneIn(2) ? R"(, "replacementStrategy": "Destroy")" : ""));
    std::vector<LateProvider*> providers;
    for (int i = 0; i < 3; ++i) {
        const TestGame& game = Join();
        if (loadsLate) providers.push_back(&LateProvider::Install(game.Config("gate")));
    }
    const auto spawn = [&](const TestGame& game, const Sync&) {
        const Sync gate = game.Spawn("gate");
        // The new object may have been bound to a rival's entity or be gone already, and then
        // there is nothing to tag.
        if (!Owns(gate)) return;
        gate->tessaryTag = ToText(random_() % 1000);
        if (isPersistent && OneIn(3)) gate->AbandonAuthority();
    };
    std::vector<std::function<void(TestGame&, const Sync&)>> deeds = {
        [&](TestGame& game, const Sync&) {
            game.network->Lose(0);  // otherwise the others may have to wait for the timeout
            game.bridge->Disconnect();
            game.bridge->Reconnect();
            Worsen(game);
        },
        [](auto&, const Sync& gate) {
            // An orphan refuses requests and has to be adopted, so the state decides which of the
            // two calls is made.
            gate->IsOrphaned() ? gate->Adopt() : gate->RequestAuthority(AuthorityType::Full);
        },
        [&](auto&, const Sync& gate) { gate->TransferAuthority(AnyGame().bridge->ClientID()); },
        [](auto&, const Sync& gate) { gate->AbandonAuthority(); },
        [](auto&, const Sync& gate) {
            if (Owns(gate)) gate->ReleaseInstance();
        },
        [](auto&, const Sync& gate) {
            if (Owns(gate)) engine::DestroyNow(gate->GetObject());
        },
    };
    // Drops about half of the deeds, so that different seeds try different mixtures.
    std::erase_if(deeds, [&](const auto&) { return OneIn(2); });
    // Added after the selection, so that the list has at least one entry and the remainder below
    // is not taken by zero.
    deeds.emplace_back(spawn);

    for (int round = 0; round < 20 && !HasFailure(); ++round) {
        for (const auto& game : games) Worsen(*game);
        for (int frame = 0; frame < 60; ++frame) {
            for (LateProvider* provider : providers)
                if (OneIn(20)) provider->Deliver();
            RunFrame();
            TestGame& game = AnyGame();
            const Sync gate = game.First("gate");
            // Acts in about one frame of four. A game without a gate, or with one that has no
            // entity, can do nothing but spawn.
            if (OneIn(4)) (gate && gate->EntityState() ? deeds[random_() % deeds.size()] : spawn)(game, gate);
        }
        for (const auto& game : games) game->network->Lose(0);
        // A delivered template can lead to another request, so running and delivering are repeated
        // until things have settled.
        for (int i = 0; i < 5; ++i) {
            Run();
            for (LateProvider* provider : providers) provider->Deliver();
        }
        std::vector<std::string> seen;
        size_t owners = 0;
        for (const auto& game : games) {
            std::string& all = seen.emplace_back();
            for (const Sync& gate : game->All("gate")) {
                // The tag tells different gates apart even when their number is the same, and the
                // flag shows whether the gate is bound.
                all += Format("gate {0} {1} ", gate->tessaryTag, gate->IsSynchronizedWithNetwork());
                owners += gate->HasStateAuthority();
            }
        }
        EXPECT_THAT(seen, testing::Each(seen.front())) << "round " << round;
        // No owner at all is allowed as well, since the gate may be an orphan or may not exist.
        EXPECT_LE(owners, 1u);
    }
    TakeProblems();  // not every request is possible
}

TEST_F(EntitiesTest, ANewUniqueObjectTakesItsWaitingEntity) {
    AddTemplate("gate", {.sync = R"("uniquenessType": "NoDuplicates", "unsyncedNetworkEntityPriority": "UniqueId")"});
    TestGame &anna = Join(), &bert = Join();
    // The registered id is used up by the first gate. The second finds none and has to make its
    // own.
    anna.bridge->UniquenessManager()->RegisterUniqueId("north");
    EXPECT_EQ(anna.Spawn("gate")->ManualUniqueId(), "north");
    const std::string made = anna.Spawn("gate")->ManualUniqueId();
    // Eight hexadecimal digits, three groups of four and a last one of twelve, joined by hyphens.
    EXPECT_THAT(made, testing::MatchesRegex("[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}"));
    Run(1);
    EXPECT_THAT(anna.All("gate"), SizeIs(2));
    EXPECT_THAT(bert.All("gate"), SizeIs(2));
    // Bert's copy is registered under the generated id too, though the entity is Anna's.
    EXPECT_FALSE(bert.bridge->UniquenessManager()->TryGetUniqueObject(made)->HasStateAuthority());
}

TEST_F(EntitiesTest, TheActiveOneOfTwoObjectsWithOneIdIsKept) {
    AddUniqueTemplate();
    TestGame &anna = Join(), &bert = Join();
    const Sync first = anna.Spawn("gate"), second = anna.Spawn("gate");
    Run();
    // Both gates have the same id and the first one is active, so the newcomer goes.
    EXPECT_FALSE(second);
    const Sync copy = bert.First("gate");
    first->ReleaseInstance();  // which only deactivates it
    Run();
    EXPECT_THAT(bert.All("gate"), IsEmpty());
    const Sync third = anna.Spawn("gate");
    Run();
    // Now the registered gate is the inactive one, so it is the old object that goes, even from
    // the list with inactive ones.
    EXPECT_THAT(anna.All("gate", engine::Inactive::Include), ElementsAre(third));
    // Bert has kept his deactivated copy, and uses the same object for the third gate.
    EXPECT_THAT(bert.All("gate"), ElementsAre(copy));
}

TEST_F(EntitiesTest, ACopyKeepsItsUniqueIdWhileItsCarrierIsDestroyed) {
    AddUniqueTemplate();
    AddTemplate("lamb");
    TestGame &anna = Join(), &bert = Join();
    anna.Spawn("gate");
    const Sync lamb = bert.Spawn("lamb");
    Run();
    const Sync copy = bert.First("gate");
    copy->SetParent(lamb->GetTransform());
    // The destroy does not take effect at once, so the copy still hangs on the dying lamb when a
    // rival with its id is spawned.
    engine::Destroy(lamb->GetObject());
    bert.Spawn("gate");
    Run();
    // The copy got away from the lamb and kept its id, so the rival had to yield.
    EXPECT_THAT(bert.All("gate"), ElementsAre(copy));
}

TEST_F(EntitiesTest, AnObjectThatAwaitsItsReleaseGetsNoNewEntity) {
    AddUniqueTemplate();
    AddTemplate("ship", {.sync = R"("uniquenessType": "NoDuplicates", "tessaryUUID": "ship")"});
    TestGame &anna = Join(), &bert = Join();
    anna.Spawn("gate");
    const Sync ship = bert.Spawn("ship");
    Run();
    const Sync copy = bert.First("gate");
    copy->SetParent(ship->GetTransform());
    anna.First("gate")->ReleaseInstance();
    // The copy has already let go of its bridge, but its release is not complete.
    ASSERT_TRUE(RunUntil([&] { return !copy->TessaryBridge(); }));
    // Toggling the carrier also deactivates and activates the copy, which could otherwise register
    // it as a new object.
    for (const bool isActive : {false, true}) ship->GetObject().SetActive(isActive);
    EXPECT_FALSE(copy->IsSynchronizedWithNetwork());
}

TEST_F(EntitiesTest, AUniqueIdMatchesOnlyObjectsOfItsTemplate) {
    AddUniqueTemplate();
    AddTemplate("lamb");
    TestGame& bert = Join();
    const Sync gate = bert.Spawn("gate");
    // The gate becomes inactive but stays registered under its id, ready to be used again.
    gate->ReleaseInstance();
    Run();
    local::TestClient& plain = JoinPlain();
    // Has the gate's id but the template of a lamb. It must get an object of its own and leave the
    // inactive gate alone.
    const Entity impostor = CreatePlain(plain, {.assetId = "lamb", .uniqueId = "north"});
    Run();
    EXPECT_THAT(bert.All("gate"), IsEmpty());
    EXPECT_THAT(bert.All("lamb"), SizeIs(1));
    plain.Destroy(impostor);
    Run();
    // The end of the other entity must not remove the gate's registration.
    EXPECT_EQ(bert.bridge->UniquenessManager()->TryGetUniqueObject("north"), gate);
}

TEST_F(EntitiesTest, ForgedGroupChildrenCannotTakeLocalObjects) {
    AddUniqueTemplate();
    AddTemplate("lamb");
    TestGame& bert = Join();
    local::TestClient& plain = JoinPlain();
    // Both entities claim to come from a group although they have no parent, so there is no group
    // in which their objects could be found.
    CreatePlain(plain, {.assetId = "lamb", .isFromGroup = true});
    CreatePlain(plain, {.assetId = "lamb", .uniqueId = "north", .isFromGroup = true});
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitEntitiesManagerInstantiationException")));
    // The spawned objects get entities of their own, and so are not bound to either of those from
    // the plain client.
    EXPECT_TRUE(bert.Spawn("lamb")->HasStateAuthority());
    EXPECT_TRUE(bert.Spawn("gate")->HasStateAuthority());
}

TEST_F(EntitiesTest, AHeldChildEndsWithItsGroupBeforeItHasAnObject) {
    AddTemplate("cart");
    TestGame& anna = Join();
    local::TestClient& plain = JoinPlain();
    const Entity cart = CreatePlain(plain, {"cart"});
    // Claims to be part of the cart's group, but the cart template has no such child. Anna
    // therefore knows the entity without having an object for it.
    const Entity wheel = CreatePlain(plain, {.assetId = "cart", .parent = cart, .uniqueId = "id", .isFromGroup = true});
    Run();
    // The wheel goes first, so Anna already holds authority over it when she becomes the owner of
    // the cart.
    for (const Entity entity : {wheel, cart}) {
        plain.core->SendAuthorityTransfer(entity, anna.bridge->ClientID(), true, AuthorityType::Full);
        Run();
    }
    ASSERT_TRUE(anna.First("cart")->HasStateAuthority());
    engine::DestroyNow(anna.First("cart")->GetObject());
    Run();
    EXPECT_FALSE(plain.core->EntityExists(cart));
    // Destroying the cart's object has to end the wheel's entity as well, since no object of its
    // own would ever do so.
    EXPECT_FALSE(plain.core->EntityExists(wheel));
}

TEST_F(EntitiesTest, APersistentChildWithoutItsGroupBecomesAnOrphan) {
    AddTemplate("cart");
    TestGame& anna = Join();
    local::TestClient& plain = JoinPlain();
    const Entity cart = CreatePlain(plain, {"cart"});
    const Entity wheel = CreatePlain(plain, {.assetId = "cart", .parent = cart, .uniqueId = "id", .isFromGroup = true});
    ComponentRecord persistence = Definition::GeneratePersistenceData();
    // Makes the wheel persistent, which is what separates this case from the one above.
    plain.core->UpdateComponents(wheel, {&persistence, 1});
    Run();
    engine::DestroyNow(anna.First("cart")->GetObject());  // as a change of scene does
    // Anna receives authority over an entity for which she has no object. Being persistent, it is
    // given up and not destroyed.
    plain.core->SendAuthorityTransfer(wheel, anna.bridge->ClientID(), true, AuthorityType::Full);
    Run();
    plain.core->SendAdoptOrphanRequest(wheel);
    Run();
    // The plain client could adopt the wheel again, so the entity still existed and had no owner.
    EXPECT_TRUE(plain.core->HasAuthorityOverEntity(wheel, AuthorityType::Full));
    // Comes from the cart, which Anna destroyed without having authority over it.
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSyncDestroyNonAuthority")));
}

TEST_F(EntitiesTest, AnObjectBeyondTheEntityLimitIsDestroyed) {
    AddTemplate("lamb");
    world->server->AddRoom(local::RoomSettings{.maxEntities = 5});
    TestGame& anna = Join();
    Run();
    for (int i = 0; i < 8; ++i) anna.Spawn("lamb");
    Run();
    const size_t left = anna.All("lamb").size();
    // Fewer than five, because entities that the toolkit makes for itself take up room as well.
    EXPECT_TRUE(left > 0 && left < 5) << left;
    // One entry for each lamb that was destroyed: if three are left, there are five.
    EXPECT_THAT(TakeProblems(),
                testing::AllOf(SizeIs(8 - left), testing::Each(Logged("ToolkitEntitiesManagerMaxEntities"))));
}

TEST_F(EntitiesTest, AnObjectBeyondTheQueryLimitIsKept) {
    // Without client connections the global query is not made on connecting, so the test can use
    // up the queries first.
    TestGame& anna = Join([](TessaryBridge& bridge) { bridge.enableClientConnections = false; });
    for (int i = 0; i < 50; ++i) Impl::CreateLiveQuery(*anna.bridge->Client(), 1, {}, 1);
    Run();
    anna.bridge->enableClientConnections = true;
    anna.bridge->EntitiesManager()->InitializeGlobalQuery();
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitEntitiesManagerMaxQueries")));
    EXPECT_TRUE(anna.bridge->GlobalQueryGameObject);
    // The object of the global query is kept and still counted, unlike a lamb that exceeds the
    // number of entities.
    EXPECT_EQ(anna.bridge->EntityCount(), 1u);
}

/// A member whose setter fails on request.
struct BrittleDial : engine::Component {
    static const engine::ClassInfo& Class() {
        // Described as a property, so an incoming value passes through the setter and can fail
        // there.
        static const engine::ClassInfo info = engine::Describe<BrittleDial, Component>("Test.BrittleDial")
                                                  .Property<&BrittleDial::Value, &BrittleDial::SetValue>("value")
                                                  .Mark(SyncAttribute{});
        return info;
    }
    int32_t Value() const { return value; }
    // The exception comes before the assignment, so a broken dial keeps its old value.
    void SetValue(int32_t newValue) { value = isBroken ? throw Exception("stuck") : newValue; }
    int32_t value = 0;
    bool isBroken = false;
};

TEST_F(EntitiesTest, AFailingObjectDoesNotBlockOthers) {
    engine::RegisterClasses({&BrittleDial::Class()});
    AddTemplate("dial", {.components = R"({"class": "Test.BrittleDial"})"});
    TestGame &anna = Join(), &bert = Join();
    const auto dial = [](const TestGame& game, size_t i) {
        return game.All("dial")[i]->GetObject().Get<BrittleDial>();
    };
    for (int i = 0; i < 2; ++i) {
        anna.Spawn("dial");
        // Running after each spawn brings the dials to Bert one at a time, so that an index means
        // the same dial in both games.
        Run();
    }
    dial(bert, 0)->isBroken = true;
    // Writes the fields directly, without the setter. Bert receives both changes and fails on the
    // first of them.
    dial(anna, 0)->value = dial(anna, 1)->value = 7;
    Run();
    EXPECT_EQ(dial(bert, 1)->value, 7);
    EXPECT_THAT(TakeProblems(),
                testing::AllOf(testing::Not(IsEmpty()), testing::Each(Logged("ToolkitBridgeException"))));
    dial(bert, 0)->isBroken = false;
    RunFrame();
    // Anna has sent nothing new, so the failed value must have been kept and tried again.
    EXPECT_EQ(dial(bert, 0)->value, 7);
}

TEST_F(EntitiesTest, TheObjectsOfTheServerGetEntitiesOnlyFromSimulatorsAndHosts) {
    AddTemplate("well", {.sync = R"("simulationType": "ServerSide")"});
    world->server->AddRoom(local::RoomSettings{.secret = "of the room"});  // in place of the world
    TestGame &client = AddGame(), &simulator = AddGame(), &host = AddGame();
    // All three are made before their games connect, so it is the kind of connection that decides
    // what becomes of them.
    const Sync ofClient = client.Spawn("well"), ofSimulator = simulator.Spawn("well"), ofHost = host.Spawn("well");
    Connect(client);
    Connect(simulator, ConnectionType::Simulator);
    EndpointData endpoint = Endpoint();
    // The endpoint does not have the room's secret yet, and this is reported by an exception
    // before anything is connected.
    EXPECT_THROW(host.bridge->ConnectAsHost(endpoint), ArgumentException);
    endpoint.roomSecret = "of the room";
    host.bridge->ConnectAsHost(endpoint);
    host.bridge->Connect(endpoint);
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("CoreClientConnectFailed"))) << "it is refused and changes nothing";
    Run();
    // A client may not own an object of the server, so its own well is deactivated.
    EXPECT_FALSE(ofClient->GetObject().IsActive());
    EXPECT_TRUE(ofSimulator->IsSynchronizedWithNetwork() && ofHost->IsSynchronizedWithNetwork());
    // The copies of the simulator's and the host's wells.
    EXPECT_THAT(client.All("well"), SizeIs(2));
}

TEST_F(EntitiesTest, EntitiesWithoutAnObjectAreOnlyLogged) {
    AddTemplate("lamb");
    AddTemplate("lost", {.config = R"("objectProvider": {"class": "Tessary.Toolkit.DirectReferenceProvider"})"});
    TestGame& bert = Join();
    local::TestClient& plain = JoinPlain();
    const Entity unknown = CreatePlain(plain, {"dragon"});
    // Its parent gets no object, so this lamb keeps waiting and causes no entry of its own.
    CreatePlain(plain, {"lamb", {}, unknown});
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSpawnInfoMissingConfigSync")));
    plain.core->SendCommand(local::Say("hello"), MessageTarget::Other, unknown);
    Run();
    // A command for an entity without an object has nobody to run it, and is logged instead of
    // being held.
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitBridgeCanNotHandleCommand")));
    CreatePlain(plain, {"lost"});
    plain.Create(Component(FindField<int32_t>("AssetId", "value"), NetworkIdOf("lamb")));  // without a position
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitEntitiesManagerInstantiationException")));
    // Neither the lamb below the unknown parent nor the one without a position may have become an
    // object.
    EXPECT_THAT(bert.All("lamb"), IsEmpty());

    for (int i = 0; i < 1000; ++i) CreatePlain(plain, {"lamb"});
    EXPECT_TRUE(RunUntil([&] { return bert.bridge->EntityCount() == 1001; }));  // with the global query
}

TEST_F(EntitiesTest, DestroyingARemoteCopyIsLocal) {
    AddTemplate("lamb");
    TestGame &anna = Join(), &bert = Join();
    const Sync lamb = anna.Spawn("lamb");
    Run();
    engine::DestroyNow(bert.First("lamb")->GetObject());
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSyncDestroyNonAuthority")));
    // Bert still receives updates of the entity whose object he has destroyed, and they must do no
    // harm there.
    lamb->tessaryTag = "changed";
    Run();
    EXPECT_TRUE(lamb->IsSynchronizedWithNetwork());
    // The new lamb gets an entity of its own and does not take Anna's, which has no object at
    // Bert.
    EXPECT_TRUE(bert.Spawn("lamb")->HasStateAuthority());
}

TEST_F(EntitiesTest, APeerDestroysAnEntityThatItReceivesWithoutAnObject) {
    AddTemplate("lamb");
    TestGame& bert = Join();
    local::TestClient& plain = JoinPlain();
    const Entity lamb = CreatePlain(plain, {"lamb"});
    Run();
    engine::DestroyNow(bert.First("lamb")->GetObject());
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSyncDestroyNonAuthority")));
    // After a packet loss, an owner repeats the report that the entity has left its group.
    plain.Update(lamb, Component(FindField<bool>("AssetId", "isFromGroup"), false));
    Run();
    plain.core->SendAuthorityTransfer(lamb, bert.bridge->ClientID(), true, AuthorityType::Full);
    Run();
    // Bert now owns an entity without an object. It is not persistent, so he destroys it and does
    // not leave it behind for everyone.
    EXPECT_FALSE(plain.core->EntityExists(lamb));
}

TEST_F(EntitiesTest, PreservedChildrenAreDetachedWhenTheirParentIsDestroyed) {
    AddTemplate("cart", {.sync = R"("preserveChildren": true)"});
    AddTemplate("lamb");
    TestGame& anna = AddGame();
    // The game is not connected, so the children must be detached without any help from the
    // server.
    const Sync cart = anna.Spawn("cart"), lamb = anna.Spawn("lamb");
    lamb->GetTransform().SetParent(cart->GetTransform());
    engine::DestroyNow(cart->GetObject());
    EXPECT_THAT(anna.All("lamb"), ElementsAre(lamb));
}

TEST_F(EntitiesTest, DescendantsOfAParentLostDuringTheConnectAreShared) {
    AddTemplate("cart", {.sync = R"("preserveChildren": true)"});
    AddTemplate("lamb");
    TestGame& anna = AddGame();
    const Sync cart = anna.Spawn("cart"), lamb = anna.Spawn("lamb"), grandchild = anna.Spawn("lamb");
    lamb->GetTransform().SetParent(cart->GetTransform());
    grandchild->GetTransform().SetParent(lamb->GetTransform());
    anna.bridge->Connect(Endpoint());
    // Holds the game still while the world goes on, so that the connect completes in the very
    // frame in which the cart is destroyed.
    anna.isFrozen = true;
    Run();  // the answer has arrived, and is read in the next frame
    anna.isFrozen = false;
    // The cart is going, but its descendants are not: both lambs still need entities although the
    // top of their tree is lost.
    engine::Destroy(cart->GetObject());
    Run();
    EXPECT_TRUE(lamb->IsSynchronizedWithNetwork());
    EXPECT_TRUE(grandchild->IsSynchronizedWithNetwork());
    // The lambs do not sync their rotation, and only the grandchild still has a parent.
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSyncUpdateConnectedEntityParentMissingBinds")));
}

TEST_F(EntitiesTest, ANewEntityHasTheComponentsOfItsSettings) {
    AddTemplate("lamb");
    const Sync lamb = AddGame().Spawn("lamb");
    const auto names = [&](std::string_view uniqueId) {
        std::vector<std::string_view> found;
        // Reads the names from the records themselves, in the order in which they were made.
        for (const ComponentRecord& record : Impl::CreateInitialComponents(*lamb, uniqueId, false, 1))
            found.push_back(Impl::ComponentNameFromTypeId(Definition(), record.GetComponentType()));
        return found;
    };
    // An empty id adds no component for it, so just the place and the template are left.
    EXPECT_THAT(names(""), ElementsAre("WorldPosition", "AssetId"));
    lamb->lifetimeType = LifetimeType::Persistent;
    lamb->preserveChildren = true;
    EXPECT_THAT(names("id"), ElementsAre("WorldPosition", "AssetId", "UniqueID", "Persistence", "PreserveChildren"));
    // A type that the definition does not know throws instead of giving an empty name.
    EXPECT_THROW(Impl::ComponentNameFromTypeId(Definition(), 9999), Exception);
}

// Authority.

class AuthorityTest : public NetworkTest {
protected:
    /// Anna has made it, and both know it.
    void Share(const std::string& settings) {
        AddTemplate("lamb", {.sync = settings});
        anna = &Join();
        bert = &Join();
        original = anna->Spawn("lamb");
        Run();
        copy = bert->First("lamb");
        // Recording begins when both objects exist, so the lists hold just what a test causes
        // itself.
        RecordEvents(*original, atAnna, subscriptions);
        RecordEvents(*copy, atBert, subscriptions);
    }
    TestGame *anna = nullptr, *bert = nullptr;
    Sync original, copy;
    std::vector<std::string> atAnna, atBert;
};

TEST_F(AuthorityTest, TheOwnersSettingsDecideOnRequests) {
    Share(R"("authorityTransferType": "Request")");
    const auto expectRefusal = [&] {
        // The request is accepted for sending, because Bert's own copy allows it. The owner's
        // refusal arrives later, as an event.
        EXPECT_TRUE(copy->RequestAuthority(AuthorityType::State));
        Run();
        EXPECT_THAT(std::exchange(atBert, {}), ElementsAre("rejected"));
    };
    original->authorityTransferType = AuthorityTransferType::NotTransferable;
    expectRefusal();
    original->authorityTransferType = AuthorityTransferType::Request;
    original->approveAuthorityTransferRequests = false;
    expectRefusal();
    original->approveAuthorityTransferRequests = true;
    // A handler that throws counts as a refusal, and its exception is logged.
    Subscription handler = original->OnAuthorityRequested.Subscribe([](auto&&...) -> bool { throw Exception("no"); });
    expectRefusal();
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSyncException")));

    // The assignment also ends the subscription of the throwing handler.
    handler = original->OnAuthorityRequested.Subscribe([](auto&&...) { return false; });
    // With several handlers, the answer of the last one counts: the first says no here, and the
    // request is still granted.
    const Subscription last = original->OnAuthorityRequested.Subscribe([&](ClientID who, AuthorityType type, auto&) {
        return who == bert->bridge->ClientID() && type == AuthorityType::State;
    });
    copy->RequestAuthority(AuthorityType::State);
    Run();
    EXPECT_THAT(atBert, ElementsAre("+state"));
    EXPECT_THAT(atAnna, ElementsAre("-state", "transferred"));
    // Just the state was requested, so the input stays with Anna.
    EXPECT_TRUE(original->HasInputAuthority() && !copy->HasInputAuthority());
}

TEST_F(AuthorityTest, InvalidRequestsAreRefusedWithAWarning) {
    Share("");
    using enum AuthorityType;
    const ClientID toBert = bert->bridge->ClientID();
    const auto expectRefusal = [&](bool answer, const std::string& reason) {
        // These requests fail on the spot, with one warning and no round trip to another peer.
        EXPECT_FALSE(answer) << reason;
        EXPECT_THAT(TakeProblems(), ElementsAre(testing::HasSubstr(reason)));
    };
    expectRefusal(copy->RequestAuthority(None), "cannot request authority of type None.");
    expectRefusal(original->RequestAuthority(Full), "already has requested authority type (Full)");
    expectRefusal(original->TransferAuthority(anna->bridge->ClientID(), State), "transfer authority to self");
    expectRefusal(original->AbandonAuthority(), "is not persistent");
    expectRefusal(copy->Adopt(), "because it is not orphaned");
    // Both return false without a warning, or the next check would find more than its single
    // entry.
    EXPECT_FALSE(copy->TransferAuthority(toBert) || original->TransferAuthority(toBert, None));

    // Set on both sides, so each peer now refuses by its own settings before anything is sent.
    original->authorityTransferType = copy->authorityTransferType = AuthorityTransferType::NotTransferable;
    expectRefusal(copy->RequestAuthority(Full), "is NotTransferable, this authority request");
    expectRefusal(original->TransferAuthority(toBert), "is NotTransferable, this authority transfer request");
    copy->simulationType = SimulationType::ServerSideWithClientInput;
    // With client input, authority over the input can be requested even if the object is not
    // transferable.
    EXPECT_TRUE(copy->RequestAuthority(Input));
    anna->bridge->Disconnect();
    expectRefusal(original->RequestAuthority(State), "logId=ToolkitAuthorityNullState");
}

TEST_F(AuthorityTest, AnAbandonedObjectIsAnOrphanUntilItIsAdopted) {
    Share(R"("lifetimeType": "Persistent")");
    EXPECT_TRUE(original->AbandonAuthority());
    EXPECT_TRUE(original->IsOrphaned());
    Run(1);
    EXPECT_TRUE(copy->IsOrphaned());
    // An orphan has no owner who could answer, so a request is refused and the warning points to
    // Adopt.
    EXPECT_FALSE(copy->RequestAuthority(AuthorityType::Full));
    EXPECT_THAT(TakeProblems(), ElementsAre(testing::HasSubstr("Please use Adopt instead.")));
    EXPECT_TRUE(copy->Adopt());
    Run();
    EXPECT_THAT(atBert, ElementsAre("+state", "+input"));
    EXPECT_FALSE(original->IsOrphaned() || copy->IsOrphaned());

    original->orphanedBehavior = OrphanedBehavior::AutoAdopt;
    // Bert is the owner by now. His departure leaves the persistent object without one, and Anna's
    // setting takes it without a call.
    bert->bridge->Disconnect();
    EXPECT_TRUE(RunUntil([&] { return original->HasStateAuthority(); }));
}

TEST_F(AuthorityTest, ListenersReceiveOnlyPresentAuthority) {
    Share("");
    // Gives the authority back from within the event that announces it.
    subscriptions.Listen(copy->OnStateAuthority, [&] { copy->TransferAuthority(anna->bridge->ClientID()); });
    // Changed just before the transfer, while Anna may still write. The value has to reach Bert
    // although the authority returns at once.
    original->tessaryTag = "sent with the transfer";
    EXPECT_TRUE(original->TransferAuthority(bert->bridge->ClientID()));
    Run(1);
    // There is no "+input": by the time it would be raised, the first listener has already given
    // the authority away.
    EXPECT_THAT(atBert, ElementsAre("+state", "-state", "-input", "transferred"));
    EXPECT_EQ(copy->tessaryTag, "sent with the transfer");
    EXPECT_EQ(copy->Name(), "[network] lamb");
    EXPECT_TRUE(original->HasStateAuthority() && original->HasInputAuthority());
}

TEST_F(EntitiesTest, ADyingObjectIsNotTransferred) {
    AddTemplate("ewe");
    TestGame &anna = Join(), &bert = Join();
    const Sync ewe = anna.Spawn("ewe");
    Run();
    // Keeps Anna from reading the request until her object is about to be destroyed.
    anna.isFrozen = true;
    bert.First("ewe")->RequestAuthority(AuthorityType::Full);
    Run(0.2);
    engine::Destroy(ewe->GetObject());
    anna.isFrozen = false;
    Run();
    // Had the transfer been granted, the ewe would live on with Bert. The destroy has to win.
    EXPECT_FALSE(bert.First("ewe"));
}

TEST_F(EntitiesTest, AnObjectWithoutABridgeRegistersNoUniqueId) {
    AddTemplate("ewe");
    const Sync ewe = AddGame().Spawn("ewe");
    // A disabled object has no bridge with which an id could be registered, so the call is logged
    // and does nothing else.
    ewe->SetEnabled(false);
    ewe->RegisterUniqueId("one");
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitSyncInvalidBridge")));
}

TEST_F(AuthorityTest, AnObjectWithoutAnEntityHasFullAuthority) {
    AddTemplate("lamb", {.sync = R"("lifetimeType": "Persistent", "authorityTransferType": "NotTransferable")"});
    TestGame& game = AddGame();
    HookedInstantiator::Install(game.Config("lamb")).beforeWake = [&](TessarySync& sync) {
        RecordEvents(sync, atAnna, subscriptions);
    };
    const Sync lamb = game.Spawn("lamb");
    // Without a connection there is nobody to share authority with, so both kinds are reported at
    // once.
    EXPECT_THAT(std::exchange(atAnna, {}), ElementsAre("+state", "+input"));
    Connect(game);
    // Binding the object to an entity raises the authority events a second time, after those of
    // the instantiation.
    EXPECT_THAT(std::exchange(atAnna, {}), ElementsAre("before", "instantiated", "+state", "+input"));
    // A persistent object that cannot be transferred could not be adopted, so the setting is
    // changed to Stealing with a warning.
    EXPECT_THAT(TakeProblems(), ElementsAre(testing::HasSubstr("when lifetime is Persistent. Forcing to Stealing")));

    lamb->SetEnabled(false);
    lamb->SetEnabled(true);
    EXPECT_THAT(std::exchange(atAnna, {}),
                ElementsAre("before", "instantiated", "+state", "+input", "+state", "+input"));

    engine::DestroyNow(*game.bridge);
    lamb->SetEnabled(false);
    lamb->SetEnabled(true);
    // Without a bridge the object cannot be enabled again and switches itself off.
    EXPECT_FALSE(lamb->IsEnabled());
    // One pair of events for the loss of the entity, and none for the failed attempt to enable it.
    EXPECT_THAT(atAnna, ElementsAre("+state", "+input"));
}

}  // namespace
}  // namespace tessary
