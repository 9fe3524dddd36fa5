#pragma once

#include "foundation/net/entity.h"

namespace tessary {

/// Translates between the ids that a peer uses (relative) and those of whoever knows all peers (absolute).
class IEntityMapper {
public:
    enum class Error : uint8_t { None = 0, EntityNotFound = 1, TooManyEntities = 2 };

    virtual ~IEntityMapper() = default;
    /// On None, mapped holds the id of the other kind.
    virtual Error MapToAbsoluteEntity(Entity relativeEntity, bool createEntityIfNotFound, Entity& mapped) = 0;
    virtual Error MapToRelativeEntity(Entity absoluteEntity, bool createEntityIfNotFound, Entity& mapped) = 0;
};

}  // namespace tessary
