#pragma once

#include <functional>

#include "core/entity_map.h"
#include "schema/record/entity_mapper.h"

namespace tessary::local {

/// Maps the room's entity ids to the ids that one client uses. The client keeps its own ids for the entities that it
/// created, and uses the room's ids for all others.
class EntityNames {
public:
    /// Adds an entity that the client has created.
    void Add(Entity clientId, Entity roomId) {
        toRoom_.Set(clientId, roomId);
        toClient_.Set(roomId, clientId);
    }
    /// Removes an entity. The client may then use its id again.
    void Forget(Entity roomId) {
        if (const Entity* clientId = toClient_.Find(roomId)) toRoom_.Remove(*clientId);
        toClient_.Remove(roomId);
    }

    /// Returns the invalid entity if the client has not created an entity with this id.
    Entity ToRoom(Entity clientId) const {
        if (!clientId.IsClientCreated()) return {clientId.Index, clientId.Version, Entity::Absolute};
        const Entity* roomId = toRoom_.Find(clientId);
        return roomId ? *roomId : Entity::InvalidAbsolute;
    }
    Entity ToClient(Entity roomId) const {
        const Entity* clientId = toClient_.Find(roomId);
        return clientId ? *clientId : Entity(roomId.Index, roomId.Version, Entity::Relative);
    }

private:
    EntityMap<Entity> toRoom_, toClient_;
};

/// Translates the entity ids in records. In a record for the client, an entity that fails the test becomes the invalid
/// entity, because the client would otherwise wait for it in vain.
class RecordTranslator final : public IEntityMapper {
public:
    RecordTranslator(const EntityNames& names, std::function<bool(Entity)> canKnow)
        : names_(names), canKnow_(std::move(canKnow)) {}

    Error MapToAbsoluteEntity(Entity clientId, bool, Entity& mapped) override {
        mapped = names_.ToRoom(clientId);
        return Error::None;
    }
    Error MapToRelativeEntity(Entity roomId, bool, Entity& mapped) override {
        mapped = canKnow_(roomId) ? names_.ToClient(roomId) : Entity::InvalidRelative;
        return Error::None;
    }

private:
    const EntityNames& names_;
    std::function<bool(Entity)> canKnow_;
};

}  // namespace tessary::local
