/*
 * Drives one client through connecting, sending, receiving and disconnecting, and checks its
 * payloads, its events and what it refuses. Tests act on the client through core and on the server
 * through the Peer; nothing passes between them until Slot or Exchange runs. What the client
 * queues can reach the server within one slot, while what the server queues is raised as an event
 * in the second, which is why Slot(2) is so frequent. Events are compared as a whole and in order,
 * so tests clear them between steps.
 */
#include "core/host_resolver.h"
#include "tests/core/client_fixture.h"
#include "tests/support/log_lines.h"

namespace tessary {
namespace {

// Helpers for both ends. Create, Update and Remove act on the client, while those that begin with
// Server queue something on the Peer, which the client does not see before the slots that follow.
class Client : public ClientFixture {
protected:
    Entity Create(int32_t value, bool orphan = false) {
        ComponentRecord records[] = {Component(number, value, 5000)};
        return core->CreateEntity(records, orphan);
    }
    void Update(Entity entity, ComponentRecord record) { core->UpdateComponents(entity, {&record, 1}); }
    void Remove(Entity entity, uint32_t type) { core->RemoveComponents(entity, {&type, 1}); }
    void ServerCreates(Entity entity, int32_t value, AuthorityType authority = AuthorityType::None) {
        server->Known.Add(entity);
        // The client learns its authority from what the Peer sends about the entity, so this has
        // to be set before the packet is made.
        server->Authority.Set(entity, authority);
        ComponentRecord records[] = {Component(number, value)};
        server->Out.CreateEntity(entity, records);
    }
    void ServerUpdates(Entity entity, int32_t value) {
        ComponentRecord records[] = {Component(number, value)};
        server->Out.UpdateEntity(entity, records);
    }
    void ServerSays(CommandRecord command, MessageTarget target = MessageTarget::All,
                    ChannelID channel = ChannelID::Default) {
        command.Routing = target;
        command.ChannelID = channel;
        server->Out.PushCommand(command);
    }

