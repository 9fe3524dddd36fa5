/*
 * Supplies the checks, refills and error paths of the byte streams, and the hex texts for logs.
 * Both streams work through data_, a view of their own buffer_ or of the caller's memory, and
 * position_ stays within it. Code that resizes buffer_ must point data_ at it again.
 */
#include "wire/streams/octet_streams.h"

#include <algorithm>

namespace tessary {
namespace {

void AppendHex(std::string& out, uint8_t octet) {
    constexpr char digits[] = "0123456789ABCDEF";
    out += digits[octet >> 4];
    out += digits[octet & 15];
}

}  // namespace

std::string HexConverter::ToString(Octets octets, size_t maxLength) {
    std::string out;
    for (const uint8_t octet : octets.first(std::min(octets.size(), maxLength))) AppendHex(out, octet);
    return octets.size() > maxLength ? out + "..." : out;
}

void InOctetStream::ResetAndWrite(Octets octets) {
    if (!isResettable_) throw InvalidOperationException("Stream is not resettable");
    buffer_.assign(octets.begin(), octets.end());
    // The assignment can move or resize the buffer, so the view is renewed. Views returned earlier
    // by ReadOctets must not be used after a refill.
    data_ = buffer_;
    position_ = 0;
}

Octets InOctetStream::ReadOctets(int64_t count) {
    // Checked while the count is still 64 bits wide, so the casts below lose nothing.
    if (count < 0 || count > RemainingOctetCount())
        throw Exception(Format("Reading too. Pos: {0}, Len: {1}, Read: {2}", position_, Length(), count));
    const Octets octets = data_.subspan(position_, static_cast<size_t>(count));
    position_ += static_cast<uint32_t>(count);
    return octets;
}

std::string InOctetStream::ToString() const {
    std::string out;
    for (const uint8_t octet : data_) {
        if (!out.empty()) out += '-';
        AppendHex(out, octet);
    }
    return out;
}

std::string InOctetStream::HeadersToString() const { return HexConverter::ToString(data_, 16); }

void InOctetStream::FailEndOfStream(size_t requested) const {
    // The exception counts bits: four octets wanted with one left gives 32 and 8.
    throw EndOfStreamException(static_cast<int64_t>(requested) * 8, int64_t{RemainingOctetCount()} * 8);
}

OutOctetStream::OutOctetStream(std::span<uint8_t> memory) : data_(memory) {
    if (!memory.data()) throw ArgumentNullException("buffer");
    if (memory.empty()) throw ArgumentException("Buffer length must be greater than 0", "buffer");
}

// The end itself is allowed. Written() stops at the position, so after overwriting earlier octets,
// seek forward again to include the later ones.
void OutOctetStream::Seek(uint32_t position) {
    if (position > Capacity())
        throw ArgumentOutOfRangeException("position", Format("Can't seek to {0} of {1} octets.", position, Capacity()));
    position_ = position;
}

void OutOctetStream::ResizeAndReset(size_t capacity) {
    if (capacity > data_.size()) {
        // The own buffer never shrinks: going from 1500 octets to 100 and then 1200 allocates
        // nothing. A stream on the caller's memory moves to its own buffer here, without the old
        // contents.
        if (capacity > buffer_.size()) buffer_.resize(capacity);
        data_ = buffer_;
    }
    data_ = data_.first(capacity);
    position_ = 0;
}

void OutOctetStream::FailFull(size_t count) const {
    throw Exception(Format("Can't write {0} octets at {1} of {2}.", count, position_, Capacity()));
}

}  // namespace tessary
