/*
 * Checks which of Anna's posts reach Bert while area queries and tag queries on his side are
 * changed, disabled, destroyed or carried through a new connection. The constructor joins both
 * games and spawns the posts, a test then adds queries to Bert's engine, and ReceivedPosts runs
 * the network before it reads what he holds. The expectations rest on two rules: the posts found
 * by several queries add up, and a client without an active query receives all posts.
 */
#include "core/client_core.h"
#include "tests/support/toolkit_support.h"
#include "toolkit_extras/queries/live_query.h"
#include "toolkit_extras/queries/tag_query.h"

namespace tessary {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Anna has posts at x = 0, 100 and 200, the last two with the tags "red" and "blue". Bert asks.
class Queries : public NetworkTest {
protected:
    Queries() {
        RegisterQueryClasses();
        AddTemplate("post");
        AddTemplate("scout", {.sync = R"("authorityTransferType": "NotTransferable")",
                              .components = R"({"class": "Tessary.Toolkit.TessaryLiveQuery", "radius": 10})"});
        anna = &Join();
        bert = &Join();
        anna->Spawn("post");
        anna->Spawn("post", {100, 0, 0})->tessaryTag = "red";
        anna->Spawn("post", {200, 0, 0})->tessaryTag = "blue";
    }

    // The area sits on a new object at the scene's origin and reaches by its extent to both sides,
    // so the default covers x from -10 to 10 and finds only the post at 0.
    TessaryLiveQuery& AddArea(float extent = 10) {
        auto& query = bert->engine->Create("Eye").Add<TessaryLiveQuery>();
        query.extent = extent;
        return query;
    }

    /// Where in the world the posts stand that Bert has, once everything has arrived.
    std::vector<int> ReceivedPosts() {
        Run();
        std::vector<int> places;
        // Positions in the scene are relative to the floating origin, so it is added back: with
        // the origin at 100, the post at 200 stands at 100 in the scene.
        for (const Sync& post : bert->All("post"))
            places.push_back(static_cast<int>(post->TessaryPosition().x + bert->bridge->GetFloatingOrigin().x));
        std::ranges::sort(places);
        return places;
    }

    void Reconnect() {
        bert->bridge->Disconnect();
        Run(0.1);
        Connect(*bert);
    }

    TestGame *anna, *bert;
};

TEST_F(Queries, AnAreaFollowsItsObjectAndItsSettings) {
    TessaryLiveQuery& query = AddArea();
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0));
    query.GetTransform().SetPosition({95, 0, 0});
    EXPECT_THAT(ReceivedPosts(), ElementsAre(100));
    // The area now covers -5 to 195, which takes in 0 and 100 but just misses 200.
    query.extent = 100;
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 100));

    bert->bridge->SetFloatingOrigin({100, 0, 0});  // the object keeps its place in the scene
    // Scene position 95 now means 195 in the world, so the area covers 95 to 295.
    EXPECT_THAT(ReceivedPosts(), ElementsAre(100, 200));
    Reconnect();
    EXPECT_THAT(ReceivedPosts(), ElementsAre(100, 200));
}

TEST_F(Queries, SmallChangesOfAnAreaAreNotSent) {
    TessaryLiveQuery& query = AddArea();
    query.distanceUpdateThreshold = 100;
    query.extentUpdateThreshold = 200;
    Run();
    query.GetTransform().SetPosition({100, 0, 0});
    query.extent = 210;
    // The move of 100 and the growth from 10 to 210 only equal their thresholds, and a change must
    // exceed its threshold to be sent.
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0));

    query.extent = 10;
    query.GetTransform().SetPosition({101, 0, 0});
    // Now 101 from the last position sent, the query goes out and covers 91 to 111.
    EXPECT_THAT(ReceivedPosts(), ElementsAre(100));
    query.extent = 0;
    // Extent 0 lifts the limit instead of leaving an empty area, and it is sent although a change
    // of 10 is far below the threshold of 200.
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 100, 200));
}

