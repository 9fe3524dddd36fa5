#pragma once

#include <algorithm>

#include "foundation/text.h"

namespace tessary::local {

/// Limits events to a number per second, and allows a burst after a pause.
class RateLimiter {
public:
    RateLimiter(double perSecond, double burst, DateTime now)
        : perSecond_(perSecond), burst_(burst), left_(burst), last_(now) {}

    /// Returns false, and takes nothing, when less than the amount is left.
    bool Take(DateTime now, double amount = 1) {
        left_ = std::min(left_ + std::chrono::duration<double>(now - last_).count() * perSecond_, burst_);
        last_ = now;
        if (left_ < amount) return false;
        left_ -= amount;
        return true;
    }

private:
    double perSecond_, burst_, left_;
    DateTime last_;
};

}  // namespace tessary::local
