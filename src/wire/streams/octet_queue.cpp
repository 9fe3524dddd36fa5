/*
 * Stores bytes in a ring whose contents may run past the end and continue at index 0, so Enqueue
 * and Peek copy in two pieces. A reader looks with Peek, then removes with Skip.
 */
#include "wire/streams/octet_queue.h"

#include <algorithm>

#include "foundation/errors.h"
#include "foundation/text.h"

namespace tessary {

void OctetQueue::Enqueue(Octets octets) {
    if (octets.size() > ring_.size() - length_) throw Exception("Buffer is out of capacity");
    const size_t tail = Tail();
    // With capacity 8, head 6 and length 1, three octets go to indexes 7, 0 and 1.
    const size_t beforeWrap = std::min(octets.size(), ring_.size() - tail);
    std::ranges::copy(octets.first(beforeWrap), ring_.data() + tail);
    std::ranges::copy(octets.subspan(beforeWrap), ring_.data());
    length_ += octets.size();
}

size_t OctetQueue::Peek(std::span<uint8_t> buffer) const {
    const size_t count = std::min(length_, buffer.size());
    const size_t beforeWrap = std::min(count, ring_.size() - head_);
    std::copy_n(ring_.data() + head_, beforeWrap, buffer.data());
    std::copy_n(ring_.data(), count - beforeWrap, buffer.data() + beforeWrap);
    return count;
}

void OctetQueue::Skip(size_t size) {
    if (size > length_) throw Exception(Format("Can not skip {0}", size));
    length_ -= size;
    // Restarting at 0 when empty also avoids a modulo by zero if the capacity is 0.
    head_ = length_ == 0 ? 0 : (head_ + size) % ring_.size();
}

std::string OctetQueue::ToString() const {
    return Format("[OctetQueue: length={0} (head:{1}, tail:{2})]", length_, head_, Tail());
}

}  // namespace tessary
