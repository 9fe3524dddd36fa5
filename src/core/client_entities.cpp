#include "core/client_core.h"
#include "schema/definition.h"

// The client's entities: which exist, who holds authority over them, and what happens to them.
namespace tessary {

AuthorityType ClientCore::AuthorityOver(Entity entity) const {
    const AuthorityType* authority = authorityByEntity_.Find(entity);
    return authority ? *authority : AuthorityType::None;
}

bool ClientCore::SetAuthority(Entity entity, AuthorityType authority) {
    if (AuthorityOver(entity) == authority) return false;
    if (authority == AuthorityType::None) {
        authorityByEntity_.Remove(entity);
    } else {
        authorityByEntity_.Set(entity, authority);
    }
    return true;
}

void ClientCore::ReleaseId(Entity entity) {
    if (entity.IsClientCreated()) entityIds_.ReleaseEntity(entity);
}

Entity ClientCore::CreateEntity(std::span<ComponentRecord> data, bool orphan) {
    const auto self = shared_from_this();
    const auto entity = entityIds_.GetEntity();
    if (!entity) throw Exception("out of entities");
    knownEntities_.Add(*entity);
    authorityByEntity_.Set(*entity, AuthorityType::Full);
    outConnection_.CreateEntity(*entity, data);
    if (orphan) SendAuthorityTransfer(*entity, ClientID::Server, true, AuthorityType::Full);
    return *entity;
}

void ClientCore::UpdateComponents(Entity entity, std::span<ComponentRecord> data) {
    if (ControlsState(AuthorityOver(entity)) && !data.empty()) outConnection_.UpdateEntity(entity, data);
}

void ClientCore::RemoveComponents(Entity entity, std::span<const uint32_t> components) {
    if (ControlsState(AuthorityOver(entity))) outConnection_.RemoveComponents(entity, components);
}

void ClientCore::DestroyEntity(Entity entity) {
    if (entity == Entity::InvalidRelative) throw Exception("Trying to destroy an invalid entity.");
    if (!EntityExists(entity)) return;
    if (!IsDisconnected() && !ControlsState(AuthorityOver(entity)))
        throw Exception("Trying to destroy an entity without state authority.");
    knownEntities_.Remove(entity);
    authorityByEntity_.Remove(entity);
    if (!IsDisconnected()) ReleaseId(entity);
    outConnection_.DestroyEntity(entity);
}

bool ClientCore::CanSendUpdates(Entity entity) const {
    return ControlsState(AuthorityOver(entity)) && !IsEntityInAuthTransfer(entity);
}

void ClientCore::SendCommand(CommandRecord command, MessageTarget target, Entity entity, ChannelID channel) {
    const bool isForThisClient = target == MessageTarget::AuthorityOnly && ControlsState(AuthorityOver(entity));
    if (!EntityExists(entity) || isForThisClient) return;
    command.Entity = entity;
    command.Routing = target;
    command.ChannelID = channel;
    outConnection_.PushCommand(command);
}

void ClientCore::SendInput(const InputData& input) {
    logger_.Error(Error::DefinitionMissingInputImplementation, {{"input", input.GetComponentType()}});
}

void ClientCore::SendAuthorityRequest(Entity entity, AuthorityType type) {
    SendCommand(Definition::CreateAuthorityRequest(entity, ClientID(), type), MessageTarget::AuthorityOnly, entity);
}

void ClientCore::SendAdoptOrphanRequest(Entity entity) {
    SendCommand(Definition::CreateAdoptOrphanCommand(), MessageTarget::AuthorityOnly, entity);
}

bool ClientCore::SendAuthorityTransfer(Entity entity, tessary::ClientID newAuthority, bool authorized,
                                       AuthorityType type) {
    if (type == AuthorityType::None) return false;
    const auto self = shared_from_this();
    const AuthorityType current = AuthorityOver(entity);
    if (authorized) {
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
            logger_.Warning(
                Warning::CoreClientAuthCantOrphanInput,
                {{"entity", entity}, {"currentAuthorityType", current}, {"transferredAuthorityType", type}});
            return false;
        }
        const AuthorityType remaining = Subtract(current, type);
        const uint32_t resetCount = resetCount_;
        const bool hasChanged = SetAuthority(entity, remaining);
        outConnection_.HoldChangesForEntity(entity);
        if (hasChanged) Raise(OnAuthorityChange, "OnAuthorityChange", AuthorityChange{entity, remaining});
        if (resetCount != resetCount_) return false;
    }
    SendCommand(Definition::CreateAuthorityTransfer(entity, newAuthority, authorized, type), MessageTarget::Other,
                entity);
    return true;
}

