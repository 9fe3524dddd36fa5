#pragma once

#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <random>
#include <vector>

/// Generates random and corrupted input for decoders. The seed is printed before anything runs; set the environment
/// variable TESSARY_TEST_SEED to repeat a run.
class RandomInput {
public:
    RandomInput() {
        const char* const given = std::getenv("TESSARY_TEST_SEED");
        const uint64_t seed = given ? std::strtoull(given, nullptr, 10) : std::random_device()();
        std::cout << "TESSARY_TEST_SEED=" << seed << std::endl;
        generator_.seed(seed);
    }

    uint64_t Number() { return generator_(); }
    /// Returns a number from 0 to limit - 1.
    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(generator_() % limit); }
    std::vector<uint8_t> Octets(uint32_t maxSize) {
        std::vector<uint8_t> octets(Below(maxSize + 1));
        for (uint8_t& octet : octets) octet = static_cast<uint8_t>(generator_());
        return octets;
    }
    /// Returns a valid packet with some octets changed, and often with octets removed or added at the end.
    std::vector<uint8_t> Damaged(std::vector<uint8_t> octets) {
        if (Below(3) == 0) octets.resize(Below(static_cast<uint32_t>(octets.size()) + 9));
        for (uint32_t i = octets.empty() ? 0 : Below(4); i > 0; --i)
            octets[Below(static_cast<uint32_t>(octets.size()))] = static_cast<uint8_t>(generator_());
        return octets;
    }

private:
    std::mt19937_64 generator_;
};
