/*
 * Holds either one JSON document or a list of keyed items, and turns both into the text that is
 * stored. Object() returns the document if there is one and otherwise writes the items as a
 * record; Members() and WriteJson build on it, so they need not tell the two kinds apart. Lookups
 * and edits work on the item list alone, which keeps insertion order and holds no key twice.
 */
#include "cloud/services/storage/storage_object.h"

#include <algorithm>
#include <tuple>

#include "cloud/services/storage/storage_error.h"

namespace tessary {

StorageObject::StorageObject(StorageObjectId objectId, const std::vector<StorageItem>& items)
    : objectId_(std::move(objectId)) {
    for (const StorageItem& item : items) Add(item);
}

StorageObject::StorageObject(StorageObjectId objectId, StorageDocument document)
    : objectId_(std::move(objectId)), document_(std::move(document)) {}

StorageDocument StorageObject::Object() const {
    if (document_) return *document_;
    // Text starts with the opening brace because the record only appends members to it. Without
    // items the result is "{}".
    std::string text = "{";
    JsonRecord record(text);
    for (const auto& [key, value] : items_) {
        // The JSON is passed on as a std::string, not as a StorageDocument, whose text would be
        // copied in raw.
        std::string json = value.Json();
        record(key.Content, json);
    }
    return {text + "}"};
}

StorageMembers StorageObject::Members() const {
    // Only the first character is tested, so "[1,2]" and "null" are refused before any parsing.
    const StorageDocument document = Object();
    // The elements of a list have no names. An index would name the next element after a deletion.
    if (!document.text.starts_with('{'))
        throw StorageException(StorageErrorType::InvalidValue,
                               Format("{0} has no items, because it is neither a record nor a map.", objectId_));
    return TessaryJson::DeserializeObject<StorageMembers>(document.text);
}

void WriteJson(std::string& out, const StorageObject& object) { out += object.Object().text; }

// Items.

const Value* StorageObject::Find(const Key& key) const {
    // This is a linear search. The returned pointer leads into the vector, so adding or removing
    // items can invalidate it.
    const auto found = std::ranges::find(items_, key, &StorageItem::Key);
    return found == items_.end() ? nullptr : &found->Value;
}

std::vector<Key> StorageObject::Keys() const {
    std::vector<Key> keys;
    for (const StorageItem& item : items_) keys.push_back(item.Key);
    return keys;
}

std::vector<Value> StorageObject::Values() const {
    std::vector<Value> values;
    for (const StorageItem& item : items_) values.push_back(item.Value);
    return values;
}

std::vector<Value> StorageObject::ValuesInKeyOrder() const {
    // Sorts a copy, because the order of this object's own items is visible to callers.
    StorageObject sorted = *this;
    std::ranges::sort(sorted.items_, {}, [](const StorageItem& item) {
        const auto index = ParseInteger<uint64_t>(item.Key.Content);
        // False sorts before true, so numeric keys come first. The keys "10", "b", "2", "a" end up
        // as "2", "10", "a", "b"; text keys all share the number 0, which leaves the string to
        // decide.
        return std::tuple(!index, index.value_or(0), std::string_view(item.Key.Content));
    });
    return sorted.Values();
}

const Value& StorageObject::operator[](const Key& key) const {
    if (const Value* found = Find(key)) return *found;
    throw StorageException(
        StorageErrorType::KeyNotFound,
        Format("No item with the key '{0}' exists in the storage {1}.\nYou can use ContainsKey to check whether a "
               "storage object contains key or not, before attempting to retrieve the value associated with it.\nYou "
               "can also use TryGetValue to safely get a value if one exists, without an exception being thrown, if "
               "it doesn't.",
               key, objectId_));
}

bool StorageObject::Contains(const StorageItem& item) const { return std::ranges::find(items_, item) != items_.end(); }

void StorageObject::Add(StorageItem item) {
    // Checked before the push, so a refused item leaves the list as it was.
    if (ContainsKey(item.Key))
        throw ArgumentException(Format("An item with the same key has already been added. Key: {0}", item.Key));
    items_.push_back(std::move(item));
}

void StorageObject::Set(Key key, Value value) {
    // A replaced value keeps the place of its key, and a new key goes to the end. The search must
    // come before the key is moved.
    const auto found = std::ranges::find(items_, key, &StorageItem::Key);
    if (found == items_.end()) return items_.push_back({std::move(key), std::move(value)});
    found->Value = std::move(value);
}

bool StorageObject::Remove(const Key& key) {
    const auto found = std::ranges::find(items_, key, &StorageItem::Key);
    if (found == items_.end()) return false;
    items_.erase(found);
    return true;
}

// Failed conversions.

void StorageObject::FailToConvertItem(std::string_view role, const Value& value, std::string_view type,
                                      const Exception& error) {
    throw StorageException(StorageErrorType::DeserializationFailed,
                           Format("CloudStorage.LoadObjectAsync failed to deserialize {0} '{1}' to type {2}.\n{3}",
                                  role, value, type, error.ToString()));
}

void StorageObject::FailToConvertItems(std::string_view type) {
    throw StorageException(StorageErrorType::DeserializationFailed,
                           Format("Failed to convert loaded data to type {0}.", type));
}

// Reads document_ without a check, so it may be called only while there is a document, as To does.
void StorageObject::FailToConvertDocument(std::string_view type, const Exception& error) const {
    throw StorageException(StorageErrorType::DeserializationFailed,
                           Format("Failed to deserialize json as type {0}.\nJson: \"{1}\"\nException: {2}", type,
                                  document_->text, error.ToString()));
}

}  // namespace tessary
