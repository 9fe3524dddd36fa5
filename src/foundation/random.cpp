/*
 * Turns the uniform numbers of NextDouble into normal and integer ones, but draws GUIDs from
 * std::random_device, so a seed does not make them repeatable.
 */
#include "foundation/random.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace tessary {

double IRandom::NextNormalDistribution(double mean, double deviation) {
    // With u1 below 1, the logarithm below never gets zero.
    const double u1 = NextDouble();
    const double u2 = NextDouble();
    return std::sqrt(-2 * std::log(1 - u1)) * std::sin(6.283185307179586 * (1 - u2)) * deviation + mean;
}

int32_t IRandom::NextInteger(int32_t least, int32_t bound) {
    // Subtracting in 64 bits avoids overflow. Least 5 and bound 5 give a count of 1, so the result
    // is 5.
    const int64_t count = std::max<int64_t>(int64_t{bound} - least, 1);
    const auto drawn = static_cast<int64_t>(NextDouble() * static_cast<double>(count));
    return static_cast<int32_t>(least + std::min(drawn, count - 1));
}

std::string NewGuid() {
    std::random_device device;
    const uint32_t version4 = (device() & 0xFFFF0FFF) | 0x4000;
    const uint32_t variant1 = (device() & 0x3FFFFFFF) | 0x80000000;
    char digits[33];
    std::snprintf(digits, sizeof digits, "%08x%08x%08x%08x", device(), version4, variant1, device());
    return digits;
}

std::string NewHyphenatedGuid() {
    std::string guid = NewGuid();
    for (const size_t place : {8, 13, 18, 23}) guid.insert(place, 1, '-');
    return guid;
}

}  // namespace tessary
