/*
 * Lets several simulated clients act at random against one server over poor links, then checks
 * that they agree. Play runs rounds in which players come, leave, change their network and act. An
 * owner's changes are noted as the expected values in a Fact, and the handlers set up in Listen
 * compare them with what the next owner sees. Then the network is made good and a last client
 * joins as the witness, whose view is compared with the facts, the server's room and the other
 * clients. The choices come from one seeded generator, so adding or moving a draw changes the game
 * that a seed stands for.
 */
#include "tests/soak/random_world.h"

#include <map>
#include <random>
#include <set>

#include "local/replication/server.h"
#include "tests/support/world.h"

namespace tessary::local {
namespace {

// Counted in the world's own clock from the start of the game. The busy phase ends earlier at the
// first fault.
constexpr double busySeconds = 20;
constexpr double quietSeconds = 3;       // shorter than any timeout, which would hide a fault
// Nobody leaves during the last 20 - 15 = 5 busy seconds, and the 3 quiet ones come on top of
// that.
constexpr double lastLeaveSeconds = 15;  // if its disconnect message is lost, a client stays until the timeout

constexpr auto score = FindField<int32_t>("GenericFieldInt1", "number");
constexpr auto target = FindField<Entity>("GenericFieldEntity0", "value");
constexpr auto offset = FindField<Vector3>("ConnectedEntity", "pos");
constexpr auto center = FindField<Vector3>("WorldPositionQuery", "position");
constexpr auto radius = FindField<float>("WorldPositionQuery", "radius");
constexpr auto blob = FindField<Octets>("GenericFieldBytes0", "bytes");
// A second entity that a command names, besides the one it is sent to. Hear checks that the
// receiver's reference leads to the same entity number.
constexpr auto argument = FindArgument<Entity>("GenericCommand", "entityParam1");

/// The values of an entity as one client has them: a number for each field. A reference is the entity's number or -1.
using Values = std::map<std::string, int32_t>;

// Both fields hold entity numbers, so CheckValues may accept -1 in place of a number here. In
// other fields -1 is a plain value.
bool IsReference(const std::string& field) { return field == "parent" || field == "target"; }

// Each pair starts with a space, as in " score=5 x=7", so messages put the placeholder right after
// a word. The map is sorted, so equal values give equal texts, which CheckEntity needs.
std::string Describe(const Values& values) {
    std::string text;
    for (const auto& [field, value] : values) text += Format(" {0}={1}", field, value);
    return text;
}

/// Returns components that make an entity too large for one record and one packet.
std::vector<ComponentRecord> Ballast(int32_t value) {
    std::vector<ComponentRecord> records;
    for (const ComponentType& type : builtin::componentTypes) {
        // The number identifies the entity and the score is tested by itself, so ballast must not
        // overwrite either.
        if (!type.name.starts_with("GenericField") || &type == number.type || &type == score.type) continue;
        ComponentRecord record(type);
        const FieldKind kind = type.fields[0].kind;
        if (kind == KindOf<int32_t>()) record.Set(record.FieldAt<int32_t>(0), value, 1);
        if (kind == KindOf<float>()) record.Set(record.FieldAt<float>(0), static_cast<float>(value), 1);
        if (kind == KindOf<int64_t>()) record.Set(record.FieldAt<int64_t>(0), value, 1);
        if (kind == KindOf<std::string_view>())
            record.Set(record.FieldAt<std::string_view>(0), std::string(60, 'x'), 1);
        if (kind == KindOf<Octets>()) record.Set(blob, std::vector<uint8_t>(500), 1);
        // A type whose first field is of none of these kinds has no field set, and its empty
        // record is left out.
        if (record.FieldsMask) records.push_back(std::move(record));
    }
    return records;
}

// A client together with what the test remembers about it. Facts, commands and handlers keep
// pointers or references to players, so one who leaves is only marked with hasLeft and stays in
// the list.
struct Player {
    TestClient& client;
    const int name;
    Subscriptions subscriptions;
    float loss = 0, delay = 0;
    // Until this time everything is lost. The next outage can start only when more than 3 seconds
    // have passed since then: after an end at 5.4, not before 8.4.
    double outageEnd = 0;
    bool isSynced = false, hasLeft = false;
    bool isShortSighted = false;  // sees one part of the world after another, until it is quiet
    // Invalid until LookElsewhere first creates it. Play destroys it for the quiet phase, so that
    // the whole world can be compared.
    Entity query;
    // The index of the last ordered command from each sender. Indices grow over all senders, so
    // gaps are normal but a step back is a fault: 7 then 12 is fine, 7 then 5 is not. A missing
    // entry reads as 0, which no index is below.
    std::map<int, size_t> lastOrdered;  // by sender

