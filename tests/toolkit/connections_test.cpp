/*
 * Runs several games in one process and checks how they list each other's connections, how
 * messages reach the objects of those connections, and how events and the relay behave. A test
 * adds games, installs whatever must be in place before the start, connects them, lets the world
 * run and then compares lists, badge fields and logged problems. Listeners append short texts to a
 * shared list, which is emptied at each check. The relay tests add a host with a relay and pass a
 * guest's packets through two queues in memory, so a guest can reach the other peers without a
 * transport of its own.
 */
#include "engine/describe.h"
#include "tests/support/toolkit_support.h"
#include "tests/support/world.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/connections/connection_event_handler.h"
#include "toolkit/connections/relay.h"
#include "toolkit/scenes/scene_manager.h"
#include "toolkit/templates/object_pool.h"

namespace tessary {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using Connection = TessaryClientConnectionManager::Connection;

// Carries one synced field and one command, so a test can see both state and messages arrive at a
// connection's object. The count of pokes is not synced: each copy counts just the commands that
// it has run itself.
class Badge : public engine::Component {
public:
    static const engine::ClassInfo& Class() {
        // A Mark applies to the member described just before it, so nick gets the sync attribute
        // and Poke the command attribute.
        static const engine::ClassInfo info = engine::Describe<Badge, Component>("Badge")
                                                  .Field<&Badge::nick>("nick")
                                                  .Mark(SyncAttribute{})
                                                  .Method<&Badge::Poke>("Poke", "times")
                                                  .Mark(CommandAttribute{});
        return info;
    }
    void Poke(int32_t times) {
        // Adding instead of assigning lets a test give each message its own decimal digit and read
        // from the sum which ones have arrived.
        pokes += times;
        // The count has already changed when the callback runs, and the callback may disconnect
        // the game while a send is still in progress.
        if (onPoked) onPoked();
    }

    std::string nick;
    int32_t pokes = 0;
    std::function<void()> onPoked;
};

// Gives its tests the badge template and turns connection callbacks into texts such as "created
// Client with object", which can be compared as a list.
class ConnectionsTest : public NetworkTest {
protected:
    ConnectionsTest() {
        engine::RegisterClasses({&Badge::Class()});
        AddTemplate("badge",
                    {.sync = R"("authorityTransferType": "NotTransferable")", .components = R"({"class": "Badge"})"});
    }
    /// Clients have an object, simulators none.
    TestGame& AddWithBadges() {
        // The game is not connected yet, which leaves time to install a late provider or to begin
        // recording.
        TestGame& game = AddGame();
        game.bridge->ClientConnectionEntry = game.Config("badge");
        return game;
    }
    // Lets the world run after connecting, so the arrival has reached the other peers before the
    // next game joins.
    TestGame& JoinWithBadges(ConnectionType type = ConnectionType::Client) {
        TestGame& game = AddWithBadges();
        Connect(game, type);
        Run();
        return game;
    }
    // Dereferences without a check. The manager also exists while the bridge is disconnected, and
    // then reports no connections.
    static TessaryClientConnectionManager& Of(const TestGame& game) { return *game.bridge->ClientConnections(); }
    static std::vector<ClientID> Ids(const std::vector<Connection>& connections) {
        std::vector<ClientID> ids;
        for (const Connection& connection : connections) ids.push_back(connection->ClientId);
        return ids;
    }
    // The first game says whose badge is meant, the second where to look: BadgeOf(anna, bert) is
    // Bert's copy of Anna's badge. Nothing in the chain is checked, so the connection must be
    // listed there and must have an object.
    static Badge& BadgeOf(const TestGame& whose, const TestGame& at) {
        return *Of(at).Get(whose.bridge->ClientID())->GameObject()->Get<Badge>();
    }
    // Has to be called before Connect, or the events of the game's own connection are missed.
    void Record(const TestGame& game) {
        const auto note = [this](const char* what) {
            return [this, what](const Connection& connection) {
                // The game's own connection is called "me" whatever its type, and others go by
                // their type. The suffix depends on whether the object exists at the moment of the
                // event, so it also checks the order of creation.
                events.push_back(Format("{0} {1}{2}", what,
                                        connection->IsMyConnection ? "me" : ToText(connection->Type),
                                        connection->Sync() ? " with object" : ""));
            };
        };
        subscriptions.Listen(Of(game).OnMyClientConnection, note("got"));
        subscriptions.Listen(Of(game).OnCreated, note("created"));
        subscriptions.Listen(Of(game).OnDestroyed, note("destroyed"));
    }
    // Runs the world first, so that events still on their way are included. Emptying the list
    // makes each check cover just what has happened since the one before.
    std::vector<std::string> TakeEvents() {
        Run();
        return std::exchange(events, {});
    }

