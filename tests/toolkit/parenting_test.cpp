/*
 * Runs several simulated peers in one process and checks that a parent set on one peer's networked
 * object shows up on the others with the same place in the hierarchy and the same pose. The tests
 * share a fixture that registers object kinds, joins two games and tags each spawned object, so
 * that its copy can be found by tag elsewhere. They change an object through its owner, or feed an
 * update straight into a copy, let the network run, and compare. Expected strings such as "1/Arm"
 * rest on the order of spawning, since tags count up from 1.
 */
#include <random>

#include "core/component_changes.h"
#include "schema/definition.h"
#include "tests/support/network_fixture.h"
#include "tests/support/seed_count.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/impl.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_node.h"

namespace tessary {
namespace {

using engine::Ref;
using engine::Transform;
using testing::ElementsAre;
using testing::HasSubstr;

/// Objects with an arm and a hand to which others can be attached. Their tags tell them apart on all peers.
class ParentingTest : public NetworkTest {
protected:
    ParentingTest() {
        WriteContent("smooth", R"({"class": "Tessary.Interpolation.InterpolationSettings"})");
        AddKind("crate", "", "");
        AddKind("cart", R"(, "preserveChildren": true)", "");
        // The node component carries the path to a child of the parent, so a gem can hang on an
        // Arm or Hand where a crate can only hang on the root.
        AddKind("gem", "", R"({"class": "Tessary.Toolkit.TessaryNode"})");
        AddKind("relic", R"(, "lifetimeType": "Persistent")", R"({"class": "Tessary.Toolkit.TessaryNode"})");
        AddTemplate("bare");
        anna = &Join();
        bert = &Join();
    }
    void AddKind(const std::string& id, const std::string& settings, const std::string& components) {
        // The extra text is pasted right behind the closing quote of the name, so it has to be
        // empty or start with a comma. The settings of a kind follow the same rule behind the
        // bindings.
        const auto binding = [&](std::string_view name, std::string_view more) {
            return Format(R"({"component": "{0}:Tessary.Toolkit.TessarySync", "name": "{1}"{2}})", id, name, more);
        };
        const std::string_view smooth = R"(, "interpolationSettings": "smooth")";
        // The order of the children matters: Leg is child 0 and Arm is child 1 of the root, and
        // Hand is child 0 of Arm. Tests spell out paths with these indexes.
        AddTemplate(
            id, {.sync = Format(R"("bindings": [{0}, {1}, {2}]{3})", binding("tessaryPosition", smooth),
                                binding("tessaryRotation", id == "gem" ? "" : smooth), binding("tessaryLocalScale", ""),
                                settings),
                 .components = components,
                 .object = R"("children": [{"name": "Leg"}, {"name": "Arm", "position": "1,0,0", "angles": "0,90,0",
                                                   "children": [{"name": "Hand", "position": "0,0,2"}]}])"});
    }

