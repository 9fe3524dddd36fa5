#pragma once

#include "foundation/net/entity.h"

namespace tessary {

/// Translates between the relative entity ids that one peer uses and the absolute ids of the server, which knows all
/// peers.
class IEntityMapper {
public:
    enum class Error : uint8_t { None = 0, EntityNotFound = 1, TooManyEntities = 2 };

    virtual ~IEntityMapper() = default;
    /// If these return None, `mapped` contains the id of the other kind.
    virtual Error MapToAbsoluteEntity(Entity relativeEntity, bool createEntityIfNotFound, Entity& mapped) = 0;
    virtual Error MapToRelativeEntity(Entity absoluteEntity, bool createEntityIfNotFound, Entity& mapped) = 0;
};

}  // namespace tessary
