#pragma once

#include <array>
#include <charconv>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>

/// Enumerations that can be converted to and from the names of their members. Declare one with TESSARY_ENUM.
namespace tessary {

struct EnumEntry {
    int64_t value;
    std::string_view name;
};

namespace detail {

/// Parses the text of an enumeration's body: "None, Vertical = 4, Horizontal".
template <size_t Capacity>
struct EnumTable {
    std::array<EnumEntry, Capacity> entries{};
    size_t count = 0;

    consteval explicit EnumTable(std::string_view body) {
        int64_t next = 0;
        size_t at = 0;
        auto skipBlanks = [&] {
            while (at < body.size() && (body[at] == ' ' || body[at] == '\n' || body[at] == '\t')) ++at;
        };
        for (skipBlanks(); at < body.size(); skipBlanks()) {
            const size_t start = at;
            while (at < body.size() && body[at] != ' ' && body[at] != ',' && body[at] != '=') ++at;
            const std::string_view name = body.substr(start, at - start);
            skipBlanks();
            if (at < body.size() && body[at] == '=') {
                ++at;
                skipBlanks();
                const bool negative = body[at] == '-';
                if (negative) ++at;
                if (at >= body.size() || body[at] < '0' || body[at] > '9') throw "values must be plain decimal numbers";
                next = 0;
                while (at < body.size() && body[at] >= '0' && body[at] <= '9') next = next * 10 + (body[at++] - '0');
                if (negative) next = -next;
                skipBlanks();
            }
            if (at < body.size() && body[at++] != ',') throw "values must be plain decimal numbers";
            entries[count++] = {next++, name};
        }
    }
    constexpr std::span<const EnumEntry> All() const { return std::span(entries).first(count); }
};

consteval size_t CountEntries(std::string_view body) {
    size_t count = 1;
    for (char c : body) count += c == ',';
    return count;
}

}  // namespace detail

/// Declares a scoped enumeration that knows the names of its members:
///     TESSARY_ENUM(AuthorityType, uint8_t, None = 0, State = 1, Input = 2, Full = 3)
/// EnumName, ParseEnum, ToText and JSON records then work for it. At namespace scope only.
#define TESSARY_ENUM(Type, Underlying, ...)                                                                         \
    enum class Type : Underlying { __VA_ARGS__ };                                                                   \
    inline constexpr ::tessary::detail::EnumTable<::tessary::detail::CountEntries(#__VA_ARGS__)> enumTableOf##Type{ \
        #__VA_ARGS__};                                                                                              \
    [[maybe_unused]] constexpr std::span<const ::tessary::EnumEntry> EnumEntries(Type) {                            \
        return enumTableOf##Type.All();                                                                             \
    }

/// An enumeration whose members have names, found by the function EnumEntries beside the type.
template <class T>
concept NamedEnum = std::is_enum_v<T> && requires(T value) {
    { EnumEntries(value) } -> std::convertible_to<std::span<const EnumEntry>>;
};

/// Returns the member's name, or an empty text if no member has this value.
template <NamedEnum T>
constexpr std::string_view EnumName(T value) {
    const std::span<const EnumEntry> entries = EnumEntries(value);
    const auto number = static_cast<int64_t>(value);
    if (number >= 0 && static_cast<uint64_t>(number) < entries.size() && entries[number].value == number)
        return entries[number].name;
    for (const EnumEntry& entry : entries)
        if (entry.value == number) return entry.name;
    return {};
}

/// Returns the member with this name or decimal number, or none.
template <NamedEnum T>
std::optional<T> ParseEnum(std::string_view text, bool ignoreCase = false) {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    auto same = [&](std::string_view name) {
        if (name.size() != text.size()) return false;
        for (size_t i = 0; i < name.size(); ++i)
            if (ignoreCase ? lower(name[i]) != lower(text[i]) : name[i] != text[i]) return false;
        return true;
    };
    for (const EnumEntry& entry : EnumEntries(T{}))
        if (same(entry.name)) return static_cast<T>(entry.value);
    int64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    const auto value = static_cast<T>(number);
    return static_cast<int64_t>(value) == number && !EnumName(value).empty() ? std::optional(value) : std::nullopt;
}

}  // namespace tessary