    Sync Spawn(const TestGame& game, const std::string& kind, const Vector3& position = {}) {
        const Sync sync = game.Spawn(kind, position);
        // One counter serves all games of a test, so no two objects share a tag, whichever peer
        // spawns them.
        sync->tessaryTag = ToText(++spawned_);
        return sync;
    }
    // Gives null when that game has no such object or the tag has not reached it yet. Given an
    // object of the same game, it finds that object itself.
    static Sync Twin(const TestGame& game, const Sync& sync) {
        for (const Sync& other : game.All(sync->AssetId()))
            if (other->tessaryTag == sync->tessaryTag) return other;
        return nullptr;
    }
    // Lets the network run until the copy exists on bert. If it never appears, the expectation
    // fails and the result is null.
    Sync CopyOf(const Sync& sync) {
        EXPECT_TRUE(RunUntil([&] { return bool(Twin(*bert, sync)); }));
        return Twin(*bert, sync);
    }
    /// "3/Arm/Hand": the tag of the networked object above, and the way down from it.
    static std::string Place(const Sync& sync) {
        // Built from the bottom up: below the Hand of object 3 it grows from "/Hand" to
        // "/Arm/Hand", then the tag goes in front. With no networked object above, only the names
        // remain, and a root gives "".
        std::string way;
        for (auto above = sync->GetTransform().Parent(); above; above = above->Parent()) {
            if (const Sync owner = above->GetObject().Get<TessarySync>()) return owner->tessaryTag + way;
            way = "/" + above->Name() + way;
        }
        return way;
    }
    // Adds the gap in world position to the gap between the forward vectors. Scale and roll around
    // the forward axis do not count, and both peers need the same floating origin.
    static float Distance(const Sync& a, const Sync& b) {
        return glm::distance(a->GetTransform().Position(), b->GetTransform().Position()) +
               glm::distance(a->GetTransform().Forward(), b->GetTransform().Forward());
    }
    static void Attach(const Sync& child, const Sync& parent, std::string_view path = {}) {
        child->GetTransform().SetParent(path.empty() ? Ref(parent->GetTransform()) : parent->GetTransform().Find(path));
    }
    /// As if the server had sent it: a link to that entity, or without one the removal of the link.
    static void ReceiveLink(const Sync& copy, std::optional<Entity> parent, const char* path = nullptr) {
        // Link and path go into one update, so the copy gets them together. A path requires a node
        // on the copy.
        ComponentChanges changes;
        if (!parent) changes.Remove(Impl::GetConnectedEntityComponentIdInternal());
        if (parent) changes.Update(Impl::CreateConnectedEntityUpdateInternal(*parent, {}, engine::noRotation, {}, 0));
        if (path) {
            ComponentRecord text(FindComponent("GenericFieldString0"));
            ComponentRecord counter(FindComponent("GenericFieldInt0"));
            text.Set(text.FieldAt<std::string_view>(0), path, 0);
            // One above the current counter, so that the path counts as a new one even if its text
            // is unchanged.
            counter.Set(counter.FieldAt<int32_t>(0), copy->Node()->pathDirtyCounter + 1, 0);
            changes.Update(text);
            changes.Update(counter);
        }
        copy->Updater().ApplyUpdate(changes, 0);
    }

