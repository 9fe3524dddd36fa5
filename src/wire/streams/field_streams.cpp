/*
 * Moves short texts, byte lists and enum values between memory and a bit stream. Texts and lists
 * travel as a length of fixed width, then 8 bits per octet, through layout::TransferOctets in both
 * directions. The writers check or cut their input before the first bit goes out. The readers take
 * their length widths from OutProtocolBitStream, so a change there alters both directions at once.
 */
#include "wire/streams/field_streams.h"

#include <algorithm>

namespace tessary {

/// Returns the length of a text in UTF-16 units: two for a character of four octets, otherwise one.
static size_t CountUtf16Units(std::string_view utf8) {
    size_t units = 0;
    for (const char octet : utf8) units += static_cast<uint8_t>(octet) >= 0xF0 ? 2 : BeginsCharacter(octet);
    return units;
}

void OutProtocolBitStream::WriteShortString(std::string_view text) {
    // Valid UTF-8 never has more UTF-16 units than octets, so the size test spares short texts the
    // count.
    if (text.size() > ShortStringMaxSize && CountUtf16Units(text) > ShortStringMaxSize)
        logger_.Error(Error::StringTooLong, {{"len", text.size()}, {"max", ShortStringMaxSize}});
    text = text.substr(0, ShortStringMaxSize);
    layout::TransferOctets(*this, text, ShortStringLengthBits);
}

/// The part that is being appended to a text, as a separate list of octets.
struct Appended {
    std::string& text;
    // Fixed before the text grows: with 5 octets present and a length of 3, resize makes it 8 and
    // begin() points at index 5.
    const size_t start = text.size();
    size_t size() const { return text.size() - start; }
    void resize(size_t size) { text.resize(start + size); }
    char* begin() { return text.data() + start; }
    char* end() { return text.data() + text.size(); }
};

void InProtocolBitStream::ReadShortString(std::string& out) {
    Appended octets{out};
    layout::TransferOctets(*this, octets, OutProtocolBitStream::ShortStringLengthBits);
    const std::string_view text(octets.begin(), octets.size());
    // The writer's cut at 63 octets can split a character. Octets before start stay untouched.
    if (!IsValidUtf8(text)) out.replace(octets.start, octets.size(), ToValidUtf8(text));
}

void OutProtocolBitStream::WriteBytesList(Octets data) {
    // Nine bits hold at most 511.
    if (data.size() > BytesListMaxLength)
        throw ArgumentException(Format("Array too long. Max size: {0} bytes.", BytesListMaxLength));
    layout::TransferOctets(*this, data, BytesListLengthBits);
}

std::vector<uint8_t> InProtocolBitStream::ReadBytesList() {
    std::vector<uint8_t> data;
    layout::TransferOctets(*this, data, OutProtocolBitStream::BytesListLengthBits);
    return data;
}

void InProtocolBitStream::ReadBytesList(std::string& out) {
    Appended octets{out};
    layout::TransferOctets(*this, octets, OutProtocolBitStream::BytesListLengthBits);
}

void OutProtocolBitStream::WriteEnum(uint32_t value) {
    if (value > EnumMaxValue) throw Exception(Format("Enum too large. Max enum value: {0} bytes.", EnumMaxValue));
    WriteBits(value, EnumLengthBits);
}

}  // namespace tessary