    ClientCore& Core() const { return *client.core; }

    // Uses the test's entity numbers for references, so that values of different clients can be
    // compared. A missing component gives no key, which keeps it apart from a value of 0. The
    // component count also reveals a difference in components that are not read here, such as
    // Persistence. The client must know the entity, as the result of Find is used unchecked.
    Values Read(Entity entity) const {
        const ComponentChanges& components = client.entities.Find(entity)->components;
        Values values{{"components", static_cast<int32_t>(components.Count())}};
        if (const auto value = components.TryGet(score)) values["score"] = *value;
        if (const auto value = components.TryGet(position)) values["x"] = static_cast<int32_t>(value->x);
        if (const auto value = components.TryGet(offset)) values["offset"] = static_cast<int32_t>(value->x);
        if (const auto value = components.TryGet(parent)) values["parent"] = client.NumberOf(*value);
        if (const auto value = components.TryGet(target)) values["target"] = client.NumberOf(*value);
        // Adds up the components whose first field is a 64-bit integer, so one stale ballast
        // record is enough to change the sum.
        for (const ComponentRecord& record : components.Updates())
            if (record.HasFields() && record.Fields()[0].kind == KindOf<int64_t>())
                values["ballast"] += static_cast<int32_t>(record.Get(record.FieldAt<int64_t>(0)));
        return values;
    }
};

/// The expected state of an entity, as its owners have set it.
struct Fact {
    // Replaced as a whole by Note after a change, with what the changing client then has.
    Values values;
    Player* owner = nullptr;    // the client that believes it has state authority
    // Only grows. Once one of these clients has left, the entity stays uncertain for the rest of
    // the game, even if others held it later.
    std::set<Player*> parties;  // the clients that had it or were about to get it
    bool isDestroyed = false;
    /// Whether the state is certain. If a client leaves, its last changes may be lost, and so may the entity.
    bool IsCertain() const { return std::ranges::none_of(parties, &Player::hasLeft); }
};

// Its index in commands_ is also the text that the command carries, which is how Hear finds this
// entry again.
struct SentCommand {
    Player* sender;
    int32_t entity;
    bool isOrdered;
    int32_t argument;  // the number of an entity
    double sentAt;
    // The players who must have heard it by the end, and those who did. A player may be reached
    // without being due, for instance if the command went to the authority only.
    std::set<Player*> due, reached;
};

// One object plays one game, as Play resets nothing.
class RandomWorld {
public:
    RandomWorld(uint32_t seed, const Story& story) : random_(seed), story_(story) {}