    TestGame *anna, *bert;

private:
    int spawned_ = 0;
};

// The rider belongs to anna and the car to bert. First the rider itself is inactive, then the Hand
// it sits on; each time its copy must stay seated, and the end of the car must leave the rider as
// a root.
TEST_F(ParentingTest, AHiddenPlayerKeepsTheSeatAndOutlivesTheCar) {
    for (TestGame** const player : {&anna, &bert}) {
        *player = &AddGame();
        (*player)->bridge->ClientConnectionEntry = (*player)->Config("gem");
        // The entry has to be set before this call, as it names the object that a connection gets.
        Connect(**player);
    }
    Run();
    TakeProblems();  // the object of a connection cannot be taken
    const Sync rider = anna->bridge->ClientConnections()->GetMine()->Sync();
    rider->tessaryTag = "rider";
    for (const bool hidesSeat : {false, true}) {
        const Sync car = Spawn(*bert, "crate");
        Run();
        Attach(rider, Twin(*anna, car), "Arm/Hand");
        Run();
        engine::SceneObject& hidden = hidesSeat ? rider->GetTransform().Parent()->GetObject() : rider->GetObject();
        hidden.SetActive(false);
        Run();
        EXPECT_EQ(Place(Twin(*bert, rider)), car->tessaryTag + "/Arm/Hand");
        engine::Destroy(car->GetObject());
        Run();
        // The reference is false once its object is destroyed, and the lines below would use it.
        ASSERT_TRUE(rider) << hidesSeat;
        rider->GetObject().SetActive(true);
        Run();
        EXPECT_EQ(Place(rider) + Place(Twin(*bert, rider)), "");
    }
}

TEST_F(ParentingTest, ACopyKeepsItsPositionWhenItsParentChanges) {
    const Sync cart = Spawn(*anna, "crate", {10, 0, 0}), gem = Spawn(*anna, "gem", {3, 0, 0});
    // Offset and turn make local and world values differ widely. If the copy put the gem's old
    // local (3, 0, 0) under the cart, it would jump by more than 9 units.
    cart->GetTransform().SetEulerAngles({0, 45, 0});
    const Sync copy = CopyOf(gem);
    std::vector<Sync> received;
    subscriptions.Listen(copy->OnConnectedEntityChanged, [&](const Sync& parent) { received.push_back(parent); });
    Run(3);
    for (const std::string_view path : {"", "Arm/Hand", "Leg", "none"}) {
        if (path == "none")
            gem->GetTransform().SetParent({});
        else
            Attach(gem, cart, path);
        // The condition is the failure, so this watches the copy for the whole time instead of
        // only looking at the end.
        EXPECT_FALSE(RunUntil([&] { return Distance(gem, copy) > 0.001f; }, 1)) << path;
        EXPECT_EQ(Place(copy), Place(gem));
        if (path == "Arm/Hand") {
            // Child indexes from the bottom up: Hand is child 0 of Arm, and Arm is child 1 of the
            // root.
            EXPECT_EQ(gem->Node()->path, "0,1");
        }
    }
    // The event comes for each new place, even when the parent entity stays the same, and with
    // null for the detachment.
    EXPECT_THAT(received, ElementsAre(CopyOf(cart), CopyOf(cart), CopyOf(cart), Sync()));
}

TEST_F(ParentingTest, AChildFollowsItsParentForLateJoinersToo) {
    const Sync cart = Spawn(*anna, "crate", {10, 0, 0}), gem = Spawn(*anna, "gem", {3, 0, 0});
    Attach(gem, cart, "Arm");
    Run();
    bert->bridge->SetFloatingOrigin({100, 0, 0});
    Run();
    cart->GetTransform().SetPosition({20, 0, 0});
    gem->GetTransform().SetLocalPosition({0, 1, 0});
    TestGame& late = Join();
    Run(3);
    EXPECT_EQ(Place(Twin(late, gem)), "1/Arm");
    EXPECT_LT(Distance(Twin(late, gem), gem), 0.001f);
    // The Arm is at x = 21 and the gem one unit above it; less bert's origin of 100, that is (-79,
    // 1, 0). The late joiner keeps the default origin, so Distance works for it.
    EXPECT_LT(glm::distance(CopyOf(gem)->GetTransform().Position(), Vector3(-79, 1, 0)), 0.001f);
}

TEST_F(ParentingTest, AParentIsSentOnceItHasAnEntity) {
    const Sync cart = Spawn(*anna, "crate", {10, 0, 0}), box = Spawn(*anna, "crate", {3, 0, 0});
    // Without its sync the cart has no entity that a link could name, so the box has to appear as
    // a root until the cart is enabled.
    cart->SetEnabled(false);
    Attach(box, cart);
    const Sync copy = CopyOf(box);
    Run();
    EXPECT_EQ(Place(copy), "");
    cart->SetEnabled(true);
    Run(2);
    EXPECT_EQ(Place(copy), "1");
    EXPECT_LT(Distance(box, copy), 0.001f);

    anna->bridge->Disconnect();
    Run();
    TakeProblems();  // the child's object goes with that of its parent, whichever entity ends first
    Connect(*anna);
    Run(2);
    // Looked up again, because the copy from before belonged to the connection that ended.
    EXPECT_EQ(Place(CopyOf(box)), "1");
    EXPECT_LT(Distance(box, CopyOf(box)), 0.001f);
}

TEST_F(ParentingTest, ANewOwnerCanDetachAChildAtOnce) {
    const Sync cart = Spawn(*anna, "crate", {10, 0, 0}), box = Spawn(*anna, "crate");
    Attach(box, cart);
    const Sync copy = CopyOf(box);
    // Detaches inside the very callback that reports the authority, and the old owner must still
    // hear of it.
    subscriptions.Listen(copy->OnStateAuthority, [&] { copy->GetTransform().SetParent({}); });
    copy->RequestAuthority(AuthorityType::Full);
    Run(2);
    EXPECT_EQ(Place(box), "");
    EXPECT_LT(Distance(box, copy), 0.001f);
}

// One child belongs to the owner of the cart and one to the other peer, so each peer has both an
// owned child and a copy to keep in place.
TEST_F(ParentingTest, PreservedChildrenKeepTheirPosition) {
    const Sync cart = Spawn(*anna, "cart", {10, 0, 0}), own = Spawn(*anna, "crate", {3, 0, 0});
    const Sync foreign = Spawn(*bert, "crate", {4, 0, 0});
    Attach(own, cart);
    Attach(foreign, CopyOf(cart));
    Run(3);
    const Sync ownCopy = CopyOf(own), foreignCopy = Twin(*anna, foreign);
    engine::Destroy(cart->GetObject());
    EXPECT_FALSE(RunUntil([&] { return Distance(own, ownCopy) + Distance(foreign, foreignCopy) > 0.001f; }, 2));
    EXPECT_EQ(foreignCopy->GetTransform().Position(), Vector3(4, 0, 0));
    EXPECT_FALSE(ownCopy->HasParentWithTessarySync() || foreignCopy->HasParentWithTessarySync());
}

TEST_F(ParentingTest, PreservingChildrenDoesNotAffectGrandchildren) {
    const Sync cart = Spawn(*anna, "cart"), newGem = Spawn(*bert, "gem"), box = Spawn(*bert, "crate"),
               gem = Spawn(*bert, "gem");
    Attach(gem, box, "Arm");
    // The tags are 1 for the cart, 2 for the new gem, 3 for the box and 4 for the gem on its Arm.
    for (const Sync& sync : {newGem, box}) {  // one after the other, so that the cart detaches the new gem first
        Attach(sync, CopyOf(cart));
        Run();
    }
    const Sync copy = Twin(*anna, newGem);
    // Path "0" is the Leg of the box. No frame runs between this link and the destruction, so the
    // gem must end up there and not as a root.
    ReceiveLink(copy, Twin(*anna, box)->EntityID(), "0");  // it becomes a grandchild just before the cart ends
    engine::DestroyNow(cart->GetObject());
    EXPECT_EQ(Place(Twin(*anna, box)) + "," + Place(Twin(*anna, gem)) + "," + Place(copy), ",3/Arm,3/Leg");
}

TEST_F(ParentingTest, AParentSetOnACopyIsSentAfterATakeOver) {
    const Sync cart = Spawn(*anna, "crate"), box = Spawn(*anna, "crate");
    Attach(box, cart);
    const Sync copy = CopyOf(box), other = Spawn(*bert, "crate");
    Run();
    // Uses the method of the sync, since changing the parent of a copy through its transform is
    // reported as a problem. The choice must outlast the wait for authority.
    copy->SetParent(other->GetTransform());
    copy->RequestAuthority(AuthorityType::Full);
    Run();
    EXPECT_EQ(Place(box), "3");
}

TEST_F(ParentingTest, AnOrphanKeepsItsPositionWithoutItsParent) {
    const Sync cart = Spawn(*anna, "crate", {10, 0, 0}), relic = Spawn(*anna, "relic", {3, 4, 5});
    cart->GetTransform().SetEulerAngles({0, 45, 0});
    // Below the Hand the relic has a local scale of 0.5 and a local turn of -135 degrees. A peer
    // that dropped the parent but kept local values would fail the checks on scale and forward
    // direction.
    cart->GetTransform().SetLocalScale({2, 2, 2});
    Attach(relic, cart, "Arm/Hand");
    Run();
    // Comes before the end of the cart, so that the relic has no owner left to correct its
    // position.
    relic->AbandonAuthority();
    Run();
    engine::Destroy(cart->GetObject());
    TestGame& late = Join();
    Run(2);
    for (const Sync& twin : {relic, Twin(*bert, relic), Twin(late, relic)}) {
        EXPECT_LT(glm::distance(twin->GetTransform().Position(), Vector3(3, 4, 5)), 0.05f);
        EXPECT_LT(glm::distance(twin->GetTransform().Forward(), Vector3(0, 0, 1)), 0.01f);
        EXPECT_NEAR(twin->GetTransform().LossyScale().x, 1, 0.001);
    }
}

TEST_F(ParentingTest, TheDepthOfTheHierarchyIsLimited) {
    std::vector<Sync> chain;
    // The crate at index i gets tag i + 1, so chain[99] has tag 100.
    for (int i = 0; i < 200; ++i) chain.push_back(Spawn(*anna, "crate"));
    CopyOf(chain.back());
    // From both ends, so that the last link joins two long chains.
    for (size_t i = 1; i < chain.size(); ++i)
        if (i != 100) Attach(chain[i], chain[i - 1]);
    Run(3);
    Attach(chain[100], chain[99]);
    Run();
    // Joining two chains of 100 exceeds the limit. The copy of chain[100] stays a root, while the
    // links inside its own chain hold.
    EXPECT_EQ(Place(CopyOf(chain[199])) + "," + Place(CopyOf(chain[100])), "199,");
    // Leaves 110 objects in the joined chain, which is within the limit. The link refused before
    // must now take effect without being sent again.
    chain[110]->GetTransform().SetParent({});
    Run();
    EXPECT_EQ(Place(CopyOf(chain[100])), "100");
}

TEST_F(ParentingTest, WaitingPositionsAreShiftedWithTheOrigin) {
    const Sync box = Spawn(*anna, "crate");
    const Sync copy = CopyOf(box);
    // Nothing gets through from here on, so the new position and the transfer are still waiting
    // when the origin moves.
    anna->Lose(1);
    box->GetTransform().SetPosition({5, 0, 0});
    box->TransferAuthority(bert->bridge->ClientID());
    Run(0.2);
    anna->bridge->SetFloatingOrigin({100, 0, 0});
    anna->Lose(0);
    ASSERT_TRUE(RunUntil([&] { return copy->HasStateAuthority(); }));
    // The origin of bert has not moved, so x is still 5. A waiting 5 read against anna's new
    // origin would come out as 105. Checking as soon as authority arrives shows that the position
    // did not come later.
    EXPECT_EQ(copy->GetTransform().Position().x, 5);
}

TEST_F(ParentingTest, UnsupportedParentingCausesOneWarning) {
    const Sync cart = Spawn(*anna, "crate"), box = Spawn(*anna, "crate"), bare = Spawn(*anna, "bare");
    const Sync copy = CopyOf(box);
    // The Shelf is not networked, and this step adds no message to the list below; only the
    // networked parent in the next step does.
    copy->GetTransform().SetParent(bert->engine->Create("Shelf").GetTransform());
    Run();
    Attach(copy, CopyOf(cart));
    Run();
    Attach(box, cart, "Arm");
    Run();
    Attach(bare, cart);
    Run();
    // Several frames pass after each step, yet a lasting mistake is reported once.
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("crate to [network] crate. Expected null."),
                                            HasSubstr("crate needs a TessaryNode component"),
                                            HasSubstr("bare needs to replicate the rotation and scale")));
    EXPECT_FALSE(box->ConnectedEntity());
}

