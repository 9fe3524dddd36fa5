/*
 * Hashes the UTF-16 form of an asset id with two interleaved 32-bit sums, which are combined at
 * the end.
 */
#include "schema/network_id.h"

#include "foundation/text.h"
#include "schema/utf16.h"

namespace tessary {

int32_t NetworkIdOf(std::string_view assetId) {
    const std::u16string units = ToUtf16(ToValidUtf8(assetId));
    uint32_t sums[2] = {5381, 5381};
    // Stops at the string's terminating zero, or at an earlier zero in the text. The sums are
    // unsigned, so overflow wraps.
    for (size_t i = 0; units[i] != 0; ++i) sums[i % 2] = sums[i % 2] * 33 ^ units[i];
    return static_cast<int32_t>(sums[0] + sums[1] * 1566083941u);
}

}  // namespace tessary
