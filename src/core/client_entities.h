#pragma once

#include "core/client_core.h"
#include "core/entity_ids.h"
#include "core/incoming/in_connection.h"
#include "core/outgoing/out_connection.h"

namespace tessary {

/// The part of ClientCore that manages entities. It tracks which entities exist and what authority the client has over
/// them, owns the sending and receiving halves of the connection, and raises the client's events. ClientCore owns it.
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

    /// Sends a command. Commands wait until the client is connected, because the connection's settings determine how
    /// they are serialised.
    void SendCommand(CommandRecord command, MessageTarget target, Entity entity, ChannelID channel);
    void OnConnected();
    /// Gives up the authority that an accepted transfer names. Returns false if the client may not do that, or if a
    /// handler has disconnected it.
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
    void SetAuthority(Entity entity, AuthorityType authority);
    /// Removes authority that this client has given away from the update's flags, until the server has confirmed it.
    void DiscountGivenAuthority(IncomingEntityUpdate& update);
    AuthorityType GivenAway(Entity entity) const;
    void ClearDeadReferences(std::span<ComponentRecord> data) const;
    void Forget(Entity entity);

    ClientCore& client_;
    const Logger& logger_;
    EntityIDGenerator ids_{Entity::ClientInitialIndex, Entity::MaxID, Entity::Relative};
    EntitySet known_;
    EntityMap<AuthorityType> authority_;  // never None
    EntityMap<AuthorityType> givenAway_;  // until an update from the server no longer includes it
    std::vector<CommandRecord> earlyCommands_;
    InConnection in_;
    OutConnection out_;
    Subscriptions subscriptions_;
    Epoch epoch_;
};

}  // namespace tessary
