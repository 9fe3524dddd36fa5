/*
 * Builds key-value attributes, converts their values to and from JSON and text, and merges lists
 * of them. A LobbyValue is a variant whose empty state, monostate, stands for JSON null. VisitHeld
 * passes a held value to the function for its type and skips the empty state, which callers must
 * handle themselves. Attribute lists are plain vectors searched from the front, so the first of
 * several equal keys counts.
 */
#include "cloud/services/lobbies/attributes.h"

#include <algorithm>

#include "foundation/log/console.h"

namespace tessary {
namespace {

template <class Aggregator>
std::optional<std::string> AggregateName(Aggregator aggregate) {
    // None gives an empty optional, not the text "none", while Sum gives "sum".
    if (aggregate == Aggregator::None) return {};
    return ToLower(EnumName(aggregate));
}

/// Calls visit(held) if there is a value.
template <class Visit>
void VisitHeld(const LobbyValue& value, Visit visit) {
    std::visit(
        [&]<class T>(const T& held) {
            if constexpr (!std::same_as<T, std::monostate>) visit(held);
        },
        value);
}

}  // namespace

std::string LobbyValue::ToString() const {
    std::string text;
    VisitHeld(*this, [&](const auto& held) { AppendText(text, held); });
    return text;
}

void WriteJson(std::string& out, const LobbyValue& value) {
    // VisitHeld skips the empty state, so without this line nothing at all would be written for
    // it.
    if (holds_alternative<std::monostate>(value)) out += "null";
    VisitHeld(value, [&](const auto& held) { WriteJson(out, held); });
}

void ReadJson(const Json& json, LobbyValue& value) {
    // emplace first switches the variant to the type of the token, then returns a reference that
    // selects the ReadJson overload for that type. The previous value is gone even if reading then
    // fails.
    switch (GetToken(json)) {
        case JsonToken::Null:
            return void(value.emplace<std::monostate>());
        case JsonToken::Integer:
            return ReadJson(json, value.emplace<int64_t>());
        case JsonToken::Boolean:
            return ReadJson(json, value.emplace<bool>());
        case JsonToken::Float:
            return ReadJson(json, value.emplace<double>());
        default:
            return ReadJson(json, value.emplace<std::string>());
    }
}

CloudAttribute::CloudAttribute(std::string key, int64_t value, std::optional<bool> isPublic)
    : Key(std::move(key)), value(value), isPublic(isPublic) {}

CloudAttribute::CloudAttribute(std::string key, std::string value, std::optional<bool> isPublic)
    : Key(std::move(key)), value(std::move(value)), isPublic(isPublic) {}

CloudAttribute::CloudAttribute(std::string key, int64_t value, IntAttributeIndex index, IntAggregator aggregate,
                               std::optional<bool> isPublic)
    : Key(std::move(key)),
      value(value),
      isPublic(isPublic),
      index(ToText(index)),
      aggregate(AggregateName(aggregate)) {}

CloudAttribute::CloudAttribute(std::string key, std::string value, StringAttributeIndex index,
                               StringAggregator aggregate, std::optional<bool> isPublic)
    : Key(std::move(key)),
      value(std::move(value)),
      isPublic(isPublic),
      index(ToText(index)),
      aggregate(AggregateName(aggregate)) {}

int64_t CloudAttribute::GetLongValue() const {
    if (const auto* number = get_if<int64_t>(&value)) return *number;
    if (holds_alternative<std::monostate>(value))
        throw InvalidOperationException(Format("Attribute {0} has no value.", Key));
    EngineConsole::Error(Format("Invalid Cast: Attribute {0} is not a long value.", Key));
    return 0;
}

std::optional<std::string> CloudAttribute::GetStringValue() const {
    if (const auto* text = get_if<std::string>(&value)) return *text;
    if (holds_alternative<std::monostate>(value)) return {};
    EngineConsole::Error(Format("Invalid Cast: Attribute {0} is not a string value.", Key));
    return "";
}

void CloudAttribute::DescribeJson(JsonRecord& json) {
    json("key", Key)("val", value)("pub", isPublic)("idx", index)("aggr", aggregate);
}

std::optional<CloudAttribute> FindAttribute(const CloudAttributes& attributes, std::string_view key) {
    const auto found = std::ranges::find(attributes, key, &CloudAttribute::Key);
    return found == attributes.end() ? std::nullopt : std::optional(*found);
}

// Example: target a=1, b=2 and incoming b=5, c=3, b=7 give a=1, b=5, c=3, and leave c=3 in
// incoming.
void MergeAttributesWith(CloudAttributes& target, CloudAttributes& incoming) {
    if (&target == &incoming) return;
    for (CloudAttribute& entry : target) {
        const auto newer = FindAttribute(incoming, entry.Key);
        if (!newer) continue;
        entry = *newer;
        // newer is a copy, so erasing its source is harmless. Without the erasure, the insertion
        // below would add the key again. If the target itself holds a key twice, only its first
        // entry is replaced, because the second no longer finds a match.
        std::erase_if(incoming, [&](const CloudAttribute& other) { return other.Key == entry.Key; });
    }
    target.insert(target.end(), incoming.begin(), incoming.end());
}

}  // namespace tessary