TEST_F(ParentingTest, ListenersMayMoveOrDestroyACopy) {
    const Sync cart = Spawn(*anna, "crate"), box = Spawn(*anna, "crate"), doomed = Spawn(*anna, "crate");
    const Sync copy = CopyOf(box), doomedCopy = CopyOf(doomed);
    // With this listener the copy is placed by hand, so it ends on the Leg although the link names
    // the cart itself.
    subscriptions.Listen(copy->ConnectedEntityChangeOverride,
                         [&](const Sync& parent) { copy->SetParent(parent->GetTransform().Find("Leg")); });
    // The object ends while its own update is being applied.
    subscriptions.Listen(doomedCopy->ConnectedEntityChangeOverride,
                         [&](const Sync&) { engine::DestroyNow(doomedCopy->GetObject()); });
    Attach(box, cart);
    Attach(doomed, cart);
    Run();
    EXPECT_EQ(Place(copy), "1/Leg");
    subscriptions.Listen(box->DidSendConnectedEntity, [&](const Sync&) { anna->bridge->Disconnect(); });
    subscriptions.Listen(doomed->DidSendConnectedEntity, [&](const Sync&) { engine::DestroyNow(doomed->GetObject()); });
    // The doomed crate goes first, because sending the change of the box disconnects anna and
    // nothing could be sent after that.
    for (const Sync& sync : {doomed, box}) {
        sync->GetTransform().SetParent({});
        Run();
    }
    EXPECT_FALSE(doomed || doomedCopy || copy);
    EXPECT_THAT(TakeProblems(), testing::Each(HasSubstr("ToolkitSyncDestroyNonAuthority")));
}