    std::vector<std::string> events;
};

TEST_F(ConnectionsTest, AllPeersListTheSameConnections) {
    TestGame& anna = AddWithBadges();
    Record(anna);
    int synced = 0;
    subscriptions.Listen(Of(anna).OnSynced, [&](auto&) { ++synced; });
    Connect(anna);
    EXPECT_THAT(TakeEvents(), ElementsAre("got me with object", "created me with object"));
    EXPECT_EQ(synced, 1);
    // Changed before the others join, so their copies must arrive with a name that differs from
    // the default.
    BadgeOf(anna, anna).nick = "Annie";

    // Declarators are initialised from left to right, so the peers join as Bert, older, newer. The
    // expected lists depend on this order.
    TestGame &bert = JoinWithBadges(), &older = JoinWithBadges(ConnectionType::Simulator),
             &newer = JoinWithBadges(ConnectionType::Simulator);
    EXPECT_THAT(TakeEvents(), ElementsAre("created Client with object", "created Simulator", "created Simulator"));
    const ClientID a = anna.bridge->ClientID(), b = bert.bridge->ClientID(), o = older.bridge->ClientID(),
                   n = newer.bridge->ClientID();
    for (const auto& game : games) {
        // The peers must agree on the order as well, not just on the set.
        EXPECT_THAT(Ids(Of(*game).GetAll()), ElementsAre(a, b, o, n));
        EXPECT_THAT(Ids(Of(*game).GetAllClients()), ElementsAre(a, b));
        EXPECT_EQ(Of(*game).GetMine()->ClientId, game->bridge->ClientID());
        EXPECT_EQ(BadgeOf(anna, *game).nick, "Annie");
    }
    EXPECT_THAT(Ids(Of(anna).GetOther()), ElementsAre(b, o, n));
    EXPECT_THAT(Ids(Of(older).GetOtherSimulators()), ElementsAre(n));
    // Of two simulators, the one that joined last is chosen.
    EXPECT_EQ(Of(anna).GetSimulator()->ClientId, n);

    newer.bridge->Disconnect();
    bert.bridge->Disconnect();
    // The two departures may be noticed in either order.
    EXPECT_THAT(TakeEvents(), testing::UnorderedElementsAre("destroyed Simulator", "destroyed Client with object"));
    EXPECT_FALSE(Of(anna).GetSimulator());
    EXPECT_THAT(Ids(Of(older).GetAll()), ElementsAre(a, o));
    EXPECT_THAT(anna.All("badge"), SizeIs(1));
    // A peer that disconnects also loses the connection objects in its own game, its own badge
    // included.
    EXPECT_THAT(bert.All("badge"), IsEmpty());

    // Kept across the reconnect, to show at the end that an old connection can no longer send to
    // the object of the new one.
    const Connection earlier = Of(anna).GetMine();
    anna.bridge->Disconnect();
    // The list is empty at once, but the events below report just Anna's own connection as
    // destroyed, although the simulator has left the list too.
    EXPECT_EQ(Of(anna).ClientConnectionCount(), 0u);
    anna.bridge->Reconnect();
    // After the reconnect, the simulator that was there before is announced ahead of Anna's own
    // new connection.
    EXPECT_THAT(TakeEvents(), ElementsAre("destroyed me with object", "created Simulator", "got me with object",
                                          "created me with object"));
    EXPECT_THAT(anna.All("badge"), SizeIs(1));
    EXPECT_THAT(older.All("badge"), SizeIs(1));
    EXPECT_FALSE(earlier->SendClientMessage<Badge>("Poke", MessageTarget::All, {1}));
}

TEST_F(ConnectionsTest, AClientWithoutItsObjectCanStillChangeTheScene) {
    TestGame &anna = JoinWithBadges(), &bert = JoinWithBadges();
    // Removes the object but not the connection, so Anna remains in Bert's list at the end.
    engine::Destroy(BadgeOf(anna, anna).GetObject());
    bert.Spawn("badge");
    Run();
    int created = 0;
    // Subscribed after both badges have arrived, so the count covers just what the change of scene
    // brings back.
    subscriptions.Listen(anna.bridge->onNetworkEntityCreated, [&](const auto&, const auto&) { ++created; });
    anna.bridge->SceneManager()->SetClientScene(7);
    Run();
    EXPECT_EQ(created, 1) << "the server shows the object of the other client again";
    EXPECT_THAT(Ids(Of(bert).GetAll()), SizeIs(2));
}

TEST_F(ConnectionsTest, MessagesGoToTheObjectsOfConnections) {
    TestGame &simulator = JoinWithBadges(ConnectionType::Simulator), &anna = JoinWithBadges(), &bert = JoinWithBadges();
    const auto authority = MessageTarget::AuthorityOnly;
    EXPECT_TRUE(Of(anna).SendMessage<Badge>("Poke", bert.bridge->ClientID(), authority, {1}));
    EXPECT_TRUE(Of(anna).GetMine()->SendClientMessage<Badge>("Poke", authority, {10}));
    EXPECT_TRUE(Of(anna).SendMessageToAllClients<Badge>("Poke", authority, false, {100}));
    // One failing recipient makes the whole result false, yet the message still reaches the
    // others: the 1000 is part of both totals below.
    EXPECT_FALSE(Of(bert).SendMessageToAll<Badge>("Poke", authority, true, {1000}));  // the simulator has no object
    EXPECT_TRUE(Of(simulator).SendMessageToAllSimulators<Badge>("Poke", authority, false, {1}));  // no recipient
    EXPECT_FALSE(Of(anna).SendMessage<Badge>("Poke", ClientID(999), authority, {1}));
    Run();
    // Her own 10 and Bert's 1000. The 100 is missing because she sent it herself, with false for
    // her own connection.
    EXPECT_EQ(BadgeOf(anna, anna).pokes, 1010);
    // Anna's 1 and 100 plus his own 1000, which was sent with true for the sender.
    EXPECT_EQ(BadgeOf(bert, bert).pokes, 1101);

    // Anna does not own Bert's connection, so the call is logged and the scene stays as it is.
    // Bert's own call further down is the one that works.
    Of(anna).Get(bert.bridge->ClientID())->SendConnectionSceneUpdate(3);
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitClientConnectionSceneChangeWrongOwner")));
    local::TestClient& plain = JoinPlain();
    plain.Create(Definition::GenerateGlobalQueryComponent());
    Of(bert).GetMine()->SendConnectionSceneUpdate(3);
    Run();
    std::vector<uint32_t> scenes;
    for (const auto& [entity, known] : plain.entities)
        if (const auto scene = known.components.TryGet(FindField<uint32_t>("ConnectionScene", "value")))
            scenes.push_back(*scene);
    // Four connections exist, the plain client's among them, and just Bert's has moved to scene 3.
    EXPECT_THAT(scenes, testing::UnorderedElementsAre(0, 3, 0, 0));

    // Empties Anna's list of connections from inside a command that her own SendMessageToAll sets
    // off.
    BadgeOf(anna, anna).onPoked = [&] { anna.bridge->Disconnect(); };
    EXPECT_FALSE(Of(anna).SendMessageToAll<Badge>("Poke", authority, true, {1}));
    Run();
}

TEST_F(ConnectionsTest, MessagesWaitWhileTheTemplateLoads) {
    TestGame &bert = JoinWithBadges(), &leaver = JoinWithBadges(), &anna = AddWithBadges();
    // Anna has been added but not connected, so her templates are held back from the first entity
    // on. The name, the poke and the departure all reach her while no badge exists yet.
    LateProvider& provider = LateProvider::Install(anna.Config("badge"));
    Connect(anna);
    Run();
    BadgeOf(bert, bert).nick = "Bertie";
    Of(bert).GetMine()->SendClientMessage<Badge>("Poke", MessageTarget::Other, {7});
    leaver.bridge->Disconnect();
    Run();
    // A connection is not listed before the template of its object has been delivered.
    EXPECT_THAT(Of(anna).GetAll(), IsEmpty());
    provider.Deliver();
    Run();
    // Anna and Bert. The leaver went away during the wait and gets neither an object nor a place
    // in the list.
    EXPECT_THAT(Of(anna).GetAll(), SizeIs(2));
    EXPECT_EQ(BadgeOf(bert, anna).nick, "Bertie");
    EXPECT_EQ(BadgeOf(bert, anna).pokes, 7);
}

TEST_F(ConnectionsTest, AConnectionThatEndsAtOnceLeavesNoObject) {
    TestGame& anna = AddWithBadges();
    Record(anna);
    Subscription once = anna.bridge->onNetworkEntityCreated.Subscribe([&](auto, auto&) {
        // Ends the subscription before the reconnect, whose new entity would otherwise set off
        // another disconnect.
        once.Reset();
        anna.bridge->Disconnect();
        anna.bridge->Reconnect();
    });
    Connect(anna);
    Run();
    // One pair of events for two connections: the first one ended before it could be announced.
    EXPECT_THAT(TakeEvents(), ElementsAre("got me with object", "created me with object"));
    EXPECT_THAT(Ids(Of(anna).GetAll()), ElementsAre(anna.bridge->ClientID()));
    EXPECT_THAT(anna.All("badge"), SizeIs(1));
}

TEST_F(ConnectionsTest, TheSelectedTemplateHasPriority) {
    TestGame& anna = AddGame();
    // A pool hands out used objects again, so the later rounds also check that a reused badge is
    // bound to the new connection and not to the one before.
    anna.Config("badge").SetInstantiator(std::make_unique<NetworkPool>());
    subscriptions.Add(Of(anna).ProvidePrefab([&](ClientID id, ConnectionType type) {
        // Just a foreign simulator gets a badge. A null result means no object, and this game has
        // no connection entry set that could supply one instead.
        const bool hasBadge = type == ConnectionType::Simulator && id != anna.bridge->ClientID();
        return hasBadge ? anna.Config("badge").Provider()->LoadAsset("badge") : nullptr;
    }));
    Connect(anna);
    TestGame& simulator = AddGame();
    for (int round = 0; round < 3; ++round) {
        Connect(simulator, ConnectionType::Simulator);
        Run();
        EXPECT_FALSE(Of(anna).GetMine()->Sync());
        ASSERT_TRUE(Of(anna).GetSimulator()->Sync());
        // Would differ if a badge from the pool still carried the entity of an earlier round.
        EXPECT_EQ(Of(anna).GetSimulator()->Sync()->EntityID(), Of(anna).GetSimulator()->EntityId);
        simulator.bridge->Disconnect();
        Run();
        EXPECT_THAT(anna.All("badge"), IsEmpty());
    }
}

TEST_F(ConnectionsTest, DisabledConnectionsAreEmptyAndLogIt) {
    TestGame& anna = Join([](TessaryBridge& bridge) { bridge.enableClientConnections = false; });
    Run();
    EXPECT_FALSE(Of(anna).GetMine());
    EXPECT_THAT(Of(anna).GetAll(), IsEmpty());
    // The lists are merely empty while the feature is off, but registering a callback for it is
    // reported as a problem.
    subscriptions.Add(Of(anna).ProvidePrefab([](ClientID, ConnectionType) { return nullptr; }));
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("The ProvidePrefab callback has been registered, however")));
}

