#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <glm/fwd.hpp>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "foundation/enums.h"
#include "foundation/errors.h"
#include "foundation/type_name.h"

/// Serialises values to JSON and back. A struct lists its members once for both directions, and they are written in
/// that order:
///     struct RoomHost {
///         std::string ip;
///         std::optional<int32_t> port;
///         void DescribeJson(JsonRecord& json) { json("ip", ip)("port", port, {.omitEmpty = true}); }
///     };
///     const auto host = TessaryJson::DeserializeObject<RoomHost>(text);
/// Members that are missing from the JSON keep their values. A JSON null is read as an empty optional, string, list or
/// map; for any other type it is an error.
namespace tessary {

/// Any JSON value. Include <nlohmann/json.hpp> to look inside it.
using Json = nlohmann::ordered_json;

/// Reports JSON that does not match the expected type. Messages name only members and types, because texts may contain
/// secrets.
TESSARY_EXCEPTION(JsonException, Exception);
/// Reports a text that is not JSON.
TESSARY_EXCEPTION(JsonSyntaxException, JsonException);

enum class JsonFormatting : uint8_t { None, Indented };

/// Converts values to and from JSON text. Any thread may call it.
struct TessaryJson {
    template <class T>
    static std::string SerializeObject(const T& value, JsonFormatting formatting = JsonFormatting::None);
    static Json DeserializeObject(std::string_view text);
    template <class T>
    static T DeserializeObject(std::string_view text);
    /// Reads into an existing object. If this throws, some members may have changed.
    template <class T>
    static void DeserializeObject(std::string_view text, T& value);

private:
    static std::string Indent(std::string_view text);
    static std::shared_ptr<const Json> Parse(std::string_view text);
};

struct JsonOptions {
    bool omitEmpty = false;       ///< omit the member if it has the default value of its type
    bool enumName = false;        ///< write an enumeration's name instead of its number; both can be read
    std::string_view formerName;  ///< also read, but never written; if both are present, the last one counts
};

/// The visitor to which DescribeJson lists the members of a struct, both for writing and for reading.
class JsonRecord {
public:
    explicit JsonRecord(std::string& target) : target_(&target) {}
    explicit JsonRecord(const Json& source);

    template <class T>
    JsonRecord& operator()(std::string_view name, T& value, JsonOptions options = {});

private:
    void WriteName(std::string_view name);
    /// Returns null if there is no such member.
    const Json* Find(std::string_view name, std::string_view formerName) const;
    [[noreturn]] static void FailAt(std::string_view name, const JsonException& error);