TEST_F(ParentingTest, InvalidLinksMoveNothing) {
    const Sync a = CopyOf(Spawn(*anna, "crate")), b = CopyOf(Spawn(*anna, "crate"));
    ReceiveLink(a, Entity(999, 0, false));
    Run(0.1);
    // A link to an unknown entity counts as a parent that is awaited, though the object has not
    // moved.
    EXPECT_TRUE(a->HasParentWithTessarySync());
    ReceiveLink(a, b->EntityID());
    ReceiveLink(a, std::nullopt);
    // A link to itself must be ignored.
    ReceiveLink(b, b->EntityID());
    Run(0.1);
    EXPECT_FALSE(a->HasParentWithTessarySync()) << "a removal cancels the parent that waits";
    ReceiveLink(a, b->EntityID());
    ReceiveLink(b, a->EntityID());
    Run(0.1);
    // Of two links that close a circle, the first one received holds and the second waits.
    EXPECT_EQ(Place(a) + "," + Place(b), "2,");
    // Opens the circle, so the waiting link of b to a, which has tag 1, can now be applied.
    ReceiveLink(a, std::nullopt);
    Run(0.1);
    EXPECT_EQ(Place(a) + "," + Place(b), ",1") << "the circle was a passing one";
}

TEST_F(ParentingTest, AnUnknownPathAttachesToTheParentEntity) {
    const Sync cart = CopyOf(Spawn(*anna, "crate")), gem = CopyOf(Spawn(*anna, "gem"));
    // In turn: index out of range, negative index, empty part, number too big for 32 bits, and an
    // index one past the last child, as the root has only children 0 and 1.
    for (const char* path : {"0,7", "-1", "0,,1", "99999999999", "0,2"}) {
        ReceiveLink(gem, cart->EntityID(), path);
        Run(0.1);
        EXPECT_EQ(Place(gem), "1");
        EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("logId=ToolkitNode"))) << path;
    }

    const Sync deepCart = Spawn(*anna, "crate"), deepGem = Spawn(*anna, "gem");
    Ref<Transform> deepest = deepCart->GetTransform().Find("Leg");
    for (int depth = 1; depth <= 33; ++depth) {
        deepGem->GetTransform().SetParent(deepest);
        RunFrame();
        // Each level adds a digit and a comma: 1 character at depth 1 and 63 at depth 32. Depth 33
        // would need 65, which is too long, so the path stays empty.
        EXPECT_EQ(deepGem->Node()->path.size(), depth < 33 ? 2u * depth - 1 : 0u);
        Transform& next = anna->engine->Create("Link").GetTransform();
        // The gem leaves before the new link is added, so that each Link is child 0 of the one
        // above.
        deepGem->GetTransform().SetParent({});
        next.SetParent(deepest);
        deepest = next;
    }
    EXPECT_THAT(TakeProblems(), testing::Contains(HasSubstr("ToolkitNodePathTooLong")));
    anna->bridge->Disconnect();
    Run();
    TakeProblems();
}

