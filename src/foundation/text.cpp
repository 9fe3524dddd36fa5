/*
 * Turns values into text and text into numbers, and cuts, folds and checks strings. The appenders
 * add to a string that the caller owns, so FormatArguments builds pattern and argument text in one
 * buffer. Trim and Split return views into their input, which must outlive them. Both UTF-8
 * functions walk the text with FirstCharacter and drop the length it reports until nothing is
 * left.
 */
#include "foundation/text.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <charconv>
#include <cmath>
#include <cstdio>

#include "foundation/errors.h"

namespace tessary {
namespace {

template <class T>
void AppendNumber(std::string& out, T value) {
    // The error code of the conversion is not read, so the buffer must hold the longest number: 20
    // characters for a 64-bit integer, 24 for a double such as -2.2250738585072014e-308.
    char buffer[40];
    out.append(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
}

// Catches the values that the library would write as nan and inf. ParseDouble still reads these
// spellings, because the library ignores their case.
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

struct Character {
    size_t length;  ///< in octets; at least one
    bool isValid;
};

/// Reads the character at the start of the text. An invalid one ends before the first octet that cannot belong to it.
Character FirstCharacter(std::string_view text) {
    const auto isWithin = [&](size_t i, unsigned char first, unsigned char last) {
        // An octet below the range wraps to a large value, so one comparison checks both ends:
        // 0x7F against 0x80 to 0xBF gives 0xFF, which exceeds 0x3F.
        return i < text.size() && static_cast<unsigned char>(text[i] - first) <= last - first;
    };
    if (isWithin(0, 0, 0x7F)) return {1, true};
    // After some first octets, the second one has a smaller range. The other values would encode a shorter character,
    // half of a surrogate pair, or a number above the last character.
    constexpr struct {
        unsigned char first, last, secondFirst, secondLast;
        size_t length;
    } forms[] = {
        {0xC2, 0xDF, 0x80, 0xBF, 2}, {0xE0, 0xE0, 0xA0, 0xBF, 3}, {0xE1, 0xEC, 0x80, 0xBF, 3},
        {0xED, 0xED, 0x80, 0x9F, 3}, {0xEE, 0xEF, 0x80, 0xBF, 3}, {0xF0, 0xF0, 0x90, 0xBF, 4},
        {0xF1, 0xF3, 0x80, 0xBF, 4}, {0xF4, 0xF4, 0x80, 0x8F, 4},
    };
    for (const auto& form : forms) {
        if (!isWithin(0, form.first, form.last)) continue;
        if (!isWithin(1, form.secondFirst, form.secondLast)) return {1, false};
        // The octet that does not fit is left to be read as a new start: E2 82 41 gives an invalid
        // length of 2, and the letter A survives.
        for (size_t i = 2; i < form.length; ++i)
            if (!isWithin(i, 0x80, 0xBF)) return {i, false};
        return {form.length, true};
    }
    // An empty text would also get length 1 here, so callers must test for it first.
    return {1, false};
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
        // Negated as unsigned, because the lowest count has no positive counterpart in 64 signed
        // bits.
        ticks = 0 - ticks;
    }
    const uint64_t seconds = ticks / 10'000'000;
    char buffer[48];
    // 90,061.5 seconds become 1.01:01:01.5000000; below one day, the day part is left out.
    if (const uint64_t days = seconds / 86400) {
        AppendText(out, days);
        out += '.';
    }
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

// Goes through the pattern once, so braces inside an argument's text are not expanded. A brace
// without a valid index is copied alone and the scan moves on by one: "{{0}" gives "{" and then
// the first argument.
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

std::optional<float> ParseFloat(std::string_view text) { return detail::ParseNumber<float>(text); }
std::optional<double> ParseDouble(std::string_view text) { return detail::ParseNumber<double>(text); }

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
    // The rest after the last separator, perhaps empty: "a," gives "a" and "".
    pieces.push_back(text);
    return pieces;
}

std::string ToLower(std::string_view text) {
    std::string lower(text);
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return lower;
}

std::string ToBinary(uint32_t mask, size_t minDigits) {
    // At least one digit, so that 0 gives "0"; 5 with minDigits 8 gives "00000101". minDigits must
    // not exceed 32, or the start position below wraps and substr throws.
    const size_t digits = std::max({size_t{1}, minDigits, static_cast<size_t>(std::bit_width(mask))});
    return std::bitset<32>(mask).to_string().substr(32 - digits);
}

bool IsValidUtf8(std::string_view text) {
    while (!text.empty()) {
        const Character character = FirstCharacter(text);
        if (!character.isValid) return false;
        text.remove_prefix(character.length);
    }
    return true;
}

std::string ToValidUtf8(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    while (!text.empty()) {
        const Character character = FirstCharacter(text);
        out += character.isValid ? text.substr(0, character.length) : "\uFFFD";
        text.remove_prefix(character.length);
    }
    return out;
}

}  // namespace tessary
