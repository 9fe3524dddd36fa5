#pragma once

#include <optional>
#include <string_view>

#include "foundation/vectors.h"

/// The palette of twelve colours that sprites and controls use.
namespace tessary::engine {

/// Returns an opaque colour from 0xRRGGBB.
constexpr Color Rgb(uint32_t digits) {
    return {(digits >> 16 & 255) / 255.0f, (digits >> 8 & 255) / 255.0f, (digits & 255) / 255.0f, 1};
}

namespace palette {
inline constexpr Color cream = Rgb(0xFFF3DE), sand = Rgb(0xEFCFA3), honey = Rgb(0xF8C453), coral = Rgb(0xF4826E),
                       sky = Rgb(0xA6DAEC), lilac = Rgb(0xB79CE0), leaf = Rgb(0x96C766), fern = Rgb(0x4C8F6B),
                       bark = Rgb(0x8F6151), stone = Rgb(0xA3A8B8), night = Rgb(0x2F3A66), ink = Rgb(0x372F3F);
}

/// Parses a colour such as "#EC5255", or a name of the palette.
std::optional<Color> ParseColor(std::string_view text);

}  // namespace tessary::engine