/// TESSARY_SEEDS=300 runs more of them.
class RandomParenting : public ParentingTest, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(Seeds, RandomParenting, testing::Range(0, SeedCount(3)));

TEST_P(RandomParenting, PeersAgreeOnParentsDespiteLoss) {
    std::mt19937 random(GetParam());
    std::vector<Sync> all;
    for (int i = 0; i < 8; ++i) all.push_back(Spawn(*anna, i % 2 ? "gem" : "crate", {i, 0, 0}));
    // All copies must exist before packets get lost, as the loop below uses the result of Twin
    // without a check for null.
    for (const Sync& sync : all) CopyOf(sync);
    // Separate seeds let the two peers lose different packets, and the same parameter repeats the
    // same draws.
    anna->Lose(0.2f, GetParam());
    bert->Lose(0.2f, GetParam() + 1000);

    for (int step = 0; step < 240; ++step, RunFrame()) {
        const TestGame& game = random() % 2 ? *anna : *bert;
        const size_t index = random() % all.size();
        const Sync sync = Twin(game, all[index]);
        const auto action = random() % 8;
        // Only the owner may move or attach an object; another peer can merely ask for it, in one
        // of eight draws.
        if (!sync->HasStateAuthority()) {
            if (action == 0) sync->RequestAuthority(AuthorityType::Full);
        } else if (action < 4 && index > 0) {
            // Only under an earlier one: two peers could close a circle between them otherwise.
            const char* paths[] = {"", "Leg", "Arm/Hand"};
            // Object 0 never gets here, which also keeps the remainder by index valid. A crate has
            // no node, so it goes to the root of its parent.
            Attach(sync, Twin(game, all[random() % index]), sync->Node() ? paths[random() % 3] : "");
        } else if (action == 4) {
            sync->GetTransform().SetParent({});
        } else {
            sync->GetTransform().SetLocalPosition({random() % 9, random() % 9, 0});
            sync->GetTransform().SetEulerAngles({0, random() % 360, 0});
        }
    }
    // The loss stays switched on, so the peers have to agree through what is sent again in this
    // time.
    Run(5);
    for (const Sync& sync : all) {
        SCOPED_TRACE(sync->tessaryTag);
        const Sync copy = Twin(*bert, sync);
        EXPECT_EQ(Place(copy), Place(sync));
        EXPECT_LT(Distance(copy, sync), 0.01f);
    }
}

}  // namespace
}  // namespace tessary
