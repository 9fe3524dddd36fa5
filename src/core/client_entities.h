#pragma once

#include "core/client_core.h"
#include "core/entity_ids.h"
#include "core/incoming/in_connection.h"
#include "core/outgoing/out_connection.h"

namespace tessary {

/// The part of ClientCore that manages entities. It tracks which entities exist and what authority the client has over
/// them, holds the sending and receiving halves of the connection, and raises the client's events. ClientCore owns it.
class ClientEntities final : private IReceivedDataHandler {
public:
    explicit ClientEntities(ClientCore& client);

    InConnection& In() { return in_; }
    OutConnection& Out() { return out_; }

    Entity Create(std::span<ComponentRecord> data);
    void Update(Entity entity, std::span<ComponentRecord> data);
    void RemoveComponents(Entity entity, std::span<const uint32_t> components);
    void Destroy(Entity entity);
    bool Exists(Entity entity) const { return known_.Contains(entity); }
    AuthorityType AuthorityOver(Entity entity) const;

    /// A command that is sent earlier waits for the connection, whose settings decide how it is serialised.
    void SendCommand(CommandRecord command, MessageTarget target, Entity entity, ChannelID channel);
    void OnConnected();
    /// The client's side of an accepted transfer. False when it may not do that, or is disconnected meanwhile.
    bool LetGo(Entity entity, ClientID newAuthority, AuthorityType type);
    void Reset();

private:
    // IReceivedDataHandler
    void HandleSimulationFrame(AbsoluteSimulationFrame frame) override;
    void HandleEntityUpdate(IncomingEntityUpdate& update) override;
    void HandleCommand(CommandRecord& command) override;
    void HandlePacketProcessed(uint32_t octetCount) override;

    void HandleCreate(Entity entity, IncomingEntityUpdate& update);
    void HandleUpdate(Entity entity, IncomingEntityUpdate& update);
    void HandleDestroy(Entity entity, DestroyReason reason);
    /// Returns the former one.
    AuthorityType SetAuthority(Entity entity, AuthorityType authority);
    /// Takes out of the update's flags what this client has given away and the server has not yet heard of.
    void DiscountGivenAuthority(IncomingEntityUpdate& update);
    AuthorityType GivenAway(Entity entity) const;
    void ClearDeadReferences(std::span<ComponentRecord> data) const;
    void Forget(Entity entity);

    ClientCore& client_;
    const Logger& logger_;
    EntityIDGenerator ids_{Entity::ClientInitialIndex, Entity::MaxID, Entity::Relative};
    EntitySet known_;
    EntityMap<AuthorityType> authority_;  // never None
    EntityMap<AuthorityType> givenAway_;  // until a record of the server comes without it
    std::vector<CommandRecord> earlyCommands_;
    InConnection in_;
    OutConnection out_;
    Subscriptions subscriptions_;
    Epoch epoch_;
};

}  // namespace tessary
