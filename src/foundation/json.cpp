#include "foundation/json.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <nlohmann/json.hpp>
#include <vector>

#include "foundation/vectors.h"

namespace tessary {
namespace {

/// Builds the tree while the library parses the text. The library's own builder does not limit the depth, so hostile
/// input could overflow the stack of any code that walks the tree. Nor does it limit the time: it compares each name in
/// an object with all earlier ones.
class TreeBuilder {
public:
    explicit TreeBuilder(std::string_view text) : text_(text) {}

    Json root;

    bool null() { return Add(nullptr); }
    bool boolean(bool value) { return Add(value); }
    bool number_integer(int64_t value) { return Add(value); }
    bool number_unsigned(uint64_t value) { return Add(value); }
    bool number_float(double value, const std::string&) { return Add(value); }
    bool string(std::string& value) { return Add(std::move(value)); }
    bool binary(Json::binary_t&) { return false; }
    bool start_object(size_t) { return Open(Json::object()); }
    bool start_array(size_t) { return Open(Json::array()); }
    bool end_object() { return Close(); }
    bool end_array() { return Close(); }
    bool key(std::string& name) {
        open_.back()->get_ref<Json::object_t&>().emplace_back(std::move(name), nullptr);
        return true;
    }
    bool parse_error(size_t position, const std::string&, const nlohmann::detail::exception&) {
        const std::string_view before = text_.substr(0, position - 1);
        throw JsonSyntaxException(
            Format("Not valid JSON in line {0}, at octet {1}", std::ranges::count(before, '\n') + 1, position));
    }

private:
    static constexpr size_t MaxDepth = 128;

    /// Returns the place for the next value.
    Json& Next() {
        if (open_.empty()) return root;
        Json& parent = *open_.back();
        return parent.is_array() ? parent.emplace_back() : parent.get_ref<Json::object_t&>().back().second;
    }
    template <class T>
    bool Add(T&& value) {
        Next() = std::forward<T>(value);
        return true;
    }
    bool Open(Json container) {
        if (open_.size() == MaxDepth) throw JsonSyntaxException(Format("JSON nested deeper than {0} levels", MaxDepth));
        Json& place = Next();
        place = std::move(container);
        open_.push_back(&place);
        return true;
    }
    bool Close() {
        open_.pop_back();
        return true;
    }

