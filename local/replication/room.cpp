#include "local/replication/room.h"

#include "schema/registry.h"

namespace tessary::local {
namespace {

constexpr auto queryCenter = FindField<Vector3>("WorldPositionQuery", "position");
constexpr auto queryRadius = FindField<float>("WorldPositionQuery", "radius");
constexpr auto queryTag = FindField<std::string_view>("TagQuery", "tag");
constexpr auto connectionId = FindField<uint32_t>("Connection", "id");
constexpr auto connectionType = FindField<int32_t>("Connection", "type");
constexpr auto connectionScene = FindField<uint32_t>("ConnectionScene", "value");

constexpr uint32_t Type(const ComponentType& component) { return component.id; }
constexpr uint32_t global = Type(FindComponent("Global")), persistence = Type(FindComponent("Persistence")),
                   tag = Type(FindComponent("Tag")), uniqueID = Type(FindComponent("UniqueID")),
                   areaQuery = Type(FindComponent("WorldPositionQuery")), tagQuery = Type(FindComponent("TagQuery")),
                   globalQuery = Type(FindComponent("GlobalQuery"));

constexpr size_t maxQueries = 50;  // of a client; each is held against all entities

bool HasQuery(const ComponentChanges& components) {
    return components.Contains(areaQuery) || components.Contains(tagQuery) || components.Contains(globalQuery);
}

/// Commands that only the server says.
bool IsOfTheServer(const CommandRecord& command) {
    const CommandType* types[] = {&FindCommand("QuerySynced"), &FindCommand("PersistenceReady"),
                                  &FindCommand("SceneIndexChanged")};
    return std::ranges::find(types, &command.Type()) != std::end(types);
}

CommandRecord QuerySynced(Entity entity, bool live, bool globalEntities) {
    CommandRecord command(FindCommand("QuerySynced"), entity);
    command.Set(FindArgument<bool>("QuerySynced", "liveQuerySynced"), live);
    command.Set(FindArgument<bool>("QuerySynced", "globalQuerySynced"), globalEntities);
    return command;
}

}  // namespace

Room::Room(const RoomSettings& settings, std::shared_ptr<IDateTimeProvider> clock, const Logger& logger)
    : settings_(settings),
      clock_(std::move(clock)),
      logger_(logger.With<Room>().WithArg("room", settings.Id)),
      lastOccupied_(clock_->UtcNow()) {}

const WorldEntity* Room::Find(Entity entity) const { return const_cast<Room*>(this)->FindEntity(entity); }

WorldEntity* Room::FindEntity(Entity entity) {
    EntityHandle* found = entities_.Find(entity);
    return found ? found->get() : nullptr;
}

Participant* Room::Find(ClientID client) {
    const auto found = participants_.find(client);
    return found == participants_.end() ? nullptr : found->second.get();
}

// Clients come and go.

Participant& Room::Join(std::unique_ptr<ClientConnection> connection, tessary::ConnectionType type, uint32_t scene) {
    const ClientID client = connection->ClientID();
    logger_.Info("client joined", {{"client", client}, {"type", type}, {"from", connection->ToString()}});
    Participant& participant =
        *(participants_[client] = std::make_unique<Participant>(*this, std::move(connection), clock_, logger_));

    if (WorldEntity* entity = Make(client)) {
        entity->IsConnection = true;
        ComponentRecord record(FindComponent("Connection")), place(FindComponent("ConnectionScene"));
        record.Set(connectionId, client.value, 0);
        record.Set(connectionType, static_cast<int32_t>(type), 0);
        place.Set(connectionScene, scene, 0);
        ComponentChanges state;
        state.Update(std::move(record));
        state.Update(std::move(place));
        entity->Apply(state, {}, ClientID::Server, ++changeCount_);
        participant.ConnectionEntity = entity->Id;
        for (const auto& [id, other] : participants_) Reveal(*other, *entity);
    } else {
        participant.Connection().End(ConnectionCloseReason::MaxEntitiesReached);
    }
    return participant;
}

void Room::Leave(Participant& participant, ConnectionCloseReason reason) {
    const ClientID client = participant.ClientID();
    logger_.Info("client left", {{"client", client}, {"reason", reason}});
    participant.Connection().Refuse(reason);
    const std::unique_ptr<Participant> leaving = std::move(participants_[client]);
    participants_.erase(client);
    lastOccupied_ = clock_->UtcNow();

    std::vector<Entity> left;
    for (const auto& [id, entity] : entities_)
        if (entity->AuthorityOf(client) != AuthorityType::None) left.push_back(id);
    for (const Entity id : left) {
        WorldEntity& entity = *FindEntity(id);
        if (entity.StateHolder != client) {
            MoveAuthority(entity, AuthorityType::Input, entity.StateHolder);
        } else if (entity.State().Contains(persistence) && !entity.IsConnection) {
            MoveAuthority(entity, AuthorityType::Full, ClientID::Server);
        } else {
            Destroy(id, DestroyReason::ClientDestroy);
        }
    }
}

void Room::DisconnectAll(ConnectionCloseReason reason) {
    while (!participants_.empty()) Leave(*participants_.begin()->second, reason);
}

bool Room::IsAbandoned() const {
    return settings_.CleanupTimeout && participants_.empty() &&
           clock_->UtcNow() - lastOccupied_ >= *settings_.CleanupTimeout;
}

void Room::Update(AbsoluteSimulationFrame frame) {
    for (auto next = participants_.begin(); next != participants_.end();) {
        Participant& participant = *(next++)->second;
        if (const auto reason = participant.Connection().Ended()) {
            Leave(participant, *reason);
            continue;
        }
        try {
            Serve(participant, frame);
        } catch (...) {
            logger_.Error(Error::ReplicationManagerOutConnectionFailedToSendMessage, "A client cannot be served.",
                          {{"client", participant.ClientID()}, {"exception", *CurrentException()}});
            participant.Connection().End(ConnectionCloseReason::ServerError);
        }
    }
}

void Room::Serve(Participant& participant, AbsoluteSimulationFrame frame) {
    const bool isSlot = participant.Connection().CanSend();
    if (isSlot) {
        participant.StartSlot();
        UpdateSelection(participant);
    }
    participant.Update(frame);
    if (isSlot) TellOfSync(participant);
}

// Entities.

WorldEntity* Room::Create(ClientID holder) {
    return static_cast<int32_t>(entities_.Count()) < settings_.MaxEntities ? Make(holder) : nullptr;
}

WorldEntity* Room::Make(ClientID holder) {
    const auto id = ids_.GetEntity();
    if (!id) return nullptr;
    auto entity = std::make_unique<WorldEntity>();
    entity->Id = *id;
    entity->StateHolder = entity->InputHolder = holder;
    return entities_.Set(*id, std::move(entity)).get();
}

void Room::HandleCreate(Participant& sender, Entity id, ComponentChanges& components, const Vector3d& origin) {
    HandleUpdate(sender, id, components, origin);
    if (const WorldEntity* entity = FindEntity(id))  // else it was a duplicate
        for (const auto& [client, participant] : participants_) Reveal(*participant, *entity);
}

void Room::HandleUpdate(Participant& sender, Entity id, ComponentChanges& components, const Vector3d& origin) {
    WorldEntity* entity = FindEntity(id);
    if (!entity || entity->StateHolder != sender.ClientID()) return;  // it may have lost it without knowing yet
    const uint64_t lastChange = entity->LastChange();
    const bool isUnique = ClaimUniqueId(*entity, components);
    entity->Apply(components, origin, sender.ClientID(), ++changeCount_);
    sender.RememberComponents(*entity, components, lastChange);
    if (!isUnique) return Destroy(id, DestroyReason::DuplicateDestroy);
    if (HasQuery(components)) {
        const EntitySet& queries = sender.interest.Queries;
        if (queries.Count() >= maxQueries && !queries.Contains(id))
            return Destroy(id, DestroyReason::MaxQueriesReached);
        AssignQueries(*entity, sender.ClientID());
    }
    if (components.Contains(tag) || components.Contains(global)) SelectAgain();

    const bool hasReferences = std::ranges::any_of(components.Updates(), &ComponentRecord::HasRefFields);
    if (!hasReferences && components.Destroys().empty()) return;  // the others find the changes by themselves
    for (const auto& [client, participant] : participants_) {
        if (participant.get() == &sender || !participant->Sees(id)) continue;
        RevealReferences(*participant, components);
        participant->RemoveComponents(id, components.Destroys());
    }
}

/// False when another entity has the id that the changes bring.
bool Room::ClaimUniqueId(WorldEntity& entity, const ComponentChanges& components) {
    const ComponentRecord* record = components.Find(uniqueID);
    std::string id(record ? Definition::ExtractTessaryUUID(*record) : entity.UniqueId);
    if (id == entity.UniqueId) return true;
    if (!id.empty() && !uniqueIds_.insert(id).second) return false;
    uniqueIds_.erase(std::exchange(entity.UniqueId, std::move(id)));
    return true;
}

void Room::HandleDestroy(Participant& sender, Entity id) {
    const WorldEntity* entity = FindEntity(id);
    if (!entity || entity->StateHolder != sender.ClientID() || entity->IsConnection) return;
    sender.ForgetDestroyed(id);
    Destroy(id, DestroyReason::ClientDestroy);
}

void Room::Destroy(Entity id, DestroyReason reason) {
    const EntityHandle entity = entities_.Take(id);
    uniqueIds_.erase(entity->UniqueId);
    ids_.ReleaseEntity(id);
    if (HasQuery(entity->State())) AssignQueries(*entity, ClientID::Server);
    for (const auto& [client, participant] : participants_)
        if (participant->Sees(id)) participant->Hide(id, reason);
}

// Authority.

void Room::MoveAuthority(WorldEntity& entity, AuthorityType type, ClientID holder) {
    const ClientID before[] = {entity.StateHolder, entity.InputHolder};
    const bool wasOrphan = entity.IsOrphan;
    entity.SetHolder(type, holder);
    entity.IsOrphan = entity.StateHolder == ClientID::Server;
    if (entity.StateHolder != before[0] && HasQuery(entity.State())) AssignQueries(entity, ClientID::Server);
    for (const auto& [client, participant] : participants_) {
        const bool isConcerned = client == holder || client == before[0] || client == before[1];
        participant->interest.IsStale |= isConcerned;  // whoever holds an entity sees it
        if ((isConcerned || wasOrphan != entity.IsOrphan) && participant->Sees(entity.Id))
            participant->UpdateMeta(entity);
    }
}

void Room::HandleAuthorityTransfer(Participant& sender, WorldEntity& entity, const TransferCommand& transfer) {
    const AuthorityType held = entity.AuthorityOf(sender.ClientID());
    if (!transfer.accepted) {
        Participant* asking = Find(transfer.newAuthority);
        if (asking && ControlsState(held))
            Send(*asking,
                 Definition::CreateAuthorityTransfer(entity.Id, transfer.newAuthority, false, transfer.authorityType));
        return;
    }
    const bool isGone = transfer.newAuthority != ClientID::Server && !Find(transfer.newAuthority);
    if (isGone || entity.IsConnection || !CanTransfer(held, transfer.authorityType)) {
        sender.WarnThrottled(Warning::EntityManagerAuthorityTransferFailed, "An authority transfer is refused.",
                             {{"entity", entity.Id}, {"newAuthority", transfer.newAuthority}});
        sender.UpdateMeta(entity);  // it has let go already and must learn that it still holds the entity
        return;
    }
    MoveAuthority(entity, transfer.authorityType, transfer.newAuthority);
}

// Commands.

bool Room::MaySend(const Participant& sender, const CommandRecord& command) {
    if (IsOfTheServer(command)) return false;
    if (!command.Type().traits.senderOwnsFirstEntity) return true;
    std::optional<Entity> first;
    command.VisitEntityRefs([&](Entity entity) {
        if (!first) first = entity;
    });
    const WorldEntity* entity = first ? FindEntity(*first) : nullptr;
    return entity && entity->StateHolder == sender.ClientID();
}

void Room::HandleCommand(Participant& sender, CommandRecord& command) {
    WorldEntity* entity = FindEntity(command.Entity);
    if (!entity || !sender.Sees(entity->Id)) return;
    if (!MaySend(sender, command)) {
        sender.WarnThrottled(Warning::ReplicationManagerInPacketReaderInvalidRouting,
                             "The client may not send this command. It is dropped.",
                             {{"command", command.GetComponentType()}});
        return;
    }
    if (const auto request = Definition::TryGetAuthorityRequestCommand(command)) {
        Participant* holder = Find(entity->StateHolder);
        if (holder && holder != &sender)
            Send(*holder, Definition::CreateAuthorityRequest(entity->Id, sender.ClientID(), request->authorityType));
    } else if (const auto transfer = Definition::TryGetAuthorityTransferCommand(command)) {
        HandleAuthorityTransfer(sender, *entity, *transfer);
    } else if (&command.Type() == &FindCommand("AdoptOrphan")) {
        if (entity->IsOrphan) MoveAuthority(*entity, AuthorityType::Full, sender.ClientID());
    } else {
        Relay(sender, *entity, command);
    }
}

void Room::Relay(const Participant& sender, const WorldEntity& entity, const CommandRecord& command) {
    for (const auto& [client, participant] : participants_) {
        if (participant.get() == &sender || !participant->Sees(entity.Id)) continue;
        if (command.Routing != MessageTarget::AuthorityOnly || client == entity.StateHolder)
            Send(*participant, command);
    }
}

void Room::Send(Participant& receiver, const CommandRecord& command) {
    if (receiver.SendCommand(command)) return;
    const ClientID loudest = receiver.DropLoudestSender();
    if (Participant* sender = Find(loudest)) sender->Connection().End(ConnectionCloseReason::ReceiveFrequencyExceeded);
    receiver.SendCommand(command);
}

// Who sees what.

void Room::AssignQueries(const WorldEntity& entity, ClientID asking) {
    for (const auto& [client, participant] : participants_) {
        Participant::Interest& wants = participant->interest;
        const bool isOwn = client == asking && HasQuery(entity.State());
        if (!(isOwn ? wants.Queries.Add(entity.Id) : wants.Queries.Remove(entity.Id)) && !isOwn) continue;
        ReadQueries(*participant);
    }
}

void Room::ReadQueries(Participant& participant) {
    Participant::Interest& wants = participant.interest;
    bool hasArea = false, isUnlimited = false;
    const bool wasGlobal = std::exchange(wants.IsGlobal, false);
    for (size_t i = 0; i < wants.Queries.Count(); ++i) {
        const ComponentChanges& query = Find(wants.Queries.At(i))->State();
        wants.IsGlobal |= query.Contains(globalQuery);
        const ComponentRecord* area = query.Find(areaQuery);
        hasArea |= area != nullptr;
        isUnlimited |= area && !(area->Get(queryRadius) > 0);
    }
    wants.HasArea = hasArea && !isUnlimited;
    wants.IsStale = true;
    if (wants.IsGlobal != wasGlobal) participant.EndSync();  // there is more to wait for
}

bool Room::IsWanted(const Participant& participant, const WorldEntity& entity) const {
    const Participant::Interest& wants = participant.interest;
    if (entity.AuthorityOf(participant.ClientID()) != AuthorityType::None) return true;
    if (entity.IsConnection || entity.State().Contains(global)) return wants.IsGlobal;
    if (!wants.HasArea) return true;
    const ComponentRecord* tagged = entity.State().Find(tag);
    for (size_t i = 0; i < wants.Queries.Count(); ++i) {
        const ComponentChanges& query = Find(wants.Queries.At(i))->State();
        if (const ComponentRecord* area = query.Find(areaQuery)) {
            const Vector3 center = area->Get(queryCenter);
            const double radius = area->Get(queryRadius);
            const Vector3d way =
                entity.Position - participant.FloatingOrigin() - Vector3d(center.x, center.y, center.z);
            if (way.x * way.x + way.y * way.y + way.z * way.z <= radius * radius) return true;
        }
        const ComponentRecord* wanted = query.Find(tagQuery);
        if (wanted && tagged && wanted->Get(queryTag) == Definition::ExtractTessaryTag(*tagged)) return true;
    }
    return false;
}

void Room::SelectAgain() {
    for (const auto& [client, participant] : participants_) participant->interest.IsStale = true;
}

void Room::UpdateSelection(Participant& participant) {
    if (!participant.interest.HasArea && !participant.interest.IsStale) return;
    participant.interest.IsStale = false;

    // What a wanted entity refers to is wanted too, because the client holds it back until it has that.
    wanted_.Clear();
    toVisit_.clear();
    const auto want = [&](const WorldEntity& entity) {
        if (wanted_.Add(entity.Id)) toVisit_.push_back(&entity);
    };
    for (const auto& [id, entity] : entities_)
        if (IsWanted(participant, *entity)) want(*entity);
    while (!toVisit_.empty()) {
        const WorldEntity& entity = *toVisit_.back();
        toVisit_.pop_back();
        VisitReferences(entity.State(), want);
    }
    for (size_t i = participant.VisibleCount(); i-- > 0;)
        if (const Entity id = participant.VisibleAt(i); !wanted_.Contains(id))
            participant.Hide(id, DestroyReason::QueryMoved);
    for (size_t i = 0; i < wanted_.Count(); ++i)
        if (const Entity id = wanted_.At(i); !participant.Sees(id)) Show(participant, *FindEntity(id));
}

void Room::Show(Participant& participant, const WorldEntity& entity) {
    if (!participant.Show(entity)) participant.interest.IsStale = true;  // later, then
}

template <class Visit>
void Room::VisitReferences(const ComponentChanges& changes, Visit visit) {
    for (const ComponentRecord& record : changes.Updates())
        record.VisitEntityRefs([&](Entity id) {
            if (const WorldEntity* entity = FindEntity(id)) visit(*entity);
        });
}

void Room::Reveal(Participant& participant, const WorldEntity& entity) {
    if (participant.Sees(entity.Id) || !IsWanted(participant, entity)) return;
    Show(participant, entity);
    RevealReferences(participant, entity.State());
}

void Room::RevealReferences(Participant& participant, const ComponentChanges& changes) {
    toVisit_.clear();
    const auto visit = [&](const WorldEntity& reference) {
        if (!participant.Sees(reference.Id)) toVisit_.push_back(&reference);
    };
    VisitReferences(changes, visit);
    while (!toVisit_.empty()) {
        const WorldEntity& entity = *toVisit_.back();
        toVisit_.pop_back();
        if (participant.Sees(entity.Id)) continue;
        Show(participant, entity);
        if (participant.Sees(entity.Id)) VisitReferences(entity.State(), visit);
    }
}

void Room::TellOfSync(Participant& participant) {
    const bool isGlobalNews = participant.interest.IsGlobal && !participant.IsGlobalQuerySynced;
    if ((participant.IsLiveQuerySynced && !isGlobalNews) || participant.interest.IsStale) return;
    participant.StartSync();
    if (!participant.IsSynced()) return;
    Send(participant, QuerySynced(participant.ConnectionEntity, !participant.IsLiveQuerySynced, isGlobalNews));
    participant.IsLiveQuerySynced = true;
    participant.IsGlobalQuerySynced = participant.interest.IsGlobal;
    participant.EndSync();
}

}  // namespace tessary::local
