#pragma once

#include <bit>
#include <optional>
#include <utility>
#include <vector>

#include "foundation/errors.h"
#include "wire/packet.h"

namespace tessary {

/// A ring buffer for ordered messages, indexed by id modulo its size. It does not store which id filled a slot, so the
/// caller must keep at most `Size` consecutive ids in use.
template <class T>
class SequenceBuffer {
public:
    static constexpr int MinBufferSize = 64, MaxBufferSize = 4096;

    explicit SequenceBuffer(int size) {
        if (size != NextPowerOfTwo(size))
            throw ArgumentException(Format("Invalid buffer size {0}. Must be power of two", size));
        if (size < MinBufferSize || size > MaxBufferSize)
            throw ArgumentException(
                Format("Invalid buffer size {0}. Min={1}, Max={2}", size, MinBufferSize, MaxBufferSize));
        size_ = size;
    }

    int Size() const { return size_; }
    /// Returns the message in the id's slot, or null if it is empty.
    T* Find(MessageID id) {
        if (slots_.empty() || !SlotOf(id)) return nullptr;
        return &*SlotOf(id);
    }
    const T* Find(MessageID id) const { return const_cast<SequenceBuffer*>(this)->Find(id); }
    void Insert(MessageID id, T message) {
        if (slots_.empty()) slots_.resize(size_);  // most connections never send an ordered message
        SlotOf(id) = std::move(message);
    }
    void Remove(MessageID id) {
        if (!slots_.empty()) SlotOf(id).reset();
    }
    void ClearBuffer() {
        for (auto& slot : slots_) slot.reset();
    }

    static constexpr int NextPowerOfTwo(int x) {
        return x < 3 ? 1 : static_cast<int>(std::bit_ceil(static_cast<unsigned>(x)));
    }

private:
    std::optional<T>& SlotOf(MessageID id) { return slots_[id.Value() % slots_.size()]; }
    std::vector<std::optional<T>> slots_;
    int size_;
};

}  // namespace tessary
