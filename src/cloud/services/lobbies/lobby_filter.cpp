/*
 * Builds the filters of a lobby search and renders them as JSON or text. A filter is empty, a
 * comparison with a key and values, or a group with members. The typed methods all end in With,
 * which fills an empty filter or adds a comparison to a group. WithFilterGroup opens a group and
 * End closes it, with the open groups on a stack that travels along with the returned filters.
 */
#include "cloud/services/lobbies/lobby_filter.h"

namespace tessary {

LobbyFilter LobbyFilter::WithRegion(FilterOperator op, const std::vector<std::string>& regions) {
    return With(op, ToText(FilterKey::region), {regions.begin(), regions.end()});
}

LobbyFilter LobbyFilter::WithTag(FilterOperator op, const std::vector<std::string>& tags) {
    return With(op, ToText(FilterKey::tag), {tags.begin(), tags.end()});
}

LobbyFilter LobbyFilter::WithMaxPlayers(FilterOperator op, int32_t maxPlayers) {
    return With(op, ToText(FilterKey::maxPlayers), {maxPlayers});
}

LobbyFilter LobbyFilter::WithNumPlayers(FilterOperator op, int32_t numPlayers) {
    return With(op, ToText(FilterKey::numPlayers), {numPlayers});
}

LobbyFilter LobbyFilter::WithAvailableSlots(FilterOperator op, int32_t availableSlots) {
    return With(op, ToText(FilterKey::availableSlots), {availableSlots});
}

LobbyFilter LobbyFilter::WithSimulatorSlug(FilterOperator op, const std::string& simSlug) {
    return With(op, ToText(FilterKey::simSlug), {simSlug});
}

LobbyFilter LobbyFilter::WithIsPrivateLobby(FilterOperator op, bool isPrivate) {
    if (op != FilterOperator::Equals && op != FilterOperator::NotEquals)
        throw ArgumentException(Format("Filter Operator {0} can only be Equals or NotEquals for boolean filters", op));
    // private is a C++ keyword, so the enumerator is capitalised and its name lowered here.
    return With(op, ToLower(EnumName(FilterKey::Private)), {isPrivate});
}

LobbyFilter LobbyFilter::WithIntAttribute(FilterOperator op, IntAttributeIndex index, int32_t value) {
    return With(op, ToText(index), {value});
}

LobbyFilter LobbyFilter::WithStringAttribute(FilterOperator op, StringAttributeIndex index, const std::string& value) {
    return With(op, ToText(index), {value});
}

// Changes this filter and returns a copy of it for chaining. A comparison cannot take a second
// one; that needs a group.
LobbyFilter LobbyFilter::With(FilterOperator op, std::string filterKey, std::vector<LobbyValue> compared) {
    // Must come before the table lookup below, which uses the operator as an index.
    if (EnumName(op).empty()) throw ArgumentOutOfRangeException("op", "There is no such filter operator.");
    if (!IsEmptyFilter() && !IsFilterGroup())
        throw InvalidOperationException("Can't nest a filter inside another non-filter group.");
    LobbyFilter& comparison = IsEmptyFilter() ? *this : (*members)->emplace_back();
    comparison.logicOperator = filterToStringMapping[static_cast<size_t>(op)];
    comparison.key = std::move(filterKey);
    comparison.values.emplace(std::move(compared));
    return *this;
}

LobbyFilter LobbyFilter::WithFilterGroup(FilterGroupOperator op) {
    if (!IsEmptyFilter() && !IsFilterGroup())
        throw InvalidOperationException("Can't add a filter group to a non-filter group.");
    // Copies of this group go into the parent, onto the stack and to the caller. They must share
    // one member list, or comparisons added through the returned copy would be missing from the
    // parent.
    LobbyFilter group;
    group.logicOperator = ToLower(EnumName(op));
    group.members.emplace();
    if (IsEmptyFilter()) {
        *this = group;
    } else {
        (*members)->push_back(group);
    }
    // This check has to follow the assignment above, which also replaces this filter's stack.
    if (!filterBuilderStack_) filterBuilderStack_.emplace();
    (*filterBuilderStack_)->push_back(group);
    return InnermostGroup();
}

LobbyFilter LobbyFilter::End() {
    // With groups A and B open, this removes B and returns A. With only A open, the stack becomes
    // empty and InnermostGroup throws.
    if (filterBuilderStack_ && !(*filterBuilderStack_)->empty()) (*filterBuilderStack_)->pop_back();
    return InnermostGroup();
}

LobbyFilter LobbyFilter::InnermostGroup() const {
    if (!filterBuilderStack_ || (*filterBuilderStack_)->empty())
        throw InvalidOperationException("End must be used within a nested filter group.");
    LobbyFilter group = (*filterBuilderStack_)->back();
    // Passes the stack on, so that the next call in the chain knows which groups are open.
    group.filterBuilderStack_ = filterBuilderStack_;
    return group;
}

void LobbyFilter::DescribeJson(JsonRecord& json) {
    json("op", logicOperator)("key", key);
    // The key tells the two kinds apart: a comparison writes its values under "value", a group its
    // members.
    if (key) {
        json("value", values);
    } else {
        json("value", members);
    }
}

std::string LobbyFilter::ToString() const {
    // Several values appear in square brackets, as in [eu, us], a single one without.
    if (IsNonFilterGroup())
        return Format((*values)->size() > 1 ? "{0} {1}  [{2}]" : "{0} {1}  {2}", key, logicOperator,
                      Join(**values, ", "));
    if (!IsFilterGroup()) return {};
    std::vector<std::string> texts;
    // A nested group gets parentheses, so that its operator is not confused with the outer one.
    for (const LobbyFilter& member : **members)
        texts.push_back(Format(member.IsFilterGroup() ? "({0})" : "{0}", member));
    return Join(texts, Format(" {0} ", logicOperator));
}

}  // namespace tessary
