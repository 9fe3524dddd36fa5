#pragma once

#include <functional>

#include "core/entity_map.h"
#include "schema/record/entity_mapper.h"

namespace tessary::local {

/// What one client calls the entities of the room. It keeps its own ids for those that it made; all others it knows by
/// the room's ids.
class EntityNames {
public:
    /// The client's own entity.
    void Add(Entity clientId, Entity roomId) {
        toRoom_.Set(clientId, roomId);
        toClient_.Set(roomId, clientId);
    }
    /// The client may use its id again.
    void Forget(Entity roomId) {
        if (const Entity* clientId = toClient_.Find(roomId)) toRoom_.Remove(*clientId);
        toClient_.Remove(roomId);
    }

    /// The invalid entity for one that the client never made.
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

/// Translates the entities in records. For the client, one that fails the test becomes the invalid entity, because it
/// would wait for that one in vain.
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
