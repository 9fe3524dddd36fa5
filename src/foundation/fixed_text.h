#pragma once

#include <string>

namespace tessary {

/// A number for people, with so many digits behind the point, at most 15: "1.20". Halves round away from zero.
std::string ToFixed(double value, int digits);

}  // namespace tessary
