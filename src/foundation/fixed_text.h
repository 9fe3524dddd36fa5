#pragma once

#include <string>

namespace tessary {

/// Formats a number for display with the given number of decimal places, at most 15: "1.20". Halves round away from
/// zero.
std::string ToFixed(double value, int digits);

}  // namespace tessary