    void Play() {
        // One of 0, 0.1, 0.2, 0.3 and 0.4, fixed for the whole game. Join derives each player's
        // own loss from it.
        worstLoss_ = 0.1f * static_cast<float>(Below(5));
        hasQueries_ = OneIn(3);
        const bool isCrowded = OneIn(10);
        for (size_t count = 2 + Below(4); count > 0; --count) Join();
        while (Now() < busySeconds && faults_.empty()) {
            ComeAndGo();
            // A player goes on acting as long as a draw of one in four succeeds, about a third of
            // an action per round on average. Several actions can thus fall between two steps of
            // the world.
            for (Player* player : Present()) {
                ChangeNetwork(*player);
                while (player->Core().IsConnected() && OneIn(4)) Act(*player);
                if (isCrowded && player->Core().IsConnected()) Crowd(*player);
            }
            world_.Run(0.01);
        }
        // Handlers only store their faults, so they surface here, before the quiet phase could add
        // consequences to them.
        ThrowFaults();

        Tell(0, "the network is good, and all are quiet");
        // From now on the authority handlers answer with no further changes or transfers, so that
        // what is under way can settle.
        isQuiet_ = true;
        for (Player* player : Present()) {
            player->client.network->Lose(0);
            player->client.network->Narrow({});
            if (player->query.IsValid()) player->client.Destroy(player->query);
        }
        world_.Run(quietSeconds);
        // Joining this late, the witness learns the world from the server's present state and not
        // from the updates that the others received.
        Player& witness = Join();
        if (!world_.RunUntil([&] { return witness.isSynced; })) Fail("the last one to join is never synced");
        world_.Run(0.5);
        // Numbers run from 1 without gaps, so this covers destroyed entities too.
        for (int32_t entity = 1; entity <= static_cast<int32_t>(facts_.size()); ++entity) CheckEntity(entity, witness);
        CheckCommands(witness);
        ThrowFaults();
    }

private:
    // Gives 0 to bound - 1, and the bound must not be 0. The standard fixes the output of mt19937
    // but not that of its distributions, so the plain remainder repeats the choices of a seed with
    // any library.
    size_t Below(size_t bound) { return random_() % bound; }
    bool OneIn(size_t count) { return Below(count) == 0; }
    // Gives 0 to 1 in steps of 0.01, with both ends included.
    float Share() { return static_cast<float>(Below(101)) / 100; }
    int32_t AnyValue() { return static_cast<int32_t>(Below(1000)); }
    // Full in half of the cases, and the values 1 and 2 in a quarter each.
    AuthorityType AnyAuthority() { return OneIn(2) ? AuthorityType::Full : static_cast<AuthorityType>(1 + Below(2)); }
    double Now() const { return std::chrono::duration<double>(world_.clock->now - start_).count(); }

    // The number 0 stands for events that belong to no single entity.
    template <class... Args>
    void Tell(int32_t entity, std::string_view pattern, const Args&... args) const {
        story_.Tell(entity, Now(), pattern, args...);
    }
    /// Stores a fault for later, because the client would catch the exceptions of its handlers.
    template <class... Args>
    void Fail(std::string_view pattern, const Args&... args) {
        faults_.push_back(Format(pattern, args...));
        Tell(0, "FAULT: {0}", faults_.back());
    }
    // Reports the first fault only. Later ones, often its consequences, are found in the story.
    void ThrowFaults() const {
        if (!faults_.empty()) throw Exception(faults_.front());
    }

    // Players and their networks.

    std::vector<Player*> Present() {
        // Returns a copy of the list, so a player who leaves or joins during a loop over it does
        // not disturb the loop.
        std::vector<Player*> present;
        for (Player& player : players_)
            if (!player.hasLeft) present.push_back(&player);
        return present;
    }

    Player& Join() {
        const TransportType transport = OneIn(6) ? TransportType::TCPOnly : TransportType::UDPOnly;
        Player& player = players_.emplace_back(world_.AddClient(transport), static_cast<int>(players_.size()) + 1);
        // Loss and delay take effect when ChangeNetwork passes them on, which happens in the busy
        // rounds. The witness joins after them and is not given its own.
        player.loss = OneIn(2) ? worstLoss_ : worstLoss_ * Share();
        player.delay = OneIn(3) ? 0 : 0.2f * Share();
        player.isShortSighted = hasQueries_ && OneIn(2);
        // The network's seed is drawn from the game's generator, so that its losses can be
        // repeated along with the game.
        player.client.network->Seed(random_());
        LinkCapacity link;
        if (transport == TransportType::UDPOnly && !isQuiet_ && OneIn(3)) {
            // Ranges from 32,000 to 131,000. The queue below is 2,000 plus less than one second's
            // worth: at 50,000 octets per second it holds 2,000 to 51,999.
            link.octetsPerSecond = 32'000. + 1000 * static_cast<double>(Below(100));
            link.queue = 2'000 + Below(static_cast<size_t>(link.octetsPerSecond));
        }
        if (!isQuiet_ && OneIn(3)) link.jitter = 0.15 * Share();
        player.client.network->Narrow(link);
        // The handlers must be in place before connecting, or the first events could be missed.
        Listen(player);
        player.Core().Connect(world_.Endpoint());
        Tell(0, "player {0} joins with a loss of {1}, a delay of {2}, a jitter of {3} and {4} octets per second",
             player.name, player.loss, player.delay, link.jitter, link.octetsPerSecond);
        return player;
    }

