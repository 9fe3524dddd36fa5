/*
 * Puts several networked games in one process and checks that a prefab's nested entities stay
 * matched between peers when groups, objects or connections are upset, and that component actions
 * follow state authority. The fixture registers the cart and train templates; a test then joins
 * games, spawns objects, tags the wheels on one side, lets the games run and compares the text
 * that each side gives for its wheels. Changes reach the other games only while the games run, so
 * a run stands between a change and the check of its effect elsewhere. A seeded test mixes such
 * upsets at random among three peers. The last tests use a crate whose actions switch its parts as
 * authority moves.
 */
#include <random>

#include "engine_extras/classes.h"
#include "engine_extras/looks/renderer.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/rigidbody.h"
#include "engine_extras/physics/rigidbody_2d.h"
#include "tests/support/toolkit_support.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/entities/uniqueness_manager.h"
#include "toolkit/scenes/scene_manager.h"
#include "toolkit/sync/component_actions.h"
#include "toolkit/sync/prefab_sync_group.h"
#include "toolkit/templates/object_pool.h"

namespace tessary {
namespace {

using engine::Ref;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

/// A cart with three wheels, the last on an axle. A train has a lamp and such a cart.
class SyncGroupTest : public NetworkTest {
protected:
    // Builds the templates as JSON text. The child paths in the bindings have to match the nesting
    // of the objects, so the helpers derive both from one path.
    SyncGroupTest() {
        const auto placement = [](const std::string& path) {
            const std::string of = R"({"component": ")" + path + R"(:Tessary.Toolkit.TessarySync", "name": )";
            return R"("bindings": [)" + of + R"("tessaryPosition"}, )" + of + R"("tessaryRotation"}, )" + of +
                   R"("tessaryLocalScale"}])";
        };
        const std::string node = R"({"class": "Tessary.Toolkit.TessaryNode"})";
        const std::string group = R"({"class": "Tessary.Toolkit.PrefabSyncGroup"})";
        // Leaves the object's closing brace to the caller, which can so append children, as the
        // train does for its inner cart. The name is what follows the last slash:
        // "cart/axle/spare" gives "spare". A path without a slash would be used whole, as npos + 1
        // wraps to 0.
        const auto part = [&](const std::string& config, const std::string& path, const std::string& component) {
            return R"({"name": ")" + path.substr(path.rfind('/') + 1) +
                   R"(", "components": [{"class": "Tessary.Toolkit.TessarySync", "tessarySyncConfig": "configs/)" +
                   config + R"(", )" + placement(path) + "}, " + component + "]";
        };
        // The axle has no sync of its own, so the spare wheel is a networked child whose direct
        // parent is not networked. This makes the tests cover a child deeper than one level.
        const auto wheels = [&](const std::string& cart) {
            return R"("children": [)" + part("wheel", cart + "/left", node) + "}, " +
                   part("wheel", cart + "/right", node) + R"(}, {"name": "axle", "children": [)" +
                   part("wheel", cart + "/axle/spare", node) + "}]}]";
        };
        AddTemplate("wheel", {.sync = placement("wheel"), .components = node});
        AddTemplate("lamp");
        AddTemplate("cart", {.components = group, .object = wheels("cart")});
        // The inner cart is a group within a group, and its wheels are bound by paths that start
        // at the train, such as "train/cart/left".
        AddTemplate("train", {.components = group,
                              .object = R"("children": [)" + part("lamp", "train/lamp", node) + "}, " +
                                        part("cart", "train/cart", group) + ", " + wheels("train/cart") + "}]"});
    }
    /// Each wheel of the holder tells its name in its tag; a copy must receive its own.
    static void Label(const TestGame& holder, const std::string& suffix = {}) {
        for (const Sync& wheel : holder.All("wheel")) wheel->tessaryTag = wheel->Name() + suffix;
    }
    // Gives one line per wheel with its name, its tag and its parent, such as "left=left2 on
    // cart". Name and tag differ if a wheel was bound to the wrong entity, and the parent shows
    // whether it is still in its place.
    static std::vector<std::string> Wheels(const TestGame& game) {
        std::vector<std::string> wheels;
        for (const Sync& wheel : game.All("wheel")) {
            const auto parent = wheel->GetTransform().Parent();
            wheels.push_back(
                Format("{0}={1} on {2}", wheel->Name(), wheel->tessaryTag, parent ? parent->Name() : "nothing"));
        }
        return wheels;
    }
    // Wheels puts object names into its result, so tests that compare them between games join with
    // an empty prefix. Tests that only count objects can keep the default one.
    static void NoPrefix(TessaryBridge& bridge) { bridge.networkPrefix.clear(); }
    // Only for objects that carry the group component, here a cart or a train; the result of Get
    // is dereferenced without a check.
    static PrefabSyncGroup& GroupOf(const Sync& cart) { return *cart->GetObject().Get<PrefabSyncGroup>(); }
};

