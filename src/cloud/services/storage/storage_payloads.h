#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cloud/services/storage/storage_object_id.h"
#include "foundation/json.h"

/// The request and response bodies of "/cloudstorage".
namespace tessary {

/// Any JSON value, kept as text, because only the code that loads it knows its type.
struct StorageDocument {
    std::string text = "null";
    bool operator==(const StorageDocument&) const = default;
};
void WriteJson(std::string& out, const StorageDocument& document);
void ReadJson(const Json& json, StorageDocument& document);

struct PayloadStorageObject {
    StorageObjectId ObjectId;
    StorageDocument Data;
    std::optional<std::string> OwnerId, Version;  ///< set by the cloud; the client neither sends nor keeps them
    void DescribeJson(JsonRecord& json);
};

struct PayloadLoadRequest {
    struct Response {
        std::optional<std::vector<PayloadStorageObject>> Data;  ///< without objects that do not exist
        std::string OwnerId;
        void DescribeJson(JsonRecord& json);
    };

    StorageObjectIds ObjectIds;
    void DescribeJson(JsonRecord& json);
};

using PayloadDeleteRequest = PayloadLoadRequest;

struct PayloadSaveRequest {
    std::vector<PayloadStorageObject> Objects;
    void DescribeJson(JsonRecord& json);
};

}  // namespace tessary
