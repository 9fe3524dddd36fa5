/*
 * Exercises how network templates become objects: the registry that finds configs by id and by
 * hash, the providers that load templates, and the instantiators and pools that create instances
 * and take them back. Typically a test adds its templates, lets one joined game spawn, and checks
 * the copies in a second one; Run carries changes across, so such checks come after it.
 * TakeProblems hands over the reports gathered so far, which keeps the complaints of one step
 * apart from those of the next.
 */
#include "tests/support/toolkit_support.h"
#include "toolkit/templates/object_pool.h"
#include "toolkit/templates/sync_config_registry.h"

namespace tessary {
namespace {

using engine::Inactive;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

class TemplatesTest : public NetworkTest {
protected:
    // The sizes are a raw JSON fragment such as "maxSize": 2, spliced in behind the comma that
    // follows the class. An empty string would leave that comma dangling.
    void AddPooled(const std::string& sizes, const std::string& sync = "") {
        AddTemplate("lamb",
                    {.sync = sync,
                     .config = R"("objectInstantiator": {"class": "Tessary.Toolkit.NetworkPool", )" + sizes + "}"});
    }
};

TEST(NetworkId, IsTheHashOfTheUtf16Units) {
    EXPECT_EQ(NetworkIdOf(""), 371857150);
    EXPECT_EQ(NetworkIdOf("abc"), 1099313834);
    // The view spans five characters, yet the hash stops at the embedded zero and equals that of
    // "abc".
    EXPECT_EQ(NetworkIdOf(std::string_view("abc\0d", 5)), 1099313834);
    EXPECT_EQ(NetworkIdOf("675f19afb6c974753a2d3d75e76acb79"), 1206207841);
    // These nine UTF-8 bytes make four UTF-16 units, since the last character needs a surrogate
    // pair. The result is signed and may be negative.
    EXPECT_EQ(NetworkIdOf("é€🐑"), -1549052151);
}

TEST_F(TemplatesTest, OnlyTheFirstConfigOfAnIdOrHashCounts) {
    AddTemplate("lamb");
    TestGame& game = AddGame();
    auto& registry = game.engine->Get<TessarySyncConfigRegistry>();
    const auto make = [&](const std::string& id) -> TessarySyncConfig& {
        TessarySyncConfig& config = game.engine->assets.Create<TessarySyncConfig>(id);
        config.Init(id);
        return config;
    };
    TessarySyncConfig& second = make("lamb");
    // Each refusal returns false, so the chain evaluates all three calls. Only the duplicate and
    // the empty id are reported; a null config is turned down silently.
    EXPECT_FALSE(registry.Register(second) || registry.Register(make("")) || registry.Register({}));
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("id \"lamb\""), HasSubstr("id \"\"")));
    // Destroying the refused duplicate must not remove the entry of the first config, although
    // both carry the id "lamb".
    engine::DestroyNow(second);
    EXPECT_EQ(registry.GetFromNetworkId(NetworkIdOf("lamb")), registry.GetAt(0));

    // The texts "b-C" and "c-b" differ but have the same hash, so the second is refused although
    // its id is new.
    EXPECT_TRUE(registry.Register(make("b-C")));
    EXPECT_FALSE(registry.Register(make("c-b")));
    EXPECT_THAT(TakeProblems(), SizeIs(1));
    // A refused id must not reach the config that owns the hash, or this call would remove "b-C".
    EXPECT_FALSE(registry.TryGetFromAssetId("c-b") || registry.Deregister("c-b"));
    // Destruction alone takes "lamb" out of the registry: only "b-C" is deregistered by hand, and
    // the count still falls to zero.
    engine::DestroyNow(game.Config("lamb"));
    EXPECT_TRUE(registry.Deregister("b-C"));
    EXPECT_EQ(registry.Count(), 0u);
}

TEST_F(TemplatesTest, ATemplateThatRefersToAnotherConfigIsReported) {
    AddTemplate("lamb");
    AddTemplate("ewe", {.sync = R"("tessarySyncConfig": "configs/lamb")"});
    AddGame().Spawn("ewe");
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("does not refer to ewe,")));
}

TEST_F(TemplatesTest, ACopyThatRefersToAnotherConfigIsReported) {
    AddTemplate("knight");
    AddTemplate("blue");
    TestGame &anna = Join(), &bert = Join();
    // The hook swaps the config on bert's side before the new object wakes, so the mismatch arises
    // in the copy and not in the template.
    HookedInstantiator::Install(bert.Config("knight")).beforeWake = [&](TessarySync& made) {
        made.tessarySyncConfig = bert.Config("blue");
    };
    anna.Spawn("knight");
    Run();
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("does not refer to knight,")));
    // The report does not discard the copy, which is now found under the config it refers to.
    EXPECT_TRUE(bert.First("blue"));
}

