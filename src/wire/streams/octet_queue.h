#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "wire/octets.h"

namespace tessary {

/// A first-in, first-out byte queue in a ring buffer of fixed capacity. A call that throws leaves the queue unchanged.
class OctetQueue {
public:
    explicit OctetQueue(size_t capacity) : ring_(capacity) {}

    void Enqueue(Octets octets);
    /// Copies as many of the oldest octets as fit, without removing them. Returns their number.
    size_t Peek(std::span<uint8_t> buffer) const;
    /// Removes the oldest octets.
    void Skip(size_t size);

    size_t Length() const { return length_; }
    std::string ToString() const;

private:
    size_t Tail() const { return length_ == 0 ? 0 : (head_ + length_) % ring_.size(); }

    std::vector<uint8_t> ring_;
    size_t head_ = 0;  ///< 0 while the queue is empty
    size_t length_ = 0;
};

}  // namespace tessary
