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

    // An empty filter becomes the comparison, a group takes it in, and a comparison fails.
    LobbyFilter WithRegion(FilterOperator op, const std::vector<std::string>& regions);
    LobbyFilter WithTag(FilterOperator op, const std::vector<std::string>& tags);
    LobbyFilter WithMaxPlayers(FilterOperator op, int32_t maxPlayers);
    LobbyFilter WithNumPlayers(FilterOperator op, int32_t numPlayers);
    LobbyFilter WithAvailableSlots(FilterOperator op, int32_t availableSlots);
    LobbyFilter WithSimulatorSlug(FilterOperator op, const std::string& simSlug);
    LobbyFilter WithIsPrivateLobby(FilterOperator op, bool isPrivate);  ///< Equals or NotEquals
    LobbyFilter WithIntAttribute(FilterOperator op, IntAttributeIndex index, int32_t value);
    LobbyFilter WithStringAttribute(FilterOperator op, StringAttributeIndex index, const std::string& value);

    // The same for groups. They give the new group, so that what follows goes into it.
    LobbyFilter WithAnd() { return WithFilterGroup(FilterGroupOperator::And); }
    LobbyFilter WithOr() { return WithFilterGroup(FilterGroupOperator::Or); }
    LobbyFilter WithFilterGroup(FilterGroupOperator op);
    /// Gives the group around this one. The outermost needs no end, and fails.
    LobbyFilter End();

    bool IsEmptyFilter() const { return !logicOperator && !key && !values && !members; }
    bool IsFilterGroup() const { return logicOperator && !logicOperator->empty() && !key && members; }
    bool IsNonFilterGroup() const { return logicOperator && key && values; }

    void DescribeJson(JsonRecord& json);
    std::string ToString() const;

    std::optional<std::string> logicOperator, key;
    std::optional<SharedList<LobbyValue>> values;    ///< of a comparison
    std::optional<SharedList<LobbyFilter>> members;  ///< of a group

private:
    LobbyFilter With(FilterOperator op, std::string filterKey, std::vector<LobbyValue> compared);
    LobbyFilter InnermostGroup() const;

    /// The open groups of the chain. Those in it, and those among the members, have none: it would own itself.
    std::optional<SharedList<LobbyFilter>> filterBuilderStack_;
};

}  // namespace tessary
