#pragma once

#include <deque>
#include <memory>
#include <optional>

#include "core/incoming/in_connection.h"
#include "core/outgoing/out_connection.h"
#include "local/replication/client_connection.h"
#include "local/replication/entity_names.h"
#include "local/replication/world_entity.h"

namespace tessary::local {

class Room;

/// A client in a room: its connection, what it has been told, and what it wants to hear of. It translates between the
/// room's entities and the client's names and origin for them.
class Participant final : private IReceivedDataHandler {
public:
    Participant(Room& room, std::unique_ptr<ClientConnection> connection, std::shared_ptr<IDateTimeProvider> clock,
                const Logger& logger);

    tessary::ClientID ClientID() const { return connection_->ClientID(); }
    ClientConnection& Connection() { return *connection_; }
    Entity ConnectionEntity;  ///< stands for the client in the room

    /// One packet of the client. Whatever is wrong with it ends its connection, nobody else's.
    void HandlePacket(PooledInStream packet);
    void HandlePayloads(std::vector<PooledInStream>& payloads);
    void LoseConnection() { ended_ = ConnectionCloseReason::SocketClosedByPeer; }
    /// Sends what is pending, at most one packet.
    void Update(AbsoluteSimulationFrame frame);
    std::optional<ConnectionCloseReason> Ended() const { return ended_ ? ended_ : connection_->Ended(); }

    // The room tells of its entities.

    bool Sees(Entity entity) const { return visible_.Contains(entity); }
    size_t VisibleCount() const { return visible_.Count(); }
    Entity VisibleAt(size_t position) { return visible_.At(position); }
    /// The client made this entity and sees it from the start.
    void AddOwn(Entity clientId, Entity entity);
    /// False while the client has not yet taken in that the entity left.
    bool Show(const WorldEntity& entity);
    void Update(const WorldEntity& entity, const ComponentChanges& changes);
    /// Its authority or orphan flag changed.
    void UpdateMeta(const WorldEntity& entity);
    void Hide(Entity entity, DestroyReason reason);
    /// The client itself destroyed it.
    void ForgetDestroyed(Entity entity);
    /// The client said this of the entity, so it has these components.
    void RememberComponents(Entity entity, const ComponentChanges& changes);
    /// Refuses an entity that the client has just made.
    void Reject(Entity clientId, DestroyReason reason);
    /// Waits until the client has the command's entity.
    void SendCommand(const CommandRecord& command);
    /// The client has received everything that it sees.
    bool HasReceivedAll() const;

    /// From where the client's positions count.
    const Vector3d& FloatingOrigin() const { return origin_; }

    // What the client wants to hear of, as its own entities say.

    struct Interest {
        bool global = false;
        bool hasArea = false;  ///< without one it hears of everything
        Vector3d center;
        float radius = 0;
        std::string tag;
        friend bool operator==(const Interest&, const Interest&) = default;
    };
    Interest Wants;
    EntitySet QueryEntities;  ///< the client's entities that hold queries
    bool IsLiveQuerySynced = false, IsGlobalQuerySynced = false;

private:
    void HandleSimulationFrame(AbsoluteSimulationFrame) override {}
    void HandleEntityUpdate(IncomingEntityUpdate& update) override;
    void HandleCommand(CommandRecord& command) override;
    void HandlePacketProcessed(uint32_t) override {}

    void Fail(const InOctetStream* payload, const Exception& exception);
    void DescribeEntity(EntityMeta& meta) const;
    ComponentRecord ForClient(const ComponentRecord& record, const WorldEntity& entity);
    void AdoptFloatingOrigin(const Vector3d& origin);
    void SendWaitingCommands();

    Room& room_;
    std::unique_ptr<ClientConnection> connection_;
    Logger logger_;
    EntityNames names_;
    EntitySet known_;    // by the client's ids
    EntitySet visible_;  // by the room's ids
    Vector3d origin_;    // the client's positions count from here
    InConnection in_;
    OutConnection out_;
    std::vector<PooledInStream> payloads_;
    std::vector<ComponentRecord> records_;
    std::deque<CommandRecord> commands_;  // for entities that the client may not have yet
    std::optional<ConnectionCloseReason> ended_;
};

}  // namespace tessary::local
