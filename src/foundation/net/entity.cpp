/*
 * Builds the text form of entity ids and the exception behind their inline kind checks.
 */
#include "foundation/net/entity.h"

#include "foundation/errors.h"

namespace tessary {

std::string Entity::ToString() const { return Version == 0 ? ToText(Index) : Format("{0}({1})", Index, Version); }

// Names this id's own kind as the unexpected one, so AssertSameType(a, b) reports b.
void Entity::FailKind() const {
    throw Exception(Format(
        IsAbsolute ? "expected relative entityID, got absolute {0}" : "expected absolute entityID, got relative {0}",
        Index));
}

}  // namespace tessary
