#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "foundation/json.h"

/// The key-value attributes of lobbies and their players. An attribute may occupy one of ten slots, by which searches
/// filter. The cloud can aggregate the players' values in a slot for their lobby.
namespace tessary {

TESSARY_ENUM(IntAttributeIndex, int32_t, n1 = 0, n2, n3, n4, n5)
TESSARY_ENUM(StringAttributeIndex, int32_t, s1 = 0, s2, s3, s4, s5)
TESSARY_ENUM(IntAggregator, int32_t, None = 0, Sum, Avg, Min, Max, Owner)
TESSARY_ENUM(StringAggregator, int32_t, None = 0, Owner)

/// The value of an attribute, or one that a filter compares with: any JSON value except lists and objects.
struct LobbyValue : std::variant<std::monostate, int64_t, std::string, bool, double> {
    using variant::variant;
    std::string ToString() const;
};
void WriteJson(std::string& out, const LobbyValue& value);
void ReadJson(const Json& json, LobbyValue& value);

struct CloudAttribute {
    CloudAttribute() = default;
    CloudAttribute(std::string key, int64_t value, std::optional<bool> isPublic = {});
    CloudAttribute(std::string key, std::string value, std::optional<bool> isPublic = {});
    CloudAttribute(std::string key, int64_t value, IntAttributeIndex index, IntAggregator aggregate,
                   std::optional<bool> isPublic = {});
    CloudAttribute(std::string key, std::string value, StringAttributeIndex index, StringAggregator aggregate,
                   std::optional<bool> isPublic = {});

    // If the value has another type, these log an error and return 0 or an empty string.
    int64_t GetLongValue() const;                       ///< fails if there is no value
    std::optional<std::string> GetStringValue() const;  ///< none if there is no value

    void DescribeJson(JsonRecord& json);
    bool operator==(const CloudAttribute&) const = default;

    std::string Key;
    LobbyValue value;
    std::optional<bool> isPublic;          ///< false hides it from players outside the lobby
    std::optional<std::string> index;      ///< "n1" to "n5", "s1" to "s5"
    std::optional<std::string> aggregate;  ///< "sum", "avg", "min", "max", "owner"
};
using CloudAttributes = std::vector<CloudAttribute>;

/// Returns the first attribute with this key.
std::optional<CloudAttribute> FindAttribute(const CloudAttributes& attributes, std::string_view key);

/// Replaces the target's attributes by the first incoming ones with the same key, and removes all with that key from
/// the incoming list. Appends the remaining ones. Merging a list with itself has no effect.
void MergeAttributesWith(CloudAttributes& target, CloudAttributes& incoming);

}  // namespace tessary
