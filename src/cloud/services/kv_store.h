#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "cloud/services/cloud_call.h"

namespace tessary {

TESSARY_ENUM(DataOperationType, int32_t, Set = 0, Delete = 1)
/// Operations are sent as "set" and "del".
void WriteJson(std::string& out, DataOperationType operation);
void ReadJson(const Json& json, DataOperationType& operation);

struct DataSyncItem {
    std::string Key, Value;
    DataOperationType Operation = DataOperationType::Set;
    bool Dirty = false;  ///< whether it still has to be sent
    void DescribeJson(JsonRecord& json);
};

/// The body of a request to "/kv".
struct DataSync {
    std::vector<DataSyncItem> Data;
    void DescribeJson(JsonRecord& json);
};

/// A small key-value store for a player's strings. Reads and writes are local; changes are sent to the cloud in batches
/// and retried on failure. A login fills the store and a logout empties it. GameServices owns it. Main thread only.
class KvStoreClient {
public:
    static constexpr TimeSpan NotEnabledBackoff = std::chrono::minutes(5);

    /// If registerForUpdate is false, the owner must call Update once a frame.
    explicit KvStoreClient(const CloudCredentialsPair& credentials, bool registerForUpdate = true);
    ~KvStoreClient();

    /// Returns false if there is no value or the key is invalid. A key consists of letters, digits, "-" and "_".
    bool Set(const std::string& key, const std::optional<std::string>& value);
    std::optional<std::string> Get(const std::string& key, std::optional<std::string> defaultValue = {}) const;
    /// Returns false if there is no such key.
    bool Unset(const std::string& key);

    static bool IsValidKey(std::string_view key);

    void Update();
    /// Changes that have not been sent are lost.
    void Dispose();
    /// Ends the updates at once. When the other work has ended, sends the changes that are left. Tries that only once,
    /// and gives up after 5 s.
    Task<> DisposeAfter(Task<> otherWork);

private:
    const DataSyncItem* Find(const std::string& key) const;  ///< null also if the key was unset
    void Record(DataSyncItem item);
    void Clear();
    bool HasChangesToSend() const;
    void SendBatch();
    void EndSync(const RequestOutcome& outcome);
    void BackOff(const RequestException& failure);

    CloudCaller caller_;
    std::string userId_;               ///< the user of the last login
    std::vector<DataSyncItem> items_;  ///< in the order in which their keys were added
    std::map<std::string, size_t> placeOfKey_;
    std::set<std::string> invalidKeys_;  ///< already logged
    DataSync syncPoint_;                 ///< the batch in flight
    bool isDirty_ = false, isSyncing_ = false;
    DateTime lastBatchAt_;
    TimeSpan backoff_;
    Subscriptions authEvents_;
    Subscription update_;
    TaskOwner tasks_;
};

}  // namespace tessary