    void ComeAndGo() {
        const std::vector<Player*> present = Present();
        // With rounds of 0.01 seconds, 20 busy seconds make about 2,000 rounds, so a chance of one
        // in 600 comes up about three times. The limit here keeps at most five players present.
        if (present.size() < 5 && OneIn(600)) Join();
        // At least two players stay, as a smaller group would have nobody to compare with.
        if (present.size() <= 2 || Now() > lastLeaveSeconds || !OneIn(600)) return;
        Player& player = *present[Below(present.size())];
        Tell(0, "player {0} leaves", player.name);
        // Must be set before Disconnect, because the handler of OnDisconnected takes the
        // disconnection of a player who has not left as a fault. Half of the leavers send no
        // goodbye, so the server has to notice by itself.
        player.hasLeft = player.client.isFrozen = true;
        if (OneIn(2)) player.Core().Disconnect();
    }

    void ChangeNetwork(Player& player) {
        if (Now() > player.outageEnd + 3 && player.Core().IsConnected() && OneIn(400)) {
            player.outageEnd = Now() + Share();
            Tell(0, "player {0} is cut off until {1}", player.name, player.outageEnd);
        }
        // Set again in each round, so that the end of an outage brings back the player's usual
        // loss.
        player.client.network->Lose(Now() < player.outageEnd ? 1 : player.loss, player.delay);
    }

    // Events of the players.

    void Listen(Player& player) {
        ClientCore& core = player.Core();
        // The values are read only if the story is written, since this runs for each update of
        // each player.
        const auto heard = [this, &player](Entity entity, IncomingEntityUpdate& update) {
            Tell(player.client.NumberOf(entity), "player {0} hears {1} and has{2}", player.name, update.Meta,
                 story_.write ? Describe(player.Read(entity)) : "");
        };
        player.subscriptions.Listen(core.OnEntityUpdated, heard);
        player.subscriptions.Listen(core.OnEntityCreated,
                                    [this, &player, heard](Entity entity, IncomingEntityUpdate& update) {
                                        heard(entity, update);
                                        DropLateCommands(player, player.client.NumberOf(entity));
                                        // Entities that it refers to may follow in this packet, so its values are not
                                        // checked yet.
                                        if (update.Meta.HasStateAuthority && player.client.NumberOf(entity) > 0)
                                            Hold(player, entity);
                                    });
        player.subscriptions.Listen(core.OnAuthorityChange, [this, &player](const AuthorityChange& change) {
            Tell(player.client.NumberOf(change.EntityID), "player {0} has authority {1}", player.name,
                 change.NewAuthorityType);
            Fact& fact = FactOf(player, change.EntityID);
            // If the player already counts as the owner, as after creating the entity, there is
            // nothing to take over or compare.
            if (ControlsState(change.NewAuthorityType) && fact.owner != &player)
                return TakeOver(player, change.EntityID);
            // Clears the owner only if it is this player. One who merely loses input authority
            // must not wipe out another's claim on the state.
            if (!ControlsState(change.NewAuthorityType) && fact.owner == &player) fact.owner = nullptr;
        });
        player.subscriptions.Listen(core.OnAuthorityRequested, [this, &player](const AuthorityRequest& request) {
            if (isQuiet_) return;
            // Changing the entity just before answering tests whether the last change still
            // arrives along with the transfer.
            if (OneIn(2)) Change(player, request.EntityID);
            if (OneIn(4)) {
                player.Core().SendAuthorityTransfer(request.EntityID, request.RequesterID, false,
                                                    request.AuthorityType);
            } else {
                Give(player, request.EntityID, request.RequesterID, request.AuthorityType);
            }
        });
        player.subscriptions.Listen(core.OnCommand,
                                    [this, &player](const CommandRecord& command, MessageTarget, Entity) {
                                        if (&command.Type() == commandName.type) return Hear(player, command);
                                        // The first command that is not one of the test's own
                                        // marks the player as synced. Until then no command counts
                                        // as due to them.
                                        player.isSynced = true;
                                    });
        player.subscriptions.Listen(core.OnDisconnected, [this, &player](ConnectionCloseReason reason) {
            if (!player.hasLeft) Fail("player {0} is disconnected: {1}", player.name, reason);
        });
    }

    Fact& FactOf(const Player& player, Entity entity) { return facts_[player.client.NumberOf(entity)]; }

