/*
 * Turns a list of objects or ids into one request to the storage path. Each batch method chooses a
 * Kind and a JSON body for Send, which waits until the request may go out and returns the text of
 * the answer. Small coroutines then parse that text or drop it. Loading has two levels:
 * FindObjects accepts an empty result, and LoadBatchAsync turns it into an error.
 */
#include "cloud/services/storage/storage_batches.h"

#include <set>

namespace tessary {
namespace {

constexpr char storagePath[] = "/cloudstorage";

StorageBatches::Player PlayerOf(const AuthClient& auth) {
    return auth.LoggedIn() ? StorageBatches::Player(auth.UserId()) : std::nullopt;
}

std::vector<StorageObject> ParseLoadAnswer(const std::string& text, const StorageObjectIds& ids) {
    auto answer = TessaryJson::DeserializeObject<PayloadLoadRequest::Response>(text);
    // Absent data is an error, unlike an empty list, which is a valid answer that none of the
    // objects exist.
    if (!answer.Data) throw JsonException("The answer has no data.");
    const std::set<StorageObjectId> queried(ids.begin(), ids.end());
    std::vector<StorageObject> objects;
    for (PayloadStorageObject& found : *answer.Data) {
        // One object that was not asked for fails the whole answer. Objects that were asked for
        // but not found are just left out.
        if (!queried.contains(found.ObjectId))
            throw StorageException(
                StorageErrorType::RequestException,
                Format("Received unexpected object {0} from the server, instead of the ones queried {1}.",
                       found.ObjectId, Join(ids, ", ")));
        objects.emplace_back(std::move(found.ObjectId), std::move(found.Data));
    }
    return objects;
}

// Takes its arguments by value, because the coroutine can outlive the caller's variables while it
// waits.
Task<std::vector<StorageObject>> ReadLoadAnswer(Task<std::string> answer, StorageObjectIds ids) {
    const std::string text = co_await answer;
    co_return ParseLoadAnswer(text, ids);
}

Task<std::vector<StorageObject>> FailIfEmpty(Task<std::vector<StorageObject>> search, StorageObjectIds ids) {
    std::vector<StorageObject> objects = co_await search;
    if (objects.empty()) throw StorageException::StorageObjectNotFound(ids);
    co_return objects;
}

// Drops the text, but still passes on a failed request.
Task<> SkipAnswer(Task<std::string> answer) { co_await answer; }

}  // namespace

// The pointers refer to string literals, so a copy stays valid throughout a wait. operationName
// appears in the login error, and requestName goes into the request.
struct StorageBatches::Kind {
    const char *method, *operationName, *requestName;
};

StorageBatches::Player StorageBatches::CurrentPlayer() const { return PlayerOf(*credentials_.authClient); }

Task<std::vector<StorageObject>> StorageBatches::FindObjects(const Player& player, const StorageObjectIds& ids) const {
    constexpr Kind load{"POST", "CloudStorage.LoadObjectAsync", "CloudStorage.LoadObjectAsync"};
    return ReadLoadAnswer(Send(load, player, ids, TessaryJson::SerializeObject(PayloadLoadRequest{ids})), ids);
}

StorageOperation<std::vector<StorageObject>> StorageBatches::LoadBatchAsync(const Player& player,
                                                                            const StorageObjectIds& ids) const {
    return FailIfEmpty(FindObjects(player, ids), ids);
}

StorageOperation<> StorageBatches::SaveBatchAsync(const Player& player,
                                                  const std::vector<StorageObject>& objects) const {
    constexpr Kind save{"PUT", "CloudStorage.SaveObjectAsync", "CloudStorage.SaveObjectAsync"};
    StorageObjectIds ids;
    PayloadSaveRequest request;
    for (const StorageObject& object : objects) {
        ids.push_back(object.ObjectId());
        request.Objects.push_back({object.ObjectId(), object.Object()});
    }
    return SkipAnswer(Send(save, player, std::move(ids), TessaryJson::SerializeObject(request)));
}

StorageOperation<> StorageBatches::DeleteBatchAsync(const Player& player, const StorageObjectIds& ids) const {
    constexpr Kind remove{"DELETE", "CloudStorage.DeleteAsync", "CloudStorage.DeleteObjectAsync"};
    return SkipAnswer(Send(remove, player, ids, TessaryJson::SerializeObject(PayloadDeleteRequest{ids})));
}

// The copy of inProgress_ raises its use count until the coroutine ends, which is how
// HasRequestsInProgress notices it.
Task<std::string> StorageBatches::Send(Kind kind, Player player, StorageObjectIds ids, std::string body) const {
    // Copies, because this object may be destroyed during a wait.
    const std::shared_ptr<void> share = inProgress_;
    const CloudCredentialsPair credentials = credentials_;
    RequestThrottle& throttle = credentials.requestFactory->Throttle();
    // Checks both conditions again after each wait, since the player may have changed or the
    // cooldown may have been renewed. The loop ends without a wait after the login check.
    for (;;) {
        // The test for no player is needed because two empty values compare equal, so a logged-out
        // caller would match a logged-out client.
        if (!player || player != PlayerOf(*credentials.authClient))
            throw StorageException::NotLoggedIn(ids, kind.operationName);
        if (throttle.RequestCooldown(storagePath, kind.method) == TimeSpan::zero()) break;
        co_await throttle.WaitForCooldown(storagePath, kind.method);
    }
    const CloudRequest request{
        .method = kind.method, .path = storagePath, .body = std::move(body), .requestName = kind.requestName};
    try {
        co_return co_await credentials.SendRequestAsync(request);
    } catch (const RequestException&) {
        // Adds the ids, so that a 404 becomes ObjectNotFound with a message that names them. Other
        // exceptions pass unchanged.
        throw StorageException::From(CurrentException(), ids);
    }
}

}  // namespace tessary
