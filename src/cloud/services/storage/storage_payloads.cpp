/*
 * Names the JSON members of the storage bodies and copies documents in as raw text.
 */
#include "cloud/services/storage/storage_payloads.h"

namespace tessary {

void WriteJson(std::string& out, const StorageDocument& document) { out += document.text; }

void ReadJson(const Json& json, StorageDocument& document) {
    // WriteJson appends, so the default "null" would otherwise stay in front.
    document.text.clear();
    WriteJson(document.text, json);
}

void StorageObjectId::DescribeJson(JsonRecord& json) { json("type", Type)("id", Id); }

void PayloadStorageObject::DescribeJson(JsonRecord& json) {
    // Uses the same record, so type and id stand beside the data, not in a nested object.
    ObjectId.DescribeJson(json);
    json("data", Data)("owner_id", OwnerId)("version", Version);
}

void PayloadLoadRequest::Response::DescribeJson(JsonRecord& json) { json("data", Data)("owner_id", OwnerId); }

void PayloadLoadRequest::DescribeJson(JsonRecord& json) { json("object_ids", ObjectIds); }

void PayloadSaveRequest::DescribeJson(JsonRecord& json) { json("objects", Objects); }

}  // namespace tessary