TEST_F(SyncGroupTest, ChildrenBindOneToOneOverABadNetwork) {
    TestGame &anna = Join(NoPrefix), &bert = Join(NoPrefix);
    // The same two games serve all eight seeds, so each round has to clear away its carts before
    // the next one counts wheels.
    for (uint64_t seed = 1; seed <= 8; ++seed) {
        anna.Lose(0.2f, seed);
        bert.Lose(0.2f, seed + 100);
        const Sync carts[] = {anna.Spawn("cart"), anna.Spawn("cart")};
        Label(anna);
        // Four bytes for each of the three wheels. The pattern below shows the same size: four
        // pairs of hex digits, joined by dashes.
        ASSERT_THAT(GroupOf(carts[0]).ids, SizeIs(12));
        EXPECT_THAT(anna.First("wheel")->ManualUniqueId(), testing::MatchesRegex("([0-9A-F]{2}-){3}[0-9A-F]{2}"));
        EXPECT_TRUE(RunUntil([&] { return Wheels(bert) == Wheels(anna); })) << seed;
        // Equality may be reached for a moment only, so the games run on and are compared again.
        Run();
        EXPECT_EQ(Wheels(bert), Wheels(anna));
        EXPECT_THAT(Wheels(anna), SizeIs(6));
        for (const Sync& wheel : bert.All("wheel")) EXPECT_FALSE(wheel->HasStateAuthority());
        for (const Sync& cart : carts) engine::Destroy(cart->GetObject());
        // Inactive wheels count too, so a copy that is merely switched off does not pass as
        // destroyed. One entity remains on Bert's bridge when the carts are gone, hence the wait
        // for 1 and not 0.
        ASSERT_TRUE(RunUntil([&] {
            return bert.All("wheel", engine::Inactive::Include).empty() && bert.bridge->EntityCount() == 1;
        })) << seed;
    }
}

TEST_F(SyncGroupTest, ADestroyedChildKeepsItsIndex) {
    TestGame &anna = Join(NoPrefix), &bert = Join(NoPrefix);
    anna.Spawn("cart");
    Label(anna);
    // Removes "left" before the games have run, so Anna's group has a gap at its first place from
    // the start.
    engine::DestroyNow(anna.First("wheel")->GetObject());
    ASSERT_TRUE(RunUntil([&] { return bool(bert.First("cart")); }));
    // Bert's copy comes from the whole template and has its own "left", which is removed here to
    // leave the other two for the comparison.
    engine::DestroyNow(bert.First("wheel")->GetObject());
    Run();
    // If the gap closed up, the later wheels would move one place forward, and Bert's "right"
    // could receive the tag "spare".
    EXPECT_THAT(Wheels(bert), ElementsAre("right=right on cart", "spare=spare on axle"));
}

