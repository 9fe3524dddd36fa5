#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cloud/services/lobbies/attributes.h"
#include "cloud/services/lobbies/shared_list.h"

namespace tessary {

TESSARY_ENUM(FilterOperator, int32_t, Equals = 0, NotEquals, LessThan, LessOrEqualThan, GreaterThan, GreaterOrEqualThan,
             Any, Between)
TESSARY_ENUM(FilterGroupOperator, int32_t, And = 0, Or)
TESSARY_ENUM(FilterKey, int32_t, region = 0, tag, maxPlayers, numPlayers, availableSlots, simSlug, Private)

/// A filter for a lobby search: empty, one comparison, or a group of filters. Build it as one chain of calls, whose
/// last value is the outermost group. Copies share their lists.
///     LobbyFilter().WithAnd().WithRegion(Any, {"eu", "us"}).WithOr().WithTag(...).WithTag(...).End()
class LobbyFilter {
public:
    /// The texts of the operators, in their order.
    static constexpr std::string_view filterToStringMapping[] = {"=", "!=", "<", "<=", ">", ">=", "any", "between"};

    // These add a comparison. An empty filter becomes the comparison, and a group adds it to its members. If the filter
    // is a comparison already, they fail.
    LobbyFilter WithRegion(FilterOperator op, const std::vector<std::string>& regions);
    LobbyFilter WithTag(FilterOperator op, const std::vector<std::string>& tags);
    LobbyFilter WithMaxPlayers(FilterOperator op, int32_t maxPlayers);
    LobbyFilter WithNumPlayers(FilterOperator op, int32_t numPlayers);
    LobbyFilter WithAvailableSlots(FilterOperator op, int32_t availableSlots);
    LobbyFilter WithSimulatorSlug(FilterOperator op, const std::string& simSlug);
    LobbyFilter WithIsPrivateLobby(FilterOperator op, bool isPrivate);  ///< Equals or NotEquals
    LobbyFilter WithIntAttribute(FilterOperator op, IntAttributeIndex index, int32_t value);
    LobbyFilter WithStringAttribute(FilterOperator op, StringAttributeIndex index, const std::string& value);

    // These add a group in the same way. They return the new group, so that the following calls add to it.
    LobbyFilter WithAnd() { return WithFilterGroup(FilterGroupOperator::And); }
    LobbyFilter WithOr() { return WithFilterGroup(FilterGroupOperator::Or); }
    LobbyFilter WithFilterGroup(FilterGroupOperator op);
    /// Ends this group and returns the one around it. The outermost group needs no End, and fails.
    LobbyFilter End();

    bool IsEmptyFilter() const { return !logicOperator && !key && !values && !members; }
    bool IsFilterGroup() const { return logicOperator && !logicOperator->empty() && !key && members; }
    bool IsNonFilterGroup() const { return logicOperator && key && values; }

    void DescribeJson(JsonRecord& json);
    std::string ToString() const;

    std::optional<std::string> logicOperator, key;
    std::optional<SharedList<LobbyValue>> values;    ///< only for a comparison
    std::optional<SharedList<LobbyFilter>> members;  ///< only for a group

private:
    LobbyFilter With(FilterOperator op, std::string filterKey, std::vector<LobbyValue> compared);
    LobbyFilter InnermostGroup() const;

    /// The open groups of the chain. The groups in this list and in `members` have no list, because it would own
    /// itself.
    std::optional<SharedList<LobbyFilter>> filterBuilderStack_;
};

}  // namespace tessary
