#pragma once

#include <algorithm>
#include <cstddef>

namespace tessary::local {

/// Estimates how many records of one kind to prepare for a client's next packet: a few more than the last one carried.
/// A record that is copied too early is out of date by the time it is sent.
class Quota {
public:
    size_t Free(size_t pendingCount) const { return size_ - std::min(size_, pendingCount); }
    void OnPacketSent(size_t sentCount, size_t pendingCount) {
        const size_t size = pendingCount > 0 ? sentCount + sentCount / 8 + 1 : std::max(size_, sentCount * 3 / 2);
        size_ = std::clamp(size, Least, Most);
    }

private:
    static constexpr size_t Least = 16, Most = 256;
    size_t size_ = 64;
};

}  // namespace tessary::local
