/*
 * Runs the replication server with several test clients on simulated time and checks that they end
 * up with the same world. A typical test lets one client create, change or hand over entities,
 * then calls Agree and compares the text it returns, or waits with RunUntil for an event at
 * another client. The parameterised tests run over UDP and again over TCP, and the rest use the
 * default of Join. Each client has its own handle for an entity, so tests look entities up by
 * number in the client that will use them.
 */
#include <gtest/gtest.h>

#include "local/replication/server.h"
#include "tests/local/replication/stranger.h"
#include "tests/support/sample_records.h"
#include "tests/support/world.h"
#include "wire/transports/transport_conditioner.h"

namespace tessary::local {
namespace {

// Searches the built-in types alone. In a constant expression an unknown name stops the build,
// because a throw cannot be evaluated there, and at run time it throws the name.
constexpr uint32_t Type(std::string_view name) {
    for (const ComponentType& type : builtin::componentTypes)
        if (type.name == name) return type.id;
    throw name;
}

/// What clients do in a world, over both transports.
class Replication : public testing::TestWithParam<TransportType> {
protected:
    World world;
    // Passes the transport under test, which a direct call to world.Join would leave out.
    TestClient& Join() { return world.Join(GetParam()); }
};
INSTANTIATE_TEST_SUITE_P(, Replication, testing::Values(TransportType::UDPOnly, TransportType::TCPOnly),
                         [](const auto& info) { return ToText(info.param); });

// In the text, positions stand in tenths, so {-5, 6.5, 7} reads "-50 65 70", and "under" gives the
// number of the parent. An entity made from a bare number stands at 10 20 30.
TEST_P(Replication, AllClientsSeeTheSameWorld) {
    TestClient &anna = Join(), &ben = Join();
    const Entity parent1 = anna.Create(1),
                 child = anna.Create(Component(parent, parent1), Component(position, {0, 1, 0}), Component(number, 2));
    const Entity third = anna.Create(3);
    ben.Create(4);
    EXPECT_EQ(world.Agree(), "1 at 10 20 30\n2 at 0 10 0 under 1\n3 at 10 20 30\n4 at 10 20 30\n");

    anna.Update(parent1, Component(position, {-5, 6.5f, 7}, 2));
    anna.Destroy(third);
    // A parent that is present but invalid reads "under -1". Removing the component, as below,
    // makes the entity a root again.
    anna.Update(child, Component(parent, Entity::InvalidRelative, 2));
    anna.Update(child, Component(position, {8, 8, 8}, 2));
    EXPECT_EQ(world.Agree(), "1 at -50 65 70\n2 at 80 80 80 under -1\n4 at 10 20 30\n");

    anna.Remove(child, parent.type->id);
    // A client that joins late must get the present state, without the destroyed entity and the
    // removed parent.
    TestClient& late = Join();
    EXPECT_EQ(world.Agree(), "1 at -50 65 70\n2 at 80 80 80\n4 at 10 20 30\n");
    EXPECT_TRUE(world.RunUntil([&] { return late.Has("QuerySynced"); }));
}

TEST_P(Replication, ALateJoinerIsNotifiedWhenItIsSynced) {
    TestClient& anna = Join();
    for (int32_t i = 1; i <= 500; ++i) anna.Create(i);
    world.Run(3);
    TestClient& late = Join();
    // With half of the packets lost the entities arrive in pieces and out of step, which would
    // expose a notice that comes too early.
    late.network->Lose(0.5f);
    EXPECT_TRUE(world.RunUntil([&] { return late.Has("QuerySynced"); }));
    // Nothing runs between the event and this comparison, so all 500 entities must be there by the
    // time the notice arrives.
    EXPECT_EQ(late.World(), anna.World());
}

TEST_P(Replication, CommandsReachTheirReceivers) {
    TestClient &anna = Join(), &ben = Join(), &carl = Join();
    anna.Create(1);
    world.Agree();
    const Entity entity = ben.Find(1);
    // The owner alone gets this one, while the next goes to everyone but its sender.
    ben.core->SendCommand(Say("for the owner"), MessageTarget::AuthorityOnly, entity);
    ben.core->SendCommand(Say("for others"), MessageTarget::Other, entity);
    for (int i = 0; i < 600; ++i) ben.core->SendCommand(Say(ToText(i)), MessageTarget::All, entity, ChannelID::Ordered);
    // A command follows its entity also where that is still on its way.
    carl.core->SendCommand(Say("hello"), MessageTarget::Other, carl.Create(2));

    // The numbers are sent in order, so the arrival of 599 means that the earlier ones have come
    // as well.
    EXPECT_TRUE(world.RunUntil([&] { return anna.Has("599") && carl.Has("599") && anna.Has("hello"); }));
    EXPECT_TRUE(anna.Has("for the owner") && anna.Has("for others") && carl.Has("for others"));
    EXPECT_FALSE(carl.Has("for the owner") || ben.Has("for others") || carl.Has("hello"));
    std::vector<std::string> ordered, numbers;
    for (int i = 0; i < 600; ++i) numbers.push_back(ToText(i));
    // Keeps the events that are numbers, because the other commands may arrive anywhere between
    // them. The comparison then also catches a number that came twice.
    std::ranges::copy_if(anna.events, std::back_inserter(ordered),
                         [](const std::string& text) { return ParseInteger<int>(text).has_value(); });
    EXPECT_EQ(ordered, numbers);
}

TEST_P(Replication, AuthorityCanBeTransferredInEveryWay) {
    TestClient &anna = Join(), &ben = Join();
    const Entity annas = anna.Create(1);
    world.Agree();
    // The same entity as annas, by the handle that ben has for it.
    const Entity bens = ben.Find(1);
    const std::string request = Format("{0} requests 1", ben.core->ClientID());

    // The owner decides on each request in this callback. It refuses here and is replaced below by
    // one that accepts.
    anna.onRequest = [&](const AuthorityRequest& asked) {
        anna.core->SendAuthorityTransfer(asked.EntityID, asked.RequesterID, false, asked.AuthorityType);
    };
    ben.core->SendAuthorityRequest(bens, AuthorityType::Full);
    EXPECT_TRUE(world.RunUntil([&] { return ben.Has("rejected"); }));
    EXPECT_TRUE(anna.Has(request));

    anna.onRequest = [&](const AuthorityRequest& asked) {
        anna.Update(asked.EntityID, Component(position, {7, 7, 7}, 2));  // must arrive before the authority leaves
        anna.core->SendAuthorityTransfer(asked.EntityID, asked.RequesterID, true, asked.AuthorityType);
    };
    ben.core->SendAuthorityRequest(bens, AuthorityType::Full);
    EXPECT_TRUE(world.RunUntil([&] { return ben.Has("Full of 1"); }));
    EXPECT_EQ(world.Agree(), "1 at 70 70 70\n");
    EXPECT_FALSE(anna.core->HasAuthorityOverEntity(annas, AuthorityType::State));
    ben.Update(bens, Component(position, {8, 8, 8}, 3));
    EXPECT_EQ(world.Agree(), "1 at 80 80 80\n");

    // Giving the authority to the server leaves an orphan, even though this entity has no
    // persistence component.
    ben.core->SendAuthorityTransfer(bens, ClientID::Server, true, AuthorityType::Full);
    TestClient& carl = Join();
    EXPECT_EQ(world.Agree(), "1 at 80 80 80 orphan\n");

    // Two clients ask for the same orphan at about the same time, and exactly one may get it.
    // Which one is left open.
    anna.core->SendAdoptOrphanRequest(annas);
    carl.core->SendAdoptOrphanRequest(carl.Find(1));
    EXPECT_EQ(world.Agree(), "1 at 80 80 80\n");
    const bool isAnnas = anna.core->HasAuthorityOverEntity(annas, AuthorityType::Full);
    EXPECT_NE(isAnnas, carl.core->HasAuthorityOverEntity(carl.Find(1), AuthorityType::Full));
}

TEST_P(Replication, EachAuthorityRequestIsAnsweredOnce) {
    using enum AuthorityType;
    TestClient &anna = Join(), &ben = Join(), &carl = Join();
    // An id that no client in this world has.
    const ClientID bensId = ben.core->ClientID(), carlsId = carl.core->ClientID(), nobodysId(99);
    const auto answer = [&](Entity entity, ClientID to, bool isAccepted, AuthorityType type = Full) {
        anna.core->SendAuthorityTransfer(entity, to, isAccepted, type);
    };
    // What the owner does after both others have asked for its entity.
    const struct {
        AuthorityType asked;
        std::string atBen, atCarl;
        std::function<void(Entity)> deed;
    } cases[] = {
        {Full, "Full of 1", "rejected", [&](Entity entity) { answer(entity, bensId, true); }},
        {Input, "rejected", "Input of 2",
         [&](Entity entity) {
             // Carl is answered three times and yet hears one thing. The later acceptance decides,
             // so ben, who was accepted before him, is told that he was rejected.
             answer(entity, carlsId, false, Input);
             answer(entity, bensId, true, Input);
             answer(entity, carlsId, true, Input);
             answer(entity, carlsId, false, Input);
         }},
        {Full, "rejected", "rejected", [&](Entity entity) { answer(entity, nobodysId, true); }},  // the server refuses
        {Full, "rejected", "rejected",
         [&](Entity entity) {
             // Ben is answered by the owner, and carl, who is not, must still hear of a rejection
             // once the entity has no owner.
             answer(entity, bensId, false);
             answer(entity, ClientID::Server, true);
         }},
        {Full, "rejected", "rejected",
         [&](Entity) {
             // Has to be the last case, since anna creates the entity for every one of them.
             anna.core->Disconnect();
             // Carl got the input authority over entity 2 in the second case and loses it when its
             // owner leaves. That event is no answer to a request, so it is taken out before the
             // comparison.
             world.RunUntil([&] { return carl.Has("None of 2"); });
             std::erase(carl.events, "None of 2");
         }},
    };
    // Clears the events first, so that what remains afterwards are the answers.
    const auto ask = [](TestClient& client, int32_t name, AuthorityType type) {
        client.events.clear();
        client.core->SendAuthorityRequest(client.Find(name), type);
    };
    int32_t name = 0;
    for (const auto& [asked, atBen, atCarl, deed] : cases) {
        // Persistent, so that it is still there after its owner has left.
        const Entity entity = anna.Create(Component(position, {}), Component(number, ++name),
                                          ComponentRecord(FindComponent("Persistence")));
        world.Agree();
        ask(ben, name, asked);
        ask(carl, name, asked);
        // The same request a second time, which must not bring a second answer.
        ask(carl, name, asked);
        // Lets the requests arrive before the owner acts on them.
        world.Run(0.5);
        deed(entity);
        world.Run(1);
        EXPECT_EQ(ben.events, std::vector{atBen}) << name;
        EXPECT_EQ(carl.events, std::vector{atCarl}) << name;
    }
    ask(ben, name, Full);
    world.Run(1);
    EXPECT_EQ(ben.events, std::vector<std::string>{"rejected"}) << "an orphan has no owner to ask";
}

TEST_P(Replication, AnEntityPutDownAndPickedUpAtOnceIsOwned) {
    TestClient &anna = Join(), &ben = Join();
    const Entity entity = anna.Create(Component(number, 1), ComponentRecord(FindComponent("Persistence")));
    world.Agree();
    anna.core->SendAuthorityTransfer(entity, ClientID::Server, true, AuthorityType::Full);
    // Sent without waiting for the outcome of the transfer, so both may reach the server together.
    // The entity must not be left as an orphan.
    anna.core->SendAdoptOrphanRequest(entity);
    EXPECT_TRUE(world.RunUntil([&] { return anna.Has("Full of 1"); }));
    EXPECT_EQ(world.Agree(), "1 at 0 0 0\n");
    // A request is passed on to the owner, so its arrival shows that the server too takes anna for
    // the owner.
    ben.core->SendAuthorityRequest(ben.Find(1), AuthorityType::Full);
    EXPECT_TRUE(world.RunUntil([&] { return anna.Has(Format("{0} requests 1", ben.core->ClientID())); }));
}

TEST_P(Replication, AClientThatVanishesLeavesOrphansOrNothing) {
    TestClient &anna = Join(), &ben = Join();
    anna.Create(Component(position, {}), Component(number, 1), ComponentRecord(FindComponent("Persistence")));
    anna.Create(2);
    const Entity bens = ben.Create(3);
    // Ben keeps the entity and lends the input authority, which must come back to him when anna
    // vanishes.
    ben.core->SendAuthorityTransfer(bens, anna.core->ClientID(), true, AuthorityType::Input);
    EXPECT_TRUE(world.RunUntil([&] { return anna.Has("Input of 3"); }));

    // She stops without saying goodbye, so the server has to notice by itself that she is gone.
    anna.isFrozen = true;
    EXPECT_TRUE(world.RunUntil([&] { return ben.Has("Full of 3"); }));
    // Of anna's two entities the persistent one stays as an orphan and the other goes. Ben is
    // asked alone, because a frozen client cannot agree with anyone.
    EXPECT_TRUE(world.RunUntil([&] { return ben.World() == "1 at 0 0 0 orphan\n3 at 10 20 30\n"; }, 1)) << ben.World();
    EXPECT_EQ(world.server->FindRoom(0)->ClientCount(), 1u);
}

// The text gives absolute positions, again in tenths. For anna, x is (4000000 + 1) * 10 = 40000010
// and z is (-100 + 3) * 10 = -970, and for ben y is (50 + 2) * 10 = 520.
TEST_P(Replication, PositionsAreCorrectForEveryFloatingOrigin) {
    TestClient &anna = Join(), &ben = Join();
    anna.core->SetFloatingOrigin({4e6, 0, -100});
    ben.core->SetFloatingOrigin({-2000, 50, 0});
    const Entity annas = anna.Create(1);
    ben.Create(2);
    EXPECT_EQ(world.Agree(), "1 at 40000010 20 -970\n2 at -19990 520 30\n");

    // Its origin moves, and so do the coordinates of its own entities.
    anna.core->SetFloatingOrigin({4e6 + 256, 0, 0});
    // The coordinates are the same as at first but count from the new origin, so the absolute x
    // grows by 256 to 4000257.
    anna.Update(annas, Component(position, {1, 2, 3}, 2));
    EXPECT_EQ(world.Agree(), "1 at 40002570 20 30\n2 at -19990 520 30\n");
    // A client that has set no origin of its own must see the same places.
    Join();
    EXPECT_EQ(world.Agree(), "1 at 40002570 20 30\n2 at -19990 520 30\n");
}

TEST(ReplicationServerTest, ForwardsServiceCommandsOnlyFromTheTrainersClient) {
    World world({.definition = farm::definition});
    TestClient &anna = world.Join(), &ben = world.Join();
    anna.Create(1);
    anna.Create(2);
    ben.Create(3);
    world.Agree();
    // Entity 2 is anna's and entity 3 is ben's. Both commands are sent by ben and differ only in
    // field 1, so the one that names his own entity is let through.
    for (const int32_t seller : {2, 3}) {
        CommandRecord command(FindCommand("_barn_sell", farm::commands));
        command.Set(command.FieldAt<Entity>(1), ben.Find(seller));
        command.Set(command.FieldAt<Entity>(2), ben.Find(3));
        ben.core->SendCommand(std::move(command), MessageTarget::AuthorityOnly, ben.Find(1));
    }
    ASSERT_TRUE(world.RunUntil([&] { return anna.Has("_barn_sell"); }));
    // Gives the other command time to arrive, in case it was forwarded after all.
    world.Run(0.5);
    EXPECT_EQ(anna.events.size(), 3u);  // it connected, its queries are synced, and the command came once
}

TEST(ReplicationServerTest, KeepsUniqueEntitiesUnique) {
    World world;
    TestClient &anna = world.Join(), &ben = world.Join();
    const Entity first = anna.Create(Component(unique, "door"), Component(number, 1));
    world.Agree();
    ben.Create(Component(unique, "door"), Component(number, 2));
    EXPECT_TRUE(world.RunUntil([&] { return ben.Has("destroyed DuplicateDestroy"); }));
    EXPECT_EQ(world.Agree(), "1 at 0 0 0\n");
    // The id is added right behind the create, so the entity becomes a duplicate by an update and
    // not by its creation. Below, the same happens to an entity that everyone knows already.
    ben.Update(ben.Create(4), Component(unique, "door"));
    EXPECT_EQ(world.Agree(), "1 at 0 0 0\n");
    const Entity later = ben.Create(5);
    world.Agree();
    ben.Update(later, Component(unique, "door"));
    EXPECT_EQ(world.Agree(), "1 at 0 0 0\n");

    // Once the first entity has gone, its id is free for another.
    anna.Destroy(first);
    world.Agree();
    ben.Create(Component(unique, "door"), Component(number, 3));
    EXPECT_EQ(world.Agree(), "3 at 0 0 0\n");
}

TEST(ReplicationServerTest, AUniqueEntityCanBeCreatedAgainAtOnce) {
    World world;
    TestClient &anna = world.Join(), &ben = world.Join();
    const Entity door = anna.Create(Component(unique, "door"), Component(number, 1));
    const Entity gift = ben.Create(Component(unique, "gift"), Component(number, 2));
    world.Agree();
    // Destroy and create leave one after the other without a pause. The server must not hold the
    // new door against the old one, which has the same id.
    anna.Destroy(door);
    anna.Create(Component(unique, "door"), Component(number, 3));
    EXPECT_EQ(world.Agree(), "2 at 0 0 0\n3 at 0 0 0\n");

    // From here anna hears nothing but can still send, so the gift becomes hers without her
    // knowing.
    anna.core->DebugSetNetworkCondition({.receiveDropRate = 1});
    ben.core->SendAuthorityTransfer(gift, anna.core->ClientID(), true, AuthorityType::Full);
    world.Run(0.2);
    anna.Create(Component(unique, "gift"), Component(number, 4));  // she does not know yet that she has the other one
    world.Run(0.2);
    anna.core->DebugSetNetworkCondition({});
    // The gift that was there first stays and the second one is destroyed, although both belong to
    // anna.
    EXPECT_EQ(world.Agree(), "2 at 0 0 0\n3 at 0 0 0\n");
}

TEST(ReplicationServerTest, ReferencesWorkAfterAnIdIsUsedAgain) {
    World world;
    TestClient& anna = world.Join();
    world.Join();
    const Entity child = anna.Create(1);
    // Takes the next free index and gives it back at once, which moves the client on to the
    // following one.
    const auto flash = [&] {
        const Entity entity = anna.core->CreateEntity({});
        anna.core->DestroyEntity(entity);
        return entity.Index;
    };
    // Remembers the index just ahead of the one that the next entity gets. When flash returns it
    // again, the index of that entity is next in line.
    const uint16_t before = flash();
    const Entity first = anna.Create(2);
    for (Entity last = first;;) {
        world.Run(0.2);
        // The pauses let the server learn of each create and destroy, so it has seen every earlier
        // version of this index.
        anna.Destroy(last);
        world.Run(0.2);
        while (flash() != before) continue;  // uses all other indices
        // Versions wrap around. The loop ends when the next create at this index would carry the
        // version of the first entity, and so an id that the server already knows as destroyed.
        if (last.NextVersion() == first.Version) break;
        last = anna.Create(2);
    }
    bool isLost = false;
    // Drops the packet with the create, so that the update of the child gets to the server first.
    anna.core->DebugDropNextOutPacket([&] { isLost = true; });
    const Entity again = anna.Create(3);
    ASSERT_TRUE(again.Equals(first));
    ASSERT_TRUE(world.RunUntil([&] { return isLost; }));
    anna.Update(child, Component(parent, again));  // overtakes the create
    // The reference must wait for the new entity instead of being resolved to the old one with the
    // same id.
    EXPECT_EQ(world.Agree(), "1 at 10 20 30 under 3\n3 at 10 20 30\n");
}

TEST(ReplicationServerTest, KeepsFieldsThatARecordLacks) {
    World world;
    TestClient& anna = world.Join();
    const Entity door = anna.Create(Component(position, {1, 2, 3}), Component(unique, "door"), Component(number, 1));
    world.Agree();
    // Neither record has a field set. The position must stay as it was, and so must the unique id.
    anna.Update(door, ComponentRecord(FindComponent("WorldPosition")));
    anna.Update(door, ComponentRecord(FindComponent("UniqueID")));
    world.Agree();
    // A second door is still a duplicate, which shows that the server has kept the id of the
    // first.
    world.Join().Create(Component(unique, "door"), Component(number, 2));
    EXPECT_EQ(world.Agree(), "1 at 10 20 30\n");
}

constexpr auto isFromGroup = FindField<bool>("AssetId", "isFromGroup");

TEST(ReplicationServerTest, AGroupIsDestroyedWithItsRoot) {
    World world;
    TestClient &anna = world.Join(), &ben = world.Join();
    // A child with isPart set belongs to the group of its parent. Otherwise it merely hangs below
    // it and outlives it.
    const auto create = [](TestClient& client, int32_t value, Entity above, bool isPart) {
        return client.Create(Component(parent, above), Component(isFromGroup, isPart), Component(number, value));
    };
    const Entity root = anna.Create(1), part = create(anna, 2, root, true);
    const Entity partOfPart = create(anna, 3, part, true);
    create(anna, 4, part, false);
    const Entity keeper = anna.Create(Component(number, 5), ComponentRecord(FindComponent("PreserveChildren")));
    create(anna, 6, keeper, true);
    world.Agree();
    // The middle part goes to ben, so the server has to destroy an entity that the owner of the
    // root does not hold.
    anna.core->SendAuthorityTransfer(part, ben.core->ClientID(), true, AuthorityType::Full);
    world.Run(0.5);

    ben.isFrozen = true;
    anna.Destroy(root);
    anna.Destroy(partOfPart);  // the children that a client holds are its own to destroy
    anna.Destroy(keeper);
    world.Run(0.5);
    // Ben still sees the root while he is frozen. The new part comes too late for its group and
    // must be destroyed as well.
    create(ben, 7, ben.Find(1), true);  // it does not know yet that the root has ended
    ben.isFrozen = false;
    // Entity 4 was no part of the group, and the parent of 6 preserves its children. Both lose
    // their parent and stay.
    EXPECT_EQ(world.Agree(), "4 at 0 0 0 under -1\n6 at 0 0 0 under -1\n");
    EXPECT_EQ(ben.entities[ben.Find(6)].components.TryGet(isFromGroup), false) << "no group will bring its object";
}

TEST(ReplicationServerTest, AGroupWithinItselfCanBeDestroyed) {
    World world;
    TestClient &anna = world.Join(), &ben = world.Join();
    // Created first and made its own parent afterwards, since its handle is needed for that.
    const Entity group = anna.Create(Component(isFromGroup, true), Component(number, 1));
    anna.Update(group, Component(parent, group));
    world.Run(0.5);
    EXPECT_TRUE(ben.Find(1).IsValid());
    // A walk from a group to its parts that did not expect a circle would never end here.
    anna.Destroy(group);
    EXPECT_EQ(world.Agree(), "");
}

TEST(ReplicationServerTest, AnIdleClientStillReceivesTheFrame) {
    World world;
    const NetworkTime& clock = world.Join().core->NetworkTime();
    world.Run(2);
    const int64_t before = clock.ServerSimulationFrame().Frame;
    world.Run(2);
    // Two seconds bring about 120 frames at sixty a second. Asking for more than 60 leaves room
    // for delays.
    EXPECT_GT(clock.ServerSimulationFrame().Frame, before + 60);
}

TEST(ReplicationServerTest, GameServersSendSixtyPacketsASecond) {
    World world;
    TestClient &anna = world.Join(), &gameServer = world.AddClient();
    gameServer.core->Connect(world.Endpoint(), {}, ConnectionType::Simulator);
    // The frequency is compared only after the connection stands, as AddClient and Connect do not
    // wait for it.
    ASSERT_TRUE(world.RunUntil([&] { return gameServer.core->IsConnected(); }));
    EXPECT_EQ(gameServer.core->SendFrequency(), 60);
    EXPECT_EQ(anna.core->SendFrequency(), 20);
}

TEST(ReplicationServerTest, ACrowdGetsExtraPackets) {
    World world;
    TestClient &anna = world.Join(), &ben = world.Join();
    std::vector<Entity> crowd;
    for (int32_t i = 1; i <= 100; ++i) crowd.push_back(anna.Create(i));
    // Moves all 100 entities in every frame, so there is always more to send, and returns the
    // number of packets that ben received.
    const auto receivedWhileAllWalk = [&](int32_t seconds) {
        for (int32_t frame = 0; frame < 60 * seconds; ++frame) {
            for (const Entity entity : crowd) anna.Update(entity, Component(position, {frame, 0, 0}));
            world.Run(0.01);
        }
        ben.core->Stats().Flush(seconds, seconds);
        return ben.core->Stats().FetchSimpleInStats().PacketCount;
    };
    // The result is dropped: this run gets the joining and the first load of entities out of the
    // way, so that the next one measures steady walking.
    receivedWhileAllWalk(6);
    // At least 25 packets a second over two seconds, which makes 50.
    EXPECT_GE(receivedWhileAllWalk(2), 2 * 25);
}

TEST(ReplicationServerTest, FullPacketsFitThroughAVpn) {
    World world;
    TestClient& anna = world.Join();
    // Enough entities to fill packets to their limit for a client that joins afterwards.
    for (int32_t i = 1; i <= 200; ++i) anna.Create(i);
    world.Agree();
    Stranger stranger(world);
    ASSERT_TRUE(stranger.Connect());
    world.Run(0.5);
    stranger.Speak();
    // Makes sure that large packets were sent at all, without which the upper limit would prove
    // nothing.
    EXPECT_GT(stranger.longestReceived, 1000u);
    // 1280 less 40 for the IPv6 header and 32 for the TCP header with timestamps is 1208.
    EXPECT_LE(stranger.longestReceived, 1208u);  // the rest of 1280 octets after the headers of TCP over IPv6
}

// Writes a scene into the connection entity of the client. The client must already have received
// that entity, because the result of the search is used unchecked.
void TellOfSceneLoad(TestClient& client) {
    const auto connection = std::ranges::find_if(
        client.entities, [](const auto& entry) { return entry.value.components.Contains(Type("Connection")); });
    client.Update(connection->entity, Component(FindField<uint32_t>("ConnectionScene", "value"), 2));
}

TEST(ReplicationServerTest, ASceneLoadResendsTheEntitiesOfOthers) {
    World world;
    TestClient &anna = world.Join(), &ben = world.Join();
    const auto give = [&](TestClient& from, int32_t entity, const TestClient& to) {
        from.core->SendAuthorityTransfer(from.Find(entity), to.core->ClientID(), true, AuthorityType::Full);
        world.Run(0.5);
    };
    // Each event of this kind at ben stands for an entity that was taken from him in order to be
    // sent anew.
    const auto countNew = [&] { return std::ranges::count(ben.events, "destroyed QueryMoved"); };
    const Entity root = anna.Create(1);
    anna.Create(Component(parent, root), Component(isFromGroup, true), Component(number, 2));
    anna.Create(3);
    world.Agree();
    give(anna, 1, ben);
    TellOfSceneLoad(ben);
    world.Run(0.5);
    // Ben holds entity 1 himself, so just 2 and 3, which belong to anna, are sent again.
    EXPECT_EQ(countNew(), 2);

    give(anna, 2, ben);
    // Entity 1 was spared at the scene load because it was his. It is sent again now that it
    // belongs to another.
    give(ben, 1, anna);
    EXPECT_EQ(countNew(), 3);
    give(ben, 2, anna);
    EXPECT_EQ(countNew(), 4) << "the object of a group's child has gone with that of the root";
    EXPECT_EQ(ben.World(), anna.World());
}

TEST(ReplicationServerTest, NoChildOvertakesTheLostDestroyOfItsParent) {
    World world;
    TestClient &anna = world.Join(), &ben = world.Join();
    const Entity root = anna.Create(1);
    world.Agree();
    for (int32_t delay = 0; delay < 6; ++delay) {  // in frames: the child's packet must follow the lost one at once
        ben.events.clear();
        // Cuts off what ben receives, while his own message about the scene still gets out.
        ben.core->DebugSetNetworkCondition({.receiveDropRate = 1});
        const uint64_t before = world.server->FindRoom(0)->ChangeCount();
        TellOfSceneLoad(ben);
        // The change count shows that the server has taken in the message. The child is created
        // after that, so its packet comes behind the one with the destroy.
        ASSERT_TRUE(world.RunUntil([&] { return world.server->FindRoom(0)->ChangeCount() > before; }));
        anna.Create(Component(parent, root), Component(number, 10 + delay));
        world.Run(delay / 60.0);
        ben.core->DebugSetNetworkCondition({});
        ASSERT_TRUE(world.RunUntil([&] { return ben.Find(10 + delay).IsValid(); }));
        // The events were cleared at the start of the round, so this destroy belongs to it and
        // must have arrived no later than the child.
        EXPECT_TRUE(ben.Has("destroyed QueryMoved")) << delay;
        world.Agree();
    }
}

TEST(ReplicationServerTest, SendsOnlyEntitiesThatQueriesSelect) {
    constexpr auto center = FindField<Vector3>("WorldPositionQuery", "position");
    constexpr auto radius = FindField<float>("WorldPositionQuery", "radius");
    constexpr auto wantedTag = FindField<std::string_view>("TagQuery", "tag");
    constexpr auto tag = FindField<std::string_view>("Tag", "tag");
    World world;
    TestClient &anna = world.Join(), &ben = world.Join();
    // Lists the numbers from 1 to 8 that ben has, in rising order. His own query entity is number
    // 9 and so never appears.
    const auto sees = [&](std::string_view numbers) {
        world.Run(0.5);
        std::string seen;
        for (int32_t i = 1; i < 9; ++i)
            if (ben.Find(i).IsValid()) seen += ToText(i);
        return seen == numbers;
    };
    const Entity near = anna.Create(Component(position, {1, 0, 0}), Component(number, 1));
    const Entity far = anna.Create(Component(position, {50, 0, 0}), Component(number, 2));
    const Entity tagged = anna.Create(Component(position, {99, 0, 0}), Component(number, 3), Component(tag, "mine"));
    const Entity child = anna.Create(Component(parent, far), Component(position, {1, 0, 0}), Component(number, 4));
    const Entity global =
        anna.Create(Component(number, 5), ComponentRecord(FindComponent("Global")), Component(unique, "door"));
    // Without a query a client gets everything except what is marked as global.
    EXPECT_TRUE(sees("1234"));
    EXPECT_EQ(ben.ConnectionCount(), 1u);

    ComponentRecord area = Component(center, {0, 0, 0});
    area.Set(radius, 10, 1);
    // One entity carries two queries, and it is enough to match either: 1 lies within the radius
    // of 10, and 3 has the tag.
    const Entity query = ben.Create(std::move(area), Component(wantedTag, "mine"), Component(number, 9));
    EXPECT_TRUE(sees("13"));  // a child is where its topmost parent is, whatever its own position says
    // Each change flips one answer: 1 moves out to 11, 3 loses its tag, and 2 moves in to 5 and
    // takes its child along. The child's own 70 does not count.
    anna.Update(near, Component(position, {11, 0, 0}));
    anna.Update(tagged, Component(tag, "other"));
    anna.Update(far, Component(position, {5, 0, 0}));
    anna.Update(child, Component(position, {70, 0, 0}));
    EXPECT_TRUE(sees("24"));
    // Whatever a wanted entity refers to comes with it.
    anna.Update(far, Component(position, {50, 0, 0}));
    // The child is wanted for its tag although its root is back at 50, and it brings that root,
    // entity 2, with it.
    anna.Update(child, Component(tag, "mine"));
    anna.Update(near, Component(position, {9, 0, 0}));
    anna.Update(tagged, Component(tag, "mine"));
    EXPECT_TRUE(sees("1234"));

    ben.Update(query, Definition::GenerateGlobalQueryComponent());
    // The global query adds entity 5 to what the other two select, and the connection of the other
    // client too.
    EXPECT_TRUE(sees("12345"));
    EXPECT_EQ(ben.ConnectionCount(), 2u);
    const uint32_t marks[] = {Type("Global")};
    anna.core->RemoveComponents(global, marks);
    EXPECT_TRUE(sees("12345"));  // it stands in the area
    // The same packet removes the queries and makes their entity a duplicate, which the server destroys.
    const uint32_t queries[] = {Type("WorldPositionQuery"), Type("TagQuery"), Type("GlobalQuery")};
    ben.core->RemoveComponents(query, queries);
    ben.Update(query, Component(unique, "door"));
    // With the query entity gone ben has no query left, and 5 is no longer global, so he sees all
    // five.
    EXPECT_TRUE(sees("12345"));
    EXPECT_TRUE(ben.Has("destroyed DuplicateDestroy"));
    EXPECT_EQ(ben.ConnectionCount(), 1u);

    for (int i = 0; i < 60; ++i) ben.Create(Component(wantedTag, "mine"));
    EXPECT_TRUE(sees("12345"));
    // Ten of the sixty are destroyed, which leaves fifty queries for this client.
    EXPECT_EQ(std::ranges::count(ben.events, "destroyed MaxQueriesReached"), 10);

    // Queries stay at the server.
    const auto hasQuery = [](const auto& entry) {
        return entry.value.components.Contains(Type("TagQuery")) ||
               entry.value.components.Contains(Type("GlobalQuery"));
    };
    EXPECT_FALSE(std::ranges::any_of(anna.entities, hasQuery));
}

}  // namespace
}  // namespace tessary::local
