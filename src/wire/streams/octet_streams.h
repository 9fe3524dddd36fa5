#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

#include "foundation/pool.h"
#include "wire/octets.h"

namespace tessary {

/// Thrown on an attempt to read past the end of a packet.
class EndOfStreamException : public Exception {
public:
    using Exception::Exception;
    EndOfStreamException(int64_t requestedBits, int64_t remainingBits)
        : Exception(Format("requested:{0} remaining:{1}", requestedBits, remainingBits)) {}
};

struct HexConverter {
    /// Returns a text for logs, such as "01ABFF". It ends in "..." if there are more than maxLength octets.
    static std::string ToString(Octets octets, size_t maxLength);
};

/// Reads the bytes of a received packet. Integers are little-endian. A stream created with a capacity owns its buffer
/// and can be refilled; one created from Octets reads them in place.
class InOctetStream {
public:
    explicit InOctetStream(size_t capacity) : isResettable_(true) { buffer_.reserve(capacity); }
    explicit InOctetStream(Octets octets) : data_(octets) {}
    InOctetStream(const InOctetStream&) = delete;
    InOctetStream& operator=(const InOctetStream&) = delete;

    /// Replaces the contents and returns to the start.
    void ResetAndWrite(Octets octets);

    uint8_t ReadUint8() { return ReadInteger<uint8_t>(); }
    uint16_t ReadUint16() { return ReadInteger<uint16_t>(); }
    uint32_t ReadUint32() { return ReadInteger<uint32_t>(); }
    uint64_t ReadUint64() { return ReadInteger<uint64_t>(); }
    /// Returns a view of the next octets. Throws, and reads nothing, if the count is negative or too large.
    Octets ReadOctets(int64_t count);

    uint32_t Position() const { return position_; }
    uint32_t Length() const { return static_cast<uint32_t>(data_.size()); }
    uint32_t RemainingOctetCount() const { return Length() - position_; }
    Octets GetBuffer() const { return data_; }
    Octets GetOffsetBuffer() const { return data_.subspan(position_); }  ///< the unread octets
    std::string ToString() const;                                        ///< "01-AB-FF"
    /// Returns the first octets, which identify the kind of packet. Logs show no more, because a command may contain a
    /// password.
    std::string HeadersToString() const;

private:
    template <class T>
    T ReadInteger() {
        if (RemainingOctetCount() < sizeof(T)) FailEndOfStream(sizeof(T));
        T value = 0;
        for (size_t i = 0; i < sizeof(T); ++i) value |= static_cast<T>(T{data_[position_ + i]} << (8 * i));
        position_ += sizeof(T);
        return value;
    }
    [[noreturn]] void FailEndOfStream(size_t requested) const;

    std::vector<uint8_t> buffer_;
    Octets data_;
    uint32_t position_ = 0;
    bool isResettable_ = false;
};

/// Writes a packet into a buffer of fixed capacity. Integers are little-endian.
class OutOctetStream {
public:
    explicit OutOctetStream(size_t capacity) : buffer_(capacity), data_(buffer_) {}
    /// Writes into the caller's memory, which must not be empty.
    explicit OutOctetStream(std::span<uint8_t> memory);
    OutOctetStream(const OutOctetStream&) = delete;
    OutOctetStream& operator=(const OutOctetStream&) = delete;

    void WriteUint8(uint8_t value) { WriteInteger(value); }
    void WriteUint16(uint16_t value) { WriteInteger(value); }
    void WriteUint32(uint32_t value) { WriteInteger(value); }
    void WriteUint64(uint64_t value) { WriteInteger(value); }
    void WriteOctets(Octets octets) {
        Require(octets.size());
        if (!octets.empty()) std::memcpy(data_.data() + position_, octets.data(), octets.size());
        position_ += static_cast<uint32_t>(octets.size());
    }

    void Seek(uint32_t position);  ///< anywhere within the capacity; later writes overwrite
    void Reset() { position_ = 0; }
    void ResizeAndReset(size_t capacity);

    /// Returns the octets before the current position.
    Octets Written() const { return data_.first(position_); }
    uint32_t Position() const { return position_; }
    uint32_t Capacity() const { return static_cast<uint32_t>(data_.size()); }
    uint32_t RemainingOctetCount() const { return Capacity() - position_; }
    /// Returns the whole buffer, for the bit writer.
    std::span<uint8_t> Memory() { return data_; }

private:
    template <class T>
    void WriteInteger(T value) {
        Require(sizeof(T));
        for (size_t i = 0; i < sizeof(T); ++i) data_[position_ + i] = static_cast<uint8_t>(value >> (8 * i));
        position_ += sizeof(T);
    }
    void Require(size_t count) const {
        if (RemainingOctetCount() < count) FailFull(count);
    }
    [[noreturn]] void FailFull(size_t count) const;

    std::vector<uint8_t> buffer_;
    std::span<uint8_t> data_;
    uint32_t position_ = 0;
};

/// Packets are passed around in pooled streams. A stream returns to its pool when its handle is destroyed.
using PooledInStream = Pooled<InOctetStream>;
using PooledOutStream = Pooled<OutOctetStream>;

}  // namespace tessary
