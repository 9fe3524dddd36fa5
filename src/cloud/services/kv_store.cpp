/*
 * Keeps a player's strings in a local table and sends the changes to the cloud in batches. Set and
 * Unset go through Record, which marks an entry as dirty. Update calls SendBatch when there are
 * changes, a user is logged in, no batch is in flight and the backoff has passed. EndSync takes
 * the answer and, after a failed request, marks the batch as dirty again and lengthens the
 * backoff. Login and logout events replace or empty the table.
 */
#include "cloud/services/kv_store.h"

#include <algorithm>

#include "cloud/core/updater.h"

namespace tessary {
namespace {

constexpr char kvPath[] = "/kv";
constexpr CloudCall kvSyncCall{"POST", "KvStoreClient.Update", "KvStoreClient.Update"};
constexpr int32_t kvNotEnabledStatus = 423;

}  // namespace

void WriteJson(std::string& out, DataOperationType operation) {
    out += operation == DataOperationType::Set ? R"("set")" : R"("del")";
}

// The name is checked before the assignment, so the operation is unchanged if this throws.
void ReadJson(const Json& json, DataOperationType& operation) {
    std::string name;
    ReadJson(json, name);
    if (name != "set" && name != "del") throw JsonException("Not a member of DataOperationType");
    operation = name == "set" ? DataOperationType::Set : DataOperationType::Delete;
}

// Dirty is local bookkeeping and is not sent.
void DataSyncItem::DescribeJson(JsonRecord& json) { json("key", Key)("val", Value)("op", Operation); }

void DataSync::DescribeJson(JsonRecord& json) { json("kv", Data); }

// Starting lastBatchAt_ at the current time makes the first batch wait for minBackoff too, which
// gathers early writes.
KvStoreClient::KvStoreClient(const CloudCredentialsPair& credentials, bool registerForUpdate)
    : caller_(Log::GetLogger<KvStoreClient>(), credentials),
      lastBatchAt_(Updater::UtcNow()),
      backoff_(Constants::minBackoff) {
    authEvents_.Listen(caller_.Auth().OnLogin, [this](const LoginResponse& login) {
        // The game may have continued to write the last player's values after their session ended.
        if (!userId_.empty() && userId_ != login.UserId) Clear();
        // Kept after a logout, so that the next login can tell whether the same player has
        // returned. In that case, values written in between survive unless the login's state has
        // the same keys.
        userId_ = login.UserId;
        for (const KvPair& pair : login.KvStoreState) Set(pair.Key, pair.Value);
    });
    authEvents_.Listen(caller_.Auth().OnLogout, [this] { Clear(); });
    if (registerForUpdate) update_ = Updater::RegisterForUpdate([this] { Update(); });
}

KvStoreClient::~KvStoreClient() = default;

// The table.

bool KvStoreClient::IsValidKey(std::string_view key) {
    // The ranges are spelled out so that the result does not depend on the locale: "level_1" is
    // valid, "level 1" and "é" are not.
    return !key.empty() && std::ranges::all_of(key, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
    });
}

bool KvStoreClient::Set(const std::string& key, const std::optional<std::string>& value) {
    if (!IsValidKey(key)) {
        // A game may write the same bad key every frame; the set limits this to one warning for
        // each key.
        if (invalidKeys_.insert(key).second)
            caller_.GetLogger().Warning(Warning::RuntimeCloudGameServicesInvalidKey, {{"key", key}});
        return false;
    }
    if (!value) return false;
    // Writing the present value again causes no traffic. After an Unset, Find returns null, so
    // even the old value is recorded anew.
    if (const DataSyncItem* item = Find(key); !item || item->Value != *value) Record({key, *value});
    return true;
}

std::optional<std::string> KvStoreClient::Get(const std::string& key, std::optional<std::string> defaultValue) const {
    if (const DataSyncItem* item = Find(key)) return item->Value;
    return defaultValue;
}

bool KvStoreClient::Unset(const std::string& key) {
    const DataSyncItem* item = Find(key);
    // The entry stays in the table as a deletion, because the cloud still has to be told. Find
    // hides it from readers in the meantime.
    if (item) Record({key, item->Value, DataOperationType::Delete});
    return item;
}

const DataSyncItem* KvStoreClient::Find(const std::string& key) const {
    const auto place = placeOfKey_.find(key);
    if (place == placeOfKey_.end() || items_[place->second].Operation == DataOperationType::Delete) return nullptr;
    return &items_[place->second];
}

