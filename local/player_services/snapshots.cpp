/*
 * Answers DynamoDB's PutItem and Query from the SQL table gvl, for the few request forms that it
 * accepts. Both check the table name first and then take their values through Value, so a bad
 * request throws a Refusal before the database is touched. PutItem also thins out the older rows
 * of the world that it writes to.
 */
#include "local/player_services/snapshots.h"

#include <nlohmann/json.hpp>

#include "local/player_services/database.h"
#include "local/player_services/refusal.h"

namespace tessary::local {
namespace {

constexpr size_t maxRowSize = 400 << 10;
constexpr const char* newestRow = "tableName = :id and ts >= :ts";

/// Removes each row that is followed by another one of the same hour or day, beyond those that stay. A date begins with
/// "31-12-2026 23". The time in `ts` would not do: after a clock that was once ahead, it only counts the rows.
constexpr const char* removeOldRows = R"(
    DELETE FROM gvl WHERE tableName = ?1 AND ts IN (
        SELECT ts FROM (
            SELECT ts, date, lag(date) OVER newest AS next, iif(row_number() OVER newest > 360 + 24, 10, 13) AS length
            FROM gvl WHERE tableName = ?1 WINDOW newest AS (ORDER BY ts DESC) ORDER BY ts DESC LIMIT -1 OFFSET 360)
        WHERE substr(date, 1, length) = substr(next, 1, length)))";

Refusal Invalid(std::string message) {
    return {400, "com.amazon.coral.validate#ValidationException", std::move(message)};
}

void CheckTable(const Json& request) {
    if (request.value("TableName", "") != "gvl")
        throw Refusal(400, "com.amazonaws.dynamodb.v20120810#ResourceNotFoundException",
                      "Requested resource not found");
}

/// Returns a value from the format of the table, such as {"S": "a text"}.
std::string Value(const Json& values, const char* name, const char* type) {
    // A missing name, another type and an empty text all end up as an empty value, and are refused
    // alike.
    std::string value = values.value(name, Json::object()).value(type, "");
    if (value.empty() || (*type == 'N' && !ParseInteger<int64_t>(value)))
        throw Invalid(Format("One or more parameter values were invalid: {0}", name));
    return value;
}

}  // namespace

Json PutItem(Database& database, const Json& request) {
    CheckTable(request);
    const Json item = request.value("Item", Json::object());
    const std::string world = Value(item, "tableName", "S"), ts = Value(item, "ts", "N"),
                      date = Value(item, "date", "S"), data = Value(item, "data", "S");
    // The four names were required above, so a larger count means an unknown one.
    if (item.size() > 4) throw Invalid("A row has only the values tableName, ts, date and data.");
    // DynamoDB counts the names as well. They take 19 of the 409600 bytes, which leaves 409581 for
    // the values.
    if (std::string_view("tableNametsdatedata").size() + world.size() + ts.size() + date.size() + data.size() >
        maxRowSize)
        throw Invalid("Item size has exceeded the maximum allowed size");
    database.RunTogether([&] {
        database.Run("REPLACE INTO gvl VALUES (?1, ?2, ?3, ?4)", {world, ts, date, data});
        // Runs after the insert, so that the new row counts among the 360. Row 361 goes if the
        // next newer row, 360, has the same hour. From row 385 on, the same day is enough: rows of
        // 22 and 23 hours both stay at 361 to 384, but later the older one goes.
        database.Run(removeOldRows, {world});
    });
    return Json::object();
}

Json Query(Database& database, const Json& request) {
    CheckTable(request);
    // The defaults are values that fail the check, so a request must state the descending order
    // and the limit itself.
    if (request.value("KeyConditionExpression", "") != newestRow || request.value("ScanIndexForward", true) ||
        request.value("Limit", 0) != 1)
        throw Invalid("Only the newest row of a world can be queried.");
    const Json values = request.value("ExpressionAttributeValues", Json::object());
    const std::string world = Value(values, ":id", "S");
    // Stays empty if the world has no row at or after the given time; that is an answer with a
    // count of 0, not an error.
    Json items = Json::array();
    for (const Database::Row& row :
         database.Run("SELECT ts, date, data FROM gvl WHERE tableName = ?1 AND ts >= ?2 ORDER BY ts DESC LIMIT 1",
                      {world, Value(values, ":ts", "N")}))
        items.push_back({{"tableName", {{"S", world}}},
                         {"ts", {{"N", row[0]}}},
                         {"date", {{"S", row[1]}}},
                         {"data", {{"S", row[2]}}}});
    return {{"Items", items}, {"Count", items.size()}, {"ScannedCount", items.size()}};
}

}  // namespace tessary::local
