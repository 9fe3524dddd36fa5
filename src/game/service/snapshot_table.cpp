#include "game/service/snapshot_table.h"

#include <ctime>
#include <nlohmann/json.hpp>
#include <thread>

#include "engine/clock.h"
#include "foundation/log/console.h"
#include "foundation/log/printable.h"
#include "foundation/numbers.h"
#include "game/service/deployment_settings.h"
#include "game/service/player_records.h"

namespace tessary::game {
namespace {

constexpr const char* tableOfSnapshots = "gvl";
constexpr int64_t minute = 60'000, hour = 60 * minute;
constexpr TimeSpan lastPause = std::chrono::milliseconds(500);  ///< between the attempts to store the last row

/// A value in the format of the table: a string or a number.
struct TableValue {
    std::string S, N;
    bool operator==(const TableValue&) const = default;
    void DescribeJson(JsonRecord& json) { json("S", S)("N", N); }
};
struct SnapshotRow {
    int64_t Timestamp() const {
        if (const std::optional<int64_t> timestamp = ParseInteger<int64_t>(ts.N)) return *timestamp;
        throw JsonException("The snapshot has no time");
    }

    TableValue ts, data;
    void DescribeJson(JsonRecord& json) { json("ts", ts)("data", data); }
};
struct QueryAnswer {
    std::optional<std::vector<SnapshotRow>> Items;
    void DescribeJson(JsonRecord& json) { json("Items", Items); }
};

Task<std::optional<SnapshotRow>> RowIn(Task<Json> query) {
    QueryAnswer answer;
    ReadJson(co_await query, answer);
    // If this counted as an empty table, the next upload would supersede all records.
    if (!answer.Items) throw JsonException("The table's answer has no list of items");
    if (answer.Items->empty()) co_return std::nullopt;
    co_return answer.Items->front();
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

SnapshotTable::SnapshotTable(AwsClient& client, const DeploymentSettings& settings, PlayerRecords& records)
    : client_(client), service_(AwsService::Table(settings)), partition_(settings.tablePartition), records_(records) {}

Task<> SnapshotTable::Load() {
    co_await OwnedBy(tasks_);
    const auto query = RowIn(client_.Call(service_, "Query", NewestRowSince(0)));
    if (const std::optional<SnapshotRow> row = co_await query) {
        EngineConsole::Log(Format("item: {0} -> {1}", row->ts.N, ToPrintable(row->data.S)));
        const int64_t timestamp = row->Timestamp();
        records_.Load(row->data.S);
        lastTimestamp_ = timestamp;
        writtenChanges_ = records_.ChangeCount();
    }
    loadTime_ = engine::UtcUnixMilliseconds();
    isLoaded_ = true;
}

void SnapshotTable::Upload() {
    if (IsBehind()) (void)Write();
}

Task<> SnapshotTable::Write() {
    co_await OwnedBy(tasks_);
    try {
        const auto query =
            RowIn(client_.Call(service_, "Query", NewestRowSince(SaturateAdd<int64_t>(lastTimestamp_, 1))));
        if (const std::optional<SnapshotRow> row = co_await query) OnOtherRow(row->Timestamp());
    } catch (const Exception&) {
        // The upload matters more, and logs its own failure.
    }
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
    const Json request = NextRow();  // the same for each attempt, because the answer to an earlier one may be lost
    const auto end = std::chrono::steady_clock::now() + LastWait;
    for (;;) {
        try {
            AwsClient::CallAndWait(service_, "PutItem", request, LastWait);
            writtenChanges_ = records_.ChangeCount();
            return true;
        } catch (const Exception& error) {
            if (std::chrono::steady_clock::now() + lastPause > end) {
                LogFailedUpload(error);
                return false;
            }
        }
        std::this_thread::sleep_for(lastPause);
    }
}

bool SnapshotTable::IsBehind() const { return isLoaded_ && writtenChanges_ != records_.ChangeCount(); }

Json SnapshotTable::NewestRowSince(int64_t timestamp) const {
    return {{"TableName", tableOfSnapshots},
            {"KeyConditionExpression", "tableName = :id and ts >= :ts"},
            {"ExpressionAttributeValues", {{":id", {{"S", partition_}}}, {":ts", {{"N", ToText(timestamp)}}}}},
            {"ScanIndexForward", false},
            {"Limit", 1},
            {"ConsistentRead", true}};  // because the previous game server may have uploaded just before
}

/// Reports another game server, once until it has stored nothing for an hour.
void SnapshotTable::OnOtherRow(int64_t timestamp) {
    if (timestamp <= lastTimestamp_) return;     // an upload of this game server has overtaken the query
    lastTimestamp_ = timestamp;                  // because the other clock may be ahead
    if (timestamp < loadTime_ + minute) return;  // the previous game server may have stored its last row after the load
    if (timestamp > otherTimestamp_ + hour)
        EngineConsole::Error(
            Format("[server] replacing newer records from elsewhere: the partition \"{0}\" is for one "
                   "game server",
                   ToPrintable(partition_)));
    otherTimestamp_ = timestamp;
}

Json SnapshotTable::NextRow() {
    const int64_t now = engine::UtcUnixMilliseconds();
    lastTimestamp_ = std::max(now, SaturateAdd<int64_t>(lastTimestamp_, 1));  // because the clock may be set back
    Json request{{"TableName", tableOfSnapshots}};
    Json& row = request["Item"];
    row["tableName"]["S"] = partition_;
    row["ts"]["N"] = ToText(lastTimestamp_);
    row["date"]["S"] = LocalDateText(now);
    row["data"]["S"] = records_.Save();
    return request;
}

}  // namespace tessary::game
