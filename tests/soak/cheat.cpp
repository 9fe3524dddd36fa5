/*
 * Plays one misbehaving client of a local world, whose messages are well-formed but random in
 * kind, target and content. Act, called once a frame, picks a new mood when the last has run out,
 * replaces a client that was dropped, signs in like a player and then performs the actions that
 * are due from the mood's list. The choices come from one seeded generator, and in a careful mood
 * MaySpend holds back commands, authority messages and new entities. Reconnect resets the state
 * that belongs to a connection.
 */
#include "tests/soak/cheat.h"

#include "game/templates.h"
#include "game_schema/definition.h"
#include "schema/network_id.h"

namespace tessary::game {
namespace {

constexpr auto templateField = FindField<int32_t>("AssetId", "value");
constexpr auto scaleField = FindField<Vector3>("GenericScale", "value");
constexpr auto groundedField =
    FindField<bool>(templates::record<templates::trainer, "2228985114283205253">, "Grounded", game_schema::components);
constexpr Vector3 amongPlayers{421, 1.98f, 466};
constexpr Vector3 amongWildCreatures[] = {
    {498, 0.9f, 462}, {499, 0.9f, 510}, {510, 0.9f, 407}, {352, 0.1f, 325}, {578, -1.7f, 466}};

constexpr size_t commandCount = builtin::commandTypes.size() + game_schema::commands.size();
const CommandType& CommandAt(size_t index) {
    return index < builtin::commandTypes.size() ? builtin::commandTypes[index]
                                                : game_schema::commands[index - builtin::commandTypes.size()];
}

}  // namespace

std::string_view MethodOf(const CommandType& type) {
    for (const BakedCommand& row : TemplateRows().commands)
        if (row.templateId == TemplateOf(type.name) && type.name.ends_with(row.id)) return row.method;
    return type.name;
}

Cheat::Cheat(local::World& world, uint32_t seed) : world_(world), random_(seed) {
    // Shuffling and then keeping the first half, rounded up, leaves 5 of the 9 actions, so seeds
    // differ in what they stress.
    std::ranges::shuffle(actions_, random_);
    actions_.resize((actions_.size() + 1) / 2);
    Reconnect();
}

Cheat::~Cheat() {
    // Losing everything first keeps a farewell from reaching the server, so to the server the
    // client just falls silent.
    if (OneIn(2)) client_->network->Lose(1);
    RemoveClient();
}

void Cheat::RemoveClient() {
    std::erase_if(world_.clients, [this](const auto& client) { return client.get() == client_; });
}

void Cheat::Reconnect() {
    RemoveClient();
    client_ = &world_.AddClient();
    client_->core->Connect(world_.Endpoint());
    allowance_.emplace(35, 170, world_.clock->now);
    // The entities and the login belong to the old connection. Clearing them makes Prepare create
    // a trainer and sign in again.
    trainer_ = newest_ = {};
    framesSinceLogin_.reset();
}

void Cheat::ChangeMood() {
    mood_ = {.frames = 60 + static_cast<int>(Below(240)),
             .actionsPerFrame = OneOf({0.05, 0.5, 3.0, 25.0}),  // the last fills every packet
             .favouriteRequest = OneOf<std::string_view>(
                 {"", "", "BuyItem", "DropItem", "UpdateQuestVariable", "SpawnCompanion", "PlayerLogin"}),
             .isCareful = OneIn(2),
             .framesPerPacket = OneIn(5) ? OneOf({20, 50}) : 1};
    // Adds 1 to 20 picks, where repeats make an action more likely. A quarter of the picks are
    // requests, even if the seed has dropped them from actions_. Act draws from the list
    // unchecked, so it must not stay empty.
    for (int count = OneOf({1, 1, 2, 3, 20}); count > 0; --count)
        mood_.actions.push_back(OneIn(4) ? &Cheat::SendRequest : actions_[Below(actions_.size())]);
    if (OneIn(4)) Reconnect();
}

void Cheat::Act() {
    if (--mood_.frames <= 0) ChangeMood();
    // A new client that has no events yet is left alone, so it is not replaced while it is still
    // connecting.
    if (client_->core->IsDisconnected() && !client_->events.empty()) Reconnect();
    // With framesPerPacket 1 the remainder is 0, so the client is never frozen; with 20 it runs in
    // one frame of 20. It is not frozen before it is connected.
    client_->isFrozen = client_->core->IsConnected() && mood_.frames % mood_.framesPerPacket != 0;
    if (!client_->core->IsConnected()) return;
    Prepare();
    // Fractions carry over to later frames: 0.05 gives one action in about 20 frames, 25 gives 25
    // in each.
    for (actionsDue_ += mood_.actionsPerFrame; actionsDue_ >= 1; --actionsDue_)
        (this->*mood_.actions[Below(mood_.actions.size())])();
}

/// Does what a player does first, because most requests need that.
void Cheat::Prepare() {
    if (!client_->core->EntityExists(trainer_)) return CreateTrainer();
    if (!framesSinceLogin_) {
        // Send starts the count of frames when a login goes out. If the login was held back, the
        // count stays empty and the next frame tries again.
        if (RandomEntityOf(templates::playerService).IsValid()) Request("PlayerLogin");
    } else if (++*framesSinceLogin_ == 20) {
        // Reached once per login, 20 frames after it. A later login sets the count back to 0 and
        // leads here again.
        Request("SpawnCompanion");
    }
}

// Take stands first so that a careless mood also draws on the allowance, although it then ignores
// a refusal.
bool Cheat::MaySpend(double cost) { return allowance_->Take(world_.clock->now, cost) || !mood_.isCareful; }

// Commands.

void Cheat::Send(CommandRecord command, Entity target, MessageTarget routing) {
    // The random searches return an invalid entity when nothing fits. Such a command is dropped
    // before it costs anything.
    if (!target.IsValid() || !MaySpend(command.Type().traits.cost)) return;
    // Done here and not in Request, because a login may also come from the commands drawn at
    // random. The type must be read before the command is moved away.
    if (MethodOf(command.Type()) == "PlayerLogin") framesSinceLogin_ = 0;
    client_->core->SendCommand(std::move(command), routing, target, OneIn(4) ? ChannelID::Default : ChannelID::Ordered);
}

void Cheat::SendAnyCommand() {
    const CommandType& type = OneIn(4) ? FindCommand("GenericCommand") : CommandAt(Below(commandCount));
    // Command and target are drawn in statements of their own, because C++ does not fix the order
    // in which arguments are evaluated, and that order would change the draws for a seed.
    CommandRecord command = RandomCommand(type);
    const Entity target = RandomEntity();
    Send(std::move(command), target, OneOf({MessageTarget::AuthorityOnly, MessageTarget::All, MessageTarget::Other}));
}

/// Sends a command to an object that has its method: orders to creatures, notices to trainers.
void Cheat::SendFittingCommand() {
    const CommandType& type = CommandAt(Below(commandCount));
    CommandRecord command = RandomCommand(type);
    const Entity target = RandomEntityOf(TemplateOf(type.name));
    Send(std::move(command), target, OneOf({MessageTarget::AuthorityOnly, MessageTarget::All}));
}

void Cheat::SendRequest() {
    Request(!mood_.favouriteRequest.empty()
                ? mood_.favouriteRequest
                : OneOf<std::string_view>({"BuyItem", "DropItem", "PickItem", "UpdateQuestVariable", "SpawnCompanion",
                                           "RelocateCompanion", "KillGrovlin", "AddGvlExp", "PlayerLogin"}));
}

/// Sends a request in the name of the cheat's trainer, so that the replication server forwards it.
void Cheat::Request(std::string_view method) {
    if (!client_->core->EntityExists(trainer_)) return;
    // The result of the search is used unchecked, so method must be one that MethodOf yields for a
    // command of the game.
    CommandRecord command = RandomCommand(*std::ranges::find(game_schema::commands, method, MethodOf));
    command.Set(command.FieldAt<Entity>(0), trainer_);
    // In 7 of 8 cases one of the 60 accounts and the shared password replace the random strings;
    // the other logins keep them.
    if (method == "PlayerLogin" && !OneIn(8)) {
        command.Set(command.FieldAt<std::string_view>(1), Email(static_cast<int>(Below(AccountCount))));
        command.Set(command.FieldAt<std::string_view>(2), Password);
    }
    if (method == "DropItem" && OneIn(2)) command.Set(command.FieldAt<std::string_view>(1), "apple1");
    if (method == "UpdateQuestVariable" && OneIn(2)) command.Set(command.FieldAt<std::string_view>(1), Quest);
    Send(std::move(command), RandomEntityOf(templates::playerService), MessageTarget::AuthorityOnly);
}

void Cheat::SignInAnew() {
    // Destroys the old trainer in 3 of 4 cases and otherwise leaves it behind. trainer_ is cleared
    // first, so it names no destroyed entity if CreateTrainer cannot afford a new one.
    if (client_->core->HasAuthorityOverEntity(trainer_, AuthorityType::State) && !OneIn(4))
        client_->Destroy(std::exchange(trainer_, {}));
    CreateTrainer();
    Request("PlayerLogin");
}

void Cheat::MoveAuthority() {
    const Entity own = RandomOwnEntity(), any = RandomEntity();
    // The ids of the game server and of the honest players are among the first, or near its own.
    const auto near = static_cast<uint32_t>(Below(4));
    // Gives 0 to 3, or 1 below to 2 above the client's own id: for id 10, that is 9 to 12.
    const ClientID receiver(OneIn(2) ? near : client_->core->ClientID().value + near - 1);
    const AuthorityType type = OneOf({AuthorityType::Full, AuthorityType::State, AuthorityType::Input});
    if (!own.IsValid() || !MaySpend(1)) return;
    // Two of 5 draws hand over an entity that the client has authority over; the other three name
    // any known one, whoever owns it.
    switch (Below(5)) {
        case 0:
            return client_->core->SendAuthorityRequest(any, type);
        case 1:
            return client_->core->SendAdoptOrphanRequest(any);
        case 2:
            return client_->core->SendCommand(Definition::CreateAuthorityTransfer(any, receiver, OneIn(2), type),
                                              MessageTarget::All, any);
        default:
            client_->core->SendAuthorityTransfer(own, receiver, true, type);
    }
}

// Entities.

void Cheat::CreateTrainer() {
    if (!MaySpend(10)) return;
    trainer_ =
        client_->Create(Component(position, SomePlace(), Now()),
                        Component(templateField, NetworkIdOf(templates::trainer)), Component(groundedField, true));
}

void Cheat::CreateEntity() {
    if (client_->entities.Count() > 10'000 || !MaySpend(10)) return;
    const std::string_view templateId =
        OneIn(4)
            ? templates::trainer
            : OneOf({templates::sprig, templates::mossback, templates::burdock, templates::cairn, templates::russet,
                     templates::blowball, templates::apple, templates::coins, templates::greenLeaf, templates::spark,
                     templates::burr, templates::stonefall, templates::playerService});
    std::vector<ComponentRecord> records;
    records.push_back(Component(position, SomePlace(), Now()));
    records.push_back(Component(templateField, NetworkIdOf(templateId)));
    // Each component of the template is added with a chance of 1 in 3, so an entity may lack parts
    // that its template has.
    for (const ComponentType& type : game_schema::components)
        if (TemplateOf(type.name) == templateId && OneIn(3)) records.push_back(RandomRecord(type));
    if (OneIn(2)) records.emplace_back(FindComponent("Persistence"));
    if (OneIn(3) && client_->core->EntityExists(newest_)) records.push_back(Component(parent, newest_));
    if (OneIn(3)) records.push_back(RandomRecord());
    newest_ = client_->CreateFrom(std::move(records));
}

void Cheat::ChangeEntity() {
    // own is also in scope in the else branch, which handles the other 7 of 8 cases. The removed
    // type is random, so the entity may not have it.
    if (const Entity own = RandomOwnEntity(); own.IsValid() && OneIn(8)) {
        client_->Remove(own, RandomRecord().GetComponentType());
    } else if (own.IsValid()) {
        client_->Update(own, RandomRecord());
    }
}

void Cheat::DestroyEntity() {
    const Entity own = RandomOwnEntity();
    // Spares the trainer, which Request needs, and entities that no client has created.
    if (own.IsClientCreated() && own != trainer_) client_->Destroy(own);
}

void Cheat::LinkEntity() {
    // RandomEntity does not leave out own, so an entity can become its own parent or close a
    // cycle.
    if (const Entity own = RandomOwnEntity(); own.IsValid()) client_->Update(own, Component(parent, RandomEntity()));
}

// Random choices.

Vector3 Cheat::SomePlace() {
    return OneIn(2) ? amongPlayers : amongWildCreatures[Below(std::size(amongWildCreatures))];
}

Entity Cheat::RandomEntity(const std::function<bool(Entity)>& fits) {
    // The first few hundred include the objects of the other clients. Searching thousands for each action would take
    // too long.
    std::vector<Entity> found;
    size_t left = 300;
    for (const auto& [entity, known] : client_->entities) {
        // Counts the entities looked at, not those found, so a search ends after 300 even if
        // nothing fits.
        if (left-- == 0) break;
        if (client_->core->EntityExists(entity) && (!fits || fits(entity))) found.push_back(entity);
    }
    return found.empty() ? Entity() : found[Below(found.size())];
}

Entity Cheat::RandomEntityOf(std::string_view templateId) {
    const int32_t id = NetworkIdOf(templateId);
    return RandomEntity([&](Entity entity) {
        // CreateEntity can make player services too. They are skipped here, so that requests go to
        // one that no client has made.
        const bool isOwnService = entity.IsClientCreated() && templateId == templates::playerService;
        return !isOwnService && client_->entities[entity].components.TryGet(templateField) == id;
    });
}

Entity Cheat::RandomOwnEntity() {
    return RandomEntity(
        [&](Entity entity) { return client_->core->HasAuthorityOverEntity(entity, AuthorityType::State); });
}

template <class T>
T Cheat::RandomValue() {
    if constexpr (std::is_same_v<T, Entity>) {
        return OneIn(2) ? RandomOwnEntity() : RandomEntity();
    } else if constexpr (std::is_same_v<T, std::string>) {
        const std::string text = Format("{0}{1}", Signature, Below(100'000));
        // Three of 4 strings get the forged line appended, half of those with 45 more characters
        // behind it.
        return OneIn(4) ? text : text + std::string(ForgedLine) + std::string(OneOf({0, 45}), 'x');
    } else if constexpr (std::is_same_v<T, Vector3>) {
        return OneIn(4) ? Vector3(RandomValue<float>()) : SomePlace();
    } else if constexpr (std::is_same_v<T, float>) {
        return OneOf({0.0f, 1.0f, -3.0f, 5000.0f, 1e30f, NAN});
    } else if constexpr (std::is_same_v<T, int32_t>) {
        return OneOf({0, 1, 2, 10, -1, 5000, INT32_MAX});
    } else if constexpr (std::is_same_v<T, bool>) {
        return OneIn(2);
    } else {
        return T{};
    }
}

CommandRecord Cheat::RandomCommand(const CommandType& type) {
    CommandRecord command(type);
    for (size_t i = 0; i < type.fields.size(); ++i) {
        if (type.fields[i].name == "authorityType") continue;  // most numbers do not fit into its two bits
        // The kind decides which C++ type is generated. A view holds no text of its own, so a
        // std::string is made for it, which lives until Set returns.
        WithFieldType(type.fields[i].kind, [&]<class T>(std::type_identity<T>) {
            using Stored = std::conditional_t<std::is_same_v<T, std::string_view>, std::string, T>;
            command.Set(command.FieldAt<T>(i), RandomValue<Stored>());
        });
    }
    return command;
}

ComponentRecord Cheat::RandomRecord(const ComponentType& type) {
    ComponentRecord record(type);
    for (size_t i = 0; i < type.fields.size(); ++i)
        WithFieldType(type.fields[i].kind, [&]<class T>(std::type_identity<T>) {
            using Stored = std::conditional_t<std::is_same_v<T, std::string_view>, std::string, T>;
            record.Set(record.FieldAt<T>(i), RandomValue<Stored>(), Now());
        });
    return record;
}

ComponentRecord Cheat::RandomRecord() {
    if (OneIn(6)) return Component(scaleField, Vector3(OneOf({1.0f, 0.0f, 5000.0f})), Now());
    if (OneIn(6)) return RandomRecord(FindComponent("WorldPosition"));
    // After the two draws of 1 in 6, 25 of 36 calls get here; they are split evenly between
    // built-in and game components.
    if (OneIn(2)) return RandomRecord(builtin::componentTypes[Below(builtin::components.size())]);
    // Counts back from the last game component's id by 0 to size + 4, so with consecutive ids it
    // also goes below the first one. The result is used unchecked, so the definition must know
    // these ids.
    return RandomRecord(*game_schema::definition.FindComponentType(game_schema::components.back().id -
                                                                   Below(game_schema::components.size() + 5)));
}

}  // namespace tessary::game
