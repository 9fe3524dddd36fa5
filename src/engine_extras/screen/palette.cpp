/*
 * Converts text to a colour by comparing it with the palette's names, in lower case only, and then
 * reading it as hexadecimal digits.
 */
#include "engine_extras/screen/palette.h"

#include <charconv>

namespace tessary::engine {

std::optional<Color> ParseColor(std::string_view text) {
    using namespace palette;
    constexpr std::pair<std::string_view, Color> named[] = {
        {"cream", cream}, {"sand", sand}, {"honey", honey}, {"coral", coral}, {"sky", sky},     {"lilac", lilac},
        {"leaf", leaf},   {"fern", fern}, {"bark", bark},   {"stone", stone}, {"night", night}, {"ink", ink}};
    for (const auto& [name, color] : named)
        if (name == text) return color;

    uint32_t digits = 0;
    if (text.size() != 7 || text[0] != '#') return {};
    // Parsing stops at the first character that is not a digit, so "#12G456" ends early and is
    // rejected.
    if (std::from_chars(text.data() + 1, text.data() + 7, digits, 16).ptr != text.data() + 7) return {};
    return Rgb(digits);
}

}  // namespace tessary::engine