TEST_F(ConnectionsTest, TheEventHandlerDistinguishesSimulatorsFromClients) {
    for (const ConnectionType type : {ConnectionType::Client, ConnectionType::Simulator}) {
        TestGame& game = AddGame();
        auto& handler = game.engine->Create("Handler").Add<ConnectionEventHandler>();
        const engine::Ref<engine::SceneObject> menu = game.engine->Create("Menu"),
                                               camera = game.engine->Create("Camera");
        // The null entry must be skipped, so that the menu behind it is still deactivated.
        handler.deactivateOnConnected = {nullptr, menu};
        handler.destroyOnSimulatorConnected = {camera};
        // The generic parameters let one kind of listener fit events with different arguments.
        const auto note = [this](std::string text) { return [this, text](auto...) { events.push_back(text); }; };
        subscriptions.Listen(handler.onConnected, note("on"));
        subscriptions.Listen(handler.onClientConnected, note("Client on"));
        subscriptions.Listen(handler.onSimulatorConnected, note("Simulator on"));
        subscriptions.Listen(handler.onDisconnected, note("off"));
        subscriptions.Listen(handler.onClientDisconnected, note("Client off"));
        subscriptions.Listen(handler.onSimulatorDisconnected, note("Simulator off"));
        Connect(game, type);
        game.bridge->Disconnect();
        // While disabled, the handler must ignore the second connect, so the texts below cover the
        // first one alone.
        handler.SetEnabled(false);
        Connect(game, type);
        // The general event comes before the one for the type, both on connecting and on
        // disconnecting.
        EXPECT_THAT(TakeEvents(), ElementsAre("on", ToText(type) + " on", "off", ToText(type) + " off"));
        EXPECT_FALSE(menu->IsActive());
        // A Ref turns false when its object is destroyed, so the camera survives in the client's
        // round and is gone in the simulator's.
        EXPECT_EQ(bool(camera), type == ConnectionType::Client);
    }
}

