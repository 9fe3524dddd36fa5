#pragma once

#include "foundation/json.h"

/// The table of the player records, as DynamoDB has it: each row holds all records of a world at one moment.
namespace tessary::local {

class Database;

/// Stores a row, and removes older ones: the newest 360 stay, and then the last one of each of 24 hours and of each
/// day.
Json PutItem(Database& database, const Json& request);
/// Finds the newest row of a world.
Json Query(Database& database, const Json& request);

}  // namespace tessary::local
