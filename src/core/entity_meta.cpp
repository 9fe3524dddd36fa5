/*
 * Turns an entity's header into text: a dash if there is no header, the reason for a destroy, and
 * otherwise the orphan state and LOD.
 */
#include "core/entity_meta.h"

#include "foundation/text.h"

namespace tessary {

std::string EntityMeta::ToString() const {
    if (!HasMeta) return "-";
    std::string text = Format("({0}) EntityId: {1}, HasStateAuthority: {2}, HasInputAuthority: {3}", Operation,
                              EntityId, HasStateAuthority, HasInputAuthority);
    if (IsDestroyed()) return text + Format(", DestroyReason: {0}", DestroyReason);
    return text + Format(", IsOrphan: {0}, LOD: {1}", IsOrphan, LOD);
}

}  // namespace tessary