/// Both ends of a channel in memory: the transport of a relayed client, and its connection at the relay.
class RelayPipe final : public ITransport,
                        public IRelayConnection,
                        public ITransportFactory,
                        public std::enable_shared_from_this<RelayPipe> {
public:
    std::shared_ptr<ITransport> Create(uint16_t, std::shared_ptr<ITrafficCounter>, const Logger&) override {
        // The pipe is its own factory and hands out itself, not a new transport. It must already
        // be owned by a shared_ptr, or shared_from_this throws.
        return shared_from_this();
    }
    TransportState State() const override { return state_; }
    bool IsReliable() const override { return false; }
    bool CanSend() const override { return true; }
    uint32_t HeaderSize() const override { return 0; }
    std::string Description() const override { return "Pipe"; }
    void Open(const EndpointData&, const ConnectionSettings&) override {
        // The state changes before the event, so that listeners already find the transport open.
        state_ = TransportState::Open;
        OnOpen.Raise();
    }
    // Leaves both queues as they are, so a goodbye sent just before the close can still be
    // collected by the relay.
    void Close() override { state_ = TransportState::Closed; }
    // Copies the bytes, so the queue does not depend on the stream, which belongs to this call.
    void Send(PooledOutStream packet) override { up_.emplace_back(packet->Written().begin(), packet->Written().end()); }
    void Receive(std::vector<ReceivedPacket>& buffer) override {
        for (ReceivedPacket& packet : std::exchange(down_, {})) buffer.push_back(std::move(packet));
    }

    void OnConnectionOpened() override {
        ++opened;
        if (onOpened) onOpened();
    }
    void OnConnectionClosed() override {
        ++closed;
        if (onClosed) onClosed();
    }
    void ReceiveMessagesFromClient(std::vector<Octets>& packets) override {
        ++asked;
        if (onAsked) onAsked();
        // Moved to a member and not to a local, so the bytes handed out stay in place until the
        // next call. If onAsked throws, this is not reached and the packets keep waiting.
        lent_ = std::exchange(up_, {});
        packets.insert(packets.end(), lent_.begin(), lent_.end());
    }
    void SendMessageToClient(Octets packet) override {
        down_.emplace_back(ReceivedPacket{pool_->Rent()}).stream->ResetAndWrite(packet);
    }

    int opened = 0, closed = 0, asked = 0;
    std::function<void()> onOpened, onClosed, onAsked;

private:
    TransportState state_ = TransportState::Closed;
    // up_ holds packets from the client to the relay, and down_ those for the client. lent_ holds
    // what the relay collected last.
    std::vector<std::vector<uint8_t>> up_, lent_;
    std::vector<ReceivedPacket> down_;
    std::shared_ptr<Pool<InOctetStream>> pool_ = MakeReceivePool();
};

