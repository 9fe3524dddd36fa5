#include "schema/network_id.h"

#include <bit>

#include "foundation/text.h"

namespace tessary {
namespace {

/// The text must be valid.
std::u16string ToUtf16(std::string_view text) {
    std::u16string units;
    for (size_t at = 0; at < text.size();) {
        const auto lead = static_cast<uint8_t>(text[at++]);
        const int length = std::countl_one(lead);
        uint32_t point = lead & (0x7Fu >> length);
        for (int i = 1; i < length; ++i) point = point << 6 | (static_cast<uint8_t>(text[at++]) & 0x3Fu);
        if (point > 0xFFFF) units += static_cast<char16_t>(0xD7C0 + (point >> 10));
        units += static_cast<char16_t>(point > 0xFFFF ? 0xDC00 + (point & 0x3FF) : point);
    }
    return units;
}

}  // namespace

int32_t NetworkIdOf(std::string_view assetId) {
    const std::u16string units = ToUtf16(ToValidUtf8(assetId));
    uint32_t sums[2] = {5381, 5381};
    for (size_t i = 0; units[i] != 0; ++i) sums[i % 2] = sums[i % 2] * 33 ^ units[i];
    return static_cast<int32_t>(sums[0] + sums[1] * 1566083941u);
}

}  // namespace tessary
