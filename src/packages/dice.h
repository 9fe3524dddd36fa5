#pragma once

#include "foundation/random.h"

namespace tessary::engine {

class Engine;

/// The random number generator of one game: engine.Get<Dice>(). Seed it to get the same fights again.
class Dice final : public IRandom {
public:
    explicit Dice(Engine&) {}

    void Seed(uint64_t seed) { source_ = SystemRandom(seed); }
    double NextDouble() override { return source_.NextDouble(); }

private:
    SystemRandom source_;
};

}  // namespace tessary::engine
