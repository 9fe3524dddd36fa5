/*
 * Runs a game server with clients in one test world and checks what reaches the others over the
 * network. Full games show that state, shots and authority arrive as they should. Plain clients,
 * which speak to the network core without the toolkit, send entities, commands and authority
 * requests that a normal game would not send. After such input the tests look at the server and an
 * ordinary player, and at the problems that were logged.
 */
#include "engine_extras/screen/text_label.h"
#include "game/creatures/grovlin_controller.h"
#include "game/creatures/move.h"
#include "game/find.h"
#include "game_schema/definition.h"
#include "local/replication/server.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/thrower.h"
#include "schema/registry.h"
#include "tests/support/game_fixture.h"
#include "tests/support/world.h"
#include "toolkit/templates/sync_config_registry.h"

namespace tessary::game {
namespace {

using testing::Each;
using testing::HasSubstr;

// Holds the network id of an entity's template, which is how a client without the toolkit can tell
// what an entity is.
constexpr auto assetId = FindField<int32_t>("AssetId", "value");

// Adds the means to find and create entities from a plain client, by template.
class GameObjectsTest : public GameTest {
protected:
    /// What a client without a toolkit calls the entity of that template.
    static Entity EntityOf(const local::TestClient& client, std::string_view templateId) {
        // Gives the first match if there are several, and an invalid entity if the client knows
        // none, so callers that need it must check.
        for (const auto& [entity, known] : client.entities)
            if (known.components.TryGet(assetId) == NetworkIdOf(templateId)) return entity;
        return {};
    }
    // Sends no more than a position and a template id, the least that makes others take the entity
    // for an object of that template.
    static Entity Create(local::TestClient& client, std::string_view templateId) {
        return client.Create(Component(position, arrival), Component(assetId, NetworkIdOf(templateId)));
    }
};

TEST_F(GameObjectsTest, ALateJoinerSeesEverything) {
    TestGame &server = StartGameServer(), &anna = AddPlayer();
    // Everything is changed before Ben joins, so he can learn it only from the state he is sent on
    // joining and not from later changes.
    ServiceOf(server)->isReady = true;
    TrainerOf(anna)->GetObject().Get<engine::TextLabel>(engine::Where::Children)->text = "Anna";
    server.Spawn(templates::sprig, arrival)->GetObject().Get<GrovlinController>()->level = 7;
    server.Spawn(templates::russet, arrival)->GetObject().Get<GrovlinController>()->level = 5;
    server.Spawn(templates::coins, arrival);
    server.Spawn(templates::apple, arrival);
    Run();

    TestGame& ben = AddPlayer();
    Run();
    const Sync copy = CopyOf(SyncOf(TrainerOf(anna)), ben);
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->Name(), "[Network] Trainer");
    EXPECT_EQ(copy->GetObject().Get<engine::TextLabel>(engine::Where::Children)->text, "Anna");
    EXPECT_TRUE(ServiceOf(ben)->isReady);
    EXPECT_EQ(ben.First(templates::sprig)->GetObject().Get<GrovlinController>()->level, 7);
    // The level must also have reached the label on screen, not only the field of the controller.
    const auto level = ChildAt(ben.First(templates::russet)->GetObject(), "Internal Components/Name/lvl");
    EXPECT_EQ(level->Get<engine::TextLabel>()->text, "lvl. 5");
    EXPECT_TRUE(ben.First(templates::coins) && ben.First(templates::apple));
    // The controller runs only where the object is simulated: on Ben's side that is his own
    // trainer, but neither Anna's copy nor the server's creature.
    for (const Sync& sync : {copy, SyncOf(TrainerOf(ben)), ben.First(templates::sprig)})
        EXPECT_EQ(sync->GetObject().Get<engine::AnimalController>()->IsEnabled(), sync->HasStateAuthority());