    // Two present holders at once are a fault, while an owner who has left is replaced silently.
    // The old owner must therefore hear of the loss before the new one hears of the gain.
    void Hold(Player& player, Entity entity) {
        const int32_t name = player.client.NumberOf(entity);
        Fact& fact = facts_[name];
        if (fact.owner && !fact.owner->hasLeft)
            Fail("entity {0} is held by the players {1} and {2} at once", name, fact.owner->name, player.name);
        fact.owner = &player;
        fact.parties.insert(&player);
    }

    // The comparison comes first: the new owner must already have the last owner's values, and
    // Change would replace both the values and the fact.
    void TakeOver(Player& player, Entity entity) {
        CheckValues(player.client.NumberOf(entity), player, player.Read(entity));
        Hold(player, entity);
        if (isQuiet_) return;
        if (OneIn(2)) Change(player, entity);
        if (OneIn(5)) GiveToAnybody(player, entity);
    }

    void Hear(Player& player, const CommandRecord& record) {
        const size_t index = *ParseInteger<size_t>(record.Get(commandName));
        SentCommand& command = commands_[index];
        Tell(command.entity, "player {0} hears command {1}", player.name, index);
        if (!command.reached.insert(&player).second) Fail("player {0} hears command {1} twice", player.name, index);
        if (command.isOrdered && std::exchange(player.lastOrdered[command.sender->name], index) > index)
            Fail("player {0} hears command {1} out of order", player.name, index);
        // Sent with entity 12, an unordered command may name 12 here, or nothing if 12 may be
        // destroyed or hidden, but not entity 13. The argument of an ordered command is not
        // compared.
        const int32_t heard = player.client.NumberOf(record.Get(argument));
        if (!command.isOrdered && heard != command.argument && !(heard == -1 && MayReadAsNone(command.argument)))
            Fail("command {0} names entity {1} for player {2}, but was sent with {3}", index, heard, player.name,
                 command.argument);
    }

    /// The server drops a command if its entities reach a client too late, as over a very bad network.
    void DropLateCommands(Player& player, int32_t created) {
        constexpr std::chrono::duration<double> patience = ExpirableMessage::TimeToLive;
        // Either of the two entities can hold a command back, so both are compared with the one
        // that was just created.
        for (SentCommand& command : commands_)
            if ((command.entity == created || command.argument == created) && Now() > command.sentAt + patience.count())
                command.due.erase(&player);
    }

    // Actions of the players.

    void Act(Player& player) {
        if (player.isShortSighted && OneIn(8)) return LookElsewhere(player);
        const Entity own = Pick(player, true), any = Pick(player, false);
        // A case whose condition fails falls through to a later one. A 40 adopts an orphan; if the
        // entity is none, it passes on input authority if the player has that, and otherwise
        // changes an entity of their own. Changes are therefore more frequent than the range from
        // 50 to 79 suggests.
        const size_t dice = Below(100);
        if (!any.IsValid() || dice < 10) {
            Create(player);
        } else if (dice < 25) {
            Command(player, any);
        } else if (dice < 33) {
            Tell(player.client.NumberOf(any), "player {0} asks for it", player.name);
            player.Core().SendAuthorityRequest(any, AnyAuthority());
        } else if (dice < 45 && player.client.entities[any].isOrphan) {
            Tell(player.client.NumberOf(any), "player {0} wants to adopt it", player.name);
            // Noted before the answer is known, because the adoption may succeed just as the
            // player leaves.
            FactOf(player, any).parties.insert(&player);
            player.Core().SendAdoptOrphanRequest(any);
        } else if (dice < 50 && player.Core().HasAuthorityOverEntity(any, AuthorityType::Input)) {
            Give(player, any, players_[Below(players_.size())].Core().ClientID(), AuthorityType::Input);
        } else if (!own.IsValid()) {
            return;
        } else if (dice < 80) {
            Change(player, own);
        } else if (dice < 88) {
            GiveToAnybody(player, own);
        } else if (dice < 97) {
            Destroy(player, own);
        } else {
            ReferToAFlash(player, own);
        }
    }

    /// Moves many entities, so that the changes do not fit into the regular packets.
    void Crowd(Player& player) {
        if (OneIn(10)) Create(player);
        // The same entity may be picked several times. With five players this makes up to 50 moves
        // per round.
        for (int i = 0; i < 10; ++i) {
            const Entity own = Pick(player, true);
            if (!own.IsValid() || !player.Core().CanSendUpdates(own)) continue;
            player.client.Update(own, Component(position, {static_cast<float>(AnyValue()), 0, 0}));
            Note(player, own, "moves");
        }
    }

