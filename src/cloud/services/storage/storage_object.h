#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cloud/services/storage/storage_item.h"
#include "cloud/services/storage/storage_payloads.h"

namespace tessary {

/// The members of a stored record or map, by name.
using StorageMembers = std::map<std::string, StorageDocument>;

/// The data stored under one id, as a value type. A typed object holds the JSON document of one object, and is what
/// saves and loads use. An itemised object consists of its items. Items that are set on a typed object are not stored.
class StorageObject {
public:
    /// Creates an itemised object. A repeated key fails as in Add.
    explicit StorageObject(StorageObjectId objectId, const std::vector<StorageItem>& items = {});
    StorageObject(StorageObjectId objectId, StorageDocument document);
    /// Creates a typed object. It is serialised now, so later changes have no effect.
    template <class T>
    static StorageObject From(StorageObjectId objectId, const T& object) {
        return {std::move(objectId), StorageDocument{TessaryJson::SerializeObject(object)}};
    }

    const StorageObjectId& ObjectId() const { return objectId_; }
    /// Returns the document to store. For an itemised object, it maps each key to the JSON of its value.
    StorageDocument Object() const;
    /// Fails with a StorageException if the document is neither a record nor a map.
    StorageMembers Members() const;
    /// Converts a typed object to any type that its document fits, and an itemised one to a map or a list. Fails with a
    /// StorageException.
    template <class T>
    T To() const;
    /// Returns false, and sets the default value, if the object is itemised or its document does not fit.
    template <class T>
    bool TryGetObject(T& object) const {
        object = T{};
        try {
            if (document_) object = To<T>();
        } catch (const Exception&) {
            return false;
        }
        return document_.has_value();
    }

    // The items, in the order in which their keys were added.
    size_t Count() const { return items_.size(); }
    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }
    std::vector<Key> Keys() const;
    std::vector<Value> Values() const;

    /// Fails with a StorageException if there is no such key.
    const Value& operator[](const Key& key) const;
    bool ContainsKey(const Key& key) const { return Find(key); }
    bool Contains(const StorageItem& item) const;
    /// Returns false, and sets the default value, if there is no such key or its value cannot be read as a T.
    template <class T>
    bool TryGetValue(const Key& key, T& value) const {
        const Value* found = Find(key);
        if constexpr (std::same_as<T, Value>) {
            value = found ? *found : Value::None;
            return found;
        } else {
            value = T{};
            return found && found->As(value);
        }
    }

    /// Fails with an ArgumentException if the key exists.
    void Add(StorageItem item);
    void Set(Key key, Value value);
    void Set(StorageItem item) { Set(std::move(item.Key), std::move(item.Value)); }
    /// Accepts items, or pairs of key and value.
    template <class Range = std::vector<StorageItem>>
    void SetItems(const Range& items) {
        for (const auto& [key, value] : items) Set(key, Value(value));
    }

    void Clear() { items_.clear(); }
    bool Remove(const Key& key);
    bool Remove(const StorageItem& item) { return Contains(item) && Remove(item.Key); }
    /// Accepts keys or items. Returns how many it has removed.
    template <class Range>
    size_t RemoveItems(const Range& keysOrItems) {
        size_t removed = 0;
        for (const auto& each : keysOrItems) removed += Remove(each);
        return removed;
    }

private:
    const Value* Find(const Key& key) const;
    /// Returns the values sorted by key: first the numeric keys by number, then the others as strings.
    std::vector<Value> ValuesInKeyOrder() const;

    template <class T>
    static T Convert(const Value& value, std::string_view role) {
        try {
            return value.ParseJson<T>();
        } catch (const Exception& error) {
            FailToConvertItem(role, value, ToStringWithGenericArguments<T>(), error);
        }
    }
    [[noreturn]] static void FailToConvertItem(std::string_view role, const Value& value, std::string_view type,
                                               const Exception& error);
    [[noreturn]] static void FailToConvertItems(std::string_view type);
    [[noreturn]] void FailToConvertDocument(std::string_view type, const Exception& error) const;

    StorageObjectId objectId_;
    std::optional<StorageDocument> document_;
    std::vector<StorageItem> items_;
};

void WriteJson(std::string& out, const StorageObject& object);

template <class T>
T StorageObject::To() const {
    if (document_) {
        try {
            return TessaryJson::DeserializeObject<T>(document_->text);
        } catch (const Exception& error) {
            FailToConvertDocument(ToStringWithGenericArguments<T>(), error);
        }
    }
    T converted{};
    if constexpr (JsonMap<T>) {
        for (const auto& [key, value] : items_)
            converted.insert_or_assign(Convert<typename T::key_type>(key.Content, "dictionary key"),
                                       Convert<typename T::mapped_type>(value, "dictionary value"));
    } else if constexpr (JsonList<T> && !std::same_as<T, std::string>) {
        for (const Value& value : ValuesInKeyOrder())
            converted.push_back(Convert<typename T::value_type>(value, "list element"));
    } else {
        FailToConvertItems(ToStringWithGenericArguments<T>());
    }
    return converted;
}

}  // namespace tessary