struct PipeRelay final : IRelay {
    void Open() override { Note("open"); }
    void Close() override { Note("close"); }
    void Update() override {
        // Fails without an entry in calls, so that list holds nothing but open and close.
        if (fails) throw Exception("update");
    }
    void Note(const std::string& call) {
        // Recorded before the exception, so a failing call can still be seen.
        calls.push_back(call);
        if (fails) throw Exception(call);
    }
    std::vector<std::string> calls;
    bool fails = false;
};

class RelayTest : public ConnectionsTest {
protected:
    RelayTest() {
        // The relay is set before the host connects, so it is already open when a test begins.
        host.bridge->SetRelay(relay);
        Connect(host);
    }
    std::shared_ptr<RelayPipe> OpenPipe() {
        auto pipe = std::make_shared<RelayPipe>();
        relay->RelayManager->OpenRelayConnection(pipe);
        return pipe;
    }
    const std::shared_ptr<PipeRelay> relay = std::make_shared<PipeRelay>();
    // Initialised before the constructor's body, which connects it. AddWithBadges may be called
    // here because the base class is complete by then.
    TestGame& host = AddWithBadges();
};

TEST_F(RelayTest, AClientConnectsThroughAnother) {
    TestGame &guest = AddWithBadges(), &anna = JoinWithBadges();
    const auto pipe = OpenPipe();
    guest.bridge->SetTransportFactory(pipe);
    Connect(guest);
    Run();
    BadgeOf(guest, guest).nick = "Gus";
    // The poke travels from Anna to the host, through the pipe to the guest, and the nick takes
    // the way back.
    EXPECT_TRUE(Of(anna).SendMessage<Badge>("Poke", guest.bridge->ClientID(), MessageTarget::AuthorityOnly, {3}));
    Run();
    EXPECT_EQ(BadgeOf(guest, anna).nick, "Gus");
    EXPECT_EQ(BadgeOf(guest, guest).pokes, 3);

    // Its goodbye still waits in the pipe when the relay closes.
    guest.bridge->Disconnect();
    host.bridge->Disconnect();
    Run();
    EXPECT_THAT(Of(anna).GetOther(), IsEmpty());
    EXPECT_EQ(pipe->closed, 1);
    Connect(host);
    // Connecting the host again adds no second open.
    EXPECT_THAT(relay->calls, ElementsAre("open", "close"));
}

