#pragma once

#include <compare>
#include <cstdint>
#include <string>

#include "foundation/text.h"

namespace tessary {

/// The number of a simulation frame; there are 60 per second. A peer can send any 64-bit value, so subtract frames with
/// SaturateSubtract.
struct AbsoluteSimulationFrame {
    int64_t Frame = 0;
    static const AbsoluteSimulationFrame Invalid;

    constexpr AbsoluteSimulationFrame() = default;
    constexpr AbsoluteSimulationFrame(int64_t frame) : Frame(frame) {}  // NOLINT: a frame is a plain count
    constexpr explicit operator int64_t() const { return Frame; }
    constexpr AbsoluteSimulationFrame& operator++() {
        Frame = static_cast<int64_t>(static_cast<uint64_t>(Frame) + 1);
        return *this;
    }
    friend constexpr auto operator<=>(AbsoluteSimulationFrame, AbsoluteSimulationFrame) = default;
    std::string ToString() const { return Format("[simframe {0} ({1})]", Frame, static_cast<uint8_t>(Frame)); }
};
inline constexpr AbsoluteSimulationFrame AbsoluteSimulationFrame::Invalid{-1};

/// Converts milliseconds to frames of 16 ms.
constexpr int64_t FromElapsedMilliseconds(int64_t milliseconds) { return milliseconds / 16; }

}  // namespace tessary
