#include "game/service/snapshot_table.h"

#include <ctime>
#include <nlohmann/json.hpp>

#include "engine/clock.h"
#include "foundation/log/console.h"
#include "foundation/log/printable.h"
#include "foundation/numbers.h"
#include "game/service/player_records.h"

namespace tessary::game {
namespace {

constexpr const char* tableOfSnapshots = "gvl";

/// A value in the format of the table: a string or a number.
struct TableValue {
    std::string S, N;
    bool operator==(const TableValue&) const = default;
    void DescribeJson(JsonRecord& json) { json("S", S)("N", N); }
};
struct SnapshotRow {
    TableValue ts, data;
    void DescribeJson(JsonRecord& json) { json("ts", ts)("data", data); }
};
struct QueryAnswer {
    std::optional<std::vector<SnapshotRow>> Items;
    void DescribeJson(JsonRecord& json) { json("Items", Items); }
};

Json NewestRowQuery() {
    return {{"TableName", tableOfSnapshots},
            {"KeyConditionExpression", "tableName = :id and ts >= :ts"},
            {"ExpressionAttributeValues", {{":id", {{"S", "players"}}}, {":ts", {{"N", "0"}}}}},
            {"ScanIndexForward", false},
            {"Limit", 1},
            {"ConsistentRead", true}};  // because the previous game server may have uploaded just before
}

std::string LocalDateText(int64_t unixMilliseconds) {
    const std::time_t seconds = unixMilliseconds / 1000;
    std::tm local{};
    localtime_r(&seconds, &local);
    char text[32];
    return {text, std::strftime(text, sizeof text, "%d-%m-%Y %H:%M:%S", &local)};
}

void LogFailedUpload(const Exception& error) {
    EngineConsole::Error("[server] could not upload the records: " + AwsException::ForLog(error));
}

}  // namespace

Task<> SnapshotTable::Load() {
    co_await OwnedBy(tasks_);
    const Task<Json> query = client_.Call(service_, "Query", NewestRowQuery());
    QueryAnswer answer;
    ReadJson(co_await query, answer);
    // If this counted as an empty table, the next upload would supersede all records.
    if (!answer.Items) throw JsonException("The table's answer has no list of items");
    if (!answer.Items->empty()) {
        const SnapshotRow& row = answer.Items->front();
        EngineConsole::Log(Format("item: {0} -> {1}", row.ts.N, ToPrintable(row.data.S)));
        const std::optional<int64_t> timestamp = ParseInteger<int64_t>(row.ts.N);
        if (!timestamp) throw JsonException("The snapshot has no time");
        records_.Load(row.data.S);
        lastTimestamp_ = *timestamp;
        writtenChanges_ = records_.ChangeCount();
    }
    isLoaded_ = true;
}

void SnapshotTable::Upload() {
    if (IsBehind()) (void)Write();
}

Task<> SnapshotTable::Write() {
    co_await OwnedBy(tasks_);
    const uint64_t changes = records_.ChangeCount();
    try {
        const Task<Json> put = client_.Call(service_, "PutItem", NextRow());
        co_await put;
        writtenChanges_ = std::max(writtenChanges_, changes);  // because uploads may complete out of order
    } catch (const Exception& error) {
        LogFailedUpload(error);
    }
}

bool SnapshotTable::UploadAndWait() {
    if (!IsBehind()) return true;
    try {
        AwsClient::CallAndWait(service_, "PutItem", NextRow(), LastWait);
        writtenChanges_ = records_.ChangeCount();
    } catch (const Exception& error) {
        LogFailedUpload(error);
    }
    return !IsBehind();
}

bool SnapshotTable::IsBehind() const { return isLoaded_ && writtenChanges_ != records_.ChangeCount(); }

Json SnapshotTable::NextRow() {
    const int64_t now = engine::UtcUnixMilliseconds();
    lastTimestamp_ = std::max(now, SaturateAdd<int64_t>(lastTimestamp_, 1));  // because the clock may be set back
    Json request{{"TableName", tableOfSnapshots}};
    Json& row = request["Item"];
    row["tableName"]["S"] = "players";
    row["ts"]["N"] = ToText(lastTimestamp_);
    row["date"]["S"] = LocalDateText(now);
    row["data"]["S"] = records_.Save();
    return request;
}

}  // namespace tessary::game