    // Her trainer must vanish both from Ben's game and from the server, where only Ben's is left.
    anna.bridge->Disconnect();
    EXPECT_TRUE(RunUntil([&] { return !copy && server.All(templates::trainer).size() == 1; }));
}

TEST_F(GameObjectsTest, EverybodySeesAShotTurnedToTheHeading) {
    TestGame &server = StartGameServer(), &anna = AddPlayer();
    const auto sprig = server.Spawn(templates::sprig, arrival)->GetObject().Get<GrovlinController>();
    // Without its brain the creature keeps the heading set below and does not act by itself.
    sprig->AIBrain->SetEnabled(false);
    sprig->GetTransform().SetRotation(engine::FromEulerAngles({0, 90, 0}));
    Run();
    const auto seedShot = std::ranges::find(sprig->Moves, "Seed Shot", &Move::Name);
    // The projectile is set by hand because the shot is fired directly, without the choice of a
    // move.
    FindAround<engine::Thrower>(sprig->GetObject())->projectile = (*seedShot)->Projectile;
    sprig->FireProjectile(0);
    ASSERT_TRUE(RunUntil([&] { return bool(anna.First(templates::seed)); }));
    Run(0.1);
    for (const TestGame* game : {&server, &anna}) {
        const auto particles = FindAround<engine::ParticleSystem>(game->First(templates::seed)->GetObject());
        // An angle of -270 degrees is the heading of 90 less a full turn. The numbers are compared
        // and not the directions, so 90 itself would fail here.
        EXPECT_NEAR(particles->startRotation.y, glm::radians(-270.0f), 0.01f);
    }
}

TEST_F(GameObjectsTest, EachConfigHasItsScript) {
    for (const auto& config : AddGame().engine->Get<TessarySyncConfigRegistry>()) {
        const Sync prefab = config->Provider()->LoadAsset(config->ID());
        SCOPED_TRACE(prefab->Name());
        // Only the trainer is simulated by its client; all other prefabs belong to the server.
        const bool isTrainer = bool(prefab->GetObject().Get<MPlayerController>());
        EXPECT_EQ(prefab->tessarySyncConfig, config);
        EXPECT_EQ(prefab->bakedScriptType, "TessarySync_" + config->ID());
        EXPECT_FALSE(prefab->usingReflection || prefab->IsPersistent() || prefab->IsUnique());
        EXPECT_EQ(prefab->authorityTransferType, AuthorityTransferType::NotTransferable);
        EXPECT_EQ(prefab->simulationType, isTrainer ? SimulationType::ClientSide : SimulationType::ServerSide);
    }
}

TEST_F(GameObjectsTest, NoClientCanTakeTheServiceOrATrainer) {
    TestGame &server = StartGameServer(), &anna = AddPlayer();
    local::TestClient& thief = JoinPlain();
    Run();
    const ClientID self = thief.core->ClientID();
    // Three ways are tried on each object: a request for authority, a transfer that names the
    // thief as the new owner, and the command for adopting an orphan.
    for (const std::string_view id : {templates::playerService, templates::trainer}) {
        const Entity entity = EntityOf(thief, id);
        ASSERT_TRUE(entity.IsValid());
        thief.core->SendAuthorityRequest(entity, AuthorityType::Full);
        thief.core->SendCommand(Definition::CreateAuthorityTransfer(entity, self, true, AuthorityType::Full),
                                MessageTarget::All, entity);
        thief.core->SendCommand(CommandRecord(FindCommand("AdoptOrphan")), MessageTarget::All, entity);
    }
    Run();
    // The server must still hold the service, and Anna must still have her trainer.
    EXPECT_TRUE(SyncOf(ServiceOf(server))->HasStateAuthority());
    EXPECT_TRUE(TrainerOf(anna));
    // Takes the problems that the attempts have logged; their wording does not matter here.
    TakeProblems();
}

TEST_F(GameObjectsTest, NoClientCanCreateASecondService) {
    TestGame &server = StartGameServer(), &anna = AddPlayer();
    local::TestClient& forger = JoinPlain();
    // The direct way: an entity that carries the service's template from the start.
    Create(forger, templates::playerService);
    const Entity trainer = Create(forger, templates::trainer);
    Run();
    // The roundabout way: an entity accepted as a trainer changes its template id afterwards.
    forger.Update(trainer, Component(assetId, NetworkIdOf(templates::playerService)));
    Run();
    // A late joiner builds its objects from the current state, in which the trainer already claims
    // to be a service, so this path needs its own check.
    TestGame& late = AddPlayer();
    Run();
    for (const TestGame* game : {&server, &anna, &late}) EXPECT_EQ(game->All(templates::playerService).size(), 1u);
    EXPECT_THAT(TakeProblems(), testing::Contains(HasSubstr("may not create a player service")));
}

TEST_F(GameObjectsTest, OnlySimulatorsAndHostsMaySendTheGameServersCommands) {
    // The default room is replaced by one with a secret, which the host can present to be told
    // apart from a client.
    world->server->RemoveRoom(0);
    world->server->AddRoom(local::RoomSettings{.secret = "owl"});
    local::TestClient &receiver = JoinPlain(), &client = JoinPlain(), &simulator = world->AddClient(),
                      &host = world->AddClient();
    // The simulator is known by its connection type, the host by the room's secret, and the plain
    // client has neither.
    simulator.core->Connect(Endpoint(ConnectionType::Simulator), {}, ConnectionType::Simulator);
    EndpointData withSecret = world->Endpoint();
    withSecret.roomSecret = "owl";
    host.core->Connect(withSecret);
    // The entity to which the commands are addressed. All must have agreed on it before the
    // senders look it up with Find(1).
    receiver.Create(1);
    world->Agree();
    // The expected number is taken from the schema, so it stays right when commands are added.
    const size_t ofTheServer = std::ranges::count(game_schema::commands, SentBy::SimulatorOrHost, &CommandType::sentBy);
    for (local::TestClient* sender : {&client, &simulator, &host}) {
        // Cleared for each sender, so that the count below belongs to this one alone.
        receiver.events.clear();
        for (const CommandType& type : game_schema::commands)
            if (type.sentBy == SentBy::SimulatorOrHost)
                sender->core->SendCommand(CommandRecord(type), MessageTarget::AuthorityOnly, sender->Find(1));
        Run();
        // Nothing from the plain client arrives, while the simulator and the host get every one of
        // these commands through.
        EXPECT_EQ(receiver.events.size(), sender == &client ? 0 : ofTheServer);
    }
    EXPECT_THAT(TakeProblems(), Each(HasSubstr("may not send this command")));
}

TEST_F(GameObjectsTest, UnexpectedEntitiesAndCommandsAreOnlyLogged) {
    TestGame &server = StartGameServer(), &anna = AddPlayer();
    const Sync companion = server.Spawn(templates::sprig, arrival);
    local::TestClient& stranger = JoinPlain();
    Run();
    // One entity stays and the other is destroyed below, so that commands can refer both to a
    // living entity and to one that no longer exists.
    const Entity own = Create(stranger, templates::trainer), gone = Create(stranger, templates::apple);
    for (const std::string_view id : {templates::spareTrainer, templates::cairn, std::string_view("nothing")})
        Create(stranger, id);
    Run();
    stranger.Destroy(gone);
    constexpr auto name = FindField<std::string_view>(templates::record<templates::trainer, "3185240743507740899">,
                                                      "text", game_schema::components);
    // A name that is far too long and is not valid UTF-8 either.
    stranger.Update(own, Component(name, std::string(70'000, '\xFF')));

    // Every command of the game to every kind of object, with texts that are empty, long or no UTF-8.
    size_t turn = 0;
    for (const std::string_view id : {templates::playerService, templates::sprig, templates::trainer})
        for (const CommandType& type : game_schema::commands) {
            CommandRecord command(type);
            for (size_t i = 0; i < type.fields.size(); ++i) {
                const std::string texts[] = {"", "\xFF{0}%n\x1B", std::string(300, 'x'), std::string(70'000, 'y')};
                // The first field names the stranger's own trainer. Later entity fields get the
                // destroyed entity or none at all, depending on whether turn is odd.
                if (type.fields[i].kind == KindOf<Entity>())
                    command.Set(command.FieldAt<Entity>(i), i == 0 ? own : turn % 2 ? gone : Entity());
                // The counter goes on across fields, commands and targets, so the four texts take
                // turns over the whole run. The second one contains placeholders, which must not
                // be expanded when it is logged.
                if (type.fields[i].kind == KindOf<std::string_view>())
                    command.Set(command.FieldAt<std::string_view>(i), std::string_view(texts[++turn % 4]));
            }
            stranger.core->SendCommand(std::move(command), MessageTarget::AuthorityOnly, EntityOf(stranger, id));
            // A command with a cost of 40 is followed by a pause of one second.
            Run(type.traits.cost / 40.0);  // within a player's allowance
        }
    Run();
    // The stranger must still be connected, or the later commands would not have been tested at
    // all.
    EXPECT_TRUE(stranger.core->IsConnected());
    EXPECT_THAT(TakeProblems(), Each(testing::AnyOf(HasSubstr("may not"), HasSubstr("StringTooLong"))));
    ASSERT_TRUE(companion && TrainerOf(anna));
    // A fresh change must still travel from the server to Anna, which shows that both keep working
    // after all this input.
    ServiceOf(server)->isReady = true;
    EXPECT_TRUE(RunUntil([&] { return ServiceOf(anna)->isReady; }));
}

}  // namespace
}  // namespace tessary::game
