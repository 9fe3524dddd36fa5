#pragma once

#include <any>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/json.h"

/// The keys and values that make up an itemised StorageObject.
namespace tessary {

/// The name of an item.
struct Key {
    static constexpr size_t MaxLength = 4096;  ///< not enforced

    Key() = default;
    Key(std::string content) : Content(std::move(content)) {}
    Key(const char* content) : Content(content) {}

    const std::string& ToString() const { return Content; }
    bool operator==(const Key&) const = default;

    std::string Content;
};

/// The value of an item: its JSON and the original value. A string is its own JSON, without quotes. A value can be read
/// only as the exact type that it was created from; one created from JSON can be read as any type that fits.
class Value {
public:
    static constexpr size_t MaxJsonLength = 4096;  ///< not enforced
    static const Value None;

    Value() = default;
    Value(std::nullopt_t) : json_("null"), source_(std::nullopt) {}
    Value(std::string text) : json_(text), source_(std::move(text)) {}
    Value(const char* text) : Value(text ? Value(std::string(text)) : Value(std::nullopt)) {}
    template <class T>
    Value(const std::optional<T>& value) : Value(value ? Value(*value) : Value(std::nullopt)) {}
    /// Fails with a StorageException if the value cannot be serialised.
    template <class T>
    explicit(std::is_class_v<T>) Value(const T& value) : source_(value) {
        try {
            WriteJson(json_, value);
        } catch (...) {
            FailToWrite(TypeName<T>());
        }
    }
    static Value FromJson(std::string json);

    const std::string& Json() const { return json_; }
    const std::string& ToString() const { return json_; }

    /// Returns false, and sets the default value, if this cannot be read as a T.
    template <class T>
    bool As(T& value) const {
        std::optional<T> read = Read<T>();
        value = read ? std::move(*read) : T{};
        return read.has_value();
    }
    /// Fails with a StorageException.
    template <class T>
    T As() const {
        T value{};
        if (!As(value)) FailToRead(TypeName<T>());
        return value;
    }
    /// Fails with an InvalidCastException.
    template <class T>
    requires std::is_arithmetic_v<T> || std::is_enum_v<T>
    explicit operator T() const {
        T value{};
        if (!As(value)) FailToCast(CastName<T>());
        return value;
    }

    template <class T>
    bool ValueEquals(const T& other) const {
        T value{};
        return As(value) && value == other;
    }
    bool operator==(const Value& other) const { return json_ == other.json_; }
    template <class T>
    requires std::is_integral_v<T> || std::is_enum_v<T>
    bool operator==(T other) const { return ValueEquals(other); }

    /// Parses the JSON, whatever type the value was created from. Fails with a JsonException.
    template <class T>
    T ParseJson() const {
        if constexpr (std::same_as<T, std::string>) {
            return json_;
        } else {
            return TessaryJson::DeserializeObject<T>(json_);
        }
    }

private:
    template <class T>
    std::optional<T> Read() const {
        if constexpr (JsonOptional<T>) {
            if (source_.type() == typeid(std::nullopt_t)) return std::optional<T>(std::in_place);
            if (const auto* inner = std::any_cast<typename T::value_type>(&source_)) return std::optional<T>(*inner);
        }
        if (const T* made = std::any_cast<T>(&source_)) return std::optional<T>(*made);
        if (source_.has_value()) return {};
        try {
            return std::optional<T>(std::in_place, ParseJson<T>());
        } catch (const Exception&) {
            return {};
        }
    }
    template <class T>
    static constexpr std::string_view CastName() {
        if (std::is_enum_v<T>) return "Enum";
        if (std::same_as<T, int16_t>) return "short";
        return std::same_as<T, uint8_t> ? "byte" : TypeName<T>();
    }
    [[noreturn]] static void FailToWrite(std::string_view type);
    [[noreturn]] void FailToRead(std::string_view type) const;
    [[noreturn]] void FailToCast(std::string_view type) const;

    std::string json_;
    std::any source_;  ///< empty if the value was created from JSON
};

struct StorageItem {
    tessary::Key Key;
    tessary::Value Value;

    std::string ToString() const { return "{ " + Key.Content + ": " + Value.Json() + " }"; }
    bool operator==(const StorageItem&) const = default;
};

}  // namespace tessary

template <>
struct std::hash<tessary::Key> {
    size_t operator()(const tessary::Key& key) const { return std::hash<std::string>()(key.Content); }
};
template <>
struct std::hash<tessary::Value> {
    size_t operator()(const tessary::Value& value) const { return std::hash<std::string>()(value.Json()); }
};
template <>
struct std::hash<tessary::StorageItem> {
    size_t operator()(const tessary::StorageItem& item) const { return std::hash<std::string>()(item.ToString()); }
};