TEST_F(RelayTest, AConnectionIsOpenWhenItIsNotified) {
    const auto pipe = std::make_shared<RelayPipe>();
    pipe->onOpened = [&] {
        // The connection must count as open during its own notification: the nested open then does
        // nothing, and the close finds it. The limit of 5 ends the recursion if nested opens are
        // accepted, so the test fails instead of running out of stack.
        if (pipe->opened < 5) relay->RelayManager->OpenRelayConnection(pipe);
        relay->RelayManager->CloseAndRemoveRelayConnection(*pipe);
    };
    relay->RelayManager->OpenRelayConnection(pipe);
    EXPECT_EQ(std::pair(pipe->opened, pipe->closed), std::pair(1, 1));
}

TEST_F(RelayTest, AFailingConnectionDoesNotAffectOthers) {
    TessaryRelayManager& manager = *relay->RelayManager;
    const auto closer = OpenPipe(), thrower = OpenPipe(), opener = OpenPipe();
    std::shared_ptr<RelayPipe> late;
    // The close callback closes the same connection once more. By then it is no longer in the
    // manager, which logs this and does not notify the pipe again.
    closer->onAsked = closer->onClosed = [&] { manager.CloseAndRemoveRelayConnection(*closer); };
    thrower->onAsked = [] { throw Exception("broken"); };
    opener->onAsked = [&] {
        // The connection is open already, so this is logged and opened stays at 1.
        manager.OpenRelayConnection(opener);
        if (!late) late = OpenPipe();
    };
    host.bridge->ReceiveFromNetwork();
    EXPECT_THAT(TakeProblems(), ElementsAre(Logged("ToolkitRelayRemoveNotFound"), Logged("ToolkitRelayUpdateException"),
                                            Logged("ToolkitRelayConnection"), Logged("ToolkitRelayUpdateException")));
    // The connection that threw is closed, while the one after it is still asked. The late pipe
    // was added during the update and is not asked in the same one.
    EXPECT_EQ(std::tuple(closer->closed, thrower->closed, opener->opened, late->asked), std::tuple(1, 1, 1, 0));

    relay->fails = true;
    // Destroys the bridge while its relay manager is still asking connections for messages.
    late->onAsked = [&] { engine::DestroyNow(host.bridge->GetObject()); };
    RunFrame();
    EXPECT_THAT(TakeProblems(),
                ElementsAre(Logged("ToolkitRelayUpdateException"), Logged("ToolkitRelayCloseException")));
    EXPECT_EQ(std::tuple(closer->closed, opener->closed, late->closed), std::tuple(1, 1, 1));
    // After the close the manager takes no new connections, so this pipe is not told that it is
    // open.
    EXPECT_EQ(OpenPipe()->opened, 0);
}

TEST_F(ConnectionsTest, AFailedRelayConnectionIsLoggedInEachUpdate) {
    const auto manager = std::make_shared<TessaryRelayManager>(Log::GetLogger("Test"));
    const auto pipe = std::make_shared<RelayPipe>();
    manager->SetRelay(std::make_shared<PipeRelay>());
    // The host is not a usable address, so the pipe's connection to the server cannot come up and
    // there is a failure to report in each update.
    manager->Open({.host = "no address"});
    manager->OpenRelayConnection(pipe);
    manager->Update();
    manager->Update();
    manager->Close();
    EXPECT_THAT(TakeProblems(), testing::AllOf(SizeIs(3), Each(Logged("ToolkitRelayUpdateFailed"))));
    // However often the failure is logged, the pipe is told of its end just once.
    EXPECT_EQ(pipe->closed, 1);
}

}  // namespace
}  // namespace tessary
