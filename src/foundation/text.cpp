#include "foundation/text.h"

#include <charconv>
#include <cmath>
#include <cstdio>

#include "foundation/errors.h"

namespace tessary {
namespace {

template <class T>
void AppendNumber(std::string& out, T value) {
    char buffer[40];
    out.append(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
}

template <class T>
void AppendFloating(std::string& out, T value) {
    if (std::isnan(value)) {
        out += "NaN";
    } else if (std::isinf(value)) {
        out += value < 0 ? "-Infinity" : "Infinity";
    } else {
        AppendNumber(out, value);
    }
}

template <class T>
std::optional<T> ParseFloating(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    T value{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (text.empty() || error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    return value;
}

/// Octets of the valid UTF-8 character at the start of the text, 0 when there is none.
size_t ValidCharacterLength(std::string_view text) {
    const auto octet = [&](size_t i) { return static_cast<unsigned char>(text[i]); };
    const unsigned char lead = octet(0);
    if (lead < 0x80) return 1;
    const size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    if (lead < 0xC2 || lead > 0xF4 || text.size() < length) return 0;
    for (size_t i = 1; i < length; ++i)
        if ((octet(i) & 0xC0) != 0x80) return 0;
    const unsigned char second = octet(1);
    const bool overlong = (lead == 0xE0 && second < 0xA0) || (lead == 0xF0 && second < 0x90);
    const bool surrogate = lead == 0xED && second >= 0xA0;
    const bool tooLarge = lead == 0xF4 && second >= 0x90;
    return overlong || surrogate || tooLarge ? 0 : length;
}

}  // namespace

void AppendText(std::string& out, bool value) { out += value ? "True" : "False"; }
void AppendText(std::string& out, char value) { out += value; }
void AppendText(std::string& out, int64_t value) { AppendNumber(out, value); }
void AppendText(std::string& out, uint64_t value) { AppendNumber(out, value); }
void AppendText(std::string& out, float value) { AppendFloating(out, value); }
void AppendText(std::string& out, double value) { AppendFloating(out, value); }

void AppendText(std::string& out, TimeSpan value) {
    uint64_t ticks = static_cast<uint64_t>(value.count());
    if (value.count() < 0) {
        out += '-';
        ticks = 0 - ticks;
    }
    const uint64_t seconds = ticks / 10'000'000;
    char buffer[48];
    if (const uint64_t days = seconds / 86400) AppendText(out, days), out += '.';
    std::snprintf(buffer, sizeof buffer, "%02d:%02d:%02d", int(seconds / 3600 % 24), int(seconds / 60 % 60),
                  int(seconds % 60));
    out += buffer;
    if (const uint64_t fraction = ticks % 10'000'000) {
        std::snprintf(buffer, sizeof buffer, ".%07d", int(fraction));
        out += buffer;
    }
}

void AppendText(std::string& out, const std::exception& value) {
    if (const auto* own = dynamic_cast<const Exception*>(&value)) {
        out += own->ToString();
    } else {
        out += value.what();
    }
}

std::string detail::FormatArguments(std::string_view pattern, const FormatArgument* arguments, size_t count) {
    std::string out;
    out.reserve(pattern.size() + 16 * count);
    for (size_t at = 0; at < pattern.size();) {
        if (pattern[at] == '{') {
            const size_t close = pattern.find('}', at);
            if (close != std::string_view::npos) {
                const auto index = ParseInteger<uint32_t>(pattern.substr(at + 1, close - at - 1));
                if (index && *index < count) {
                    arguments[*index].append(out, arguments[*index].value);
                    at = close + 1;
                    continue;
                }
            }
        }
        out += pattern[at++];
    }
    return out;
}

std::optional<float> ParseFloat(std::string_view text) { return ParseFloating<float>(text); }
std::optional<double> ParseDouble(std::string_view text) { return ParseFloating<double>(text); }

std::string_view Trim(std::string_view text) {
    constexpr std::string_view blanks = " \t\r\n\f\v";
    const size_t first = text.find_first_not_of(blanks);
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

std::vector<std::string_view> Split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (size_t end; (end = text.find(separator)) != std::string_view::npos; text.remove_prefix(end + 1))
        pieces.push_back(text.substr(0, end));
    pieces.push_back(text);
    return pieces;
}

bool IsValidUtf8(std::string_view text) {
    while (!text.empty()) {
        const size_t length = ValidCharacterLength(text);
        if (length == 0) return false;
        text.remove_prefix(length);
    }
    return true;
}

std::string ToValidUtf8(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    while (!text.empty()) {
        const size_t length = ValidCharacterLength(text);
        if (length) {
            out += text.substr(0, length);
        } else {
            out += "\xEF\xBF\xBD";
        }
        text.remove_prefix(length ? length : 1);
    }
    return out;
}

}  // namespace tessary
