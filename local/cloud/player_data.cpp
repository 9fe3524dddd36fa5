#include "local/cloud/player_data.h"

#include <map>
#include <set>

#include "cloud/services/kv_store.h"
#include "local/cloud/cloud_server.h"

namespace tessary::local {
namespace {

template <class T>
std::string JsonWithin(size_t limit, const T& value) {
    std::string text = TessaryJson::SerializeObject(value);
    if (text.size() > limit) throw ApiError(413, Format("The data exceeds {0} bytes.", limit));
    return text;
}

std::set<StorageObjectId> ObjectIdsOf(const ApiCall& call) {
    const StorageObjectIds ids = call.Body<PayloadLoadRequest>().ObjectIds;
    return {ids.begin(), ids.end()};
}

std::string LoadAnswer(const Account& account, std::vector<PayloadStorageObject> objects) {
    return JsonWithin(PlayerData::MaxLoadSize, PayloadLoadRequest::Response{std::move(objects), account.id});
}

std::string LoadObjects(const ApiCall& call) {
    const std::set<StorageObjectId> ids = ObjectIdsOf(call);
    std::vector<PayloadStorageObject> found;
    for (const PayloadStorageObject& object : call.Caller().objects)
        if (ids.contains(object.ObjectId)) found.push_back(object);
    return LoadAnswer(call.Caller(), std::move(found));
}

void SaveObjects(const ApiCall& call, Account& account) {
    std::map<StorageObjectId, size_t> places;
    for (size_t i = 0; i < account.objects.size(); ++i) places[account.objects[i].ObjectId] = i;
    for (PayloadStorageObject& object : call.Body<PayloadSaveRequest>().Objects) {
        const auto [place, isNew] = places.emplace(object.ObjectId, account.objects.size());
        PayloadStorageObject& kept = isNew ? account.objects.emplace_back() : account.objects[place->second];
        object.OwnerId = account.id;
        object.Version = ToText(ParseInteger<uint64_t>(kept.Version.value_or("")).value_or(0) + 1);
        kept = std::move(object);
        LoadAnswer(account, {kept});  // refuses objects that could never be loaded
    }
}

void DeleteObjects(const ApiCall& call, Account& account) {
    const std::set<StorageObjectId> ids = ObjectIdsOf(call);
    if (std::erase_if(account.objects, [&](const auto& object) { return ids.contains(object.ObjectId); }) == 0)
        throw ApiError(StatusCodes::NotFound, "There is no such object.");
}

void SyncPairs(const ApiCall& call, Account& account) {
    std::map<std::string, std::optional<std::string>> pairs;
    for (const KvPair& pair : account.kv) pairs[pair.Key] = pair.Value;
    for (const DataSyncItem& item : call.Body<DataSync>().Data) {
        if (!KvStoreClient::IsValidKey(item.Key)) throw ApiError(400, "A key is not allowed.");
        if (item.Operation == DataOperationType::Set) {
            pairs[item.Key] = item.Value;
        } else {
            pairs.erase(item.Key);
        }
    }
    account.kv.clear();
    for (const auto& [key, value] : pairs) account.kv.push_back({key, value});
    JsonWithin(PlayerData::MaxKvSize, account.kv);  // otherwise the player could never log in again
}

}  // namespace

PlayerData::PlayerData(CloudServer& server) {
    const auto changing = [&server](void (*change)(const ApiCall&, Account&)) {
        return [&server, change](ApiCall& call) {
            server.Accounts().Change(call.Caller(), [&](Account& account) { change(call, account); });
            return std::string();
        };
    };
    server.Routes().Add("POST", "/cloudstorage", LoadObjects);
    server.Routes().Add("PUT", "/cloudstorage", changing(SaveObjects));
    server.Routes().Add("DELETE", "/cloudstorage", changing(DeleteObjects));
    server.Routes().Add("POST", "/kv", changing(SyncPairs));
}

}  // namespace tessary::local
