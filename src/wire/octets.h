#pragma once

#include <cstdint>
#include <span>

namespace tessary {

/// Octets that belong to somebody else: part of a packet, a byte array.
using Octets = std::span<const uint8_t>;

}  // namespace tessary
