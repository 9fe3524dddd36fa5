/*
 * Checks the schema while compiling and adds nothing at run time: the tables must be sorted by
 * name, and the record types must match the stored fingerprint.
 */
#include "game_schema/definition.h"

#include "schema/fingerprint.h"

namespace tessary::game_schema {

// Leaves out laterCommands, whose ids follow the table order.
static_assert(std::ranges::is_sorted(components, {}, &ComponentType::name) &&
                  std::ranges::is_sorted(sortedCommands, {}, &CommandType::name),
              "the game's type ids follow the order of the names");
static_assert(
    FingerprintOf(definition) == schemaFingerprint,
    "the record types have changed: choose a new schemaId, and set schemaFingerprint to the number on the left");

}  // namespace tessary::game_schema
