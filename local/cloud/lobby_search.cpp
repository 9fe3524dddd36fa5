#include "local/cloud/lobby_search.h"

#include <algorithm>
#include <numeric>
#include <ranges>

#include "local/cloud/routes.h"

namespace tessary::local {
namespace {

int64_t CountOfPlayers(const LobbyData& lobby) { return std::ssize(lobby.Players()); }

struct BuiltInKey {
    std::string_view name;
    LobbyValue (*valueOf)(const LobbyData& lobby);
};
constexpr BuiltInKey builtInKeys[] = {
    {"region", [](const LobbyData& lobby) -> LobbyValue { return lobby.Region; }},
    {"tag", [](const LobbyData& lobby) -> LobbyValue { return lobby.Tag; }},
    {"maxPlayers", [](const LobbyData& lobby) -> LobbyValue { return lobby.MaxPlayers; }},
    {"numPlayers", [](const LobbyData& lobby) -> LobbyValue { return CountOfPlayers(lobby); }},
    {"availableSlots", [](const LobbyData& lobby) -> LobbyValue { return lobby.MaxPlayers - CountOfPlayers(lobby); }},
    {"simSlug", [](const LobbyData& lobby) -> LobbyValue { return lobby.SimulatorSlug; }},
    {"private", [](const LobbyData& lobby) -> LobbyValue { return lobby.IsPrivate; }},
};

const BuiltInKey* FindBuiltInKey(std::string_view name) {
    const auto found = std::ranges::find(builtInKeys, name, &BuiltInKey::name);
    return found == std::end(builtInKeys) ? nullptr : found;
}

const CloudAttribute* FindInSlot(const CloudAttributes& attributes, const std::string& slot) {
    const auto found = std::ranges::find_if(attributes, [&](const CloudAttribute& each) { return each.index == slot; });
    return found == attributes.end() ? nullptr : &*found;
}

/// Aggregates at least one number.
LobbyValue Aggregate(const std::vector<int64_t>& numbers, const std::string& aggregate) {
    if (aggregate == "min") return std::ranges::min(numbers);
    if (aggregate == "max") return std::ranges::max(numbers);
    const __int128 sum = std::accumulate(numbers.begin(), numbers.end(), __int128{});
    return static_cast<int64_t>(aggregate == "avg" ? sum / std::ssize(numbers)
                                                   : std::clamp<__int128>(sum, INT64_MIN, INT64_MAX));
}

/// Returns the lobby's own attribute or, without one, the players' values. The earliest member with an aggregator
/// decides how they are aggregated.
LobbyValue ValueOfSlot(const LobbyData& lobby, const std::string& slot) {
    if (const CloudAttribute* own = FindInSlot(lobby.Attributes(), slot)) return own->value;
    std::optional<std::string> aggregate;
    std::vector<int64_t> numbers;
    LobbyValue ofOwner;
    for (const Player& player : lobby.Players()) {
        const CloudAttribute* const attribute = FindInSlot(player.Attributes(), slot);
        if (!attribute) continue;
        if (!aggregate) aggregate = attribute->aggregate;
        if (player.UserId == lobby.OwnerId) ofOwner = attribute->value;
        if (const auto* number = get_if<int64_t>(&attribute->value)) numbers.push_back(*number);
    }
    if (aggregate == "owner") return ofOwner;
    return aggregate && !numbers.empty() ? Aggregate(numbers, *aggregate) : LobbyValue();
}

LobbyValue ValueOfKey(const LobbyData& lobby, const std::string& key) {
    const BuiltInKey* const builtIn = FindBuiltInKey(key);
    return builtIn ? builtIn->valueOf(lobby) : ValueOfSlot(lobby, key);
}

/// Returns an invalid value for an unknown text.
FilterOperator OperatorOf(const LobbyFilter& filter) {
    const auto& texts = LobbyFilter::filterToStringMapping;
    return static_cast<FilterOperator>(std::ranges::find(texts, *filter.logicOperator) - texts);
}

bool TakesSoMany(FilterOperator op, size_t count) {
    using enum FilterOperator;
    if (op == Equals || op == NotEquals || op == Any) return count > 0;
    return !EnumName(op).empty() && count == (op == Between ? 2 : 1);
}

/// Whether a filter is valid. The budget limits the number of filters and values, because each is checked for every
/// lobby.
bool MakesSense(const LobbyFilter& filter, int64_t& budget) {
    if (--budget < 0) return false;
    if (filter.IsFilterGroup())
        return (filter.logicOperator == "and" || filter.logicOperator == "or") &&
               std::ranges::all_of(**filter.members, [&](const auto& member) { return MakesSense(member, budget); });
    if (!filter.IsNonFilterGroup()) return filter.IsEmptyFilter();
    const std::vector<LobbyValue>& values = **filter.values;
    const BuiltInKey* const builtIn = FindBuiltInKey(*filter.key);
    const std::optional<size_t> kind = builtIn ? builtIn->valueOf({}).index() : KindOfSlot(*filter.key);
    budget -= std::ssize(values);
    return budget >= 0 && TakesSoMany(OperatorOf(filter), values.size()) &&
           std::ranges::all_of(values, [&](const LobbyValue& value) { return value.index() == kind; });
}

bool Compare(const LobbyValue& value, FilterOperator op, const std::vector<LobbyValue>& values) {
    switch (op) {
        case FilterOperator::LessThan:
            return value < values[0];
        case FilterOperator::LessOrEqualThan:
            return value <= values[0];
        case FilterOperator::GreaterThan:
            return value > values[0];
        case FilterOperator::GreaterOrEqualThan:
            return value >= values[0];
        case FilterOperator::Between:
            return value >= values[0] && value <= values[1];
        default:
            return (std::ranges::count(values, value) == 0) == (op == FilterOperator::NotEquals);
    }
}

bool Passes(const LobbyData& lobby, const LobbyFilter& filter) {
    if (filter.IsEmptyFilter()) return true;
    if (filter.IsFilterGroup()) {
        const auto passes = [&](const LobbyFilter& member) { return Passes(lobby, member); };
        return filter.logicOperator == "and" ? std::ranges::all_of(**filter.members, passes)
                                             : std::ranges::any_of(**filter.members, passes);
    }
    const LobbyValue value = ValueOfKey(lobby, *filter.key);
    return !holds_alternative<std::monostate>(value) && Compare(value, OperatorOf(filter), **filter.values);
}

/// Sorts the lobbies. Those that are equal in all keys stay in the order of their creation.
void SortLobbies(std::vector<const LobbyData*>& lobbies, const std::vector<LobbySortOption>& sort) {
    std::vector<std::pair<int64_t, const LobbyData*>> byAge;
    for (const LobbyData* lobby : lobbies) byAge.emplace_back(byAge.size(), lobby);
    for (const LobbySortOption& option : sort | std::views::reverse) {
        const BuiltInKey* const key = FindBuiltInKey(EnumName(option.Key));
        const auto valueOf = [&](const auto& entry) { return key ? key->valueOf(*entry.second) : entry.first; };
        std::stable_sort(byAge.begin(), byAge.end(), [&](const auto& a, const auto& b) {
            return option.Descending ? valueOf(b) < valueOf(a) : valueOf(a) < valueOf(b);
        });
    }
    for (size_t i = 0; i < byAge.size(); ++i) lobbies[i] = byAge[i].second;
}

}  // namespace

std::optional<size_t> KindOfSlot(std::string_view index) {
    if (index.size() != 2 || index[1] < '1' || index[1] > '5') return {};
    if (index[0] == 'n') return LobbyValue(int64_t()).index();
    if (index[0] == 's') return LobbyValue(std::string()).index();
    return {};
}

std::vector<const LobbyData*> SearchLobbies(std::vector<const LobbyData*> lobbies, const FindLobbyOptions& options) {
    std::vector<LobbyFilter> filters = options.LobbyFilters.value_or(std::vector<LobbyFilter>());
    filters.resize(FindLobbyOptions::MaxFilters);
    int64_t budget = 256;
    for (const LobbyFilter& filter : filters) {
        if (!MakesSense(filter, budget)) throw ApiError(400, ErrorCode::LobbyInvalidFilter);
        std::erase_if(lobbies, [&](const LobbyData* lobby) { return !Passes(*lobby, filter); });
    }
    if (!options.Sort) return lobbies;
    if (options.Sort->size() > EnumEntries(SortOptions()).size()) throw ApiError(400, "There are too many sort keys.");
    SortLobbies(lobbies, *options.Sort);
    return lobbies;
}

}  // namespace tessary::local
