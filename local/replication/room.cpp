/*
 * Holds the entities of one room and decides what each client sees, owns and may send. Creations,
 * updates, destroys and commands come in through the `Handle` methods. They check ownership and
 * the player rules, apply the change under a new change number, and push to the views what these
 * do not find themselves. `Update` removes ended clients and serves the others: it selects the
 * entities they want, sends, and reports when they are in sync. The entity table, the unique ids,
 * the parent links, the authority requests and the queries refer to each other, so entities must
 * go through `Destroy` and clients through `Leave`. `wanted_` and `toVisit_` are scratch that the
 * visibility methods share.
 */
#include "local/replication/room.h"

#include <ranges>

#include "schema/registry.h"

namespace tessary::local {
namespace {

constexpr auto queryCenter = FindField<Vector3>("WorldPositionQuery", "position");
constexpr auto queryRadius = FindField<float>("WorldPositionQuery", "radius");
constexpr auto queryTag = FindField<std::string_view>("TagQuery", "tag");
constexpr auto uniqueId = FindField<std::string_view>("UniqueID", "uuid");
constexpr auto connectionId = FindField<uint32_t>("Connection", "id");
constexpr auto connectionType = FindField<int32_t>("Connection", "type");
constexpr auto connectionScene = FindField<uint32_t>("ConnectionScene", "value");

constexpr uint32_t Type(const ComponentType& component) { return component.id; }
constexpr uint32_t global = Type(FindComponent("Global")), persistence = Type(FindComponent("Persistence")),
                   tag = Type(FindComponent("Tag")), areaQuery = Type(FindComponent("WorldPositionQuery")),
                   tagQuery = Type(FindComponent("TagQuery")), globalQuery = Type(FindComponent("GlobalQuery")),
                   parentLink = Type(FindComponent("ConnectedEntity")),
                   preserveChildren = Type(FindComponent("PreserveChildren"));

constexpr int32_t maxEntitiesOfClients = Entity::ClientInitialIndex - 1024;  // the rest are for joining clients
constexpr size_t maxQueries = 50;  // per client, because each is compared with all entities

bool HasQuery(const ComponentChanges& components) {
    return components.Contains(areaQuery) || components.Contains(tagQuery) || components.Contains(globalQuery);
}

/// Whether only the server may send the command.
bool IsOfTheServer(const CommandRecord& command) {
    const CommandType* types[] = {&FindCommand("QuerySynced"), &FindCommand("PersistenceReady"),
                                  &FindCommand("SceneIndexChanged")};
    return std::ranges::find(types, &command.Type()) != std::end(types);
}

/// Returns the first entity argument, or the invalid entity if the command has none.
Entity FirstEntityOf(const CommandRecord& command) {
    // The visit cannot be stopped early, so later entities are skipped here.
    std::optional<Entity> first;
    command.VisitEntityRefs([&](Entity entity) {
        if (!first) first = entity;
    });
    return first.value_or(Entity::InvalidAbsolute);
}

// The sender named here is also the one the command counts against when a receiver's queue is
// full.
CommandRecord SaidBy(const Participant& sender, CommandRecord command, MessageTarget routing) {
    command.Sender = sender.ClientID().value;
    command.Routing = routing;
    return command;
}

CommandRecord QuerySynced(Entity entity, bool live, bool globalEntities) {
    CommandRecord command(FindCommand("QuerySynced"), entity);
    command.Set(FindArgument<bool>("QuerySynced", "liveQuerySynced"), live);
    command.Set(FindArgument<bool>("QuerySynced", "globalQuerySynced"), globalEntities);
    return command;
}

}  // namespace

// The rules keep a view of text in the definition, so they get the member, which must be declared
// before them and outlive them. The parameter `clock` has been moved from by then.
Room::Room(const RoomSettings& settings, const tessary::Definition& definition,
           std::shared_ptr<IDateTimeProvider> clock, const Logger& logger)
    : settings_(settings),
      definition_(definition),
      clock_(std::move(clock)),
      logger_(logger.With<Room>().WithArg("room", settings.id)),
      playerRules_(definition_, clock_),
      lastOccupied_(clock_->UtcNow()) {}

// The lookup changes nothing, so casting away const only spares a second version of it.
const WorldEntity* Room::Find(Entity entity) const { return const_cast<Room*>(this)->FindEntity(entity); }

WorldEntity* Room::FindEntity(Entity entity) {
    EntityHandle* found = entities_.Find(entity);
    return found ? found->get() : nullptr;
}

Participant* Room::Find(ClientID client) {
    const auto found = participants_.find(client);
    return found == participants_.end() ? nullptr : found->second.get();
}

// Joining and leaving.

Participant& Room::Join(std::unique_ptr<ClientConnection> connection, tessary::ConnectionType type, bool isHost,
                        uint32_t scene) {
    const ClientID client = connection->ClientID();
    logger_.Info("client joined", {{"client", client}, {"type", type}, {"from", connection->ToString()}});
    Participant& participant =
        *(participants_[client] = std::make_unique<Participant>(*this, std::move(connection), clock_));
    // Must be set before `Make`, which copies it into the entity.
    participant.isSimulatorOrHost = isHost || type == ConnectionType::Simulator;

    // Uses `Make` and not `Create`, so that the limits and the allowance do not keep a client from
    // getting its connection entity. It does not count in `madeCount` either.
    if (WorldEntity* entity = Make(participant)) {
        entity->isConnection = true;
        ComponentRecord record(FindComponent("Connection")), place(FindComponent("ConnectionScene"));
        record.Set(connectionId, client.value, 0);
        record.Set(connectionType, static_cast<int32_t>(type), 0);
        place.Set(connectionScene, scene, 0);
        ComponentChanges state;
        state.Update(std::move(record));
        state.Update(std::move(place));
        entity->Apply(state, {}, ClientID::Server, ++changeCount_);
        participant.connectionEntity = entity->id;
        // The newcomer sees the entity as its owner, the others only if they have a global query.
        for (const auto& [id, other] : participants_) Reveal(*other, *entity);
    } else {
        // There was no free id. The caller still gets a valid participant, which leaves with the
        // next `Update`.
        participant.Connection().End(ConnectionCloseReason::MaxEntitiesReached);
    }
    return participant;
}

// `participant` is destroyed when this returns, so callers must not use it afterwards.
void Room::Leave(Participant& participant, ConnectionCloseReason reason) {
    const ClientID client = participant.ClientID();
    logger_.Info("client left", {{"client", client}, {"reason", reason}});
    participant.Connection().Refuse(reason);
    // Taken out of the map first, so that the steps below neither find the client nor send it
    // anything. The object itself lives until the end of the method.
    const std::unique_ptr<Participant> leaving = std::move(participants_[client]);
    participants_.erase(client);
    lastOccupied_ = clock_->UtcNow();

    std::vector<Entity> left;
    for (const auto& [id, entity] : entities_) {
        // Other methods look up the client of a request without checking for null. They rely on no
        // request outliving its client.
        std::erase_if(entity->requests, [&](const auto& request) { return request.first == client; });
        if (entity->AuthorityOf(client) != AuthorityType::None) left.push_back(id);
    }
    // The ids were collected first, because destroying changes the table that the loop above
    // walks.
    for (const Entity id : left) {
        if (!Find(id)) continue;  // it was destroyed with its group
        WorldEntity& entity = *FindEntity(id);
        // The client had only the input authority, which goes back to the state owner.
        if (entity.stateOwner != client) {
            MoveAuthority(entity, AuthorityType::Input, entity.stateOwner);
        } else if (entity.State().Contains(persistence) && !entity.isConnection) {
            // A persistent entity stays as an orphan of the server, and the clients that had asked
            // for it are refused. The connection entity goes in any case.
            MoveAuthority(entity, AuthorityType::Full, ClientID::Server);
            RefuseRequests(entity, {ClientID::Server, true, AuthorityType::Full});
        } else {
            Destroy(id, DestroyReason::ClientDestroy);
        }
    }
}

void Room::DisconnectAll(ConnectionCloseReason reason) {
    while (!participants_.empty()) Leave(*participants_.begin()->second, reason);
}

// The time counts from the construction or from the last leave, so a new room has the full timeout
// for its first client. Without a timeout it is kept.
bool Room::IsAbandoned() const {
    return settings_.cleanupTimeout && participants_.empty() &&
           clock_->UtcNow() - lastOccupied_ >= *settings_.cleanupTimeout;
}

void Room::Update(AbsoluteSimulationFrame frame) {
    for (auto next = participants_.begin(); next != participants_.end();) {
        // The iterator moves on before `Leave` erases the entry it stood on.
        Participant& participant = *(next++)->second;
        if (const auto reason = participant.Connection().Ended()) {
            Leave(participant, *reason);
            continue;
        }
        // A failure costs only this client its connection. The loop goes on with the others.
        try {
            Serve(participant, frame);
        } catch (...) {
            logger_.Error(Error::ReplicationManagerOutConnectionFailedToSendMessage, "A client cannot be served.",
                          {{"client", participant.ClientID()}, {"exception", *CurrentException()}});
            participant.Connection().End(ConnectionCloseReason::ServerError);
        }
    }
}

// The selection is costly, so it is made only when a packet can go out. It comes before sending,
// so that the packet follows the newest selection. What `TellOfSync` queues goes out with a later
// packet.
void Room::Serve(Participant& participant, AbsoluteSimulationFrame frame) {
    const bool isSlot = participant.Connection().CanSend();
    if (isSlot) UpdateSelection(participant);
    participant.Update(frame);
    if (isSlot) TellOfSync(participant);
}

// Entities.

WorldEntity* Room::Create(Participant& maker) {
    // A client may have made fewer entities than there are places left, so one alone cannot fill
    // the room. With a limit of 1000 and 700 entities, 300 are free: a client that made 299 may
    // create another, one that made 300 may not. The numbers are signed because connection
    // entities can push the count over the limit.
    const int64_t free =
        std::min(settings_.maxEntities, maxEntitiesOfClients) - static_cast<int64_t>(entities_.Count());
    // The rules are asked last, because asking charges the player. A full room costs nothing.
    if (static_cast<int64_t>(maker.madeCount) >= free || !playerRules_.AdmitEntity(maker)) return nullptr;
    ++maker.madeCount;
    return Make(maker);
}

// Applies no limits and counts nothing. It returns null only when the ids have run out.
WorldEntity* Room::Make(const Participant& maker) {
    const auto id = ids_.GetEntity();
    if (!id) return nullptr;
    auto entity = std::make_unique<WorldEntity>();
    entity->id = *id;
    entity->maker = entity->stateOwner = entity->inputOwner = maker.ClientID();
    entity->isOfSimulatorOrHost = maker.isSimulatorOrHost;
    return entities_.Set(*id, std::move(entity)).get();
}

void Room::HandleCreate(Participant& sender, Entity id, ComponentChanges& components, const Vector3d& origin) {
    // The client may have destroyed its entity with this unique id just before, because destroys are handled last.
    const auto older = uniqueIds_.find(std::string(components.TryGet(uniqueId).value_or("")));
    // Otherwise the new entity would be destroyed as a duplicate of the old one. An empty id finds
    // nothing, because `ClaimUniqueId` does not register it.
    if (older != uniqueIds_.end() && older->second != id && sender.View().KnowsThatItHolds(older->second))
        HandleDestroy(sender, older->second);
    // The entity exists already but has no state. It is revealed only after this, because whether
    // a client wants it depends on its components.
    HandleUpdate(sender, id, components, origin);
    if (const WorldEntity* entity = FindEntity(id))  // null if it was a duplicate
        for (const auto& [client, participant] : participants_) Reveal(*participant, *entity);
}

void Room::HandleUpdate(Participant& sender, Entity id, ComponentChanges& components, const Vector3d& origin) {
    // Comes before the lookup, because it can destroy entities.
    if (playerRules_.BeginWith(sender, components)) RemoveWhatBreaksPlayerRules();
    WorldEntity* entity = FindEntity(id);
    if (!entity || entity->stateOwner != sender.ClientID()) return;  // it may not know yet that it has lost authority
    // Comes before anything else reads the components, so that dropped ones have no effect.
    playerRules_.Filter(sender, *entity, components);
    // These are read now because `Apply` changes them.
    const uint64_t lastChange = entity->LastChange();
    const bool wasFromGroup = entity->IsFromGroup();
    const bool isUnique = ClaimUniqueId(*entity, components);
    entity->Apply(components, origin, sender.ClientID(), ++changeCount_);
    sender.View().RememberComponents(*entity, components, lastChange);
    if (!isUnique) return Destroy(id, DestroyReason::DuplicateDestroy);
    // After a `Destroy` the reference to the entity is dead, so both cases return at once.
    if (const auto reason = FollowChanges(sender, *entity, components)) return Destroy(id, *reason);
    RelayChanges(sender, *entity, components, wasFromGroup && !entity->IsFromGroup());
}

std::optional<DestroyReason> Room::FollowChanges(Participant& sender, WorldEntity& entity,
                                                 const ComponentChanges& components) {
    if (components.Contains(parentLink)) {
        // Null if the entity has no link or the parent is not there.
        entity.SetParent(FindEntity(entity.LinkedEntity()));
        // Its group was destroyed, perhaps before the server received this child.
        if (entity.IsLinkBroken() && entity.IsFromGroup()) return DestroyReason::ClientDestroy;
    }
    // A client sends its scene after loading one, which has destroyed its remote copies.
    if (entity.isConnection && components.TryGet(connectionScene)) sender.View().ShowAllAgain();
    if (HasQuery(components)) {
        const EntitySet& queries = sender.interest.queries;
        // Asked before the entity is added. A client with 50 querying entities can still change
        // those, but a 51st is destroyed.
        if (queries.Count() >= maxQueries && !queries.Contains(entity.id)) return DestroyReason::MaxQueriesReached;
        AssignQueries(entity, sender.ClientID());
    }
    // Tags and the global mark decide whether other clients want the entity. Its position needs no
    // such notice, because clients with areas select again for each packet.
    if (components.Contains(tag) || components.Contains(global)) SelectAgain();
    return std::nullopt;
}

void Room::RelayChanges(const Participant& sender, const WorldEntity& entity, const ComponentChanges& components,
                        bool hasLeftGroup) {
    const bool hasReferences = std::ranges::any_of(components.Updates(), &ComponentRecord::HasRefFields);
    // Three things must be pushed: references, which the receivers need to see as well, removed
    // components, and leaving a group.
    if (!hasReferences && !hasLeftGroup && components.Destroys().empty())
        return;  // the other participants find the changes themselves
    VisitReferences(components, [](WorldEntity& reference) { reference.isReferenced = true; });
    for (const auto& [client, participant] : participants_) {
        ClientView& view = participant->View();
        if (!view.Sees(entity.id)) continue;
        // This comes before the sender is skipped, because it may refer to entities that it does
        // not see yet.
        RevealReferences(view, components);
        if (participant.get() == &sender) continue;
        view.RemoveComponents(entity.id, components.Destroys());
        if (hasLeftGroup) view.TellAll(entity);
    }
}

// Keeps the first entities of each player in table order. If all ten of a player's entities are
// otherwise allowed, those counted 0 to 7 stay and the last two go. Connection entities take no
// place in the count.
void Room::RemoveWhatBreaksPlayerRules() {
    std::map<ClientID, size_t> keptByMaker;
    std::vector<Entity> refused;
    for (const auto& [id, entity] : entities_) {
        size_t& kept = keptByMaker[entity->maker];
        if (playerRules_.Tolerates(*entity, kept)) {
            kept += !entity->isConnection;
        } else if (entity->isConnection) {
            // The entity is destroyed only with its client.
            Find(entity->maker)->Connection().End(ConnectionCloseReason::InvalidData);
        } else {
            // Only noted here, because destroying would change the table during the walk.
            refused.push_back(id);
        }
    }
    for (const Entity id : refused)
        if (Find(id)) Destroy(id, DestroyReason::ClientDestroy);  // null if it was destroyed with its group
}

/// Applies a change of the unique id. Returns false if another entity already has the new one.
bool Room::ClaimUniqueId(WorldEntity& entity, const ComponentChanges& components) {
    // Without a new value this is the present id, and nothing changes.
    std::string id(components.TryGet(uniqueId).value_or(entity.uniqueId));
    if (id == entity.uniqueId) return true;
    // On a conflict the entity keeps its old id, so destroying it later does not remove the
    // other's entry. Empty ids are not registered, and many entities may have one.
    if (!id.empty() && !uniqueIds_.try_emplace(id, entity.id).second) return false;
    // Stores the new id and frees the old one. An entity that goes from "a" to "b" leaves "a" for
    // others.
    uniqueIds_.erase(std::exchange(entity.uniqueId, std::move(id)));
    return true;
}

void Room::HandleDestroy(Participant& sender, Entity id) {
    const WorldEntity* entity = FindEntity(id);
    // A client cannot destroy its connection entity, which lasts as long as the client is in the
    // room.
    if (!entity || entity->stateOwner != sender.ClientID() || entity->isConnection) return;
    Destroy(id, DestroyReason::ClientDestroy, &sender);
}

// Lists the root first and then its descendants, level by level. It uses an index because the
// vector grows during the loop. An entity has one parent, so a loop of links reached from the root
// must lead back to the root, and comparing with it is enough to stop.
std::vector<Entity> Room::GroupOf(const WorldEntity& root) const {
    std::vector<Entity> group{root.id};
    for (size_t next = 0; next < group.size(); ++next) {
        const EntitySet& children = Find(group[next])->Children();
        for (size_t i = 0; i < children.Count(); ++i)
            if (const WorldEntity* child = Find(children.At(i)); child != &root && child->IsFromGroup())
                group.push_back(child->id);
    }
    return group;
}

void Room::Destroy(Entity id, DestroyReason reason, Participant* sender) {
    WorldEntity& root = *FindEntity(id);
    // Both are read before the root goes, which also cuts the links to its children.
    const bool preserves = root.State().Contains(preserveChildren);
    const std::vector<Entity> group = GroupOf(root);
    DestroyAlone(root, reason);
    for (const Entity child : group | std::views::drop(1)) {
        if (preserves) {
            // A child of a preserving parent stays and becomes independent. Otherwise it ends with
            // the group, except one that the sender of the destroy knows it holds. That one is
            // left alone, because the sender can still decide about it with its own messages.
            TakeOutOfGroup(*FindEntity(child));
        } else if (!sender || !sender->View().KnowsThatItHolds(child)) {
            DestroyAlone(*FindEntity(child), DestroyReason::ClientDestroy);
        }
    }
}

/// The server makes this change, because the owner may no longer have an object that could send it.
void Room::TakeOutOfGroup(WorldEntity& child) {
    ComponentChanges changes = child.ChangesToLeaveGroup();
    child.Apply(changes, {}, ClientID::Server, ++changeCount_);
    for (const auto& [client, participant] : participants_) participant->View().TellAll(child);
}

void Room::DestroyAlone(WorldEntity& ending, DestroyReason reason) {
    // `LoseParent` must take the child out of this set, or the loop would not end.
    while (!ending.Children().IsEmpty()) {
        WorldEntity& child = *FindEntity(ending.Children().At(0));
        child.LoseParent();
        // An orphan has no client that could remove the broken link, so the server does it.
        if (child.isOrphan) Unlink(child);
    }
    // Takes the entity out of its parent's children, which are looked up without a check for null.
    ending.SetParent(nullptr);
    const Entity id = ending.id;
    // The handle keeps the entity alive to the end of the method, because the queries below still
    // read it.
    const EntityHandle entity = entities_.Take(id);
    uniqueIds_.erase(entity->uniqueId);
    ids_.ReleaseEntity(id);
    // The maker may have left already. Connection entities were not counted when they were made.
    if (Participant* maker = Find(entity->maker); maker && !entity->isConnection) --maker->madeCount;
    AssignQueries(*entity, ClientID::Server);  // also without a query, because the last change may have removed it
    for (const auto& [client, participant] : participants_)
        if (participant->View().Sees(id)) participant->View().Hide(id, reason);
}

void Room::Unlink(WorldEntity& entity) {
    ComponentChanges changes = entity.ChangesToUnlink();
    entity.Apply(changes, {}, ClientID::Server, ++changeCount_);
    for (const auto& [client, participant] : participants_)
        participant->View().RemoveComponents(entity.id, changes.Destroys());
}

// Authority.

void Room::MoveAuthority(WorldEntity& entity, AuthorityType type, ClientID owner) {
    // Find cannot return null here, because `Leave` removes the requests of its client.
    std::erase_if(entity.requests, [&](const auto& request) {  // the granted ones
        return Contains(Find(request.first)->View().AuthorityOver(entity.id), request.second);
    });
    // Kept because `SetOwner` overwrites them, and the previous owners must be told, too.
    const ClientID before[] = {entity.stateOwner, entity.inputOwner};
    const bool wasOrphan = entity.isOrphan;
    entity.SetOwner(type, owner);
    entity.isOrphan = entity.stateOwner == ClientID::Server;
    if (entity.stateOwner != before[0]) {
        // Naming the server as the asking client takes the entity out of everybody's queries. It
        // counts for the new owner once that client sends a query component.
        if (HasQuery(entity.State())) AssignQueries(entity, ClientID::Server);
        if (entity.IsLinkBroken()) Unlink(entity);
    }
    for (const auto& [client, participant] : participants_) {
        const bool isConcerned = client == owner || client == before[0] || client == before[1];
        // The owner of an entity always sees it, regardless of its queries.
        if (client == owner) Reveal(*participant, entity);
        // Only global entities need this. A client without areas receives the others anyway, and
        // one with areas selects again for each packet.
        participant->interest.isStale |= isConcerned && entity.State().Contains(global);
        if (isConcerned || wasOrphan != entity.isOrphan) participant->View().UpdateMeta(entity);
    }
    // The owner may pass input authority on before the last client was told that it had it.
    RefuseRequests(entity, {before[1], false, AuthorityType::Input});
}

void Room::HandleAuthorityRequest(Participant& sender, WorldEntity& entity, AuthorityType type) {
    // Noted first, because `RefuseRequests` answers only requests that are on record.
    entity.requests.emplace(sender.ClientID(), type);
    Participant* owner = Find(entity.stateOwner);
    // The owner decides, and answers with a transfer. An orphan has nobody to ask, so the request
    // is refused at once.
    if (owner && owner != &sender && playerRules_.MayNegotiateAuthority(sender, *owner)) {
        Send(*owner, SaidBy(sender, Definition::CreateAuthorityRequest(entity.id, sender.ClientID(), type),
                            MessageTarget::AuthorityOnly));
    } else {
        RefuseRequests(entity, {sender.ClientID(), false, type});
    }
}

void Room::RefuseRequests(WorldEntity& entity, const Definition::TransferArguments& answer) {
    // When the state authority moves, the requests to the old owner lapse. Any other answer
    // concerns just the client and the type that it names.
    const bool concernsAll = answer.accepted && ControlsState(answer.authorityType);
    std::erase_if(entity.requests, [&](const auto& request) {
        const auto [client, type] = request;
        const bool isConcerned = concernsAll || request == std::pair(answer.newAuthority, answer.authorityType);
        // A client that now holds what it asked for gets no refusal. If clients 5 and 7 both asked
        // for full authority and 5 gets it, only 7 is refused.
        if (!isConcerned || Contains(entity.AuthorityOf(client), type)) return false;
        Participant& asking = *Find(client);
        // Sent in the name of the asking client, so refusals count against it and not against the
        // owner.
        Send(asking,
             SaidBy(asking, Definition::CreateAuthorityTransfer(entity.id, client, false, type), MessageTarget::All));
        return true;
    });
}

void Room::HandleAuthorityTransfer(Participant& sender, WorldEntity& entity,
                                   const Definition::TransferArguments& transfer) {
    // Read before the move, because the answers below depend on what the sender held when it sent
    // this.
    const AuthorityType held = entity.AuthorityOf(sender.ClientID());
    if (!transfer.accepted) {
        // A transfer that is not accepted is the owner's no to a request. Only the holder of the
        // state may say it.
        if (ControlsState(held)) RefuseRequests(entity, transfer);
        return;
    }
    // Its group was destroyed, and the sender no longer had the authority to destroy this child.
    if (entity.IsFromGroup() && entity.IsLinkBroken()) return Destroy(entity.id, DestroyReason::ClientDestroy);
    // The new owner may have left while the command was on its way. The server is no participant
    // but may take entities, which makes them orphans.
    const bool isGone = transfer.newAuthority != ClientID::Server && !Find(transfer.newAuthority);
    if (isGone || entity.isConnection || !CanTransfer(held, transfer.authorityType) ||
        !playerRules_.MayTransfer(sender, entity, transfer.newAuthority)) {
        sender.Connection().WarnThrottled(Warning::EntityManagerAuthorityTransferFailed,
                                          "An authority transfer is refused.",
                                          {{"entity", entity.id}, {"newAuthority", transfer.newAuthority}});
    } else {
        MoveAuthority(entity, transfer.authorityType, transfer.newAuthority);
    }
    // Also after a refused transfer, so that the clients that asked do not wait for an answer. One
    // that did receive the authority is passed over.
    if (CanTransfer(held, transfer.authorityType)) RefuseRequests(entity, transfer);
    sender.View().AnswerTransfer(entity, transfer.authorityType);
}

// Commands.

bool Room::MaySend(const Participant& sender, const WorldEntity& target, const CommandRecord& command) const {
    const auto holds = [&](Entity id) {
        const WorldEntity* held = Find(id);
        return held && held->stateOwner == sender.ClientID();
    };
    // A command without an entity argument yields the invalid entity, which nobody holds, so it
    // fails the check for the first entity.
    switch (command.Type().sentBy) {
        case SentBy::Anybody:
            return !IsOfTheServer(command);
        case SentBy::OwnerOfFirstEntity:
            return holds(FirstEntityOf(command));
        case SentBy::SimulatorOrHost:
            return sender.isSimulatorOrHost;
        case SentBy::Master:
            // The owner of the trainer may command the companion, too. `HandleCommand` records who
            // that is.
            return sender.isSimulatorOrHost || holds(target.id) || holds(target.trainer);
    }
    return false;
}

void Room::HandleCommand(Participant& sender, CommandRecord& command) {
    // Charged before any check, so commands that are then dropped cost the player as well.
    if (!playerRules_.Charge(sender, command.Type().traits.cost)) return;
    WorldEntity* entity = FindEntity(command.Entity);
    // Dropped without a warning, because the entity may have been destroyed or hidden while the
    // command was on its way.
    if (!entity || !sender.View().Sees(entity->id)) return;
    if (!MaySend(sender, *entity, command) || !playerRules_.MaySend(sender, *entity, command)) {
        sender.Connection().WarnThrottled(Warning::ReplicationManagerInPacketReaderInvalidRouting,
                                          "The client may not send this command. It is dropped.",
                                          {{"command", command.GetComponentType()}});
        return;
    }
    if (const auto request = Definition::TryGetAuthorityRequestCommand(command)) {
        HandleAuthorityRequest(sender, *entity, request->authorityType);
    } else if (const auto transfer = Definition::TryGetAuthorityTransferCommand(command)) {
        HandleAuthorityTransfer(sender, *entity, *transfer);
    } else if (&command.Type() == &FindCommand("AdoptOrphan")) {
        // If two clients want the same orphan, the first command gets it. The second finds an
        // owner and does nothing.
        if (entity->isOrphan) MoveAuthority(*entity, AuthorityType::Full, sender.ClientID());
    } else {
        // The target becomes the trainer of the entity in the first argument. `MaySend` relies on
        // this for later commands.
        if (command.Type().traits.assignsMaster)
            if (WorldEntity* companion = FindEntity(FirstEntityOf(command))) companion->trainer = entity->id;
        Relay(sender, *entity, command);
    }
}

// The sender gets no copy. A command for the authority only goes just to the state owner, and to
// nobody if that is the sender.
void Room::Relay(const Participant& sender, const WorldEntity& entity, const CommandRecord& command) {
    for (const auto& [client, participant] : participants_) {
        if (participant.get() == &sender || !participant->View().Sees(entity.id)) continue;
        if (command.Routing != MessageTarget::AuthorityOnly || client == entity.stateOwner)
            Send(*participant, command.Clone());
    }
}

void Room::Send(Participant& receiver, CommandRecord command) {
    CommandQueue& commands = receiver.View().commands;
    if (commands.IsFull()) {
        // Makes room by dropping the commands of whoever has the most in the queue. The blamed
        // client's connection is only ended here, so `receiver` stays valid even if it is the one.
        const auto [loudest, count] = commands.DropLoudestSender();
        if (Participant* sender = Find(loudest)) PlayerRules::HandleFullQueue(receiver, *sender, count);
    }
    // The receiver may be silent until the timeout, and then still needs the command.
    const TimeSpan timeToLive = settings_.disconnectTimeout + std::chrono::seconds(4);
    commands.Add(std::move(command), clock_->UtcNow() + timeToLive);
}

// Visibility.

void Room::AssignQueries(const WorldEntity& entity, ClientID asking) {
    for (const auto& [client, participant] : participants_) {
        Participant::Interest& interest = participant->interest;
        const bool isOwn = client == asking && HasQuery(entity.State());
        // The asking client is read again even if the entity was listed already, because the query
        // itself may have changed. The others are read again only if something was removed.
        if (!(isOwn ? interest.queries.Add(entity.id) : interest.queries.Remove(entity.id)) && !isOwn) continue;
        ReadQueries(*participant);
    }
}

void Room::ReadQueries(Participant& participant) {
    Participant::Interest& interest = participant.interest;
    const bool wasGlobal = std::exchange(interest.isGlobal, false);
    bool isUnlimited = false;
    size_t tagCount = 0;
    interest.areas.clear();
    for (size_t i = 0; i < interest.queries.Count(); ++i) {
        const ComponentChanges& query = Find(interest.queries.At(i))->State();
        interest.isGlobal |= query.Contains(globalQuery);
        if (const ComponentRecord* area = query.Find(areaQuery)) {
            interest.areas.push_back({Vector3d(area->Get(queryCenter)), area->Get(queryRadius)});
            // Written as a negation so that NaN counts as unlimited, like zero and negative
            // numbers. One such query lifts the limit for the client: radii of 30 and 0 leave no
            // areas, and `IsWanted` then accepts entities from everywhere.
            isUnlimited |= !(area->Get(queryRadius) > 0);
        }
        if (const ComponentRecord* wanted = query.Find(tagQuery)) {
            // Areas move with each step of a player, so the texts keep their memory.
            if (++tagCount > interest.tags.size()) interest.tags.emplace_back();
            interest.tags[tagCount - 1] = wanted->Get(queryTag);
        }
    }
    interest.tags.resize(tagCount);
    if (isUnlimited) interest.areas.clear();
    interest.isStale = true;
    if (interest.isGlobal != wasGlobal) participant.View().EndSync();  // there are more entities to wait for
}

bool Room::IsWanted(const Participant& participant, const WorldEntity& entity) const {
    const Participant::Interest& interest = participant.interest;
    // The order matters. Ownership comes before any query, and connections and global entities
    // depend on the global query alone, whatever the areas say.
    if (entity.AuthorityOf(participant.ClientID()) != AuthorityType::None) return true;
    if (entity.isConnection || entity.isGlobal) return interest.isGlobal;
    if (interest.areas.empty()) return true;
    // Query centres are relative to the client's floating origin. An entity at x = 1030 with the
    // origin at 1000 is at 30. A centre at 25 with radius 5 includes it, because 25 <= 25.
    const Vector3d place = entity.TopPosition() - participant.View().FloatingOrigin();
    for (const auto& [center, radius] : interest.areas) {
        const Vector3d way = place - center;
        if (way.x * way.x + way.y * way.y + way.z * way.z <= radius * radius) return true;
    }
    // Records are far apart in memory, and this is asked about all entities for each packet.
    if (interest.tags.empty()) return false;
    const ComponentRecord* tagged = entity.State().Find(tag);
    return tagged && std::ranges::find(interest.tags, Definition::ExtractTessaryTag(*tagged)) != interest.tags.end();
}

void Room::SelectAgain() {
    for (const auto& [client, participant] : participants_) participant->interest.isStale = true;
}

void Room::UpdateSelection(Participant& participant) {
    // With areas, the result changes whenever something moves, so it is made anew each time.
    // Without them, it changes only when marked stale.
    if (participant.interest.areas.empty() && !participant.interest.isStale) return;
    participant.interest.isStale = false;

    // Entities that a wanted entity refers to are wanted too, because the client holds it back until it has them. So
    // are the children of its group, because their objects are created with its own.
    wanted_.Clear();
    toVisit_.clear();
    const auto want = [&](const WorldEntity& entity) {
        // `Add` is true only the first time, so entities that refer to each other are visited once
        // and the loop below ends.
        if (wanted_.Add(entity.id)) toVisit_.push_back(&entity);
    };
    for (const auto& [id, entity] : entities_)
        if (IsWanted(participant, *entity)) want(*entity);
    while (!toVisit_.empty()) {
        const WorldEntity& entity = *toVisit_.back();
        toVisit_.pop_back();
        VisitReferences(entity.State(), want);
        for (size_t i = 0; i < entity.Children().Count(); ++i)
            if (const WorldEntity& child = *Find(entity.Children().At(i)); child.IsFromGroup()) want(child);
    }
    ClientView& view = participant.View();
    // Goes from the back, so that hiding an entity does not make the walk skip another.
    for (size_t i = view.VisibleCount(); i-- > 0;)
        if (const Entity id = view.VisibleAt(i); !wanted_.Contains(id)) view.Hide(id, DestroyReason::QueryMoved);
    for (size_t i = 0; i < wanted_.Count(); ++i)
        if (const Entity id = wanted_.At(i); !view.Sees(id)) view.Show(*FindEntity(id));
}

template <class Visit>
void Room::VisitReferences(const ComponentChanges& changes, Visit visit) {
    changes.VisitReferences([&](Entity id) {
        // References to entities that no longer exist are passed over.
        if (WorldEntity* entity = FindEntity(id)) visit(*entity);
    });
}

// Shows one entity at once, without waiting for the next full selection. Nothing happens if the
// client sees it already or does not want it.
void Room::Reveal(Participant& participant, const WorldEntity& entity) {
    ClientView& view = participant.View();
    if (view.Sees(entity.id) || !IsWanted(participant, entity)) return;
    view.Show(entity);
    RevealReferences(view, entity.State());
}

void Room::RevealReferences(ClientView& view, const ComponentChanges& changes) {
    // Clears scratch that `UpdateSelection` also uses, so this must not be called from within its
    // loops.
    toVisit_.clear();
    const auto visit = [&](const WorldEntity& reference) { toVisit_.push_back(&reference); };
    VisitReferences(changes, visit);
    while (!toVisit_.empty()) {
        const WorldEntity& entity = *toVisit_.back();
        toVisit_.pop_back();
        // The walk stops at entities that the client sees. As each one is shown before its
        // references are followed, circular references end here.
        if (view.Sees(entity.id)) continue;
        view.Show(entity);
        VisitReferences(entity.State(), visit);
    }
}

void Room::TellOfSync(Participant& participant) {
    const bool isGlobalNews = participant.interest.isGlobal && !participant.isGlobalQuerySynced;
    // A stale selection may still add entities, so the client is told nothing until it has been
    // updated.
    if ((participant.isLiveQuerySynced && !isGlobalNews) || participant.interest.isStale) return;
    ClientView& view = participant.View();
    view.StartSync();
    // Until the view is in sync, this is tried again at each chance to send.
    if (!view.IsSynced()) return;
    // Each flag is set only when it is news. A client that was told of live sync and adds a global
    // query later gets false for live and true for global.
    Send(participant, QuerySynced(participant.connectionEntity, !participant.isLiveQuerySynced, isGlobalNews));
    participant.isLiveQuerySynced = true;
    participant.isGlobalQuerySynced = participant.interest.isGlobal;
    view.EndSync();
}

}  // namespace tessary::local
