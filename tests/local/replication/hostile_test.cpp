/*
 * Lets a stranger, a client that writes its own packets, send forbidden, damaged or excessive
 * input to a server on which two normal clients play. The stranger queues changes in Out, Speak
 * sends them, and world.Run lets time pass for all. The tests check that the others still receive
 * everything in time, or that the stranger is disconnected for the expected reason. Many end with
 * ExpectPeace, which tries out all that the normal clients need. Some tests leave the stranger out
 * and check queues, late joiners or limits with normal clients.
 */
#include <gtest/gtest.h>

#include "local/replication/server.h"
#include "tests/local/replication/stranger.h"
#include "tests/support/random_input.h"
#include "tests/support/sample_records.h"
#include "tests/support/world.h"

namespace tessary::local {
namespace {

/// A world in which two clients live, and a stranger harms neither.
class HostileTest : public testing::Test {
protected:
    // The world has to come first, since both clients and the first entity are made from it. The
    // two are references to clients that the world keeps.
    World world{{.definition = farm::definition}};
    TestClient &anna = world.Join(), &ben = world.Join();
    const Entity annas = anna.Create(1);

    /// All that the two know and can do is as before, and others may come.
    void ExpectPeace() {
        // The new position 4 5 6 appears in the agreed text as 40 50 60, so an agreement on an
        // older state does not pass.
        anna.Update(annas, Component(position, {4, 5, 6}, 2));
        ExpectAgreement();
        EXPECT_TRUE(anna.core->HasAuthorityOverEntity(annas, AuthorityType::Full));
        // The command goes to the entity's authority alone, so it arrives at anna just if the
        // server still takes her for that.
        ben.core->SendCommand(Say("still here"), MessageTarget::AuthorityOnly, ben.Find(1));
        EXPECT_TRUE(world.RunUntil([&] { return anna.Has("still here"); }));
        // The new client stays in the world after the check.
        TestClient& late = world.Join();
        EXPECT_TRUE(world.RunUntil([&] { return late.Has("QuerySynced"); }));
        ExpectAgreement();
    }
    /// The stranger may have left orphans, which any client may adopt.
    void ExpectAgreement() {
        const std::string agreed = world.Agree();
        // Just the line of the first entity is looked for, because orphans of the stranger may add
        // lines of their own.
        EXPECT_TRUE(!agreed.starts_with("no agreement") && agreed.find("1 at 40 50 60\n") != std::string::npos)
            << agreed;
    }
};

TEST_F(HostileTest, NobodyCanChangeAnothersEntity) {
    // The entity has to have reached ben before it can be looked up with him.
    world.Agree();
    const Entity entity = ben.Find(1);
    Stranger stranger(world);
    ASSERT_TRUE(stranger.Connect());
    const uint32_t types[] = {number.type->id};
    ComponentChanges known;
    known.Update(Component(number, 1));
    // The stranger never created this entity. Its sender is told that the other side has it with
    // this component, so that the changes below can refer to it.
    stranger.Out.Peer().Add(entity, known);
    // Each lie goes out in a packet of its own, so one that is refused cannot hide the next.
    const auto speak = [&] {
        stranger.Speak();
        world.Run(0.1);
    };
    ComponentRecord lie[] = {Component(number, 666)};
    stranger.Out.UpdateEntity(entity, lie);
    speak();
    stranger.Out.RemoveComponents(entity, types);
    speak();
    stranger.Out.DestroyEntity(entity);
    speak();
    // Six transfers: accepted or not, each to the stranger, to ben and to the server.
    for (const bool accepted : {true, false})
        for (const ClientID to : {stranger.Id(), ben.core->ClientID(), ClientID::Server})
            stranger.Out.PushCommand(Definition::CreateAuthorityTransfer(entity, to, accepted, AuthorityType::Full));
    // The entity has an owner and is no orphan, so this adoption must fail.
    CommandRecord adoption = Definition::CreateAdoptOrphanCommand();
    adoption.Entity = entity;
    stranger.Out.PushCommand(adoption);
    // If this were passed on, ben would believe that his query was answered a second time, which
    // the count of his events below would show.
    CommandRecord synced(FindCommand("QuerySynced"), entity);
    stranger.Out.PushCommand(synced);
    speak();

    // A present that would take away the other's sight.
    const Entity blinkers(40'001, 0, Entity::Relative);
    std::vector<ComponentRecord> query;
    // A query with a radius of 1 around a place far away would leave out the entities that ben
    // sees now.
    query.push_back(Component(FindField<Vector3>("WorldPositionQuery", "position"), {9999, 0, 0}));
    query.back().Set(FindField<float>("WorldPositionQuery", "radius"), 1, 1);
    stranger.Out.CreateEntity(blinkers, query);
    speak();
    stranger.Out.PushCommand(
        Definition::CreateAuthorityTransfer(blinkers, ben.core->ClientID(), true, AuthorityType::Full));
    speak();
    speak();
    // The transfer itself does reach ben. What must not change is what he sees, and ExpectPeace
    // checks that.
    EXPECT_TRUE(ben.Has("Full of -1"));

    // A client that does not exist.
    std::vector<ComponentRecord> forged;
    forged.push_back(Component(FindField<uint32_t>("Connection", "id"), 99));
    forged.push_back(Component(FindField<int32_t>("Connection", "type"), 1));
    stranger.Out.CreateEntity(Entity(40000, 0, Entity::Relative), forged);
    speak();
    // The forged connection with the id 99 must not be counted by the others.
    EXPECT_EQ(ben.ConnectionCount(), 1u);
    EXPECT_FALSE(ben.Has("rejected"));
    EXPECT_EQ(std::ranges::count(ben.events, "QuerySynced"), 1);
    ExpectPeace();
}

TEST_F(HostileTest, AnyPacketIsAnsweredOrDropped) {
    RandomInput random;
    std::optional<Stranger> stranger;
    const auto connect = [&] {
        stranger.emplace(world);
        ASSERT_TRUE(stranger->Connect());
    };
    connect();
    uint16_t lastId = Entity::ClientInitialIndex;
    int drops = 0;
    for (int i = 0; i < 2000; ++i) {
        // A dropped stranger is replaced at once, so the later rounds still reach a connection
        // that reads its packets.
        if (stranger->Denied()) {
            ++drops;
            connect();
        }
        // Something valid, then the same as it comes, damaged, repeated, for another room or session.
        std::vector<ComponentRecord> records;
        // Up to seven components are drawn, and the same type may come twice.
        for (uint32_t count = random.Below(8); count > 0; --count)
            records.emplace_back(*farm::definition.FindComponentType(random.Below(155)))
                .ResetFrame(AbsoluteSimulationFrame(static_cast<int64_t>(random.Number() >> random.Below(64))));
        stranger->Out.CreateEntity(Entity(++lastId, static_cast<uint8_t>(random.Below(16)), Entity::Relative), records);
        CommandRecord command(*farm::definition.FindCommandType(random.Below(11)), ben.Find(1));
        command.ChannelID = ChannelID(static_cast<uint8_t>(random.Below(2)));
        stranger->Out.PushCommand(command);
        if (stranger->CanSend()) stranger->Out.Update(AbsoluteSimulationFrame(static_cast<int64_t>(random.Number())));
        std::vector<uint8_t> octets = stranger->lastSent;
        if (random.Below(4) > 0) {
            // Without the reliable header it is no repeated packet, and its payload gets read.
            octets.erase(octets.begin() + 5, octets.begin() + 11);
            octets[4] = 0;
            std::vector<uint8_t> payload = random.Damaged({octets.begin() + 6, octets.end()});
            octets.resize(6);
            octets.insert(octets.end(), payload.begin(), payload.end());
        }
        // One flipped bit in the first four octets makes the packet belong to another room or
        // session.
        if (random.Below(8) == 0 && octets.size() > 4) octets[random.Below(4)] ^= 1;
        if (random.Below(16) == 0) octets = random.Octets(1500);
        stranger->SendOctets(octets);
        // Time passes after each fourth packet, so the server meets several at once.
        if (i % 4 == 0) world.Run(0.017);
    }
    // Without any drops the damaged packets would not have reached the checks that they are meant
    // for.
    EXPECT_GT(drops, 10);
    stranger.reset();
    // Seven seconds of silence let the server give up the last stranger, so that two clients are
    // left to count.
    world.Run(7);
    EXPECT_EQ(world.server->FindRoom(0)->ClientCount(), 2u);
    ExpectPeace();
}

TEST_F(HostileTest, AnOversizedEntityDoesNotBlockOthers) {
    Stranger stranger(world);
    ASSERT_TRUE(stranger.Connect());
    const Entity huge(40'000, 0, Entity::Relative);
    stranger.Out.CreateEntity(huge, {});
    world.Agree();
    // In turn two halves of all components, so that each packet of the server would have to carry both.
    std::vector<uint32_t> halves[2];
    // The type ids serve as indexes into the same table below. The sixty types make two halves of
    // thirty, by odd and even id.
    for (const ComponentType& type : std::span(builtin::componentTypes).subspan(19, 60))
        halves[type.id % 2].push_back(type.id);
    for (int32_t round = 0; round < 60; ++round) {
        std::vector<ComponentRecord> records;
        for (const uint32_t type : halves[round % 2])
            records.emplace_back(builtin::componentTypes[type]).ResetFrame(AbsoluteSimulationFrame(5000));
        // Each round takes away one half and brings the other, so what was not yet sent of the
        // last round is out of date again.
        stranger.Out.RemoveComponents(huge, halves[(round + 1) % 2]);
        stranger.Speak();
        stranger.Out.UpdateEntity(huge, records);
        stranger.Speak();
        anna.Update(annas, Component(position, {float(round), 0, 0}, 2));
        world.Run(0.05);
        // In round 30, for example, ben must already see 28 or more, so the large entity may cost
        // the other one two rounds at most.
        ASSERT_GE(ben.entities[ben.Find(1)].place.x, round - 2);
    }
    ExpectPeace();
}

TEST_F(HostileTest, ALargeEntityReachesLateJoiners) {
    for (int slot = 0; slot < 6; ++slot) {
        // The six slots add 132 component types, from index 19 to 150. Each slot has time of its
        // own, so the entity grows over several packets.
        for (const ComponentType& type : std::span(builtin::componentTypes).subspan(19 + slot * 22, 22)) {
            ComponentRecord record(type);
            record.ResetFrame(AbsoluteSimulationFrame(5000));
            anna.Update(annas, std::move(record));
        }
        world.Run(0.1);
    }
    anna.Create(Component(parent, annas), Component(number, 2));
    TestClient& late = world.Join();
    world.Run(0.1);
    // The command is sent soon after the join and refers to the large entity, so it has to wait
    // until the late client has that. One second is allowed.
    anna.core->SendCommand(Say("in order"), MessageTarget::Other, annas, ChannelID::Ordered);
    EXPECT_TRUE(world.RunUntil([&] { return late.Has("in order"); }, 1));
    EXPECT_EQ(world.Agree(), "1 at 10 20 30\n2 at 0 0 0 under 1\n");
    // The entity was created with two components and has got 132 more.
    EXPECT_EQ(late.entities[late.Find(1)].components.Count(), 2u + 6 * 22);
}

TEST_F(HostileTest, AClientThatNeverAcknowledgesIsDisconnected) {
    world.Agree();
    Stranger stranger(world);
    ASSERT_TRUE(stranger.Connect());
    // The 140 slots last seven seconds. The stranger sends something in each, so it is not silent,
    // while the 60 commands a slot pile up for it without an acknowledgement.
    for (int slot = 0; slot < 140; ++slot) {
        stranger.SendControl(KeepAlive{});
        for (int i = 0; i < 60; ++i) anna.core->SendCommand(Say(""), MessageTarget::Other, annas);
        world.Run(0.05);
    }
    EXPECT_EQ(stranger.Denied(), ConnectionCloseReason::Timeout);
    ExpectPeace();
}

TEST(CommandQueueTest, CommandsOfClientsExpire) {
    CommandQueue queue;
    const DateTime start;
    for (const uint32_t sender : {0, 1}) {
        CommandRecord command = Say("");
        command.Sender = sender;
        queue.Add(std::move(command), start + std::chrono::seconds(5));
    }
    const auto offered = [&](int seconds) {
        std::string senders;
        queue.Release(1000, start + std::chrono::seconds(seconds), [&](const CommandRecord& command) {
            senders += ToText(command.Sender);
            // Returning nothing leaves the command in the queue, so the next call offers it again
            // unless it has expired.
            return std::nullopt;
        });
        return senders;
    };
    EXPECT_EQ(offered(4), "01");
    EXPECT_EQ(offered(5), "01");  // a last chance, for one that only stood behind another
    // The command of sender 0 is offered even after its time, and that of sender 1 is gone after
    // its last chance.
    EXPECT_EQ(offered(5), "0");
}

TEST_F(HostileTest, CommandsArriveAfterTheirNewEntities) {
    TestClient& carl = world.Join();
    world.Agree();
    // Two makers create 398 entities each and send a command right behind each one. So many do not
    // fit into one packet, so commands can overtake their entities unless they are held back.
    for (int32_t i = 2; i < 400; ++i)
        for (TestClient* maker : {&anna, &carl})
            maker->core->SendCommand(Say("hello"), MessageTarget::Other, maker->Create(i));
    world.Run(3);
    EXPECT_EQ(std::ranges::count(ben.events, "hello"), 2 * 398);
}

TEST_F(HostileTest, ACommandOutlivesTheLongestSilenceOfItsReceiver) {
    world.Agree();
    ben.isFrozen = true;
    anna.core->SendCommand(Say("welcome"), MessageTarget::Other, anna.Create(2));
    // The silence must be too short for a disconnection, since ben goes on with the same
    // connection afterwards.
    world.Run(5.5);
    ben.isFrozen = false;
    // All waiting packets are lost in this short run. The entity has to be sent again, and the
    // command must still be there when it arrives.
    ben.network->Lose(1);  // the packets that have waited, and with them the new entity
    world.Run(0.01);
    ben.network->Lose(0);
    EXPECT_TRUE(world.RunUntil([&] { return ben.Has("welcome"); }));
}

TEST(HostileRoomTest, NobodyCanTakeAllEntityIds) {
    World world;
    world.server->AddRoom({.maxEntities = 101});
    TestClient& greedy = world.Join();
    for (int32_t i = 1; i <= 100; ++i) {
        const Entity entity = greedy.Create(i);
        // Giving an entity to the server must not free a place, or the client could go on for
        // ever. Half are given away, and still just 50 of the 100 stay.
        if (i % 2) greedy.core->SendAuthorityTransfer(entity, ClientID::Server, true, AuthorityType::Full);
        world.Run(0.05);
    }
    world.Run(0.5);
    EXPECT_EQ(std::ranges::count(greedy.events, "destroyed MaxEntitiesReached"), 50);
    // The room has places left for another client although the first one has reached its limit.
    world.Join().Create(1000);
    greedy.Destroy(greedy.Find(2));
    greedy.Destroy(greedy.Find(4));
    world.Run(0.5);
    // The two destroyed entities give their maker places again, so this new one must stay.
    greedy.Create(2000);
    world.Run(0.5);
    EXPECT_TRUE(greedy.Find(1000).IsValid() && greedy.Find(2000).IsValid());
}

/// The stranger fills three packets at each slot with one kind of thing.
struct Flood {
    std::string_view name;
    size_t count, size;  // for each packet, and octets of each
    enum { Creates, Destroys, Commands, OrderedCommands } kind;
};
class FloodTest : public HostileTest, public testing::WithParamInterface<Flood> {
protected:
    void FillPacket(Stranger& stranger) {
        const Flood& flood = GetParam();
        const std::vector<uint8_t> data(flood.size);
        for (size_t i = 0; i < flood.count; ++i) {
            if (flood.kind == Flood::Creates || flood.kind == Flood::Destroys) {
                ComponentRecord records[] = {Component(FindField<Octets>("GenericFieldBytes0", "bytes"), data)};
                stranger.Out.CreateEntity(Entity(++lastId_, 0, Entity::Relative), records);
                // After the first thousand entities each new one takes an old one with it: 41001
                // destroys 40001. From then on about a thousand exist at a time.
                if (flood.kind == Flood::Destroys && lastId_ > 41'000)
                    stranger.Out.DestroyEntity(Entity(lastId_ - 1000, 0, Entity::Relative));
                continue;
            }
            CommandRecord command(FindCommand("GenericCommand"), target);
            command.Set(FindArgument<Octets>("GenericCommand", "commandData"), data);
            if (flood.kind == Flood::OrderedCommands) command.ChannelID = ChannelID::Ordered;
            stranger.Out.PushCommand(command);
        }
        stranger.Speak();
    }
    Entity target;

private:
    // The largest flood makes 45 * 3 * 60 = 8100 entities, so the number ends at 48100. A longer
    // flood must stay below 65536, where it would start again at zero.
    uint16_t lastId_ = 40'000;
};
INSTANTIATE_TEST_SUITE_P(, FloodTest,
                         testing::Values(Flood{"Creates", 60, 1, Flood::Creates},
                                         Flood{"LargeCreates", 2, 500, Flood::Creates},
                                         Flood{"Destroys", 60, 1, Flood::Destroys},
                                         Flood{"Commands", 40, 1, Flood::Commands},
                                         Flood{"LargeCommands", 2, 500, Flood::Commands},
                                         Flood{"OrderedCommands", 40, 1, Flood::OrderedCommands},
                                         Flood{"LargeOrderedCommands", 2, 500, Flood::OrderedCommands}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(FloodTest, AFloodDoesNotDelayOthers) {
    world.Agree();
    // FillPacket addresses its commands to this entity, so it has to be set before the first
    // packet.
    target = ben.Find(1);
    Stranger stranger(world);
    ASSERT_TRUE(stranger.Connect());
    for (int slot = 0; slot < 45; ++slot) {
        // This command shares the ordered channel with some of the floods, and has the last ten
        // slots, 0.3 seconds, to arrive.
        if (slot == 35) anna.core->SendCommand(Say("hello"), MessageTarget::Other, anna.Create(2), ChannelID::Ordered);
        anna.Update(annas, Component(position, {static_cast<float>(slot + 10), 0, 0}));
        for (int i = 0; i < 3; ++i) {
            FillPacket(stranger);
            world.Run(0.01);
        }
        // The first slots are left out because ben may be three slots behind. In slot 20 anna is
        // at 30, and ben must see at least 27.
        if (slot < 3) continue;
        ASSERT_GE(ben.entities[target].place.x, slot + 10 - 3);
    }
    EXPECT_TRUE(ben.Has("hello"));
}

TEST_F(HostileTest, HalfOpenHandshakesDoNotBlockOthers) {
    world.Agree();
    Stranger first(world);
    // The first stranger asks to connect but does not answer yet, so its handshake stays half open
    // while 1100 others follow.
    first.SendControl(ConnectRequest{first.Credentials()});
    for (int i = 0; i < 1100; ++i) {
        Stranger stranger(world);
        stranger.SendControl(ConnectRequest{stranger.Credentials()});
        // The server reads from time to time, so that the requests do not overflow the socket's
        // buffer before it sees them.
        if (i % 100 == 0) world.server->Update();
    }
    const IPEndpoint server = *IPEndpoint::Parse("127.0.0.1", world.server->UdpPort());
    std::vector<Socket> streams;
    for (int i = 0; i < 300; ++i) {
        streams.emplace_back(Socket::Kind::Stream, server).Connect(server);
        if (i % 50 == 0) world.server->Update();
    }
    world.server->Update();
    // The oldest ones have made room.
    uint8_t octet[1];
    // A receive that returns nothing without having to wait means that the server has closed the
    // stream. The newest one would have to wait, so it is still open.
    EXPECT_TRUE(streams.front().Receive(octet).count == 0 && !streams.front().Receive(octet).WouldBlock());
    EXPECT_TRUE(streams.back().Receive(octet).WouldBlock());
    // The answer comes too late, since the newer handshakes have taken its place, so no third
    // client may appear.
    first.SendControl(Ack{});
    world.Run(0.1);
    EXPECT_EQ(world.server->FindRoom(0)->ClientCount(), 2u);
    // The half-open streams must leave room for a client that can use nothing but TCP.
    EXPECT_EQ(world.Join(TransportType::TCPOnly).events.front(), "connected");
    ExpectPeace();
}

TEST_F(HostileTest, AClientThatFloodsTheServerIsDisconnected) {
    const struct {
        std::string_view name;
        std::function<void(Stranger&, int)> act;
        ConnectionCloseReason reason;
    } cases[] = {
        {"packets",
         [](Stranger& stranger, int) {
             for (int i = 0; i < 50; ++i) stranger.SendControl(KeepAlive{});
         },
         ConnectionCloseReason::ReceiveFrequencyExceeded},
        {"updates of entities that never come",
         [](Stranger& stranger, int round) {
             for (int i = 0; i < 100; ++i) {
                 ComponentRecord record[] = {Component(number, i)};
                 // Each round uses a hundred new ids, so the updates that wait for their entities
                 // keep growing in number. Even after 200 rounds the ids stay below 60000 and fit
                 // into 16 bits.
                 stranger.Out.UpdateEntity(Entity(static_cast<uint16_t>(40'000 + round * 100 + i), 0, Entity::Relative),
                                           record);
             }
         },
         ConnectionCloseReason::InvalidData},
        {"commands for entities that never come",
         [](Stranger& stranger, int) {
             // All these commands name one entity that is never created, so each has to wait and
             // they pile up.
             CommandRecord command(FindCommand("AdoptOrphan"), Entity(50'000, 0, Entity::Relative));
             for (int i = 0; i < 200; ++i) stranger.Out.PushCommand(command);
         },
         ConnectionCloseReason::InvalidData},
        {"commands for everybody",
         [this](Stranger& stranger, int) {
             // This entity exists, so nothing has to wait for it, and the sheer number is what
             // breaks the rule.
             CommandRecord command(FindCommand("GenericCommand"), ben.Find(1));
             for (int i = 0; i < 200; ++i) stranger.Out.PushCommand(command);
         },
         ConnectionCloseReason::ReceiveFrequencyExceeded},
    };
    world.Agree();
    for (const auto& [name, act, reason] : cases) {
        Stranger stranger(world);
        ASSERT_TRUE(stranger.Connect());
        // The loop ends as soon as the server has closed the connection, and gives it about 3.4
        // seconds at most.
        for (int round = 0; round < 200 && !stranger.Denied(); ++round) {
            act(stranger, round);
            stranger.Speak();
            stranger.Speak();
            world.Run(0.017);
        }
        EXPECT_EQ(stranger.Denied(), reason) << name;
    }
    ExpectPeace();
}

}  // namespace
}  // namespace tessary::local