TEST_F(Queries, ATagAddsToTheArea) {
    AddArea();
    auto& query = bert->engine->Create("Camera").Add<TessaryTagQuery>();
    query.tessaryTag = "red";
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 100));
    query.tessaryTag = "blue";
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 200));
    Reconnect();
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 200));

    query.SetEnabled(false);
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0));
    // Disabling withdraws the tag but leaves the query's entity in place.
    EXPECT_TRUE(bert->bridge->Client()->EntityExists(query.EntityID));
    query.SetEnabled(true);
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 200));
    EXPECT_THAT(TakeProblems(), IsEmpty());

    query.tessaryTag.clear();
    // A cleared tag finds nothing and is logged; it doesn't widen the query to all posts.
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0));
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitTagQueryMissingTag")));
}

TEST_F(Queries, ADestroyedAreaDestroysItsOwnEntity) {
    TessaryLiveQuery& query = AddArea();
    Run();
    query.SetEnabled(false);
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 100, 200));
    // A query that is disabled while the connection changes must not come back with the new one.
    Reconnect();
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 100, 200));
    query.SetEnabled(true);
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0));
    engine::Destroy(query.GetObject());
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 100, 200));
}

TEST_F(Queries, ABorrowedEntityIsNeverDestroyed) {
    // It has made an entity in one connection, and rides on that of a networked object in the next.
    TessaryLiveQuery& query = AddArea();
    Run();
    const Sync carrier = bert->Spawn("post", {5, 0, 0});
    query.GetTransform().SetParent(carrier->GetTransform());
    Reconnect();
    EXPECT_EQ(query.EntityID, carrier->EntityID());

    query.SetEnabled(false);
    // The area stays in force on the borrowed entity, so 100 and 200 are still left out.
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 5));
    // Anna's three posts and the carrier: had the query destroyed the entity it rides on, one
    // would be gone.
    EXPECT_EQ(anna->All("post").size(), 4u);
}

TEST_F(Queries, AQueryOnAnObjectFollowsItToANewEntity) {
    const Sync scout = bert->Spawn("scout", {100, 0, 0});
    EXPECT_THAT(ReceivedPosts(), ElementsAre(100));
    scout->GetObject().SetActive(false);
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0, 100, 200));
    scout->GetObject().SetActive(true);
    EXPECT_THAT(ReceivedPosts(), ElementsAre(100));
    EXPECT_EQ(scout->GetObject().Get<TessaryLiveQuery>()->EntityID, scout->EntityID());
    // No frame runs between these two calls, so the query has to cope with both changes at once.
    scout->SetEnabled(false);
    scout->SetEnabled(true);
    EXPECT_THAT(ReceivedPosts(), ElementsAre(100));

    // The query on Anna's copy is not hers to send.
    anna->First("scout")->GetObject().Get<TessaryLiveQuery>()->extent = 1000;
    // An extent of 1000 would have brought Bert all three posts.
    EXPECT_THAT(ReceivedPosts(), ElementsAre(100));
}

TEST_F(Queries, AQueryOnAnObjectServesItsNewOwner) {
    const Sync scout = anna->Spawn("scout", {100, 0, 0});
    Run();
    const Sync copy = bert->First("scout");
    // The template forbids a transfer, so both copies must allow it before Anna hands the scout
    // over.
    copy->authorityTransferType = scout->authorityTransferType = AuthorityTransferType::Stealing;
    scout->TransferAuthority(bert->bridge->ClientID());
    EXPECT_THAT(ReceivedPosts(), ElementsAre(100));
}

TEST_F(Queries, AQueryOnAConnectionObjectNeedsNoMainBridge) {
    bert->bridge->ClientConnectionEntry = bert->Config("scout");
    Reconnect();
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0));
}

TEST_F(Queries, AQueryWithoutABridgeDisablesItself) {
    bert->engine->scenes.SetActive(bert->engine->scenes.Create("Elsewhere"));
    // The active scene has no bridge, so this query finds none; the next one is given Bert's
    // through BridgeResolve.
    TessaryLiveQuery& lost = AddArea(1000);
    AddArea().BridgeResolve = [&](engine::Component&) { return bert->bridge; };
    EXPECT_THAT(ReceivedPosts(), ElementsAre(0));
    EXPECT_FALSE(lost.IsEnabled());
}

}  // namespace
}  // namespace tessary
