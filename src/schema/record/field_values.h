#pragma once

#include <array>
#include <cstring>
#include <string>

#include "schema/record/record_type.h"

namespace tessary {

class InProtocolBitStream;
class OutProtocolBitStream;

/// The values of one record, in one block that follows the packed layout of its type. Texts and byte arrays stand
/// behind each other in a string of their own, and the block holds where. So a record of any type is copied and moved
/// as a whole and allocates nothing, long texts apart.
class FieldValues {
public:
    static constexpr size_t Capacity = 72;

    template <class T>
    T Get(size_t position) const {
        if constexpr (std::is_same_v<T, std::string_view>) {
            const Span span = Load<Span>(position);
            return {texts_.data() + span.offset, span.length};
        } else if constexpr (std::is_same_v<T, Octets>) {
            const Span span = Load<Span>(position);
            return {reinterpret_cast<const uint8_t*>(texts_.data()) + span.offset, span.length};
        } else {
            return Load<T>(position);
        }
    }

    template <class T>
    void Set(std::span<const FieldSpec> fields, size_t position, const T& value) {
        if constexpr (std::is_same_v<T, std::string_view>) {
            SetText(fields, position, value);
        } else if constexpr (std::is_same_v<T, Octets>) {
            SetText(fields, position, {reinterpret_cast<const char*>(value.data()), value.size()});
        } else {
            std::memcpy(block_.data() + position, &value, sizeof(T));
        }
    }

    /// All values zero, all texts empty. Keeps the memory of long texts.
    void Clear() {
        block_.fill({});
        texts_.clear();
    }

private:
    struct Span {
        uint64_t offset, length;
    };
    template <class T>
    T Load(size_t position) const {
        T value;
        std::memcpy(&value, block_.data() + position, sizeof(T));
        return value;
    }
    void SetText(std::span<const FieldSpec> fields, size_t position, std::string_view text);

    std::array<std::byte, Capacity> block_{};
    std::string texts_;
};

}  // namespace tessary