    void LookElsewhere(Player& player) {
        ComponentRecord area = Component(center, {static_cast<float>(AnyValue()), 0, 0});
        // Around a center of 400 the area reaches from 150 to 650, while positions lie between 0
        // and 999. A part of the world is thus out of sight.
        area.Set(radius, 250, 1);
        if (player.query.IsValid()) return player.client.Update(player.query, std::move(area));
        player.query = player.client.Create(std::move(area));
    }

    /// Returns a random entity that the player knows, or that they own, or the invalid entity if there is none.
    Entity Pick(const Player& player, bool isHeld) {
        std::vector<Entity> candidates;
        // Only entities with a number belong to the game. This leaves out others that the client
        // knows, such as its query.
        for (const auto& [entity, known] : player.client.entities)
            if (known.components.Find(number.type->id) &&
                (!isHeld || player.Core().HasAuthorityOverEntity(entity, AuthorityType::State)))
                candidates.push_back(entity);
        return candidates.empty() ? Entity::InvalidRelative : candidates[Below(candidates.size())];
    }

    // Sets parent and offset in one record, so that a new link arrives with its place. The parent
    // may be the invalid entity, and the component then exists all the same.
    ComponentRecord Link(Entity to) {
        ComponentRecord record = Component(parent, to);
        record.Set(offset, {static_cast<float>(AnyValue()), 0, 0}, 1);
        return record;
    }

    Entity Create(Player& player) {
        // Counts on facts_ holding exactly the numbers given so far. An entry under any other
        // number would shift the next name.
        const int32_t name = static_cast<int32_t>(facts_.size()) + 1;
        std::vector<ComponentRecord> records;
        if (OneIn(25)) records = Ballast(AnyValue());
        records.push_back(Component(number, name));
        records.push_back(Component(position, {static_cast<float>(AnyValue()), 0, 0}));
        if (OneIn(3)) records.push_back(Link(Pick(player, false)));
        if (OneIn(3)) records.push_back(Component(target, Pick(player, false)));
        if (OneIn(2)) records.emplace_back(FindComponent("Persistence"));
        const Entity entity = player.client.CreateFrom(std::move(records));
        // Has to come before Note, as it replaces the whole fact and would wipe the values that
        // Note stores.
        facts_[name] = {.owner = &player, .parties = {&player}};
        Note(player, entity, "creates");
        // The entity may be given away before the server has heard of it.
        if (OneIn(8)) GiveToAnybody(player, entity);
        return entity;
    }

    void Change(Player& player, Entity entity) {
        if (!player.Core().CanSendUpdates(entity)) return;
        TestClient& client = player.client;
        const bool hasLink = client.entities[entity].components.Contains(parent.type->id);
        const Vector3 place{static_cast<float>(AnyValue()), 0, 0};
        const uint32_t removable[] = {score.type->id, parent.type->id, target.type->id};
        const size_t dice = Below(100);
        if (dice < 25) {
            client.Update(entity, Component(score, AnyValue()));
        } else if (dice < 45) {
            client.Update(entity, Component(position, place));
        } else if (dice < 60) {
            client.Update(entity, Component(target, Pick(player, false)));
        } else if (dice < 75) {
            // An entity with a link gets only a new parent and keeps its offset. Without one, both
            // fields are set together.
            client.Update(entity, hasLink ? Component(parent, Pick(player, false)) : Link(Pick(player, false)));
        } else if (dice < 85) {
            client.Update(entity, hasLink ? Component(offset, place) : Link(Entity::InvalidRelative));
        } else if (dice < 99) {
            // Picked without regard to whether the entity has the component.
            client.Remove(entity, removable[Below(std::size(removable))]);
        } else {
            for (ComponentRecord& record : Ballast(AnyValue())) client.Update(entity, std::move(record));
        }
        Note(player, entity, "changes");
    }

    // Reads the values back from the client after the change, so the fact is what the owner really
    // has. It must follow each change, or the next owner would be compared with outdated values.
    void Note(Player& player, Entity entity, std::string_view deed) {
        const Values& values = FactOf(player, entity).values = player.Read(entity);
        Tell(player.client.NumberOf(entity), "player {0} {1} it:{2}", player.name, deed, Describe(values));
    }