TEST_F(SyncGroupTest, CopiesFollowAReenabledGroup) {
    TestGame &anna = Join(NoPrefix), &bert = Join(NoPrefix);
    const Sync cart = anna.Spawn("cart");
    // These run one after another on the same cart, so each starts from what the previous one has
    // left behind.
    const std::function<void()> upsets[] = {
        [&] {
            GroupOf(cart).SetEnabled(false);
            GroupOf(cart).SetEnabled(true);
        },
        [&] {
            cart->GetObject().SetActive(false);
            cart->GetObject().SetActive(true);
        },
        [&] {
            cart->SetEnabled(false);
            cart->SetEnabled(true);
        },
        [&] {
            anna.bridge->Disconnect();
            anna.bridge->Reconnect();
        },
        [&] {
            bert.bridge->Disconnect();
            bert.bridge->Reconnect();
        },
        [&] {  // one child is elsewhere when the group is enabled
            anna.bridge->Disconnect();
            engine::Transform& spare = anna.All("wheel").back()->GetTransform();
            // Has to be read before the wheel is detached, since afterwards the transform no
            // longer knows the axle.
            const Ref<engine::Transform> axle = spare.Parent();
            spare.SetParent({});
            cart->GetObject().SetActive(false);
            cart->GetObject().SetActive(true);
            Run();
            spare.SetParent(axle);
            anna.bridge->Reconnect();
        },
    };
    for (const auto& upset : upsets) {
        Run();
        upset();
        Run(1);
        // The tags are written after the upset and carry its index, such as "left2" for the third
        // one. Values left from an earlier round can therefore not make the peers look equal.
        Label(anna, ToText(&upset - upsets));
        Run();
        EXPECT_THAT(Wheels(anna), SizeIs(3));
        EXPECT_EQ(Wheels(bert), Wheels(anna));
    }
}

TEST_F(SyncGroupTest, AChildOfALostCopyGetsNoNewEntity) {
    TestGame &anna = Join(NoPrefix), &bert = Join(NoPrefix);
    anna.Spawn("cart");
    Run();
    const Sync wheel = bert.First("wheel");
    // Gives Bert authority over a part of a cart that he holds only as a copy. When he loses the
    // cart, this wheel must go with it and not be offered as an entity of his own.
    wheel->RequestAuthority(AuthorityType::Full);
    Run();
    ASSERT_TRUE(wheel->HasStateAuthority());
    bool isBound = false;
    subscriptions.Listen(wheel->onNetworkedInstantiation, [&](const Sync&) { isBound = true; });
    // The new connection is there before the frame ends in which the copy of the cart is destroyed.
    bert.bridge->Disconnect();
    bert.isFrozen = true;
    bert.bridge->Reconnect();
    Run();
    bert.isFrozen = false;
    Run();
    EXPECT_TRUE(bert.bridge->IsConnected());
    EXPECT_FALSE(wheel);
    EXPECT_FALSE(isBound);
}

TEST_F(SyncGroupTest, IdsForChildrenThatDoNotExistChangeNothing) {
    TestGame &anna = Join(NoPrefix), &bert = Join(NoPrefix);
    const Sync cart = anna.Spawn("cart");
    // With four bytes to an id, 16 bytes describe four children, one more than the cart has, and 3
    // bytes do not make up even one id.
    for (const size_t size : {16, 3}) {
        Run();
        GroupOf(cart).ids.assign(size, 7);
        Run();
        Label(anna, ToText(size));
        Run();
        EXPECT_EQ(Wheels(bert), Wheels(anna));
    }
    // Both rounds together log this problem once.
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitPrefabSyncGroupIDs")));
}

TEST_F(SyncGroupTest, ObjectsAttachedToAGroupLaterAreIndependent) {
    TestGame &anna = Join(), &bert = Join();
    const Sync cart = anna.Spawn("cart"), load = anna.Spawn("wheel");
    // Attached before the games first run, so Bert learns of the load when it is already below the
    // cart. It must still arrive as an entity of its own.
    load->GetTransform().SetParent(cart->GetTransform());
    Run();
    // Three wheels of the cart and the load.
    ASSERT_THAT(bert.All("wheel"), SizeIs(4));
    engine::Destroy(load->GetObject());
    Run();
    EXPECT_THAT(bert.All("wheel"), SizeIs(3));
}

