#pragma once

#include "foundation/random.h"

namespace tessary::engine {

class Engine;

/// The chance of one game: engine.Get<Dice>(). Who seeds it gets the same fights again.
class Dice final : public IRandom {
public:
    explicit Dice(Engine&) {}

    void Seed(uint64_t seed) { source_ = SystemRandom(seed); }
    double NextDouble() override { return source_.NextDouble(); }

private:
    SystemRandom source_;
};

}  // namespace tessary::engine
