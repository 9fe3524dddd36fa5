#pragma once

#include <cstdint>
#include <random>
#include <string>

namespace tessary {

/// A source of random numbers. It is an interface, so that tests can substitute their own.
class IRandom {
public:
    virtual ~IRandom() = default;
    /// Uniform in [0, 1).
    virtual double NextDouble() = 0;
    /// Always takes two draws.
    virtual double NextNormalDistribution(double mean, double deviation);
    /// Uniform in [least, bound), by one draw; least when that is empty.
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

/// A new random GUID, as 32 lower-case hexadecimal digits. Any thread.
std::string NewGuid();
/// The same in five groups, joined by hyphens.
std::string NewHyphenatedGuid();

}  // namespace tessary
