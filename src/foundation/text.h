#pragma once

#include <array>
#include <charconv>
#include <chrono>
#include <concepts>
#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "foundation/enums.h"

/// Converts values to text, in the same way for log arguments, messages and records. Numbers ignore the locale, floats
/// use the shortest text that parses back to the same value, and booleans are written as True and False.
/// To support your own type, give it a member ToString() or a function AppendText(std::string&, const T&).
namespace tessary {

/// Spans of time count 100 nanoseconds; points in time do so since 1970, in UTC.
using TimeSpan = std::chrono::duration<int64_t, std::ratio<1, 10'000'000>>;
using DateTime = std::chrono::time_point<std::chrono::system_clock, TimeSpan>;

template <class T>
concept HasToString = requires(const T& value) {
    { value.ToString() } -> std::convertible_to<std::string_view>;
};

void AppendText(std::string& out, bool value);
void AppendText(std::string& out, char value);
void AppendText(std::string& out, int64_t value);
void AppendText(std::string& out, uint64_t value);
void AppendText(std::string& out, float value);
void AppendText(std::string& out, double value);
void AppendText(std::string& out, TimeSpan value);  ///< [-][d.]hh:mm:ss[.fffffff]
void AppendText(std::string& out, const std::exception& value);
inline void AppendText(std::string& out, std::string_view value) { out += value; }
inline void AppendText(std::string& out, const std::string& value) { out += value; }
inline void AppendText(std::string& out, const char* value) {
    if (value) out += value;
}

template <std::signed_integral T>
void AppendText(std::string& out, T value) {
    AppendText(out, static_cast<int64_t>(value));
}
template <std::unsigned_integral T>
void AppendText(std::string& out, T value) {
    AppendText(out, static_cast<uint64_t>(value));
}
template <class T>
requires std::is_enum_v<T>
void AppendText(std::string& out, T value) {
    if constexpr (NamedEnum<T>) {
        if (const std::string_view name = EnumName(value); !name.empty()) {
            out += name;
            return;
        }
    }
    AppendText(out, static_cast<int64_t>(value));
}
template <HasToString T>
void AppendText(std::string& out, const T& value) {
    out += value.ToString();
}
template <class T>
void AppendText(std::string& out, const std::optional<T>& value) {
    if (value) AppendText(out, *value);
}
template <class T>
void AppendText(std::string& out, const std::shared_ptr<T>& value) {
    if (value) AppendText(out, *value);
}

template <class T>
std::string ToText(const T& value) {
    std::string out;
    AppendText(out, value);
    return out;
}

namespace detail {
/// Converts any value to text. Formatting and logging share this one function for each type.
template <class T>
void AppendTextOf(std::string& out, const void* value) {
    AppendText(out, *static_cast<const T*>(value));
}

struct FormatArgument {
    const void* value;
    void (*append)(std::string& out, const void* value);
};
std::string FormatArguments(std::string_view pattern, const FormatArgument* arguments, size_t count);

template <class T>
std::optional<T> ParseNumber(std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);  // the library accepts no plus sign
    T value{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc{} && end == text.data() + text.size() ? std::optional(value) : std::nullopt;
}
}  // namespace detail

/// Replaces {0}, {1} and so on in the pattern by the arguments. Keeps other braces.
template <class... Args>
std::string Format(std::string_view pattern, const Args&... args) {
    const detail::FormatArgument arguments[] = {{&args, &detail::AppendTextOf<Args>}..., {}};
    return detail::FormatArguments(pattern, arguments, sizeof...(Args));
}

/// Parses a number in the form in which numbers are written. Returns none if any other text precedes or follows it.
template <std::integral T>
std::optional<T> ParseInteger(std::string_view text) {
    return detail::ParseNumber<T>(text);
}
std::optional<float> ParseFloat(std::string_view text);
std::optional<double> ParseDouble(std::string_view text);

std::string_view Trim(std::string_view text);
std::string ToLower(std::string_view text);  ///< changes only the letters A to Z

/// Returns the bits of a mask, the highest first, with leading zeros up to minDigits.
std::string ToBinary(uint32_t mask, size_t minDigits);

/// Splits a text at the separators. Keeps empty pieces, and returns one for an empty text.
std::vector<std::string_view> Split(std::string_view text, char separator);

/// Joins the text forms of a range's values.
template <class Range>
std::string Join(const Range& values, std::string_view separator) {
    std::string out;
    bool first = true;
    for (const auto& value : values) {
        if (!first) out += separator;
        first = false;
        AppendText(out, value);
    }
    return out;
}

/// Replaces invalid UTF-8 by U+FFFD: one for each invalid or incomplete character, and one for any other octet. Call it
/// once for each text from a peer.
std::string ToValidUtf8(std::string_view text);
bool IsValidUtf8(std::string_view text);
/// Whether the octet is the first one of a character in UTF-8. The others begin with the bits 10.
constexpr bool BeginsCharacter(char octet) { return (octet & 0xC0) != 0x80; }

}  // namespace tessary
