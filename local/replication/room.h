#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "core/entity_ids.h"
#include "local/replication/participant.h"
#include "local/replication/player_rules.h"
#include "local/replication/settings.h"

namespace tessary::local {

/// A world and its clients. It stores the entities, decides which client has authority over each, and forwards the
/// owners' updates and the clients' commands.
class Room {
public:
    Room(const RoomSettings& settings, const Definition& definition, std::shared_ptr<IDateTimeProvider> clock,
         const Logger& logger);

    const RoomSettings& Settings() const { return settings_; }
    const tessary::Definition& Definition() const { return definition_; }
    bool IsFull() const { return static_cast<int32_t>(participants_.size()) >= settings_.maxClients; }
    size_t ClientCount() const { return participants_.size(); }
    size_t EntityCount() const { return entities_.Count(); }
    /// Returns a number that grows with every change of an entity.
    uint64_t ChangeCount() const { return changeCount_; }

    Participant& Join(std::unique_ptr<ClientConnection> connection, tessary::ConnectionType type, bool isHost,
                      uint32_t scene);
    Participant* Find(ClientID client);
    /// Sends to every client that is due, and removes the clients whose connection has ended.
    void Update(AbsoluteSimulationFrame frame);
    void DisconnectAll(ConnectionCloseReason reason);
    /// Whether the room has been empty for as long as its settings allow.
    bool IsAbandoned() const;

    // Participants pass on the messages of their clients with these. Entity ids are the room's.

    /// Creates an empty entity for a client. Returns null if the client has created as many as are still free, or as
    /// many as a player may have.
    WorldEntity* Create(Participant& maker);
    void HandleCreate(Participant& sender, Entity entity, ComponentChanges& components, const Vector3d& origin);
    void HandleUpdate(Participant& sender, Entity entity, ComponentChanges& components, const Vector3d& origin);
    void HandleDestroy(Participant& sender, Entity entity);
    void HandleCommand(Participant& sender, CommandRecord& command);
    const WorldEntity* Find(Entity entity) const;
    /// Returns the entity, then the children of its group at any depth.
    std::vector<Entity> GroupOf(const WorldEntity& root) const;

private:
    using EntityHandle = std::unique_ptr<WorldEntity>;

    void Serve(Participant& participant, AbsoluteSimulationFrame frame);
    WorldEntity* FindEntity(Entity entity);
    WorldEntity* Make(const Participant& maker);
    void RemoveWhatBreaksPlayerRules();
    bool ClaimUniqueId(WorldEntity& entity, const ComponentChanges& components);
    /// Updates the parent of a changed entity, and what its owner sees. Returns the reason if the entity must be
    /// destroyed.
    std::optional<DestroyReason> FollowChanges(Participant& sender, WorldEntity& entity,
                                               const ComponentChanges& components);
    /// Passes on the parts of a change that the other participants cannot find themselves.
    void RelayChanges(const Participant& sender, const WorldEntity& entity, const ComponentChanges& components,
                      bool hasLeftGroup);
    /// Also destroys the children of its group, unless it preserves its children. If a client has sent the destroy, it
    /// must also send those of the children that it owns, because it may have reparented some of them first.
    void Destroy(Entity entity, DestroyReason reason, Participant* sender = nullptr);
    void DestroyAlone(WorldEntity& entity, DestroyReason reason);
    void TakeOutOfGroup(WorldEntity& child);
    /// Removes the parent link. Called if it is broken and the entity has lost or changed its owner.
    void Unlink(WorldEntity& entity);
    void Leave(Participant& participant, ConnectionCloseReason reason);

    void HandleAuthorityRequest(Participant& sender, WorldEntity& entity, AuthorityType type);
    /// Refuses the requests that this answer of the owner concerns, except granted ones. If the owner transfers state
    /// authority, it concerns all, because the owner ignores further requests, even if the server refuses the transfer.
    void RefuseRequests(WorldEntity& entity, const Definition::TransferArguments& answer);
    void HandleAuthorityTransfer(Participant& sender, WorldEntity& entity,
                                 const Definition::TransferArguments& transfer);
    void MoveAuthority(WorldEntity& entity, AuthorityType type, ClientID owner);
    bool MaySend(const Participant& sender, const WorldEntity& target, const CommandRecord& command) const;
    void Relay(const Participant& sender, const WorldEntity& entity, const CommandRecord& command);
    void Send(Participant& receiver, CommandRecord command);

    /// The entity's queries apply to the requesting client until it gives up the entity. No other client may change
    /// what a client sees.
    void AssignQueries(const WorldEntity& entity, ClientID asking);
    void ReadQueries(Participant& participant);
    bool IsWanted(const Participant& participant, const WorldEntity& entity) const;
    /// Updates the selection of entities that the client sees, if it may have changed.
    void UpdateSelection(Participant& participant);
    void SelectAgain();
    /// Shows the entity and all that it refers to, if the client wants it.
    void Reveal(Participant& participant, const WorldEntity& entity);
    void RevealReferences(ClientView& view, const ComponentChanges& changes);
    template <class Visit>
    void VisitReferences(const ComponentChanges& changes, Visit visit);
    void TellOfSync(Participant& participant);

    const RoomSettings settings_;
    const tessary::Definition definition_;
    std::shared_ptr<IDateTimeProvider> clock_;
    Logger logger_;
    PlayerRules playerRules_;
    EntityIDGenerator ids_{1, Entity::ClientInitialIndex - 1, Entity::Absolute};
    EntityMap<EntityHandle> entities_;
    std::unordered_map<std::string, Entity> uniqueIds_;
    std::map<ClientID, std::unique_ptr<Participant>> participants_;
    EntitySet wanted_;                         // scratch
    std::vector<const WorldEntity*> toVisit_;  // scratch
    uint64_t changeCount_ = 0;
    DateTime lastOccupied_;
};

}  // namespace tessary::local