void KvStoreClient::Record(DataSyncItem item) {
    // With three items, a new key gets place 3, which emplace_back then creates; a known key keeps
    // its place and the new item overwrites the old one. Places stay correct because items are
    // never removed singly, only all together in Clear.
    const auto [place, isNew] = placeOfKey_.emplace(item.Key, items_.size());
    if (isNew) items_.emplace_back();
    item.Dirty = isDirty_ = true;
    items_[place->second] = std::move(item);
}

void KvStoreClient::Clear() {
    items_.clear();
    placeOfKey_.clear();
    // Emptying the batch in flight keeps a later failure from restoring entries that are gone:
    // EndSync would look up their keys with at(), which throws for a missing key. isSyncing_ stays
    // set, since the request itself is still running.
    syncPoint_.Data.clear();
}

// Sending changes to the cloud.

void KvStoreClient::Update() {
    if (HasChangesToSend() && Updater::UtcNow() - lastBatchAt_ >= backoff_) SendBatch();
}

// One batch at a time, as syncPoint_ can hold only one.
bool KvStoreClient::HasChangesToSend() const { return isDirty_ && !isSyncing_ && caller_.Auth().LoggedIn(); }

Task<> KvStoreClient::DisposeAfter(Task<> otherWork) {
    co_await OwnedBy(tasks_);
    update_.Reset();  // otherwise it may send a batch just before the last one, which the throttle would then refuse
    co_await otherWork;
    const Task<> patience = AuthClient::DisposalPatience();
    // Each pass waits a frame, also after a continue. Once the last batch is sent, the loop waits
    // only for its answer and returns whether it succeeded or not. The backoff is ignored here,
    // but the request cooldown is respected.
    for (bool isLast = false; !patience.IsCompleted(); co_await Yield()) {
        if (isSyncing_) continue;
        if (isLast || !HasChangesToSend()) co_return;
        if (caller_.Requests().GetRequestCooldown(kvPath, kvSyncCall.method) > TimeSpan::zero()) continue;
        SendBatch();
        isLast = true;
    }
}

void KvStoreClient::Dispose() {
    update_.Reset();
    isDirty_ = isSyncing_ = false;  // ends DisposeAfter
}

void KvStoreClient::SendBatch() {
    lastBatchAt_ = Updater::UtcNow();
    // Cleared before sending, so a write made while the batch is in flight sets it again and leads
    // to another batch.
    isDirty_ = false;
    for (DataSyncItem& item : items_)
        if (std::exchange(item.Dirty, false)) syncPoint_.Data.push_back(item);
    // The flag can be set with nothing to send, for example if a logout emptied the table after a
    // write.
    if (syncPoint_.Data.empty()) return;
    // Set before the call, so that EndSync has the last word even if the answer arrives during it.
    isSyncing_ = true;
    const TextCallback onAnswer = [this](const TextResponse& response) { EndSync(response); };
    caller_.Call<std::string>(kvSyncCall, {.path = kvPath, .body = TessaryJson::SerializeObject(syncPoint_)}, onAnswer,
                              KeepText);
}

void KvStoreClient::EndSync(const RequestOutcome& outcome) {
    // Takes the batch out first, so that syncPoint_ is empty for the next one on every path.
    const DataSync batch = std::exchange(syncPoint_, {});
    isSyncing_ = false;
    const auto* failure = outcome.FailureAs<RequestException>();
    if (!failure) {
        backoff_ = Constants::minBackoff;
        return;
    }
    // Marks the entries, not the copies that were sent, so the retry sends the current values. If
    // "a" was sent as 1 and set to 2 in the meantime, the next batch contains 2.
    for (const DataSyncItem& item : batch.Data) items_[placeOfKey_.at(item.Key)].Dirty = isDirty_ = true;
    BackOff(*failure);
}

void KvStoreClient::BackOff(const RequestException& failure) {
    // Three failures in a row make the wait eight times minBackoff, unless maxBackoff is reached
    // first. A success resets it in EndSync.
    backoff_ = std::min<TimeSpan>(backoff_ * 2, Constants::maxBackoff);
    // Being throttled needs only the longer wait, not a log entry.
    if (failure.ErrorCode == ErrorCode::TooManyRequests) return;
    if (failure.HttpStatusCode == kvNotEnabledStatus) {
        // Replaces the doubled value, because frequent retries are pointless while the feature is
        // disabled.
        backoff_ = NotEnabledBackoff;
        caller_.GetLogger().Error(Error::RuntimeCloudGameServicesKVNotEnabled);
    } else {
        caller_.GetLogger().Warning(Warning::RuntimeCloudGameServicesFailedKVSync,
                                    {{"Status code", failure.HttpStatusCode}});
    }
}

}  // namespace tessary