    void Destroy(Player& player, Entity entity) {
        Tell(player.client.NumberOf(entity), "player {0} destroys it", player.name);
        // The fact is looked up through the client's number for the entity, so it is marked while
        // the client still knows the entity.
        FactOf(player, entity).isDestroyed = true;
        player.client.Destroy(entity);
    }

    /// Refers to an entity that is destroyed before a packet is sent.
    void ReferToAFlash(Player& player, Entity entity) {
        const Entity flash = Create(player);
        if (player.Core().CanSendUpdates(entity)) {
            player.client.Update(entity, Component(target, flash));
            Note(player, entity, "changes");
        }
        if (OneIn(2)) Command(player, flash);
        // Create may have given the flash away already, so the authority is checked first. No step
        // of the world runs between its creation and this.
        if (player.Core().HasAuthorityOverEntity(flash, AuthorityType::State)) Destroy(player, flash);
    }

    /// The recipient may also be the server, the same player or a player who has left.
    void GiveToAnybody(Player& player, Entity entity) {
        const ClientID to = OneIn(4) ? ClientID::Server : players_[Below(players_.size())].Core().ClientID();
        Give(player, entity, to, to == ClientID::Server ? AuthorityType::Full : AnyAuthority());
    }

    void Give(Player& player, Entity entity, ClientID to, AuthorityType type) {
        Tell(player.client.NumberOf(entity), "player {0} gives {1} to client {2}", player.name, type, to);
        // The recipient counts as a party from the moment of the offer, since the entity may be
        // lost with them. The owner in the fact changes later, when the clients hear of their new
        // authority.
        for (Player& other : players_)
            if (other.Core().ClientID() == to) FactOf(player, entity).parties.insert(&other);
        player.Core().SendAuthorityTransfer(entity, to, true, type);
    }

    void Command(Player& player, Entity entity) {
        const Entity named = Pick(player, false);
        SentCommand command{&player, player.client.NumberOf(entity), !OneIn(3), player.client.NumberOf(named), Now()};
        const MessageTarget routing = OneIn(5) ? MessageTarget::AuthorityOnly : MessageTarget::Other;
        // Only players who are sure to know the entities are due. Who holds the authority on
        // arrival is open, so a command to the authority only is due to nobody.
        for (Player* other : Present())
            if (other != &player && other->isSynced && !other->isShortSighted && routing == MessageTarget::Other)
                command.due.insert(other);
        Tell(command.entity, "player {0} sends command {1} to {2}", player.name, commands_.size(), routing);
        // The size is the index that the command gets when it is stored below, so it must be read
        // before that.
        CommandRecord record = Say(ToText(commands_.size()));
        record.Set(argument, named);
        player.Core().SendCommand(std::move(record), routing, entity,
                                  command.isOrdered ? ChannelID::Ordered : ChannelID::Default);
        commands_.push_back(std::move(command));
    }

    // Checks.

    bool MayReadAsNone(int32_t name) {
        // The test for -1 comes first, because looking up facts_[-1] would add an entry.
        return name == -1 || hasQueries_ || facts_[name].isDestroyed || !facts_[name].IsCertain();
    }

    /// Compares an entity with its expected values. A reference may be empty if its entity may be destroyed or hidden.
    /// The server changes an entity in one case only: if its parent was destroyed and its owner changes, it loses the
    /// link and gets its position in the world.
    void CheckValues(int32_t name, const Player& player, Values actual) {
        if (!facts_[name].IsCertain()) return;
        Values made = facts_[name].values;
        // Say 4 was destroyed and the owner made components=5 offset=30 parent=4 x=5. If the new
        // owner has components=4 x=120, the expected values are turned into just that. The
        // position in the world is taken over unchecked.
        if (made.contains("parent") && !actual.contains("parent") && MayReadAsNone(made["parent"])) {
            made.erase("parent");
            made.erase("offset");
            --made["components"];
            made["x"] = actual["x"];
        }
        for (auto& [field, value] : actual) {
            if (!IsReference(field) || !made.contains(field)) continue;
            // Works both ways, as either the reader or the owner may have the empty reference. For
            // -1 and 7 the two count as equal if 7 may read as none, while 6 and 7 still differ.
            // The overload for lists returns copies, so value can be assigned afterwards.
            const auto [none, other] = std::minmax({value, made[field]});
            if (none == -1 && other > 0 && MayReadAsNone(other)) value = made[field];
        }
        if (actual != made)
            Fail("entity {0} is{1} for player {2}, but was made{3}", name, Describe(actual), player.name,
                 Describe(made));
    }

