#pragma once

#include <cstdint>
#include <string>

#include "foundation/net/entity.h"
#include "foundation/net/ids.h"

namespace tessary {

/// The header that a peer sends before an entity's components. The authority flags describe the receiver.
struct EntityMeta {
    Entity EntityId;
    bool HasMeta = false;  ///< false only for a received record without a header
    bool HasStateAuthority = false;
    bool HasInputAuthority = false;
    bool IsOrphan = false;  ///< no peer has authority
    uint32_t LOD = 0;       ///< level of detail at which the entity is sent
    EntityOperation Operation = EntityOperation::Unknown;
    tessary::DestroyReason DestroyReason = DestroyReason::BadReason;  ///< valid only for a destroy

    bool IsAlive() const { return Operation == EntityOperation::Create || Operation == EntityOperation::Update; }
    bool IsDestroyed() const { return Operation == EntityOperation::Destroy; }
    AuthorityType Authority() const { return GetAuthorityType(HasStateAuthority, HasInputAuthority); }
    std::string ToString() const;
};

}  // namespace tessary
