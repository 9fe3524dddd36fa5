#pragma once

#include <cstdint>
#include <string>

#include "foundation/enums.h"
#include "foundation/net/simulation_frame.h"
#include "wire/streams/octet_streams.h"

/// The header of every payload: an optional server command, flags, and the sender's simulation frame.
namespace tessary {

/// A command that a server may send before a payload. The client reads it, but ignores it.
TESSARY_ENUM(SpecialCommand, int32_t, Normal = 0, Reset = 1, Syncing = 2, Synced = 3)

struct PayloadHeader {
    AbsoluteSimulationFrame SimulationFrame{};
    bool isDebugStream = false;  ///< whether the following bits contain tags
    tessary::SpecialCommand SpecialCommand = SpecialCommand::Normal;
    int32_t clockFactorTimesThousand = 1000;

    void Write(OutOctetStream& stream) const;  ///< without a special command
    static PayloadHeader Read(InOctetStream& stream);
    std::string ToString() const;
};

}  // namespace tessary