TEST_F(SyncGroupTest, AChildMovedElsewhereOutlivesItsGroup) {
    TestGame &anna = Join(NoPrefix), &bert = Join(NoPrefix);
    const Sync cart = anna.Spawn("cart");
    Label(anna);
    const Sync left = anna.All("wheel")[0], right = anna.All("wheel")[1];
    // Before the others receive it.
    subscriptions.Listen(right->onNetworkedInstantiation, [](const Sync& wheel) { wheel->SetParent({}); });
    Run();
    // Unlike "right", this wheel leaves when Bert already has it as a part of his cart.
    left->SetParent({});
    engine::DestroyNow(cart->GetObject());
    Run();
    TestGame& late = Join(NoPrefix);
    Run();
    EXPECT_THAT(Wheels(anna), UnorderedElementsAre("left=left on nothing", "right=right on nothing"));
    // Names tell how a copy came about. Bert's "left" was made with the cart and keeps that name,
    // while "right" had left the group before he received it and was made from the wheel template.
    // The late game never saw the cart, so both are called "wheel" there.
    EXPECT_THAT(Wheels(bert), UnorderedElementsAre("left=left on nothing", "wheel=right on nothing"));
    EXPECT_THAT(Wheels(late), UnorderedElementsAre("wheel=left on nothing", "wheel=right on nothing"));
    left->ReleaseInstance();
    right->ReleaseInstance();
    Run();
    EXPECT_THAT(late.All("wheel", engine::Inactive::Include), IsEmpty());
    EXPECT_THAT(anna.All("wheel", engine::Inactive::Include), IsEmpty());
}

TEST_F(SyncGroupTest, AChildThatReturnsReportsNewAuthorityOnce) {
    TestGame &anna = Join(NoPrefix), &bert = Join(NoPrefix);
    const Sync cart = anna.Spawn("cart");
    Run();
    const Sync wheel = bert.First("wheel");
    wheel->RequestAuthority(AuthorityType::Full);
    Run();
    // Anna destroys the cart before she learns that the wheel has left it, and that she may give it inputs.
    anna.Lose(1);
    wheel->TransferAuthority(anna.bridge->ClientID(), AuthorityType::Input);
    Run(0.2);
    // Out of the cart on Bert's side, the wheel outlives it. Anna still has her copy inside the
    // cart and destroys both in the next step.
    wheel->SetParent({});
    engine::DestroyNow(cart->GetObject());
    Run(0.2);
    // Now the news gets through, and Anna needs a new copy of the wheel. The input authority given
    // to her old copy has to hold for the new one.
    anna.Lose(0);
    Run();
    ASSERT_THAT(anna.All("wheel"), SizeIs(1));
    EXPECT_TRUE(anna.First("wheel")->HasInputAuthority());
}

TEST_F(SyncGroupTest, AnIncompleteUniqueGroupIsNotReused) {
    TestGame &anna = Join(NoPrefix), &bert = AddGame(NoPrefix);
    for (const TestGame* game : {&anna, &bert}) {
        game->Config("cart").Provider()->LoadAsset("cart")->uniquenessType = UniquenessType::NoDuplicates;
        // Registered before the spawn in both games, so that the two carts claim the same
        // identity. Bert is not connected yet and makes his own cart alone.
        game->bridge->UniquenessManager()->RegisterUniqueId("the only cart");
        game->Spawn("cart");
    }
    Label(anna);
    Run();
    // Bert's cart now has two wheels, so it can't serve as the copy of Anna's complete one.
    engine::DestroyNow(bert.First("wheel")->GetObject());
    Connect(bert);
    Run();
    EXPECT_THAT(bert.All("cart", engine::Inactive::Include), SizeIs(1));
    // Three wheels can come only from a fresh copy, as Bert's own cart had two left.
    EXPECT_THAT(Wheels(bert), SizeIs(3));
    EXPECT_EQ(Wheels(bert), Wheels(anna));
}