TEST_F(TemplatesTest, AnInstanceGetsTheRequestedSceneAndBridge) {
    AddTemplate("lamb");
    TestGame& game = AddGame();
    TessarySyncConfig& config = game.Config("lamb");
    // Fetched through the provider that the config starts with, before the next line installs
    // another one.
    const Sync prefab = config.Provider()->LoadAsset("lamb");
    LateProvider& provider = LateProvider::Install(config);
    const engine::Scene other = game.engine->scenes.Create("Other");
    // With a different scene active, an instance that ignored its parameters would not end up in
    // game.scene.
    game.engine->scenes.SetActive(other);

    std::vector<Sync> made = {config.GetInstance({.scene = game.scene}), config.GetInstance({.bridge = game.bridge}),
                              prefab->GetInstance({.scene = game.scene})};
    // The callback has run by the end of Deliver at the latest, which brings the count to four.
    config.GetInstanceAsync({.scene = game.scene}, [&](Sync sync) { made.push_back(sync); });
    provider.Deliver();
    ASSERT_THAT(made, SizeIs(4));
    for (const Sync& sync : made) {
        EXPECT_EQ(sync->GetObject().GetScene(), game.scene);
        EXPECT_EQ(sync->TessaryBridge(), game.bridge);
    }
    EXPECT_EQ(game.engine->scenes.Active(), other);

    // Without a scene or bridge the active scene decides, and "Other" has no bridge.
    EXPECT_FALSE(config.GetInstance());
    config.SetInstantiator(nullptr);
    // The callback replaces the whole vector. A single null entry therefore proves that it ran
    // with null; had it not run, the four instances would still be there.
    config.GetInstanceAsync({.bridge = game.bridge}, [&](Sync sync) { made = {sync}; });
    EXPECT_THAT(made, ElementsAre(Sync()));
    EXPECT_THAT(TakeProblems(),
                ElementsAre(Logged("ToolkitSyncSceneMissingBridge"), Logged("ToolkitSyncMissingProvider")));
}

TEST_F(TemplatesTest, ATemplateOutsideTheSchemaIsNotSynchronised) {
    AddTemplate("lamb", {.config = R"("includeInSchema": false)"});
    EXPECT_FALSE(Join().Spawn("lamb")->IsSynchronizedWithNetwork());
}

TEST_F(TemplatesTest, TheResourcesProviderCountsItsObjects) {
    // Left open after the path key; each template appends its own path and the closing brace.
    const std::string provider =
        R"("objectProvider": {"class": "Tessary.Toolkit.ResourcesProvider", "resourcesPath": )";
    AddTemplate("lamb", {.config = provider + R"("templates/lamb"})"});
    AddTemplate("lost", {.config = provider + R"("nowhere"})"});
    TestGame &anna = Join(), &bert = Join();
    const auto references = [](const TestGame& game) {
        // The cast holds because the config of "lamb" names ResourcesProvider as its class.
        return static_cast<ResourcesProvider*>(game.Config("lamb").Provider())->References();
    };
    const Sync lamb = anna.Spawn("lamb");
    anna.Spawn("lamb");
    Run();
    // Both of anna's objects have a copy here, and each copy counts as one reference.
    EXPECT_EQ(references(bert), 2);
    lamb->ReleaseInstance();
    Run();
    EXPECT_EQ(references(anna), 1);
    EXPECT_EQ(references(bert), 1);
    EXPECT_FALSE(anna.Spawn("lost"));
    EXPECT_THAT(TakeProblems(),
                ElementsAre(testing::HasSubstr("ID lost failed to load from Resources with path nowhere.")));
}

TEST_F(TemplatesTest, TheComponentInstantiatorLeavesTheObjectInItsScene) {
    // Left open like the provider text above, so that the two templates differ only in what
    // happens to the component at the end.
    const std::string instantiator =
        R"("objectInstantiator": {"class": "Tessary.Toolkit.TessarySyncInstantiator", "onDestroyBehaviour": )";
    AddTemplate("ash", {.config = instantiator + R"("Destroy"})"});
    AddTemplate("ember", {.config = instantiator + R"("Disable"})"});
    TestGame &anna = Join(), &bert = Join();
    anna.Spawn("ash");
    anna.Spawn("ember");
    Run();
    anna.bridge->Disconnect();
    Run();
    // The object itself must still exist, as the lookup is dereferenced. "Destroy" removes only
    // its component, while "Disable" keeps the component but switches it off.
    EXPECT_FALSE(bert.engine->scenes.FindByName("[network] ash")->Get<TessarySync>());
    EXPECT_FALSE(bert.engine->scenes.FindByName("[network] ember")->Get<TessarySync>()->IsEnabled());
}