    void CheckEntity(int32_t name, const Player& witness) {
        const Entity seen = witness.client.Find(name);
        const Fact& fact = facts_[name];
        // The two flags are equal in the faulty cases only: seen though destroyed, or neither seen
        // nor destroyed.
        if (fact.IsCertain() && seen.IsValid() == fact.isDestroyed)
            Fail("entity {0} {1}", name, fact.isDestroyed ? "outlives its destroy" : "is lost");
        if (seen.IsValid()) CheckValues(name, witness, witness.Read(seen));

        // The witness has created no entities, so it has all under the room's ids.
        const WorldEntity* truth = world_.server->FindRoom(0)->Find(Entity(seen.Index, seen.Version, Entity::Absolute));
        const auto view = [](const Values& values, AuthorityType authority, bool isOrphan) {
            return Format("{0} with authority {1}{2}", Describe(values), authority, isOrphan ? ", orphaned" : "");
        };
        if (truth && truth->isOrphan && truth->IsLinkBroken()) Fail("the orphan {0} hangs on nothing", name);
        // An orphan or an entity that is gone needs no owner. For others, one present player must
        // have state authority.
        bool hasOwner = !truth || truth->isOrphan;
        // This also runs for uncertain entities. Their last changes may be lost, but the clients
        // must still agree with each other and with the server.
        for (const Player* player : Present()) {
            const Entity entity = player->client.Find(name);
            const AuthorityType authority =
                GetAuthorityType(player->Core().HasAuthorityOverEntity(entity, AuthorityType::State),
                                 player->Core().HasAuthorityOverEntity(entity, AuthorityType::Input));
            const std::string actual =
                entity.IsValid() ? view(player->Read(entity), authority, player->client.entities[entity].isOrphan)
                                 : " gone";
            // The values come from the witness, while authority and orphanhood come from the
            // server's own record.
            const std::string expected =
                truth ? view(witness.Read(seen), truth->AuthorityOf(player->Core().ClientID()), truth->isOrphan)
                      : " gone";
            if (actual != expected)
                Fail("entity {0} is{1} for player {2}, but{3} for the server", name, actual, player->name, expected);
            hasOwner |= ControlsState(authority);
        }
        if (!hasOwner) Fail("entity {0} has no owner", name);
    }

    void CheckCommands(const Player& witness) {
        for (size_t i = 0; i < commands_.size(); ++i) {
            const SentCommand& command = commands_[i];
            // The server drops a command for an entity that was just hidden from the sender.
            if (command.sender->hasLeft || command.sender->isShortSighted ||
                !witness.client.Find(command.entity).IsValid())
                continue;
            for (Player* player : command.due)
                if (!player->hasLeft && !command.reached.contains(player))
                    Fail("command {0} to entity {1} never reaches player {2}", i, command.entity, player->name);
        }
        // One of the witness's entities counts as its own, and the room has one such for each
        // present player. If the witness knows 11 and three players are present, the room must
        // hold 11 - 1 + 3 = 13.
        if (world_.server->FindRoom(0)->EntityCount() != witness.client.entities.Count() - 1 + Present().size())
            Fail("the server keeps entities that no client knows");
    }

    std::mt19937 random_;
    // Only borrowed, so it must outlive this object.
    const Story& story_;
    World world_;
    // Declared after world_, because members are initialized in this order and it reads the
    // world's clock.
    const DateTime start_ = world_.clock->now;
    // A deque keeps its elements in place when it grows at the end, so the pointers and references
    // to players stay valid. Declared after world_, it is destroyed first, while the clients that
    // the players refer to still exist.
    std::deque<Player> players_;
    std::map<int32_t, Fact> facts_;  // by the entities' numbers
    std::vector<SentCommand> commands_;
    std::vector<std::string> faults_;
    float worstLoss_ = 0;
    bool hasQueries_ = false, isQuiet_ = false;
};

}  // namespace

void PlayRandomWorld(uint32_t seed, const Story& story) { RandomWorld(seed, story).Play(); }

}  // namespace tessary::local
