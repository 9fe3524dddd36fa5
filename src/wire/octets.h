#pragma once

#include <cstdint>
#include <span>

namespace tessary {

/// A read-only view of bytes that it does not own, such as part of a packet or a byte array.
using Octets = std::span<const uint8_t>;

}  // namespace tessary