TEST_F(SyncGroupTest, AUniqueGroupGivesUpItsChildrenWhenItBecomesACopy) {
    TestGame &anna = Join(NoPrefix), &bert = AddGame(NoPrefix);
    for (const TestGame* game : {&anna, &bert}) {
        game->Config("cart").Provider()->LoadAsset("cart")->uniquenessType = UniquenessType::NoDuplicates;
        game->bridge->UniquenessManager()->RegisterUniqueId("the only cart");
        game->Spawn("cart");
    }
    Label(anna);
    Run();
    // Runs when Bert's cart turns into a copy. A wheel that still had state authority at this
    // point would be detached and later show up as "on nothing", which breaks the comparison
    // below.
    subscriptions.Listen(bert.First("cart")->OnStateRemote, [&] {
        for (const Sync& wheel : bert.All("wheel"))
            if (wheel->IsEnabled() && wheel->HasStateAuthority()) wheel->SetParent({});
    });
    Connect(bert);
    Run();
    EXPECT_THAT(Wheels(bert), SizeIs(3));
    EXPECT_EQ(Wheels(bert), Wheels(anna));
}

TEST_F(SyncGroupTest, ChildrenThatOutliveTheirGroupOfflineAreSharedLater) {
    TestGame &anna = AddGame(NoPrefix), &bert = Join(NoPrefix);
    const Sync cart = anna.Spawn("cart");
    cart->preserveChildren = true;
    Label(anna);
    Run();
    engine::Destroy(cart->GetObject());
    Run();
    // Anna has been offline until now, so Bert has never heard of the cart. He gets the wheels as
    // separate objects from the wheel template, hence their names.
    Connect(anna);
    Run();
    EXPECT_THAT(Wheels(anna), ElementsAre("left=left on nothing", "right=right on nothing", "spare=spare on nothing"));
    EXPECT_THAT(Wheels(bert),
                UnorderedElementsAre("wheel=left on nothing", "wheel=right on nothing", "wheel=spare on nothing"));
}

TEST_F(SyncGroupTest, APooledGroupThatHasPreservedItsChildrenIsNotReused) {
    TestGame& anna = Join(NoPrefix);
    TessarySyncConfig& config = anna.Config("cart");
    // Set on the asset before the pool is warmed up, so that the pooled instance is made from the
    // changed asset.
    config.Provider()->LoadAsset("cart")->preserveChildren = true;
    auto pool = std::make_unique<NetworkPool>();
    pool->initialSize = 1;
    // Has to come before the move below, which leaves the local pointer empty.
    pool->WarmUpInstantiator(*anna.bridge, config, *config.Provider());
    config.SetInstantiator(std::move(pool));
    const Sync cart = anna.Spawn("cart");
    Run();
    cart->ReleaseInstance();
    anna.Spawn("cart");
    Run();
    // Three wheels preserved from the released cart and three of the new one. Had the emptied cart
    // been handed out again, there would be only the first three.
    EXPECT_THAT(anna.All("wheel"), SizeIs(6));
}

TEST_F(SyncGroupTest, APooledGroupThatLosesAChildIsNotReused) {
    TestGame& anna = Join(NoPrefix);
    anna.Config("cart").SetInstantiator(std::make_unique<NetworkPool>());
    for (const std::string loss : {"none", "before the release", "after the release"}) {
        SCOPED_TRACE(loss);
        const Sync cart = anna.Spawn("cart");
        Run();
        const Sync wheel = anna.First("wheel");
        if (loss == "before the release") engine::Destroy(wheel->GetObject());
        cart->ReleaseInstance();
        if (loss == "after the release") engine::Destroy(wheel->GetObject());
        const Sync next = anna.Spawn("cart");
        Run();
        // Only the undamaged cart may come back from the pool. A wheel lost while the cart is
        // already in the pool counts just as one lost before.
        EXPECT_EQ(next == cart, loss == "none");
        EXPECT_THAT(anna.All("wheel"), SizeIs(3));
        next->ReleaseInstance();
    }
}