void ClientCore::HandleSimulationFrame(AbsoluteSimulationFrame frame) {
    networkTime_->SetServerSimulationFrame(frame, Ping());
}

void ClientCore::HandlePacketProcessed(uint32_t octetCount) {
    DebugOnPacketReceived.Raise(static_cast<int32_t>(octetCount));
}

void ClientCore::HandleEntityUpdate(IncomingEntityUpdate& update) {
    const Entity entity = update.Entity();
    const EntityOperation operation = update.Meta.Operation;
    try {
        if (operation == EntityOperation::Create && !EntityExists(entity)) {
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
        logger_.Error(Error::CoreClientEntityUpdateFailed,
                      {{"EntityID", entity}, {"operation", operation}, {"exception", *CurrentException()}});
    }
}

void ClientCore::HandleCreate(Entity entity, IncomingEntityUpdate& update) {
    knownEntities_.Add(entity);
    SetAuthority(entity, update.Meta.Authority());
    outConnection_.Peer().Add(entity, update.Components);
    Raise(OnEntityCreated, "OnEntityCreated", entity, update);
}

void ClientCore::HandleUpdate(Entity entity, IncomingEntityUpdate& update) {
    // The server has what it sends, so a removal of it must be told once this client holds authority.
    outConnection_.Peer().Add(entity, update.Components);
    const AuthorityType authority = update.Meta.Authority();
    const uint32_t resetCount = resetCount_;
    Raise(OnEntityUpdated, "OnEntityUpdated", entity, update);
    // The handler may have destroyed the entity.
    if (resetCount != resetCount_ || !EntityExists(entity) || !SetAuthority(entity, authority)) return;
    Raise(OnAuthorityChange, "OnAuthorityChange", AuthorityChange{entity, authority});
    if (resetCount == resetCount_ && !ControlsState(AuthorityOver(entity))) outConnection_.ForgetChangesOf(entity);
}

void ClientCore::HandleDestroy(Entity entity, DestroyReason reason) {
    if (!EntityExists(entity)) return;
    const uint32_t resetCount = resetCount_;
    Raise(OnEntityDestroyed, "OnEntityDestroyed", entity, reason);
    if (resetCount != resetCount_) return;
    outConnection_.ForgetEntity(entity);
    if (!knownEntities_.Remove(entity)) return;  // a handler has destroyed it already
    authorityByEntity_.Remove(entity);
    ReleaseId(entity);
}

void ClientCore::HandleCommand(CommandRecord& command) {
    const Entity entity = command.Entity;
    const bool controlsState = ControlsState(AuthorityOver(entity));
    if (const auto request = Definition::TryGetAuthorityRequestCommand(command)) {
        if (controlsState)
            Raise(OnAuthorityRequested, "OnAuthorityRequested", {entity, request->requester, request->authorityType});
    } else if (const auto transfer = Definition::TryGetAuthorityTransferCommand(command)) {
        if (!transfer->accepted)
            Raise(OnAuthorityRequestRejected, "OnAuthorityRequestRejected", {entity, transfer->authorityType});
    } else if (const auto sceneIndex = Definition::TryGetSceneIndexChangedCommand(command)) {
        Raise(OnSceneIndexChanged, "OnSceneIndexChanged", {entity, *sceneIndex});
    } else if (command.Routing != MessageTarget::AuthorityOnly || controlsState) {
        Raise(OnCommand, "OnCommand", command, command.Routing, entity);
    } else {
        logger_.Warning(Warning::CoreClientCommandUnownedEntity,
                        {{"target", command.Routing}, {"EntityId", entity}, {"Command", command.GetComponentType()}});
    }
}

}  // namespace tessary
