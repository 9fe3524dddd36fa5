/*
 * Decodes UTF-8 by counting the leading one bits of each first octet, and emits one or two UTF-16
 * units for each code point.
 */
#include "schema/utf16.h"

#include <bit>
#include <cstdint>

namespace tessary {

std::u16string ToUtf16(std::string_view text) {
    std::u16string units;
    for (size_t at = 0; at < text.size();) {
        const auto lead = static_cast<uint8_t>(text[at++]);
        const int length = std::countl_one(lead);
        uint32_t point = lead & (0x7Fu >> length);
        for (int i = 1; i < length; ++i) point = point << 6 | (static_cast<uint8_t>(text[at++]) & 0x3Fu);
        // 0xD7C0 is 0xD800 - (0x10000 >> 10), so U+1F600 becomes 0xD83D 0xDE00.
        if (point > 0xFFFF) units += static_cast<char16_t>(0xD7C0 + (point >> 10));
        units += static_cast<char16_t>(point > 0xFFFF ? 0xDC00 + (point & 0x3FF) : point);
    }
    return units;
}

}  // namespace tessary