TEST_F(TemplatesTest, PooledObjectsAreReused) {
    AddPooled(R"("initialSize": 3, "maxSize": 2)");
    TestGame &anna = Join(), &bert = Join();
    Run();
    const std::vector<Sync> idle = bert.All("lamb", Inactive::Include);
    // The maximum of 2 also caps the warm-up, although the initial size asks for 3.
    ASSERT_THAT(idle, SizeIs(2));
    EXPECT_EQ(idle[0]->GetTransform().Parent()->Name(), "lamb (Pool)");
    for (const float x : {1.f, 2.f}) {
        const Sync lamb = anna.Spawn("lamb", {x, 0, 0});
        Run();
        // The object stored last is handed out first, so both rounds reuse idle[1] and idle[0]
        // stays untouched.
        ASSERT_THAT(bert.All("lamb"), ElementsAre(idle[1]));
        EXPECT_EQ(idle[1]->GetTransform().Position().x, x);
        EXPECT_EQ(idle[1]->GetObject().GetScene(), bert.scene);
        EXPECT_FALSE(idle[1]->HasStateAuthority());
        lamb->ReleaseInstance();
        EXPECT_THROW(lamb->ReleaseInstance(), InvalidOperationException);
        Run();
        EXPECT_THAT(bert.All("lamb"), IsEmpty());
    }
    // The pool must skip an idle object that was destroyed behind its back and hand out the next
    // one.
    engine::DestroyNow(idle[1]->GetObject());
    EXPECT_EQ(bert.Spawn("lamb"), idle[0]);
    EXPECT_EQ(idle[0]->Name(), "lamb");

    const Entity entity = idle[0]->EntityID();
    EXPECT_TRUE(idle[0]->GetInstance()->IsSynchronizedWithNetwork());
    EXPECT_EQ(idle[0]->EntityID(), entity) << "a living object that serves as a template keeps its entity";
}

TEST_F(TemplatesTest, APoolWorksBeforeItsWarmUpAndAfterTheQuit) {
    AddPooled(R"("maxSize": 2)");
    TestGame& game = AddGame();
    const Sync first = game.Spawn("lamb"), second = game.Spawn("lamb");
    // One object is idle and the other still rented when CleanUp runs. The pool has room for both,
    // so it is the quit and not the size limit that ends them.
    first->ReleaseInstance();
    game.engine->Get<TessarySyncConfigRegistry>().CleanUp();
    second->ReleaseInstance();
    RunFrame();
    EXPECT_FALSE(first || second);
}

TEST_F(TemplatesTest, APooledUniqueObjectHasOnlyItsPresentId) {
    AddPooled(R"("maxSize": 5)", R"("uniquenessType": "NoDuplicates")");
    TestGame &anna = Join(), &bert = Join();
    const Sync north = anna.Spawn("lamb"), south = anna.Spawn("lamb");
    const auto toggle = [&](const Sync& sync) {
        sync->SetEnabled(!sync->IsEnabled());
        Run();
    };
    // Leaves bert with north's copy alone, so First is unambiguous.
    toggle(south);
    const Sync copy = bert.First("lamb");
    toggle(north);
    toggle(north);  // its object comes out of the pool by its id
    EXPECT_THAT(bert.All("lamb", Inactive::Include), ElementsAre(copy));
    EXPECT_EQ(copy->GetObject().GetScene(), bert.scene);
    toggle(north);
    toggle(south);  // takes the same object
    // The copy now stands for south, so north needs a second object. Had the copy stayed listed
    // under its former id, north could claim it and only one would be active.
    toggle(north);
    ASSERT_THAT(bert.All("lamb"), SizeIs(2));
    EXPECT_EQ(copy->ManualUniqueId(), south->ManualUniqueId());
}

TEST_F(TemplatesTest, TheObjectPoolIsAStackAndCountsRentedObjects) {
    AddTemplate("lamb");
    TestGame& game = AddGame();
    using Pool = TessaryObjectPool<TessarySync>;
    EXPECT_THROW(Pool({}, true, 1), ArgumentNullException);
    EXPECT_THROW(Pool({[] { return Sync(); }}, true, 0), ArgumentException);
    EXPECT_THROW(Pool({[] { return Sync(); }}, true, 1).Get(), InvalidOperationException);

    // At most three objects stay idle in this pool.
    Pool pool({[&] { return game.Spawn("lamb"); }}, true, 3);
    const Sync a = pool.Get(), b = pool.Get(), c = pool.Get(), d = pool.Get(), e = pool.Get();
    engine::DestroyNow(e->GetObject());
    // The destroyed e is dropped, a, b and c fill the pool, and d finds it full. Of five created
    // objects, three still count.
    for (const Sync& sync : {e, a, b, c, d}) pool.Release(sync);
    EXPECT_EQ(pool.CountAll(), 3u);
    // Takes a out from below the others. The pool no longer holds d, so the second call changes
    // nothing: three objects less the idle b and c leave one active.
    pool.ForceGet(a);
    pool.ForceGet(d);
    EXPECT_EQ(pool.CountActive(), 1u);
    // A plain stack would yield c first. Taking a out changed the order, as when the top entry c
    // fills the gap below b.
    EXPECT_EQ(pool.Get(), b);
    EXPECT_EQ(pool.Get(), c);
}

}  // namespace
}  // namespace tessary
