/*
 * Builds the tables that give each error and warning its name and text. The list in log_events.inc
 * is included twice, and each time the macro of the other kind expands to nothing. Entries checks
 * the numbering at compile time, so TextOf can use a number directly as an index.
 */
#include "foundation/log/log_events.h"

#include <array>

#include "foundation/errors.h"

namespace tessary {
namespace {

struct LogEvent {
    EnumEntry entry;
    std::string_view text;
};

constexpr LogEvent errors[] = {
#define TESSARY_ERROR(number, name, text) {{number, #name}, text},
#define TESSARY_WARNING(number, name, text)
#include "foundation/log/log_events.inc"
#undef TESSARY_ERROR
#undef TESSARY_WARNING
};
constexpr LogEvent warnings[] = {
#define TESSARY_ERROR(number, name, text)
#define TESSARY_WARNING(number, name, text) {{number, #name}, text},
#include "foundation/log/log_events.inc"
#undef TESSARY_ERROR
#undef TESSARY_WARNING
};

template <size_t N>
consteval std::array<EnumEntry, N> Entries(const LogEvent (&events)[N]) {
    std::array<EnumEntry, N> entries{};
    for (size_t i = 0; i < N; ++i) {
        // A throw that is reached in a consteval function stops the build. The numbers 0, 1, 3
        // fail at i = 2, where the value is 3.
        if (events[i].entry.value != static_cast<int64_t>(i)) throw "the numbers must run from 0 without gaps";
        entries[i] = events[i].entry;
    }
    return entries;
}
constexpr auto errorEntries = Entries(errors);
constexpr auto warningEntries = Entries(warnings);

template <size_t N>
std::string_view TextOf(const LogEvent (&events)[N], int32_t number) {
    // An enum can hold a number outside the table after a cast, so both ends are checked before
    // indexing.
    if (number < 0 || number >= static_cast<int32_t>(N))
        throw ArgumentOutOfRangeException("id", Format("Unmatched log event {0}", number));
    return events[number].text;
}

}  // namespace

std::span<const EnumEntry> EnumEntries(Error) { return errorEntries; }
std::span<const EnumEntry> EnumEntries(Warning) { return warningEntries; }
std::string_view LogTextMap::GetText(Error id) { return TextOf(errors, static_cast<int32_t>(id)); }
std::string_view LogTextMap::GetText(Warning id) { return TextOf(warnings, static_cast<int32_t>(id)); }

}  // namespace tessary
