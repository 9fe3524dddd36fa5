/*
 * Puts a game server and two players through the rules that the replication server applies when
 * the farm definition is loaded. The fixture connects the game server, and most tests then call
 * OpenWorld, because several rules start to hold once the game server has created the service
 * entity. An action shows its effect at another client after simulated time has passed, so the
 * helpers act first, then run the world, and leave the check to the test. Handles differ from
 * client to client, so entities are looked up by their tag in the view of the client that uses
 * them.
 */
#include <gmock/gmock.h>

#include "local/replication/server.h"
#include "schema/network_id.h"
#include "tests/support/sample_records.h"
#include "tests/support/world.h"

namespace tessary::local {
namespace {

class PlayerRulesTest : public testing::Test {
protected:
    static constexpr auto asset = FindField<int32_t>("AssetId", "value");
    static constexpr auto scale = FindField<Vector3>("GenericScale", "value");
    // The helpers use this field as the name of an entity, in place of the number that other tests
    // use.
    static constexpr auto label = FindField<std::string_view>("Tag", "tag");  // players may not use numbers
    static constexpr auto& order = FindCommand("_lamb_come", farm::commands);
    static constexpr auto& notice = FindCommand("_shepherd_read", farm::commands);
    static constexpr auto& sale = FindCommand("_barn_sell", farm::commands);

    // The members are initialised before this body runs, so both players have joined by the time
    // the game server connects. AddClient alone does not connect it.
    PlayerRulesTest() {
        gameServer.core->Connect(world.Endpoint(), {}, ConnectionType::Simulator);
        world.Run(0.5);
    }

    // Tests that skip this call, or act before it, see the looser state in which players may still
    // command each other.
    void OpenWorld() { Make(gameServer, "service", Component(asset, NetworkIdOf(farm::barn))); }
    // The records are moved from, even where the caller passes a variable. The returned handle is
    // the maker's own, and another client must look the entity up with Named.
    Entity Make(TestClient& maker, std::string_view name, auto&&... records) {
        const Entity entity = maker.Create(Component(label, name), std::move(records)...);
        world.Run(0.3);
        return entity;
    }
    // Returns the first match if several entities share the name, and a default Entity if none has
    // it. An entity whose tag was removed can no longer be found, so some tests keep its handle
    // beforehand.
    static Entity Named(const TestClient& client, std::string_view name) {
        for (const auto& [entity, known] : client.entities)
            if (known.components.TryGet(label) == name) return entity;
        return {};
    }
    // Asks for full authority as this client sees it. Input authority alone has to be queried
    // directly.
    static bool Holds(const TestClient& client, std::string_view name) {
        return client.core->HasAuthorityOverEntity(Named(client, name), AuthorityType::Full);
    }
    // Sends the transfer and waits, but does not tell whether the server let it pass. Callers find
    // that out with Holds or by a command.
    void Give(TestClient& giver, std::string_view name, ClientID receiver) {
        giver.core->SendAuthorityTransfer(Named(giver, name), receiver, true, AuthorityType::Full);
        world.Run(0.7);
    }
    // Any event at the receiver counts, not just the command. The events are cleared first, so
    // false means that nothing at all arrived in the 0.3 seconds.
    bool Reaches(TestClient& receiver, TestClient& sender, CommandRecord command, std::string_view target) {
        receiver.events.clear();
        sender.core->SendCommand(std::move(command), MessageTarget::All, Named(sender, target));
        world.Run(0.3);
        return !receiver.events.empty();
    }
    bool Reaches(TestClient& receiver, TestClient& sender, const CommandType& type, std::string_view target) {
        return Reaches(receiver, sender, CommandRecord(type), target);
    }