    const Entity tree{10, 0, Entity::Relative}, stone{11, 0, Entity::Relative};
};

// Life of a connection.

TEST_F(Client, ConnectionsEndWithAReason) {
    // The inner function looks up transport when it is called, not when the table is built,
    // because each case connects again and gets a new one.
    const auto fail = [this](auto error) { return [this, error] { transport->OnError.Raise(error); }; };
    const auto refuse = [this](ConnectionCloseReason reason) {
        return [this, reason] { server->SendControl(DisconnectRequest{reason}); };
    };
    const struct {
        std::function<void()> happens;
        Lines events;
        bool tellsServer;
    } cases[] = {
        {[this] { core->Disconnect(); }, {"disconnected GracefulClose"}, true},
        {refuse(ConnectionCloseReason::RoomFull), {"error", "disconnected RoomFull"}, false},
        {fail(ConnectionTimeoutException(std::chrono::seconds(5))), {"error", "disconnected Timeout"}, true},
        {fail(ConnectionClosedException()), {"error", "disconnected SocketClosedByPeer"}, true},
        {fail(ConnectionException("broken")), {"error", "disconnected InvalidData"}, true},
        {[this] { server->SendPayload(std::vector<uint8_t>{0x40}); }, {"disconnected InvalidData"}, true},
    };
    for (const auto& [happens, expected, tellsServer] : cases) {
        Connect();
        const Entity entity = Create(1);
        ServerCreates(tree, 1);
        Slot(3);
        events.clear();
        heard.clear();
        happens();
        // Carries over what happens() put into either queue. The slot after it lets the client
        // read the server's part and react.
        Exchange();
        Slot();
        EXPECT_EQ(events, expected);
        // The flag is compared as 0 or 1, so a client that has to tell the server must do so
        // exactly once.
        EXPECT_EQ(std::ranges::count(heard, "DisconnectRequest"), tellsServer);
        EXPECT_TRUE(core->IsDisconnected());
        EXPECT_FALSE(core->EntityExists(entity) || core->EntityExists(tree));
    }
}

TEST_F(Client, DeniedBeforeItIsConnected) {
    answer = DisconnectRequest{ConnectionCloseReason::RoomFull};
    core->Connect(Endpoint());
    Slot(3);
    // There is no "disconnected" line, since the client was not connected yet; the refusal shows
    // as an error.
    EXPECT_EQ(events, (Lines{"endpoint 127.0.0.1", "error"}));
    EXPECT_TRUE(core->IsDisconnected());
}

TEST_F(Client, ReconnectsFromTheStart) {
    const LogLines log;
    core->Connect(Endpoint(), ConnectionSettings());
    Slot(3);
    EXPECT_EQ(core->NetworkTime().ServerSimulationFrame(), 5000);
    const Entity first = Create(1);
    EXPECT_EQ(first, Entity(32768, 0, Entity::Relative));
    Slot(2);
    core->SendCommand(Definition::CreateSceneIndexChangedCommand(first, 1), MessageTarget::Other, first,
                      ChannelID::Ordered);
    clock->now += std::chrono::milliseconds(50);
    core->UpdateSending();  // the server never acknowledges this packet
    // At this point one packet is unacknowledged and one create has not been sent. Neither may
    // turn up on the next connection, where the log of the new Peer has to show one create, that
    // of the entity made after reconnecting.
    Create(2);
    core->Disconnect();
    EXPECT_EQ(core->NetworkTime().ClientSimulationFrame(), 0);
    core->Reconnect();
    Slot(3);
    EXPECT_EQ(events, (Lines{"endpoint 127.0.0.1", "connected 7", "disconnected GracefulClose", "endpoint 127.0.0.1",
                             "connected 7"}));
    // The same id as that of the first entity: numbering starts over with the connection.
    EXPECT_EQ(Create(3), Entity(32768, 0, Entity::Relative));
    Slot(3);
    EXPECT_EQ(server->Log, Lines{"Create 32768"});
    EXPECT_EQ(log.lines, Lines());
}

TEST_F(Client, RefusesToConnectTwice) {
    LogLines log;
    core->Connect({});
    Connect();
    core->Connect(Endpoint());
    // Both refusals are logged and neither throws: first the empty endpoint, then the attempt
    // while connected.
    ASSERT_EQ(log.lines.size(), 2u);
    EXPECT_NE(log.lines[0].find("is missing its 'host'"), std::string::npos);
    EXPECT_EQ(log.lines[1], "Warning Connection attempt failed message=already connected");
    EXPECT_TRUE(core->IsConnected());
}

TEST_F(Client, FailedAttemptDoesNotBlockTheNext) {
    EndpointData endpoint = Endpoint();
    endpoint.roomSecret = std::string(256, 'x');
    // Without a look-up the bad endpoint is found inside Connect, so the caller gets the
    // exception. The client must not be left in the middle of an attempt.
    EXPECT_THROW(core->Connect(endpoint), ArgumentException);
    Connect();
}

/// A client whose look-ups the test answers.
class LookUp : public Client {
protected:
    struct Resolver final : IDomainNameResolver {
        struct Question {
            std::stop_token cancellation;
            std::function<void(IPEndpoint)> onSuccess;
            std::function<void()> onFailure;
        };
        // Questions are kept until the test calls one of their callbacks, so it decides when and
        // how a look-up ends.
        std::vector<Question> questions;
        void Resolve(const std::string&, std::stop_token cancellation, const Logger&,
                     std::function<void(IPEndpoint)> onSuccess, std::function<void()> onFailure) override {
            questions.push_back({cancellation, onSuccess, onFailure});
        }
    };
    // The base constructor has already made a client without this resolver, as names did not exist
    // then. Members are ready when this body runs, and the client is replaced.
    LookUp() { NewClient(names); }
    std::shared_ptr<Resolver> names = std::make_shared<Resolver>();
};

TEST_F(LookUp, ConnectsToTheAddressAndNamesTheHost) {
    EndpointData endpoint = Endpoint();
    endpoint.host = "server.example";
    core->Connect(endpoint);
    EXPECT_TRUE(events.empty() && core->IsDisconnected() && core->IsAttemptingToConnect());
    core->Connect(endpoint);  // refused: the first look-up runs
    ASSERT_EQ(names->questions.size(), 1u);
    names->questions[0].onSuccess(*IPEndpoint::Parse("10.1.2.3", 0));
    EXPECT_EQ(events, Lines{"endpoint server.example"});
    Slot(3);
    EXPECT_TRUE(core->IsConnected());
}

TEST_F(LookUp, FailuresAreReportedAndDisconnectCancels) {
    core->Connect(Endpoint());
    names->questions[0].onFailure();
    EndpointData unsendable = Endpoint();
    unsendable.roomSecret = std::string(256, 'x');
    core->Connect(unsendable);
    // This endpoint fails after the look-up, when the call to Connect has long returned, so the
    // failure is raised as an event instead of being thrown.
    names->questions[1].onSuccess(loopback);
    EXPECT_EQ(std::exchange(events, {}), (Lines{"error", "error"}));

    core->Connect(Endpoint());
    EXPECT_FALSE(names->questions[2].cancellation.stop_requested());
    core->Disconnect();
    // Disconnect withdraws the open question. The next Connect then asks a new one instead of
    // being refused, and no event is raised for the attempt that was cancelled.
    EXPECT_TRUE(names->questions[2].cancellation.stop_requested());
    core->Connect(Endpoint());
    EXPECT_EQ(names->questions.size(), 4u);
    EXPECT_TRUE(events.empty());
}

TEST_F(LookUp, AHandlerMayConnectAgainAfterAFailure) {
    const Subscription subscription = core->OnConnectionError.Subscribe([&](const ConnectionException&) {
        if (names->questions.size() == 1) core->Reconnect();
    });
    core->Connect(Endpoint());
    // Copied before the call because the handler reconnects, which adds a question. If the vector
    // grew, the function that is running would be destroyed with its old storage.
    const auto fail = names->questions[0].onFailure;
    fail();
    ASSERT_EQ(names->questions.size(), 2u);
    // Clearing up after the first attempt must not cancel the second, which began while the
    // failure was still being reported.
    EXPECT_FALSE(names->questions[1].cancellation.stop_requested());
}

// What it sends, bit by bit.

/// The bits behind header and floating origin.
std::string SectionBits(const std::vector<uint8_t>& payload) {
    std::string bits;
    // The first 33 octets are one of flags, eight of the frame and three times eight of the
    // origin. Each octet is written with its highest bit first.
    for (size_t i = 33; i < payload.size(); ++i) bits += std::bitset<8>(payload[i]).to_string();
    return bits;
}
std::string Bits(std::string text) {
    std::erase(text, ' ');
    // Fills up with zeros to whole octets: 13 bits give (13 + 7) / 8 * 8 = 16.
    text.resize((text.size() + 7) / 8 * 8, '0');
    return text;
}

TEST_F(Client, WritesExactlyThesePayloads) {
    Connect();
    core->SetFloatingOrigin({1, 0, -2});
    const Entity entity = Create(5);
    const std::string index = " 110 1000000000000000 1 ";  // 32768 from 0
    const std::string meta = " 1 0000 1 0 0 0000 ";        // with state authority
    const std::string command = " 1000000000000000 0000 01 0000000000000101 ";
    const auto scene = [&](int32_t value, ChannelID channel) {
        core->SendCommand(Definition::CreateSceneIndexChangedCommand(entity, value), MessageTarget::All, entity,
                          channel);
    };
    const struct {
        std::function<void()> change;
        std::string section;
    } cases[] = {
        {[] {}, "0000 00001000" + index + meta +
                    "01 0 00001  10 0000000000010010 0 1 0 10000000000000000000000000000101  111 11111111 1111"},
        {[&] {
             // The value is from frame 4990 and the payload from frame 5000. The difference of 10
             // is the 00001010 in the expected bits.
             Update(entity, Component(position, {1, 2, 3}, 4990));
         },
         "0000 00001000" + index + meta +
             "10 1 1 10 00001010 00001  10 0000000000000000 0 1 0 00111111100000000000000000000000"
             "01000000000000000000000000000000 01000000010000000000000000000000  111 11111111 1111"},
        {[&] { Remove(entity, number.type->id); },
         "0000 00001000" + index + meta + "10 0 00001  11 0000000000010010  111 11111111 1111"},
        {[&] { scene(3, ChannelID::Default); },
         "0000 00010001 00000001" + command + "10000000000000000000000000000011  11111111 1111"},
        {[&] {
             scene(4, ChannelID::Ordered);
             scene(5, ChannelID::Ordered);
         },
         "0001 00010001 0000 1" + command + "10000000000000000000000000000100" +  //
             "00010001 0001 1" + command + "10000000000000000000000000000101  11111111 1111"},
        {[&] { core->DestroyEntity(entity); }, "0000 00001000" + index + meta + "11 001  111 11111111 1111"},
    };
    for (const auto& [change, section] : cases) {
        change();
        Slot();
        EXPECT_EQ(SectionBits(server->LastPayload), Bits(section));
        Slot(2);  // acknowledged
    }
    const std::vector<uint8_t> header(server->LastPayload.begin(), server->LastPayload.begin() + 33);
    // The frame has its lowest octet first, 5000 being 0x1388, but the origin's numbers have their
    // highest first. This is the last payload of the test and its frame is still 5000, although
    // the server's frame has moved on with every slot.
    EXPECT_EQ(header, (std::vector<uint8_t>{0x20, 0x88, 0x13, 0, 0, 0, 0, 0, 0,  // flags, frame 5000
                                            0x3F, 0xF0, 0,    0, 0, 0, 0, 0,     // 1.0
                                            0,    0,    0,    0, 0, 0, 0, 0,     //
                                            0xC0, 0,    0,    0, 0, 0, 0, 0}));  // -2.0
}

TEST_F(Client, TagsItsValuesWhenAskedTo) {
    ConnectionSettings settings;
    settings.UseDebugStreams = true;
    const Entity entity = Create(5);
    const auto send = [&] {
        core->SendCommand(Definition::CreateSceneIndexChangedCommand(entity, 3), MessageTarget::All, entity);
    };
    send();  // before it knows how
    core->Connect(Endpoint(), settings);
    Slot(3);
    send();
    Slot();
    EXPECT_EQ(server->Log, Lines{"Create 32768"});
    EXPECT_EQ(server->Commands.size(), 2u);
    // Differs in one bit from the 0x20 that begins the payloads without tags. Entity and command
    // from before the connection arrive as well.
    EXPECT_EQ(server->LastPayload[0], 0x28);
}

// What it makes of what it hears.

TEST_F(Client, ReceivesEntitiesAndCommands) {
    Connect();
    ServerCreates(tree, 1);
    ServerSays(Definition::CreateSceneIndexChangedCommand(tree, 3));
    Slot(2);
    EXPECT_EQ(events, (Lines{"created 10: 1", "scene 3"}));
    events.clear();
    ServerUpdates(tree, 2);
    const CommandRecord other(FindCommand("PersistenceReady"), tree);
    ServerSays(other.Clone(), MessageTarget::Other, ChannelID::Ordered);
    // Of the two commands, the one to Other has to be raised and this one dropped, so a single
    // command line is expected.
    ServerSays(other.Clone(), MessageTarget::AuthorityOnly);  // this client has none
    Slot(2);
    EXPECT_EQ(events, (Lines{"updated 10: 2", "command 4 to Other of 10"}));
    events.clear();
    server->Out.DestroyEntity(tree, DestroyReason::QueryMoved);
    Slot(2);
    EXPECT_EQ(events, Lines{"destroyed 10 QueryMoved"});
    EXPECT_FALSE(core->EntityExists(tree));
}

TEST_F(Client, ReceivesTheLevelOfDetailOfEachUpdate) {
    Connect();
    ServerCreates(tree, 0);
    Slot(2);
    std::vector<uint32_t> levels;
    const Subscription listener = core->OnEntityUpdated.Subscribe(
        [&](Entity, const IncomingEntityUpdate& update) { levels.push_back(update.Meta.LOD); });
    // The 0 comes last, which shows that the 15 before it is not kept.
    for (const int32_t level : {1, 15, 0}) {
        server->LOD = static_cast<uint32_t>(level);
        ServerUpdates(tree, level);
        Slot(2);
    }
    EXPECT_EQ(levels, (std::vector<uint32_t>{1, 15, 0}));
}

TEST_F(Client, AppliesTheFloatingOrigin) {
    const double nan = std::nan(""), infinity = HUGE_VAL;
    const struct {
        Vector3d received;
        Vector3 difference;
        std::string_view warning;
    } cases[] = {
        {{11, 2, 3}, {10, 0, 0}, ""},
        {{nan, 2, 3}, {-1, -2, -3}, "NaN"},
        {{infinity, 2, 3}, {0, 0, 0}, "larger than"},
        {{0, 1e300, 0}, {0, 0, 0}, "larger than"},
    };
    Connect();
    core->SetFloatingOrigin({1, 2, 3});
    ServerCreates(tree, 1);
    Slot(2);
    Vector3 difference;
    const Subscription subscription = core->OnEntityUpdated.Subscribe(
        [&](Entity, IncomingEntityUpdate& update) { difference = update.Components.FloatingOriginDelta; });
    for (const auto& [received, expected, warning] : cases) {
        LogLines log;
        server->Out.SetFloatingOrigin(received);
        ServerUpdates(tree, 2);
        Slot(2);
        EXPECT_EQ(difference, expected);
        // A case with a warning must log one line and a case without must log none.
        EXPECT_EQ(log.lines.size(), !warning.empty());
        for (const std::string& line : log.lines) EXPECT_NE(line.find(warning), std::string::npos) << line;
    }
}

TEST_F(Client, WaitingPositionsAreShiftedWithEitherOrigin) {
    constexpr auto target = FindField<Entity>("GenericFieldEntity0", "value");
    Connect();
    ServerCreates(tree, 1);
    Slot(2);
    float x = 0;
    const Subscription subscription = core->OnEntityUpdated.Subscribe([&](Entity, IncomingEntityUpdate& update) {
        x = update.Components.TryGet(position)->x + update.Components.FloatingOriginDelta.x;
    });
    const Entity late(50, 0, Entity::Relative);
    for (const double serverOrigin : {0, 20}) {
        // Both updates wait for the unknown entity. The second has position 1 from an origin of
        // 20, which is 21 in the world. The client's origin then moves to 300 while they wait, so
        // the place seen by the handler must be 21 - 300 = -279.
        server->Out.SetFloatingOrigin({serverOrigin, 0, 0});
        ComponentRecord records[] = {Component(position, {1, 0, 0}), Component(target, late)};
        server->Out.UpdateEntity(tree, records);
        Slot(2);
    }
    core->SetFloatingOrigin({300, 0, 0});
    ServerCreates(late, 2);
    Slot(2);
    EXPECT_EQ(x, 21 - 300);
}

TEST_F(Client, PositionsAreShiftedIfAHandlerMovesTheOrigin) {
    Connect();
    std::vector<float> places;
    const Subscription subscription = core->OnEntityCreated.Subscribe([&](Entity, IncomingEntityUpdate& update) {
        places.push_back(update.Components.TryGet(position)->x + update.Components.FloatingOriginDelta.x);
        // Each handler moves the origin by 100 before the next entity is raised. The difference
        // must be worked out anew for each event: 1, then 1 - 100 = -99, then 1 - 200 = -199.
        core->SetFloatingOrigin(core->GetFloatingOrigin() + Vector3d(100, 0, 0));
    });
    for (const Entity entity : {tree, stone, Entity(12, 0, Entity::Relative)}) {
        ComponentRecord records[] = {Component(position, {1, 0, 0})};
        server->Out.CreateEntity(entity, records);
    }
    Slot(2);
    EXPECT_EQ(places, (std::vector<float>{1, -99, -199}));
}

TEST_F(Client, SimulatesABadNetwork) {
    Connect();
    core->DebugHoldAllPackets(true);
    Create(1);
    Slot(2);
    EXPECT_EQ(server->Log, Lines{});
    core->DebugHoldAllPackets(false);
    core->DebugReleaseAllHeldPackets();
    Slot();
    EXPECT_EQ(server->Log, Lines{"Create 32768"});

    std::string calls;
    core->DebugDropNextOutPacket([&] { calls += "dropped "; });
    core->DebugOnNextPacketSentOneShot([&] { calls += "one "; });
    core->DebugOnNextPacketSentOneShot([&] { calls += "two "; });
    Create(2);
    // The packet with the second create is dropped, so the server still has one line. The slots
    // that follow let the loss be noticed and the create be sent again. The string shows that no
    // callback ran twice.
    Slot();
    EXPECT_EQ(server->Log.size(), 1u);
    Slot(3);
    EXPECT_EQ(server->Log.size(), 2u);
    EXPECT_EQ(calls, "dropped one two ");
}

TEST_F(Client, TransfersAuthority) {
    Connect();
    const Entity entity = Create(1);
    Slot(2);
    ServerSays(Definition::CreateAuthorityRequest(entity, ClientID(9), AuthorityType::Full),
               MessageTarget::AuthorityOnly);
    Slot(2);
    EXPECT_EQ(events, Lines{"9 wants Full of 32768"});
    EXPECT_TRUE(core->SendAuthorityTransfer(entity, ClientID(9), false, AuthorityType::Full));  // refuses
    EXPECT_TRUE(core->HasAuthorityOverEntity(entity, AuthorityType::Full));

    events.clear();
    // Giving away State leaves Input. That is why updates are no longer possible, why a transfer
    // of Full is then refused, and why Input can still be handed over once.
    EXPECT_TRUE(core->SendAuthorityTransfer(entity, ClientID(9), true, AuthorityType::State));
    EXPECT_FALSE(core->CanSendUpdates(entity));
    EXPECT_FALSE(core->SendAuthorityTransfer(entity, ClientID::Server, true, AuthorityType::Input));  // no orphans
    EXPECT_FALSE(core->SendAuthorityTransfer(entity, ClientID(9), true, AuthorityType::Full));
    EXPECT_TRUE(core->SendAuthorityTransfer(entity, ClientID(9), true, AuthorityType::Input));
    EXPECT_FALSE(core->SendAuthorityTransfer(entity, ClientID(9), true, AuthorityType::Input));  // nothing left
    Slot(2);
    EXPECT_EQ(events, (Lines{"authority Input of 32768", "authority None of 32768", "transferred 32768"}));
    // One refusal and two transfers. The three calls that returned false have sent nothing.
    EXPECT_EQ(server->CommandTypes, (std::vector<uint32_t>{1, 1, 1}));

    events.clear();
    Create(2, true);
    EXPECT_EQ(events, Lines{"authority None of 32769"});
    Slot(3);

    events.clear();
    ServerCreates(tree, 1);
    Slot(2);
    core->SendAuthorityRequest(tree, AuthorityType::State);
    core->SendAdoptOrphanRequest(tree);
    Slot();
    EXPECT_EQ(std::ranges::count(server->CommandTypes, 0u), 1);
    EXPECT_EQ(std::ranges::count(server->CommandTypes, 3u), 1);
    ServerSays(Definition::CreateAuthorityTransfer(tree, ClientID(7), false, AuthorityType::State));
    server->Authority.Set(tree, AuthorityType::Full);
    // Has no components and serves to carry the new authority. In the events the grant comes
    // before the refusal of the request.
    server->Out.UpdateEntity(tree, {});
    Slot(2);
    EXPECT_EQ(events, (Lines{"created 10: 1", "updated 10: ", "authority Full of 10", "refused State of 10"}));
}

TEST_F(Client, GetsAuthorityBackOnlyAfterItsTransferIsAnswered) {
    Connect();
    ServerCreates(tree, 1, AuthorityType::Full);
    Slot(2);
    core->SendAuthorityTransfer(tree, ClientID(9), true, AuthorityType::Full);
    // This update still grants Full, because the server's authority for the tree has not been
    // changed. Taking it at its word would return what the client has just given away.
    ServerUpdates(tree, 2);
    Slot(2);
    EXPECT_FALSE(core->HasAuthorityOverEntity(tree, AuthorityType::State));

    // The answer waits for an entity, and the next grant is merged into it.
    ComponentRecord link[] = {Component(parent, stone)};
    server->Authority.Set(tree, AuthorityType::None);
    server->Out.UpdateEntity(tree, link);
    Slot(2);
    server->Authority.Set(tree, AuthorityType::Full);
    // Two things are merged in the waiting update: the None that answers the transfer and the new
    // Full. If the None were lost in the merge, the client would go on ignoring grants.
    ServerUpdates(tree, 3);
    ServerCreates(stone, 1);
    Slot(2);
    EXPECT_TRUE(core->HasAuthorityOverEntity(tree, AuthorityType::Full));
}

TEST_F(Client, OrderedCommandsAreSentInAQuietWorld) {
    Connect();
    ServerCreates(tree, 1);
    for (const Entity target : {stone, tree})
        ServerSays(Definition::CreateSceneIndexChangedCommand(target, target.Index), MessageTarget::All,
                   ChannelID::Ordered);
    // 110 slots of 50 milliseconds are 5.5 seconds, long enough for the command to the unknown
    // stone to expire. The one for the tree must then follow, although no entity changes any more.
    Slot(110);
    EXPECT_EQ(events, (Lines{"created 10: 1", "scene 10"}));
}

TEST_F(Client, ANewOwnerCanRemoveEarlierComponents) {
    Connect();
    ServerCreates(tree, 1, AuthorityType::Full);
    Slot(2);
    // The number came from the server and not from this client, and the removal must be sent
    // nevertheless.
    Remove(tree, number.type->id);
    Slot();
    EXPECT_EQ(server->Log, Lines{"Update 10"});
}

TEST_F(Client, LosesPendingChangesWithItsAuthority) {
    Connect();
    ServerCreates(tree, 1, AuthorityType::Full);
    ServerCreates(stone, 1, AuthorityType::Full);
    Slot(2);
    Update(tree, Component(number, 5));
    Update(stone, Component(number, 5));
    server->Authority.Set(tree, AuthorityType::Input);
    ServerUpdates(tree, 2);
    server->Out.DestroyEntity(stone);
    // Sends and carries over the server's news before the client's next slot. There the client
    // receives first, so its two queued updates must be gone by the time it sends.
    server->Update(frame);
    Exchange();
    events.clear();
    Slot();
    EXPECT_EQ(events, (Lines{"destroyed 11 ClientDestroy", "updated 10: 2", "authority Input of 10"}));
    EXPECT_TRUE(server->Log.empty());
}

TEST_F(Client, RefusesOversizedCommands) {
    // The last value is 256 instead of the fixture's 1280, and a command with 240 octets of data
    // is then refused.
    answer = ConnectResponse{ClientID(7), 20, 5000, 256};
    Connect();
    const Entity entity = Create(1);
    CommandRecord command(FindCommand("GenericCommand"), entity);
    const std::vector<uint8_t> data(240);
    command.Set(FindArgument<Octets>("GenericCommand", "commandData"), data);
    try {
        core->SendCommand(command.Clone(), MessageTarget::All, entity);
        FAIL();
    } catch (const Exception& exception) {
        EXPECT_EQ(exception.Message(), "Command is too large and will not be sent to All.");
    }
    for (uint32_t size = 150; size < 240; ++size) {  // whatever is accepted arrives
        command.Set(FindArgument<Octets>("GenericCommand", "commandData"), Octets(data).first(size));
        for (const ChannelID channel : {ChannelID::Default, ChannelID::Ordered}) {
            server->CommandTypes.clear();
            try {
                core->SendCommand(command.Clone(), MessageTarget::All, entity, channel);
            } catch (const Exception&) {
                // Sizes up to 180 must be accepted. Above that a refusal is allowed, but a command
                // that was accepted has to arrive once, on either channel.
                EXPECT_GT(size, 180u);
                continue;
            }
            Slot(3);
            EXPECT_EQ(server->CommandTypes.size(), 1u) << size;
        }
    }
}

TEST_F(Client, NeverLogsPacketContents) {
    Connect();
    std::vector<uint8_t> payload(33);
    payload[0] = 0x20;
    for (const char c : std::string("0000 the password is swordfish")) payload.push_back(static_cast<uint8_t>(c));
    payload[33] = 0x08;  // no message has the type that follows
    server->SendPayload(payload);
    Exchange();
    // Begins after the packet has been handed over, and UpdateReceiving is called directly, so the
    // lines counted below come from reading this payload.
    LogLines log;
    core->UpdateReceiving();
    EXPECT_EQ(log.lines.size(), 2u);  // the unknown type, not every octet behind it, and the failure
    for (const std::string& line : log.lines) {
        EXPECT_EQ(line.find("swordfish"), std::string::npos);
        EXPECT_EQ(line.find("73-77-6F"), std::string::npos);
        EXPECT_EQ(line.find("c3dvcmRmaXNo"), std::string::npos);
    }
    EXPECT_EQ(events, Lines{"disconnected InvalidData"});
}

}  // namespace
}  // namespace tessary
