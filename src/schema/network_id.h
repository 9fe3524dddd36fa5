#pragma once

#include <cstdint>
#include <string_view>

namespace tessary {

/// Hashes an asset id to the number that represents it on the wire. Every peer must compute the same number.
int32_t NetworkIdOf(std::string_view assetId);

}  // namespace tessary