    // Must stay the first of these members: the client references are made from it, and the ids
    // below are read from the clients in turn.
    World world{{.definition = farm::definition}};
    TestClient &gameServer = world.AddClient(), &anna = world.Join(), &ben = world.Join();
    const ClientID annasId = anna.core->ClientID(), bensId = ben.core->ClientID();
};

TEST_F(PlayerRulesTest, OnlyItsTrainerCommandsACompanion) {
    Make(anna, "anna");
    Make(ben, "ben");
    Make(gameServer, "companion");
    // The companion travels in field 0 while the command is addressed to the trainer. Both handles
    // must be the sender's own.
    const auto assign = [&](TestClient& sender, std::string_view trainer) {
        CommandRecord command(FindCommand("_shepherd_adopt", farm::commands));
        command.Set(command.FieldAt<Entity>(0), Named(sender, "companion"));
        sender.core->SendCommand(std::move(command), MessageTarget::All, Named(sender, trainer));
        world.Run(0.3);
    };
    EXPECT_FALSE(Reaches(gameServer, anna, order, "companion"));
    assign(gameServer, "anna");
    // An attempt by ben to take over the companion. The two checks after it show that anna stays
    // its trainer.
    assign(ben, "ben");
    EXPECT_TRUE(Reaches(gameServer, anna, order, "companion"));
    EXPECT_FALSE(Reaches(gameServer, ben, order, "companion"));
    // The right to command follows the authority over the trainer entity, not the client that
    // first held it.
    Give(anna, "anna", bensId);
    EXPECT_FALSE(Reaches(gameServer, anna, order, "companion"));
    EXPECT_TRUE(Reaches(gameServer, ben, order, "companion"));
    // Once a player holds the companion, her orders reach the other player, and those of the game
    // server reach her.
    Give(gameServer, "companion", annasId);
    EXPECT_TRUE(Reaches(ben, anna, order, "companion"));
    EXPECT_TRUE(Reaches(anna, gameServer, order, "companion"));
}

TEST_F(PlayerRulesTest, APlayerCanCreateOnlyAFewTrainers) {
    OpenWorld();
    ComponentRecord groupChild = Component(asset, NetworkIdOf(farm::shepherd));
    groupChild.Set(FindField<bool>("AssetId", "isFromGroup"), true, 1);
    // The order matters: the check asks whether ben's copy has the type, so a refused value must
    // come before an accepted one of the same type. With the scale of 1 ahead of 1.01, the second
    // check would find the component left by the first.
    std::pair<ComponentRecord, bool> cases[] = {
        {Component(asset, NetworkIdOf(farm::lamb)), false},
        {std::move(groupChild), false},
        {Component(asset, NetworkIdOf(farm::shepherd)), true},
        {Component(scale, {1, 1.01f, 1}), false},
        {Component(scale, {1, 1, 1}), true},
        {ComponentRecord(FindComponent("_lamb_mood", farm::components)), false},
        {ComponentRecord(FindComponent("_shepherd_name", farm::components)), true},
        {Component(parent, Named(anna, "service")), false},
        {ComponentRecord(FindComponent("Persistence")), false},
        {Component(unique, "door"), false}};
    const Entity own = Make(anna, "anna");
    for (auto& [component, isAllowed] : cases) {
        // Read before the record is moved away, since the check still needs the type.
        const ComponentType& type = component.Type();
        anna.Update(own, std::move(component));
        world.Run(0.3);
        EXPECT_EQ(ben.entities[Named(ben, "anna")].components.Contains(type.id), isAllowed) << type.name;
    }
    // Kept because the removal of the tag goes through, after which the name "anna" finds nothing.
    // The removal of the asset is refused.
    const Entity copy = Named(ben, "anna");
    for (const uint32_t type : {asset.type->id, label.type->id}) anna.Remove(own, type);
    world.Run(0.3);
    EXPECT_TRUE(ben.entities[copy].components.Contains(asset.type->id));
    EXPECT_FALSE(ben.entities[copy].components.Contains(label.type->id));

    // With the first trainer, the names 2 to 8 make eight. The ninth is refused and vanishes at
    // its maker too.
    for (int count = 2; count <= 9; ++count) Make(anna, ToText(count));
    EXPECT_TRUE(Named(ben, "8").IsValid());
    EXPECT_FALSE(Named(ben, "9").IsValid() || Named(anna, "9").IsValid());
    // Destroying one trainer frees a place, so the next one is accepted.
    anna.Destroy(own);
    world.Run(0.3);
    Make(anna, "10");
    EXPECT_TRUE(Named(ben, "10").IsValid());
}

TEST_F(PlayerRulesTest, PlayersKeepOnlyEntitiesTheyCreated) {
    OpenWorld();
    Make(anna, "anna");
    const Entity lent = Make(gameServer, "lent", Component(number, 1));
    Give(gameServer, "lent", annasId);
    // Neither her own trainer nor the lent entity may go to another player or to nobody. The lent
    // one has no persistence data here, unlike in the test below.
    for (const ClientID receiver : {bensId, ClientID::Server}) {
        Give(anna, "anna", receiver);
        Give(anna, "lent", receiver);
        EXPECT_TRUE(Holds(anna, "anna") && Holds(anna, "lent"));
    }
    // Needed for the transfer further down: once anna has removed the tag at her side, Named would
    // no longer find the entity there.
    const Entity copy = Named(anna, "lent");
    anna.Update(copy, Component(number, 2));
    anna.Update(copy, Component(parent, Named(anna, "anna")));
    world.Run(0.3);
    const auto isCarried = [&] { return ben.entities[Named(ben, "lent")].components.Contains(parent.type->id); };
    EXPECT_TRUE(isCarried());
    // The parent may be removed, but the tag survives at the others, which is why the game server
    // can still be asked about "lent".
    for (const uint32_t type : {label.type->id, parent.type->id}) anna.Remove(copy, type);
    Give(anna, "anna", gameServer.core->ClientID());
    // Sent by handle instead of through Give, which looks entities up by name. The lent entity may
    // return to the game server, while her own trainer may not go there.
    anna.core->SendAuthorityTransfer(copy, gameServer.core->ClientID(), true, AuthorityType::Full);
    world.Run(0.7);
    EXPECT_TRUE(Holds(anna, "anna") && Holds(gameServer, "lent"));
    EXPECT_EQ(gameServer.NumberOf(lent), 2);
    EXPECT_FALSE(isCarried());
}

TEST_F(PlayerRulesTest, APlayerMayAbandonAPersistentEntity) {
    OpenWorld();
    Make(gameServer, "lent", Definition::GeneratePersistenceData());
    Give(gameServer, "lent", annasId);
    ASSERT_TRUE(Holds(anna, "lent"));
    Give(anna, "lent", ClientID::Server);
    EXPECT_FALSE(Holds(anna, "lent"));

    // A cheat cannot abandon the input authority alone, after which the entity would outlive its player.
    const Entity steered = Make(gameServer, "steered", Definition::GeneratePersistenceData());
    gameServer.core->SendAuthorityTransfer(steered, annasId, true, AuthorityType::Input);
    world.Run(0.7);
    const Entity copy = Named(anna, "steered");
    // Sends the transfer as a plain command, past SendAuthorityTransfer, so the refusal cannot
    // come from that method.
    anna.core->SendCommand(Definition::CreateAuthorityTransfer(copy, ClientID::Server, true, AuthorityType::Input),
                           MessageTarget::Other, copy);
    world.Run(0.7);
    EXPECT_TRUE(anna.core->HasAuthorityOverEntity(copy, AuthorityType::Input));
}

TEST_F(PlayerRulesTest, PlayersCannotSendCommandsToEachOther) {
    const CommandType &generic = FindCommand("GenericCommand"), &request = FindCommand("AuthorityRequest");
    Make(ben, "ben");
    // Tells whether ben's refusal gets back to anna. She asks first so that there is something to
    // refuse, and Reaches clears whatever came back before the refusal is sent.
    const auto refuses = [&] {
        anna.core->SendAuthorityRequest(Named(anna, "ben"), AuthorityType::Full);
        world.Run(0.3);
        return Reaches(anna, ben,
                       Definition::CreateAuthorityTransfer(Named(ben, "ben"), annasId, false, AuthorityType::Full),
                       "ben");
    };
    // A player cannot open the world by claiming the asset of the service: ben does not receive
    // the component, and the commands after it still pass between players.
    Make(anna, "false service", Component(asset, NetworkIdOf(farm::barn)));
    EXPECT_FALSE(ben.entities[Named(ben, "false service")].components.Contains(asset.type->id));
    EXPECT_TRUE(Reaches(ben, anna, generic, "ben") && Reaches(ben, anna, request, "ben") && refuses());
    OpenWorld();
    EXPECT_TRUE(Reaches(gameServer, anna, request, "service") && Reaches(ben, gameServer, request, "ben"));
    // The ban on commands between players outlasts the game server that opened the world.
    gameServer.core->Disconnect();
    world.Run(0.3);
    for (const CommandType* type : {&generic, &request, &notice})
        EXPECT_FALSE(Reaches(ben, anna, *type, "ben")) << type->name;
    EXPECT_FALSE(refuses());
}

TEST_F(PlayerRulesTest, RequestsReachOnlyTheOwnerOfAMatchingObject) {
    OpenWorld();
    Make(anna, "anna", Component(asset, NetworkIdOf(farm::shepherd)));
    Make(ben, "ben", Component(asset, NetworkIdOf(farm::shepherd)));
    // One request passes, addressed to the service and routed to its owner alone. A wider routing
    // or another player's trainer as target stops it.
    const struct {
        std::string_view target;
        MessageTarget routing;
        size_t atGameServer;
    } cases[] = {{"service", MessageTarget::AuthorityOnly, 1},
                 {"service", MessageTarget::All, 0},
                 {"ben", MessageTarget::AuthorityOnly, 0}};
    for (const auto& [target, routing, atGameServer] : cases) {
        gameServer.events.clear();
        ben.events.clear();
        CommandRecord command(sale);
        command.Set(command.FieldAt<Entity>(1), Named(anna, "anna"));
        anna.core->SendCommand(std::move(command), routing, Named(anna, target));
        world.Run(0.3);
        EXPECT_EQ(gameServer.events.size(), atGameServer) << target;
        EXPECT_EQ(ben.events.size(), 0u) << target;
    }
}

TEST_F(PlayerRulesTest, InvalidEntitiesAreDestroyedWhenTheWorldOpens) {
    TestClient &gone = world.Join(), &disguised = world.Join();
    Make(gone, "orphan", ComponentRecord(FindComponent("Persistence")));
    // Leaves a persistent entity behind without its player.
    gone.core->Disconnect();
    disguised.Update(disguised.entities.begin()->entity, Component(scale, {5000, 1, 1}));  // its connection
    Make(gameServer, "tree", Component(number, 1));
    Make(anna, "trainer", Component(asset, NetworkIdOf(farm::shepherd)));
    ComponentRecord part = Component(asset, NetworkIdOf(farm::lamb));
    part.Set(FindField<bool>("AssetId", "isFromGroup"), true, 0);
    const Entity creature = Make(anna, "creature", Component(asset, NetworkIdOf(farm::lamb)));
    Make(anna, "its part", std::move(part), Component(parent, creature));
    Make(anna, "present");
    // An entity made by a player is destroyed even if the game server holds it when the world
    // opens.
    Give(anna, "present", gameServer.core->ClientID());
    for (int i = 0; i < 20; ++i) ben.Create(Component(label, "crowd"));
    world.Run(0.3);

    OpenWorld();
    // Holds views of the tags, not copies, so the world is not run again while it is in use.
    std::multiset<std::string_view> left;
    for (const auto& [entity, known] : gameServer.entities)
        if (const auto name = known.components.TryGet(label)) left.insert(*name);
    // Erasing by key returns how many there were: 8 of the 20 remain, the same limit as for
    // trainers made later. It also clears them out for the next check.
    EXPECT_EQ(left.erase("crowd"), 8u);
    EXPECT_THAT(left, testing::ElementsAre("service", "trainer", "tree"));
    EXPECT_TRUE(disguised.Has("disconnected InvalidData"));
    EXPECT_TRUE(anna.core->IsConnected() && ben.core->IsConnected());
}

TEST_F(PlayerRulesTest, PlayersKeepTheirObjectsInAGameWithoutAPlayerService) {
    // Stands in for the world of the fixture and is built without the farm definition.
    World plain;
    TestClient &player = plain.Join(), &simulator = plain.AddClient();
    simulator.core->Connect(plain.Endpoint(), {}, ConnectionType::Simulator);
    player.Create(1);
    plain.Run(0.5);
    simulator.Create(Component(asset, NetworkIdOf("")));  // of a config without an id
    plain.Run(0.5);
    EXPECT_TRUE(player.Find(1).IsValid());
}

TEST_F(PlayerRulesTest, APlayerWhoOverdrawsTheAllowanceIsDisconnected) {
    OpenWorld();
    // The inner function keeps a reference to the command type, which works because the types
    // passed in are static.
    const auto send = [](const CommandType& type) {
        return [&type](TestClient& player) {
            player.core->SendCommand(CommandRecord(type), MessageTarget::All, Named(player, "service"));
        };
    };
    const std::pair<int, std::function<void(TestClient&)>> costs[] = {
        {1, send(notice)}, {20, send(sale)}, {10, [](TestClient& player) { player.Create(1); }}};
    for (const auto& [cost, act] : costs) {
        SCOPED_TRACE(cost);
        // A new player for each cost, so that nothing spent earlier counts. The short run lets it
        // learn of the service before it addresses it.
        TestClient& player = world.Join();
        world.Run(0.3);
        // Turns an amount into a number of actions: 200 is 10 sales at a cost of 20, or 200
        // notices at a cost of 1.
        const auto spend = [&](int amount) {
            for (int i = 0; i < amount / cost; ++i) act(player);
            world.Run(1);
        };
        // A burst of 200 and then 40 a second are tolerated, but a following 60 is too much. In
        // sales that is 10 at once, 2 a second for five seconds, and then 3.
        spend(200);
        for (int second = 0; second < 5; ++second) spend(40);
        EXPECT_TRUE(player.core->IsConnected());
        spend(60);
        EXPECT_TRUE(player.Has("disconnected ReceiveFrequencyExceeded"));
    }
}

TEST_F(PlayerRulesTest, SlowReadersAreDisconnected) {
    Make(anna, "anna");
    for (int frame = 0; frame < 60 * 20 && anna.core->IsConnected(); ++frame) {
        // Awake at frames 0, 55, 110 and so on, so it reads slowly instead of not at all, and can
        // still learn that it was disconnected.
        anna.isFrozen = frame % 55 != 0;
        for (int i = 0; i < 50; ++i)
            gameServer.core->SendCommand(CommandRecord(notice), MessageTarget::AuthorityOnly, Named(gameServer, "anna"),
                                         ChannelID::Ordered);
        world.Run(0.01);
    }
    EXPECT_TRUE(anna.Has("disconnected ReceiveFrequencyExceeded"));
    // The sender of the flood is not punished for a reader that cannot keep up.
    EXPECT_TRUE(gameServer.core->IsConnected());
}

}  // namespace
}  // namespace tessary::local