TEST_F(SyncGroupTest, ChildrenThatWaitForTheirEntityAreNotPreserved) {
    TestGame &anna = Join(NoPrefix), &bert = Join(NoPrefix);
    for (const TestGame* game : {&anna, &bert})
        game->Config("cart").Provider()->LoadAsset("cart")->preserveChildren = true;
    anna.Spawn("cart");
    Run();
    const Sync cart = bert.First("cart");
    cart->RequestAuthority(AuthorityType::Full);
    Run();
    // After a change of the scene, the server sends the wheels again.
    subscriptions.Listen(bert.bridge->onNetworkEntityCreated, [&](const auto&, const auto&) {
        // Several entities are created after the change of scene. The first call destroys the cart
        // while other wheels may still wait, and the check keeps later calls from using a dead
        // reference.
        if (cart) engine::Destroy(cart->GetObject());
    });
    bert.bridge->SceneManager()->SetClientScene(1);
    Run();
    EXPECT_FALSE(cart);
    // If Bert's waiting wheels were preserved, they would remain beside the copies that he
    // receives, and he would have more than three.
    for (const TestGame* game : {&anna, &bert}) EXPECT_THAT(game->All("wheel", engine::Inactive::Include), SizeIs(3));
}

TEST_F(SyncGroupTest, TheBridgeReportsEachChildOfALateRoot) {
    TestGame &anna = Join(), &bert = Join();
    LateProvider& provider = LateProvider::Install(bert.Config("cart"));
    int created = 0;
    subscriptions.Listen(bert.bridge->onNetworkEntityCreated, [&](const auto&, const auto&) { ++created; });
    for (int i = 0; i < 4; ++i) anna.Spawn("cart");
    Run();
    provider.Deliver();
    Run();
    // Four carts, each with itself and three wheels: 4 * (1 + 3).
    EXPECT_EQ(created, 16);
}

TEST_F(SyncGroupTest, AGroupStaysWholeWhenAnObjectAboveItPreservesItsChildren) {
    AddTemplate("ferry", {.sync = R"("preserveChildren": true)"});
    TestGame &anna = Join(NoPrefix), &bert = Join(NoPrefix);
    const Sync ferry = anna.Spawn("ferry"), cart = anna.Spawn("cart");
    cart->GetTransform().SetParent(ferry->GetTransform());
    Label(anna);
    Run();
    TakeProblems();  // the cart does not sync its rotation
    engine::Destroy(ferry->GetObject());
    Run();
    for (const TestGame* game : {&anna, &bert})
        EXPECT_THAT(Wheels(*game), ElementsAre("left=left on cart", "right=right on cart", "spare=spare on axle"));
}

TEST_F(SyncGroupTest, AGroupWithinAGroupKeepsItsParts) {
    TestGame &anna = Join(NoPrefix), &bert = Join(NoPrefix);
    const Sync train = anna.Spawn("train");
    Run();
    const std::function<void()> changes[] = {
        [&] { engine::Destroy(anna.First("lamp")->GetObject()); },
        [&] {
            // The inner cart leaves the train first, and the run lets Bert learn of it before the
            // train is destroyed.
            anna.First("cart")->SetParent({});
            Run();
            engine::Destroy(train->GetObject());
            Run();
            // Switching a wheel off and on makes it bind again, now that the group above its cart
            // no longer exists.
            engine::SceneObject& wheel = anna.First("wheel")->GetObject();
            wheel.SetActive(false);
            wheel.SetActive(true);
        },
    };
    for (const auto& change : changes) {
        change();
        Run();
        Label(anna, ToText(&change - changes));
        Run();
        EXPECT_THAT(Wheels(bert), SizeIs(3));
        EXPECT_EQ(Wheels(bert), Wheels(anna));
    }
}

class RandomGroupsTest : public SyncGroupTest, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(Seeds, RandomGroupsTest, testing::Range(0, SeedCount()));

