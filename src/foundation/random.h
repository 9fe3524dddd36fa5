#pragma once

#include <cstdint>
#include <random>
#include <string>

namespace tessary {

/// A source of random numbers. It is an interface, so that tests can substitute their own.
class IRandom {
public:
    virtual ~IRandom() = default;
    /// Returns a uniformly distributed number in [0, 1).
    virtual double NextDouble() = 0;
    /// Returns a normally distributed number. Always calls NextDouble twice.
    virtual double NextNormalDistribution(double mean, double deviation);
    /// Returns a uniformly distributed integer in [least, bound), or least if the range is empty. Calls NextDouble
    /// once.
    int32_t NextInteger(int32_t least, int32_t bound);
};

/// The default random number generator. Use it from one thread at a time.
class SystemRandom final : public IRandom {
public:
    SystemRandom() : SystemRandom(std::random_device{}()) {}
    explicit SystemRandom(uint64_t seed) : generator_(seed) {}
    double NextDouble() override { return static_cast<double>(generator_() >> 11) * 0x1p-53; }

private:
    std::mt19937_64 generator_;
};

/// Returns a new random GUID as 32 lower-case hexadecimal digits. Thread-safe.
std::string NewGuid();
/// Like NewGuid, but in five groups separated by hyphens.
std::string NewHyphenatedGuid();

}  // namespace tessary