    std::string* target_ = nullptr;
    const Json* source_ = nullptr;
};

// The other types that can be converted, besides records, enumerations, optionals, lists and maps. Add overloads for
// your own types.
inline void WriteJson(std::string& out, std::nullptr_t) { out += "null"; }
void WriteJson(std::string& out, bool value);
void WriteJson(std::string& out, int64_t value);
void WriteJson(std::string& out, uint64_t value);
void WriteJson(std::string& out, float value);
void WriteJson(std::string& out, double value);
void WriteJson(std::string& out, std::string_view value);  ///< replaces octets that are not valid UTF-8
void WriteJson(std::string& out, const Json& value);
void ReadJson(const Json& json, bool& value);
void ReadJson(const Json& json, int64_t& value);
void ReadJson(const Json& json, uint64_t& value);
void ReadJson(const Json& json, float& value);
void ReadJson(const Json& json, double& value);
void ReadJson(const Json& json, std::string& value);
void ReadJson(const Json& json, Json& value);

/// Vectors, rotations and colours are written as one text with their components: "1.5,-2,0".
struct Color;
struct Color32;
template <class T>
concept JsonComponents = std::same_as<T, glm::vec2> || std::same_as<T, glm::vec3> || std::same_as<T, glm::quat> ||
    std::same_as<T, Color> || std::same_as<T, Color32>;
template <JsonComponents T>
void WriteJson(std::string& out, const T& value);
template <JsonComponents T>
void ReadJson(const Json& json, T& value);

TESSARY_ENUM(JsonToken, uint8_t, Null, Boolean, Integer, Float, String, StartArray, StartObject)
JsonToken GetToken(const Json& json);
void ForEachElement(const Json& json, const std::function<void(const Json& element)>& visit);
void ForEachMember(const Json& json, const std::function<void(const std::string& name, const Json& member)>& visit);

template <class T>
concept JsonOptional = requires(T value) {
    value.has_value();
};
template <class T>
concept JsonMap = requires {
    typename T::mapped_type;
};
template <class T>
concept JsonList = !JsonMap<T> && requires(T value) {
    value.push_back(*value.begin());
};

template <class T>
void WriteJson(std::string& out, const T& value) {
    if constexpr (JsonOptional<T>) {
        if (!value) return WriteJson(out, nullptr);
        WriteJson(out, *value);
    } else if constexpr (std::is_enum_v<T>) {
        WriteJson(out, static_cast<std::underlying_type_t<T>>(value));
    } else if constexpr (std::integral<T>) {
        WriteJson(out, static_cast<std::conditional_t<std::signed_integral<T>, int64_t, uint64_t>>(value));
    } else if constexpr (std::convertible_to<T, std::string_view>) {
        if constexpr (std::is_pointer_v<T>) {
            if (!value) return WriteJson(out, nullptr);
        }
        WriteJson(out, std::string_view(value));
    } else if constexpr (JsonMap<T>) {
        char separator = '{';
        for (const auto& [key, member] : value) {
            out += std::exchange(separator, ',');
            WriteJson(out, std::string_view(ToText(key)));
            out += ':';
            WriteJson(out, member);
        }
        out += separator == '{' ? "{}" : "}";
    } else if constexpr (JsonList<T>) {
        char separator = '[';
        for (const typename T::value_type& element : value) {
            out += std::exchange(separator, ',');
            WriteJson(out, element);
        }
        out += separator == '[' ? "[]" : "]";
    } else {
        out += '{';
        JsonRecord record(out);
        // Writing does not change the object, but shares the non-const function with reading.
        const_cast<T&>(value).DescribeJson(record);
        out += '}';
    }
}

/// Converts the name of a member to the key of a map.
template <class Key>
Key ParseJsonName(const std::string& name) {
    if constexpr (std::integral<Key>) {
        const auto number = ParseInteger<Key>(name);
        if (!number) throw JsonException("Name of a member is not a number");
        return *number;
    } else {
        return Key(name);
    }
}

template <class T>
void ReadJson(const Json& json, T& value) {
    if constexpr (JsonOptional<T>) {
        value.reset();
        if (GetToken(json) != JsonToken::Null) ReadJson(json, value.emplace());
    } else if constexpr (std::is_enum_v<T>) {
        if (GetToken(json) == JsonToken::String) {
            std::string name;
            ReadJson(json, name);
            const auto member = ParseEnum<T>(name, true);
            if (!member) throw JsonException(Format("Not a member of {0}", TypeName<T>()));
            value = *member;
        } else {
            std::underlying_type_t<T> number;
            ReadJson(json, number);
            value = static_cast<T>(number);
        }
    } else if constexpr (std::integral<T>) {
        std::conditional_t<std::signed_integral<T>, int64_t, uint64_t> number;
        ReadJson(json, number);
        if (!std::in_range<T>(number)) throw JsonException("Number out of range");
        value = static_cast<T>(number);
    } else if constexpr (JsonMap<T>) {
        value.clear();
        ForEachMember(json, [&](const std::string& name, const Json& member) {
            typename T::mapped_type read{};
            ReadJson(member, read);
            value.insert_or_assign(ParseJsonName<typename T::key_type>(name), std::move(read));
        });
    } else if constexpr (JsonList<T>) {
        value.clear();
        ForEachElement(json, [&](const Json& element) {
            typename T::value_type read{};
            ReadJson(element, read);
            value.push_back(std::move(read));
        });
    } else {
        JsonRecord record(json);
        value.DescribeJson(record);
    }
}

template <class T>
JsonRecord& JsonRecord::operator()(std::string_view name, T& value, JsonOptions options) {
    if (source_) {
        try {
            if (const Json* member = Find(name, options.formerName)) ReadJson(*member, value);
        } catch (const JsonException& error) {
            FailAt(name, error);
        }
        return *this;
    }
    if (options.omitEmpty) {
        if constexpr (requires { value.empty(); }) {
            if (value.empty()) return *this;
        } else if constexpr (JsonOptional<T>) {
            if (!value) return *this;
        } else {
            if (value == T{}) return *this;
        }
    }
    WriteName(name);
    if constexpr (NamedEnum<T>) {
        if (options.enumName) {
            WriteJson(*target_, EnumName(value));
            return *this;
        }
    }
    WriteJson(*target_, value);
    return *this;
}

template <class T>
std::string TessaryJson::SerializeObject(const T& value, JsonFormatting formatting) {
    std::string text;
    WriteJson(text, value);
    return formatting == JsonFormatting::Indented ? Indent(text) : text;
}

template <class T>
void TessaryJson::DeserializeObject(std::string_view text, T& value) {
    ReadJson(*Parse(text), value);
}

template <class T>
T TessaryJson::DeserializeObject(std::string_view text) {
    T value{};
    DeserializeObject(text, value);
    return value;
}

}  // namespace tessary