TEST_P(RandomGroupsTest, PeersAgreeOnGroupsAndConnections) {
    AddTemplate("badge", {.sync = R"("authorityTransferType": "NotTransferable")"});
    // The steps and the seeds for packet loss come from this one generator, so a failing parameter
    // can be run again with the same choices.
    std::mt19937 random(GetParam());
    std::vector<Sync> carts[3];
    for (int i = 0; i < 3; ++i) {
        TestGame& game = AddGame(NoPrefix);
        // Has to be set before the game connects, as the badge stands for its connection in every
        // game.
        game.bridge->ClientConnectionEntry = game.Config("badge");
        Connect(game);
        game.Lose(0.2f, random());
    }
    for (int step = 0; step < 40; ++step) {
        const size_t who = random() % 3;
        TestGame& game = *games[who];
        // Destroyed carts stay in the list, so the pick may be an empty reference. Such a step
        // spawns a new cart instead, whatever the deed was, except for a reconnection.
        const Sync cart = carts[who].empty() ? nullptr : carts[who][random() % carts[who].size()];
        // Values 4 and 5 both end in the last branch, so switching the object off and on is twice
        // as likely as disabling the group.
        const auto deed = random() % 6;
        if (deed == 0) {
            game.Lose(0);  // a goodbye that is lost only makes the others wait for the time-out
            game.bridge->Disconnect();
            game.bridge->Reconnect();
            game.Lose(0.2f, random());
        } else if (deed == 1 || !cart) {
            carts[who].push_back(game.Spawn("cart"));
        } else if (deed == 2) {
            engine::Destroy(cart->GetObject());
        } else if (deed == 3) {
            GroupOf(cart).SetEnabled(false);
            GroupOf(cart).SetEnabled(true);
        } else {
            cart->GetObject().SetActive(false);
            cart->GetObject().SetActive(true);
        }
        // From 0 to 7 sixtieths, so the next deed often comes before the previous one has reached
        // the others.
        Run(static_cast<double>(random() % 8) / 60);
    }
    for (const auto& game : games) game->Lose(0);
    Run(3);
    // Only the holder of the authority writes a tag, and a random number makes it new. Peers can
    // agree afterwards only if each wheel is bound to the right entity.
    for (const auto& game : games)
        for (const Sync& wheel : game->All("wheel"))
            if (wheel->HasStateAuthority()) wheel->tessaryTag = Format("{0} {1}", wheel->Name(), random());
    Run();

    const auto ids = [](const TestGame& game) {
        std::vector<ClientID> all;
        for (const auto& connection : game.bridge->ClientConnections()->GetAll()) all.push_back(connection->ClientId);
        return all;
    };
    for (const auto& game : games) {
        // The order is left out, since each game may have come by its carts in a different order.
        // For the connections below, the order has to agree as well.
        EXPECT_THAT(Wheels(*game), testing::UnorderedElementsAreArray(Wheels(*games[0])));
        // Finds wheels that have outlived their cart as well as carts that lack some.
        EXPECT_THAT(Wheels(*game), SizeIs(3 * game->All("cart").size()));
        EXPECT_EQ(ids(*game), ids(*games[0]));
        EXPECT_THAT(game->All("badge"), SizeIs(3));
    }
}

using ComponentActionsTest = NetworkTest;

