/*
 * Tracks which entities this client knows and what authority it has over them, and filters traffic
 * in both directions by that. Calls from the game are checked against these maps before they reach
 * the outgoing side; updates and commands from the server change or consult the same maps and
 * become events of the client. Authority that was given away is remembered until the server's
 * updates reflect it, so that an older update cannot hand it back. Since handlers may destroy
 * entities or disconnect, state is checked again after an event where later steps depend on it.
 */
#include "core/client_entities.h"

namespace tessary {

// Runs inside the constructor of ClientCore, so it may use just those members of the client that
// are declared before entities_; its subscriptions_ and epoch_, for example, do not exist yet.
ClientEntities::ClientEntities(ClientCore& client)
    : client_(client),
      logger_(client.logger_),
      in_(client.definition_, known_, *this, client.stats_, client.clock_, logger_),
      out_(
          client.connection_, [](EntityMeta& meta) { meta.HasStateAuthority = true; }, client.stats_, logger_) {
    subscriptions_.Listen(client.connection_.OnDeliveryInfo,
                          [this](const DeliveryInfo& info) { out_.OnDeliveryInfo(info); });
    subscriptions_.Listen(out_.OnPacketSent,
                          [this](const PacketSentDebugInfo& info) { client_.DebugOnPacketSent.Raise(info); });
    subscriptions_.Listen(out_.OnUpdatesAcked, [this](const EntityMap<OutgoingUpdateHandle>& updates) {
        if (!client_.DebugOnEntityAcked.HasHandlers()) return;
        // A handler that disconnects ends this epoch through Reset; the remaining entities then
        // belong to the old connection and are skipped.
        const Epoch::Watch watch(epoch_);
        for (size_t i = 0; i < updates.Count() && !watch.HasEnded(); ++i)
            client_.DebugOnEntityAcked.Raise(updates.At(i).entity);
    });
    subscriptions_.Listen(out_.OnAuthorityTransferred,
                          [this](Entity entity) { client_.OnAuthorityTransferred.Raise(entity); });
}

AuthorityType ClientEntities::AuthorityOver(Entity entity) const {
    const AuthorityType* authority = authority_.Find(entity);
    return authority ? *authority : AuthorityType::None;
}

void ClientEntities::SetAuthority(Entity entity, AuthorityType authority) {
    // None is stored as a missing entry, so AuthorityOver gives None both for an unknown entity
    // and for a known one without authority. To tell them apart, use Exists.
    if (authority == AuthorityType::None)
        authority_.Remove(entity);
    else
        authority_.Set(entity, authority);
}

AuthorityType ClientEntities::GivenAway(Entity entity) const {
    const AuthorityType* given = givenAway_.Find(entity);
    return given ? *given : AuthorityType::None;
}

void ClientEntities::Forget(Entity entity) {
    known_.Remove(entity);
    authority_.Remove(entity);
    givenAway_.Remove(entity);
    // Ids of client-created entities come from ids_ and go back there for reuse, so this must
    // happen once per entity.
    if (entity.IsClientCreated()) ids_.ReleaseEntity(entity);
}

/// Clears references to entities that this client has created and destroyed. The server may never have received them,
/// and would wait for them.
void ClientEntities::ClearDeadReferences(std::span<ComponentRecord> data) const {
    // References to unknown entities that no client created are kept, because the server may have
    // them.
    for (ComponentRecord& record : data)
        if (record.HasRefFields())
            ClearReferences(record, [this](Entity entity) { return entity.IsClientCreated() && !Exists(entity); });
}

Entity ClientEntities::Create(std::span<ComponentRecord> data) {
    const auto entity = ids_.GetEntity();
    if (!entity) throw Exception("out of entities");
    known_.Add(*entity);
    authority_.Set(*entity, AuthorityType::Full);
    ClearDeadReferences(data);
    out_.CreateEntity(*entity, data);
    return *entity;
}

void ClientEntities::Update(Entity entity, std::span<ComponentRecord> data) {
    // Without state authority the update is dropped silently, whereas Destroy throws in that case
    // while the client is connecting or connected.
    if (!ControlsState(AuthorityOver(entity)) || data.empty()) return;
    ClearDeadReferences(data);
    out_.UpdateEntity(entity, data);
}

void ClientEntities::RemoveComponents(Entity entity, std::span<const uint32_t> components) {
    if (ControlsState(AuthorityOver(entity))) out_.RemoveComponents(entity, components);
}

void ClientEntities::Destroy(Entity entity) {
    if (entity == Entity::InvalidRelative) throw Exception("Trying to destroy an invalid entity.");
    if (!Exists(entity)) return;
    // While disconnected, authority does not matter, so the game can still remove an entity that
    // it has given away. The check must precede Forget, which erases the authority.
    if (!client_.IsDisconnected() && !ControlsState(AuthorityOver(entity)))
        throw Exception("Trying to destroy an entity without state authority.");
    Forget(entity);
    out_.DestroyEntity(entity);
}

void ClientEntities::SendCommand(CommandRecord command, MessageTarget target, Entity entity, ChannelID channel) {
    const bool isForThisClient = target == MessageTarget::AuthorityOnly && ControlsState(AuthorityOver(entity));
    if (!Exists(entity) || isForThisClient) return;
    command.Entity = entity;
    command.Routing = target;
    command.ChannelID = channel;
    // The routing fields are already filled in, because OnConnected later has nothing but the
    // stored command. Connect keeps the waiting commands; Reset discards them.
    if (!client_.IsConnected()) return earlyCommands_.push_back(std::move(command));
    out_.PushCommand(command);
}

void ClientEntities::OnConnected() {
    out_.OnConnected();
    for (const CommandRecord& command : std::exchange(earlyCommands_, {})) {
        // The entity may have been destroyed while its command was waiting.
        if (!Exists(command.Entity)) continue;
        try {
            out_.PushCommand(command);
        } catch (...) {
            // The caller of SendCommand has long returned, so the failure is logged and the
            // remaining commands are still passed on. A command sent while connected throws to its
            // caller instead.
            logger_.Warning(Warning::SerializeTooBig, "A command cannot be sent and is dropped.",
                            {{"command", command.GetComponentType()}, {"exception", *CurrentException()}});
        }
    }
}

// Gives up authority locally, before the server confirms it. The refusals come first and change
// nothing, so after false from one of them the client still has what it had.
bool ClientEntities::LetGo(Entity entity, ClientID newAuthority, AuthorityType type) {
    const AuthorityType current = AuthorityOver(entity);
    if (current == AuthorityType::None) {
        logger_.Warning(Warning::CoreClientAuthTransferNoAuthority,
                        {{"entity", entity}, {"transferredAuthorityType", type}, {"newAuthority", newAuthority}});
        return false;
    }
    if (!CanTransfer(current, type)) {
        logger_.Warning(Warning::CoreClientAuthInsufficient, {{"entity", entity},
                                                              {"currentAuthorityType", current},
                                                              {"transferredAuthorityType", type},
                                                              {"newAuthority", newAuthority}});
        return false;
    }
    if (type == AuthorityType::Input && newAuthority == ClientID::Server) {
        logger_.Warning(Warning::CoreClientAuthCantOrphanInput,
                        {{"entity", entity}, {"currentAuthorityType", current}, {"transferredAuthorityType", type}});
        return false;
    }
    const AuthorityType remaining = Subtract(current, type);
    const Epoch::Watch watch(epoch_);
    SetAuthority(entity, remaining);
    // Combines this transfer with earlier ones that are still unanswered. Giving away Input and
    // then State finds Input stored, which differs from State, so the entry becomes Full;
    // repeating the same type leaves it as it is.
    givenAway_.Set(entity,
                   GivenAway(entity) == AuthorityType::None || GivenAway(entity) == type ? type : AuthorityType::Full);
    out_.HoldChangesForEntity(entity);
    if (remaining != current)
        client_.Raise(client_.OnAuthorityChange, "OnAuthorityChange", AuthorityChange{entity, remaining});
    // False if a handler has ended the connection, so that SendAuthorityTransfer sends no command
    // for an entity of the old one.
    return !watch.HasEnded();
}

void ClientEntities::Reset() {
    epoch_.End();
    in_.Clear();
    out_.Reset();
    ids_.Reset();
    authority_.Clear();
    givenAway_.Clear();
    known_.Clear();
    earlyCommands_.clear();
}

void ClientEntities::HandleSimulationFrame(AbsoluteSimulationFrame frame) {
    client_.NetworkTime().SetServerSimulationFrame(frame, client_.Ping());
}

void ClientEntities::HandlePacketProcessed(uint32_t octetCount) {
    client_.DebugOnPacketReceived.Raise(static_cast<int32_t>(octetCount));
}

void ClientEntities::HandleEntityUpdate(IncomingEntityUpdate& update) {
    const Entity entity = update.Entity();
    const EntityOperation operation = update.Meta.Operation;
    try {
        // A repeated Create for a known entity is not created again; if it is alive, it is treated
        // as an update.
        if (operation == EntityOperation::Create && !Exists(entity)) {
            HandleCreate(entity, update);
        } else if (update.Meta.IsAlive()) {
            HandleUpdate(entity, update);
        } else if (update.Meta.IsDestroyed()) {
            HandleDestroy(entity, update.Meta.DestroyReason);
        } else {
            logger_.Error(Error::CoreClientEntityUpdateUnknownOperation,
                          {{"EntityID", entity}, {"operation", operation}});
        }
    } catch (...) {
        // Caught here so that one failed update does not reach ProcessPacket, which would
        // disconnect.
        logger_.Error(Error::CoreClientEntityUpdateFailed,
                      {{"EntityID", entity}, {"operation", operation}, {"exception", *CurrentException()}});
    }
}

void ClientEntities::HandleCreate(Entity entity, IncomingEntityUpdate& update) {
    // Entity and authority are registered before the event, so a handler can change or destroy the
    // new entity at once.
    known_.Add(entity);
    SetAuthority(entity, update.Meta.Authority());
    out_.Peer().Add(entity, update.Components);
    client_.Raise(client_.OnEntityCreated, "OnEntityCreated", entity, update);
}

void ClientEntities::DiscountGivenAuthority(IncomingEntityUpdate& update) {
    AuthorityType* given = givenAway_.Find(update.Entity());
    if (!given) return;
    // Whatever UnbrokenAuthority lacks counts as answered. If Full was given away and it returns
    // State, Input is answered and State stays pending, so just the state flag is cleared below.
    // When nothing is pending, the entry goes and later updates count in full.
    const AuthorityType answered = Subtract(AuthorityType::Full, update.UnbrokenAuthority());
    *given = Subtract(*given, answered);
    update.Meta.HasStateAuthority &= !ControlsState(*given);
    update.Meta.HasInputAuthority &= !ControlsInput(*given);
    if (*given == AuthorityType::None) givenAway_.Remove(update.Entity());
}

void ClientEntities::HandleUpdate(Entity entity, IncomingEntityUpdate& update) {
    // The server has the components that it sends, so their removal must be sent once this client has authority.
    out_.Peer().Add(entity, update.Components);
    // Edits the update's authority flags, so it must run before they are read into told and before
    // handlers see the update.
    DiscountGivenAuthority(update);
    const AuthorityType told = update.Meta.Authority();
    const Epoch::Watch watch(epoch_);
    client_.Raise(client_.OnEntityUpdated, "OnEntityUpdated", entity, update);
    // The handler may have destroyed the entity, or given it away.
    if (watch.HasEnded() || !Exists(entity)) return;
    // GivenAway is read again because the handler may have added to it. If the server says Full
    // and the handler gives away Input, this yields State, which LetGo has already stored, so no
    // second OnAuthorityChange is raised.
    const AuthorityType authority = Subtract(told, GivenAway(entity)), before = AuthorityOver(entity);
    if (before == authority) return;
    SetAuthority(entity, authority);
    // Only if authority is taken away: a client that gives it away must still deliver its last changes.
    if (ControlsState(before) && !ControlsState(authority)) out_.ForgetChangesOf(entity);
    client_.Raise(client_.OnAuthorityChange, "OnAuthorityChange", AuthorityChange{entity, authority});
}

void ClientEntities::HandleDestroy(Entity entity, DestroyReason reason) {
    if (!Exists(entity)) return;
    const Epoch::Watch watch(epoch_);
    // Raised while the entity is still registered, so handlers can query its authority.
    client_.Raise(client_.OnEntityDestroyed, "OnEntityDestroyed", entity, reason);
    if (watch.HasEnded()) return;
    // The destruction came from the server, so the outgoing side just forgets the entity, unlike
    // in Destroy, where it has to pass the destruction on.
    out_.ForgetEntity(entity);
    if (Exists(entity)) Forget(entity);  // because a handler may have destroyed it already
}

void ClientEntities::HandleCommand(CommandRecord& command) {
    const Entity entity = command.Entity;
    const bool controlsState = ControlsState(AuthorityOver(entity));
    if (const auto request = Definition::TryGetAuthorityRequestCommand(command)) {
        if (controlsState)
            client_.Raise(client_.OnAuthorityRequested, "OnAuthorityRequested",
                          {entity, request->requester, request->authorityType});
    } else if (const auto transfer = Definition::TryGetAuthorityTransferCommand(command)) {
        // An accepted transfer raises nothing here; the new authority takes effect when
        // HandleUpdate reads it from an entity update.
        if (!transfer->accepted)
            client_.Raise(client_.OnAuthorityRequestRejected, "OnAuthorityRequestRejected",
                          {entity, transfer->authorityType});
    } else if (const auto sceneIndex = Definition::TryGetSceneIndexChangedCommand(command)) {
        client_.Raise(client_.OnSceneIndexChanged, "OnSceneIndexChanged", {entity, *sceneIndex});
    } else if (command.Routing != MessageTarget::AuthorityOnly || controlsState) {
        client_.Raise(client_.OnCommand, "OnCommand", command, command.Routing, entity);
    } else {
        // This can happen if the client gave the entity away while the command was on its way.
        logger_.Warning(Warning::CoreClientCommandUnownedEntity, "Received command for non-owned entity",
                        {{"target", command.Routing}, {"EntityId", entity}, {"Command", command.GetComponentType()}});
    }
}

}  // namespace tessary
