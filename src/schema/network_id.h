#pragma once

#include <cstdint>
#include <string_view>

namespace tessary {

/// The number under which an asset id travels. Every peer must come to the same one.
int32_t NetworkIdOf(std::string_view assetId);

}  // namespace tessary