    std::string_view text_;
    std::vector<Json*> open_;
};

[[noreturn]] void FailFor(const Json& json, JsonToken expected) {
    throw JsonException(Format("Invalid token type. Expected: {0}, Was: {1}", expected, GetToken(json)));
}

[[noreturn]] void FailForRange() { throw JsonException("Number out of range"); }

/// Returns the library's string. Throws if the value is not a string.
const std::string& GetString(const Json& json) {
    if (!json.is_string()) FailFor(json, JsonToken::String);
    return json.get_ref<const std::string&>();
}

template <class T>
void WriteFloating(std::string& out, T value) {
    if (!std::isfinite(value)) return WriteJson(out, std::string_view(ToText(value)));  // JSON has no number for it
    const size_t start = out.size();
    AppendText(out, value);
    if (out.find_first_of(".e", start) == std::string::npos) out += ".0";  // -0 would read as an integer
}

template <class T>
void ReadFloating(const Json& json, T& value) {
    if (json.is_number()) {
        const double number = json.get<double>();
        value = static_cast<T>(number);
        if (std::isinf(value)) FailForRange();
        return;
    }
    for (const T special : {std::numeric_limits<T>::quiet_NaN(), std::numeric_limits<T>::infinity(),
                            -std::numeric_limits<T>::infinity()}) {
        if (!json.is_string() || GetString(json) != ToText(special)) continue;
        value = special;
        return;
    }
    FailFor(json, JsonToken::Float);
}

template <class T>
constexpr std::string_view engineName = TypeName<T>();
template <>
constexpr std::string_view engineName<Vector2> = "Vector2";
template <>
constexpr std::string_view engineName<Vector3> = "Vector3";
template <>
constexpr std::string_view engineName<Quaternion> = "Quaternion";

template <class T>
constexpr std::array components{&T::r, &T::g, &T::b, &T::a};
template <>
constexpr std::array components<Vector2>{&Vector2::x, &Vector2::y};
template <>
constexpr std::array components<Vector3>{&Vector3::x, &Vector3::y, &Vector3::z};
template <>
constexpr std::array components<Quaternion>{&Quaternion::x, &Quaternion::y, &Quaternion::z, &Quaternion::w};

template <class Component>
std::optional<Component> ParseComponent(std::string_view text) {
    if constexpr (std::integral<Component>) {
        return ParseInteger<Component>(text);
    } else {
        return ParseFloat(text);
    }
}

}  // namespace

std::string TessaryJson::Indent(std::string_view text) { return DeserializeObject(text).dump(2); }

Json TessaryJson::DeserializeObject(std::string_view text) {
    TreeBuilder builder(text);
    Json::sax_parse(text, &builder);
    return std::move(builder.root);
}

std::shared_ptr<const Json> TessaryJson::Parse(std::string_view text) {
    return std::make_shared<const Json>(DeserializeObject(text));
}

JsonRecord::JsonRecord(const Json& source) : source_(&source) {
    if (!source.is_object()) FailFor(source, JsonToken::StartObject);
}

void JsonRecord::WriteName(std::string_view name) {
    if (!target_->ends_with('{')) *target_ += ',';
    WriteJson(*target_, name);
    *target_ += ':';
}

const Json* JsonRecord::Find(std::string_view name, std::string_view formerName) const {
    const auto& members = source_->get_ref<const Json::object_t&>();
    // From the end, so that the last value of a repeated name counts.
    const auto member = std::find_if(members.rbegin(), members.rend(), [&](const auto& m) {
        return m.first == name || (!formerName.empty() && m.first == formerName);
    });
    return member == members.rend() ? nullptr : &member->second;
}

void JsonRecord::FailAt(std::string_view name, const JsonException& error) {
    throw JsonException(Format("{0}: {1}", name, error.Message()), error.Inner());
}

JsonToken GetToken(const Json& json) {
    switch (json.type()) {
        case Json::value_t::boolean:
            return JsonToken::Boolean;
        case Json::value_t::number_integer:
        case Json::value_t::number_unsigned:
            return JsonToken::Integer;
        case Json::value_t::number_float:
            return JsonToken::Float;
        case Json::value_t::string:
            return JsonToken::String;
        case Json::value_t::array:
            return JsonToken::StartArray;
        case Json::value_t::object:
            return JsonToken::StartObject;
        default:
            return JsonToken::Null;
    }
}

void ForEachElement(const Json& json, const std::function<void(const Json&)>& visit) {
    if (json.is_null()) return;
    if (!json.is_array()) FailFor(json, JsonToken::StartArray);
    for (const Json& element : json) visit(element);
}

void ForEachMember(const Json& json, const std::function<void(const std::string&, const Json&)>& visit) {
    if (json.is_null()) return;
    if (!json.is_object()) FailFor(json, JsonToken::StartObject);
    for (const auto& [name, member] : json.get_ref<const Json::object_t&>()) visit(name, member);
}

void WriteJson(std::string& out, bool value) { out += value ? "true" : "false"; }
void WriteJson(std::string& out, int64_t value) { AppendText(out, value); }
void WriteJson(std::string& out, uint64_t value) { AppendText(out, value); }
void WriteJson(std::string& out, float value) { WriteFloating(out, value); }
void WriteJson(std::string& out, double value) { WriteFloating(out, value); }
void WriteJson(std::string& out, std::string_view value) {
    out += '"';
    for (const char c : ToValidUtf8(value)) {
        if (c == '"' || c == '\\') {
            out += '\\';
            out += c;
        } else if (static_cast<unsigned char>(c) < 0x20) {
            char escape[8];
            std::snprintf(escape, sizeof escape, "\\u%04x", c);
            out += escape;
        } else {
            out += c;
        }
    }
    out += '"';
}
void WriteJson(std::string& out, const Json& value) {
    out += value.dump(-1, ' ', false, Json::error_handler_t::replace);
}

void ReadJson(const Json& json, bool& value) {
    if (!json.is_boolean()) FailFor(json, JsonToken::Boolean);
    value = json.get<bool>();
}
void ReadJson(const Json& json, int64_t& value) {
    if (!json.is_number_integer()) FailFor(json, JsonToken::Integer);
    if (json.is_number_unsigned() && !std::in_range<int64_t>(json.get<uint64_t>())) FailForRange();
    value = json.get<int64_t>();
}
void ReadJson(const Json& json, uint64_t& value) {
    if (!json.is_number_integer()) FailFor(json, JsonToken::Integer);
    if (!json.is_number_unsigned()) FailForRange();
    value = json.get<uint64_t>();
}
void ReadJson(const Json& json, float& value) { ReadFloating(json, value); }
void ReadJson(const Json& json, double& value) { ReadFloating(json, value); }
void ReadJson(const Json& json, std::string& value) { value = json.is_null() ? std::string() : GetString(json); }
void ReadJson(const Json& json, Json& value) { value = json; }

template <JsonComponents T>
void WriteJson(std::string& out, const T& value) {
    char separator = '"';
    for (const auto component : components<T>) {
        out += std::exchange(separator, ',');
        AppendText(out, value.*component);
    }
    out += '"';
}

/// Reads the components. Ignores any text after the last one.
template <JsonComponents T>
void ReadJson(const Json& json, T& value) {
    const std::string& text = GetString(json);
    std::string_view rest = text;
    for (const auto component : components<T>) {
        const size_t comma = std::min(rest.find(','), rest.size());
        const auto parsed = ParseComponent<std::decay_t<decltype(value.*component)>>(Trim(rest.substr(0, comma)));
        if (!parsed) {
            throw JsonException(Format("Failed to deserialize {0} from '{1}'", engineName<T>, text),
                                std::make_shared<FormatException>("Input string was not in a correct format."));
        }
        value.*component = *parsed;
        rest.remove_prefix(std::min(comma + 1, rest.size()));
    }
}

template void WriteJson(std::string&, const Vector2&);
template void WriteJson(std::string&, const Vector3&);
template void WriteJson(std::string&, const Quaternion&);
template void WriteJson(std::string&, const Color&);
template void WriteJson(std::string&, const Color32&);
template void ReadJson(const Json&, Vector2&);
template void ReadJson(const Json&, Vector3&);
template void ReadJson(const Json&, Quaternion&);
template void ReadJson(const Json&, Color&);
template void ReadJson(const Json&, Color32&);

}  // namespace tessary
