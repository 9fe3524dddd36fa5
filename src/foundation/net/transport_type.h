#pragma once

#include <cstdint>

#include "foundation/enums.h"

/// The enumerations that select a transport and describe its state.
namespace tessary {

/// The transport that a client uses.
TESSARY_ENUM(TransportType, uint8_t, UDPWithTCPFallback = 0, UDPOnly = 1, TCPOnly = 2)

/// Selects the implementation of the transports.
TESSARY_ENUM(TransportConfiguration, int32_t, Default = 0, ManagedOnly = 1, ManagedWithExperimentalUDP = 2)

TESSARY_ENUM(TransportState, uint8_t, Closed = 0, Opening = 1, Open = 2)

}  // namespace tessary
