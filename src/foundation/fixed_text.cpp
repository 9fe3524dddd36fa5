#include "foundation/fixed_text.h"

#include <algorithm>
#include <cmath>

#include "foundation/text.h"

namespace tessary {

std::string ToFixed(double value, int digits) {
    if (!std::isfinite(value)) return ToText(value);
    digits = std::clamp(digits, 0, 15);
    // The library rounds halves to even. Larger numbers have no fraction. Adding zero removes the sign of -0.
    if (const double scale = std::pow(10.0, digits); std::abs(value) * scale < 0x1p52)
        value = std::round(value * scale) / scale + 0.0;
    char text[330];
    return {text, std::to_chars(text, std::end(text), value, std::chars_format::fixed, digits).ptr};
}

}  // namespace tessary