TEST_F(ComponentActionsTest, ActionsFollowTheStateAuthority) {
    engine::RegisterExtraClasses();
    WriteContent("gold", R"({"class": "OrvelEngine.Material"})");
    AddTemplate(
        "crate",
        {.sync = R"("componentActions": [
            {"class": "Tessary.Toolkit.DisableBehaviourComponentAction", "component": "crate:Tessary.Toolkit.ConnectionEventHandler"},
            {"class": "Tessary.Toolkit.DisableColliderComponentAction", "component": "crate:OrvelEngine.Collider"},
            {"class": "Tessary.Toolkit.DisableRendererComponentAction", "component": "crate:OrvelEngine.Renderer"},
            {"class": "Tessary.Toolkit.MaterialRendererComponentAction", "component": "crate:OrvelEngine.Renderer", "authority": "gold"},
            {"class": "Tessary.Toolkit.KinematicRigidbodyComponentAction", "component": "crate:OrvelEngine.Rigidbody"},
            {"class": "Tessary.Toolkit.KinematicRigidbody2DComponentAction", "component": "crate/lid:OrvelEngine.Rigidbody2D", "resetOnAuthority": false}])",
         .components = R"({"class": "Tessary.Toolkit.ConnectionEventHandler"}, {"class": "OrvelEngine.Collider"},
            {"class": "OrvelEngine.Renderer"}, {"class": "OrvelEngine.Rigidbody"})",
         .object = R"("children": [{"name": "lid", "components": [{"class": "OrvelEngine.Rigidbody2D"}]}])"});
    TestGame &anna = Join(), &bert = Join();
    // The lid is given separately because its action does not reset on authority, so its state
    // depends on the past and not just on who holds the crate.
    const auto expect = [](const TestGame& game, bool holds, engine::BodyType lid) {
        const Sync crate = game.First("crate");
        const engine::SceneObject& object = crate->GetObject();
        // Relies on the order in the template: the first three actions are those that disable
        // their component.
        for (size_t i = 0; i < 3; ++i) EXPECT_EQ(crate->componentActions[i]->component->IsEnabled(), holds) << i;
        // Only a material for the authority is configured, so the other side shows none.
        EXPECT_EQ(bool(object.Get<engine::Renderer>()->ShownMaterial(0)), holds);
        EXPECT_EQ(object.Get<engine::Rigidbody>()->isKinematic, !holds);
        EXPECT_EQ(object.Get<engine::Rigidbody2D>(engine::Where::Children)->bodyType, lid);
    };
    anna.Spawn("crate");
    Run();
    expect(anna, true, engine::BodyType::Dynamic);
    expect(bert, false, engine::BodyType::Kinematic);
    bert.First("crate")->RequestAuthority(AuthorityType::Full);
    Run();
    expect(anna, false, engine::BodyType::Kinematic);
    // Bert's lid was made kinematic while he held a copy and stays so when he takes over, as
    // "resetOnAuthority" is false.
    expect(bert, true, engine::BodyType::Kinematic);
}

struct HookAction : ComponentAction {
    explicit HookAction(std::function<void()> hook) : hook(std::move(hook)) {}
    void OnRemote() override { hook(); }
    std::function<void()> hook;
};

TEST_F(ComponentActionsTest, AFailingActionDoesNotStopOthers) {
    AddTemplate("crate", {.sync = R"("lifetimeType": "Persistent")"});
    TestGame& anna = Join();
    const Sync crate = anna.Spawn("crate");
    const auto add = [&](std::unique_ptr<ComponentAction> action, const Ref<engine::Component>& component) {
        action->component = component;
        crate->componentActions.push_back(std::move(action));
    };
    // An empty entry, which has to be reported and skipped.
    crate->componentActions.emplace_back();
    // The crate's sync is not a collider, so this action throws. The next one gets an equally
    // unsuitable component but logs nothing.
    add(std::make_unique<DisableColliderComponentAction>(), crate);
    add(std::make_unique<KinematicRigidbodyComponentAction>(), crate);
    add(std::make_unique<HookAction>([] { ADD_FAILURE() << "it has no component"; }), nullptr);
    add(std::make_unique<HookAction>([&] { engine::DestroyNow(crate->GetObject()); }), crate);
    // The bridge is a live component, so what must keep this hook from running is the loss of the
    // crate in the hook before it.
    add(std::make_unique<HookAction>([] { ADD_FAILURE() << "its object is gone"; }), anna.bridge);
    Run();
    crate->AbandonAuthority();
    // The games have not run since the authority was given up, so the actions are carried out
    // within that call.
    EXPECT_FALSE(crate);
    // The problems come in the order of the actions: the empty entry, the exception, then the
    // destruction of a crate over which Anna no longer has authority.
    EXPECT_THAT(TakeProblems(),
                ElementsAre(Logged("ToolkitSyncComponentActionNull"),
                            HasSubstr("Tessary.Toolkit.DisableColliderComponentAction.OnRemote exception in handler: "),
                            Logged("ToolkitSyncDestroyNonAuthority")));
}

}  // namespace
}  // namespace tessary
