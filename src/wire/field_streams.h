/*
 * Converts typed record fields to runs of bits and back. The writer and the reader mirror each
 * other: a record is read with the matching calls in the order in which it was written, with the
 * same bit counts, offsets and float metas, because the stream holds neither types nor field
 * boundaries. Both views only refer to a bit stream, so its position is the state that successive
 * calls share, and one wrong width shifts everything after it.
 */
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "foundation/entity.h"
#include "foundation/log.h"
#include "wire/bit_streams.h"
#include "wire/quantisation.h"

/// The fields of records on a bit stream. Both classes are thin views that are made on the stack for each record.
/// A value that does not fit into its field throws and writes nothing; a full packet is the bit stream's matter.
namespace tessary {

class OutProtocolBitStream {
public:
    // The maximum is the largest number that the length field can hold: 9 bits give 2^9 - 1 = 511.
    // The two must change together, and on both ends of the connection. The same holds for the
    // 6-bit fields below and their 63.
    static constexpr uint32_t BytesListLengthBits = 9, BytesListMaxLength = 511;
    static constexpr uint32_t ShortStringLengthBits = 6, ShortStringMaxSize = 63;
    static constexpr uint32_t EnumLengthBits = 6, EnumMaxValue = 63;

    /// The logger hears of texts that are too long.
    OutProtocolBitStream(OutBitStream& bitStream, const Logger& logger) : bits_(bitStream), logger_(logger) {}

    void WriteBits(uint32_t value, uint32_t count) { bits_.WriteBits(value, count); }
    void WriteByte(uint8_t value) { bits_.WriteBits(value, 8); }
    // The cast to the unsigned type of the same width keeps the sign from spreading: -1 becomes
    // 255, which fits into 8 bits, and not 0xFFFFFFFF.
    void WriteSByte(int8_t value) { bits_.WriteBits(static_cast<uint8_t>(value), 8); }
    void WriteShort(int16_t value) { bits_.WriteBits(static_cast<uint16_t>(value), 16); }
    void WriteUShort(uint16_t value) { bits_.WriteBits(value, 16); }
    void WriteChar(char16_t value) { bits_.WriteBits(value, 16); }
    // Stores the distance from offset, calculated without a sign so that it cannot overflow. With
    // offset -10 and 5 bits, -3 is stored as 7. A value below the offset wraps to a huge number,
    // which does not fit into a field of 5 bits.
    void WriteIntegerRange(int32_t value, uint32_t bitCount, int32_t offset) {
        bits_.WriteBits(static_cast<uint32_t>(value) - static_cast<uint32_t>(offset), bitCount);
    }
    void WriteUIntegerRange(uint32_t value, uint32_t bitCount, uint32_t offset) {
        bits_.WriteBits(value - offset, bitCount);
    }
    void WriteLong(int64_t value) { bits_.WriteUint64(static_cast<uint64_t>(value)); }
    void WriteULong(uint64_t value) { bits_.WriteUint64(value); }
    void WriteDouble(double value) { bits_.WriteUint64(std::bit_cast<uint64_t>(value)); }
    // The meta determines both the encoding and the width, so the reader needs an equal one.
    void WriteFloat(float value, const FloatMeta& meta) {
        bits_.WriteBits(meta.Encode(value), static_cast<uint32_t>(meta.BitCount));
    }
    void WriteVector2(const Vector2& v, const FloatMeta& meta) { WriteFloat(v.x, meta), WriteFloat(v.y, meta); }
    void WriteVector3(const Vector3& v, const FloatMeta& meta) {
        WriteFloat(v.x, meta), WriteFloat(v.y, meta), WriteFloat(v.z, meta);
    }
    void WriteVector4(const Vector4& v, const FloatMeta& meta) {
        WriteFloat(v.x, meta), WriteFloat(v.y, meta), WriteFloat(v.z, meta), WriteFloat(v.w, meta);
    }
    // Has the same layout as a Vector4, in the order r, g, b, a, on which ReadColor relies.
    void WriteColor(const Color& c, const FloatMeta& meta) { WriteVector4({c.r, c.g, c.b, c.a}, meta); }
    void WriteVector3d(const Vector3d& v) { WriteDouble(v.x), WriteDouble(v.y), WriteDouble(v.z); }
    void WriteQuaternion(const Quaternion& q, int32_t bitsPerComponent);
    /// At most 63 octets of UTF-8; the rest is cut off.
    void WriteShortString(std::string_view text);
    void WriteBool(bool value) { bits_.WriteBits(value, 1); }
    void WriteEnum(uint32_t value);
    /// A bit that tells whether something follows; returned so that the caller can branch on it.
    bool WriteMask(bool value) {
        bits_.WriteBits(value, 1);
        return value;
    }
    // The number of bits is not written, so the reader must know it from elsewhere.
    void WriteMaskBits(uint32_t mask, uint32_t numBits) { bits_.WriteBits(mask, numBits); }
    // Only the index and the version go onto the wire. The reader marks every entity as relative,
    // hence the check before the first bit is written.
    void WriteEntity(Entity entity) {
        entity.AssertRelative();
        bits_.WriteBits(entity.Index, Entity::NumIndexBits);
        bits_.WriteBits(entity.Version, Entity::NumVersionBits);
    }
    void WriteBytesList(Octets data);

private:
    // Not owned: the bit stream and the logger must outlive this view.
    OutBitStream& bits_;
    const Logger& logger_;
};

class InProtocolBitStream {
public:
    explicit InProtocolBitStream(InBitStream& bitStream) : bits_(bitStream) {}

    uint32_t ReadBits(uint32_t count) { return bits_.ReadBits(count); }
    uint8_t ReadByte() { return static_cast<uint8_t>(bits_.ReadBits(8)); }
    // The narrowing cast brings the sign back: 255 becomes -1.
    int8_t ReadSByte() { return static_cast<int8_t>(bits_.ReadBits(8)); }
    int16_t ReadShort() { return static_cast<int16_t>(bits_.ReadBits(16)); }
    uint16_t ReadUShort() { return static_cast<uint16_t>(bits_.ReadBits(16)); }
    char16_t ReadChar() { return static_cast<char16_t>(bits_.ReadBits(16)); }
    int32_t ReadIntegerRange(uint32_t bitCount, int32_t offset) {
        // The unsigned sum wraps round to the original value: a stored 7 with offset -10 gives -3
        // again.
        return static_cast<int32_t>(bits_.ReadBits(bitCount) + static_cast<uint32_t>(offset));
    }
    uint32_t ReadUIntegerRange(uint32_t bitCount, uint32_t offset) { return bits_.ReadBits(bitCount) + offset; }
    int64_t ReadLong() { return static_cast<int64_t>(bits_.ReadUint64()); }
    uint64_t ReadULong() { return bits_.ReadUint64(); }
    double ReadDouble() { return std::bit_cast<double>(bits_.ReadUint64()); }
    float ReadFloat(const FloatMeta& meta) { return meta.Decode(bits_.ReadBits(static_cast<uint32_t>(meta.BitCount))); }
    // The members of a braced list are read from left to right.
    Vector2 ReadVector2(const FloatMeta& meta) { return Vector2{ReadFloat(meta), ReadFloat(meta)}; }
    Vector3 ReadVector3(const FloatMeta& meta) { return Vector3{ReadFloat(meta), ReadFloat(meta), ReadFloat(meta)}; }
    Vector4 ReadVector4(const FloatMeta& meta) {
        return Vector4{ReadFloat(meta), ReadFloat(meta), ReadFloat(meta), ReadFloat(meta)};
    }
    Color ReadColor(const FloatMeta& meta) {
        return Color{ReadFloat(meta), ReadFloat(meta), ReadFloat(meta), ReadFloat(meta)};
    }
    Vector3d ReadVector3d() { return Vector3d{ReadDouble(), ReadDouble(), ReadDouble()}; }
    Quaternion ReadQuaternion(int32_t bitsPerComponent);
    std::string ReadShortString();
    bool ReadBool() { return bits_.ReadBits(1) != 0; }
    uint32_t ReadEnum() { return bits_.ReadBits(OutProtocolBitStream::EnumLengthBits); }
    bool ReadMask() { return bits_.ReadBits(1) != 0; }
    uint32_t ReadMaskBits(uint32_t numBits) { return bits_.ReadBits(numBits); }
    Entity ReadEntity() {
        // Index and version are read in separate statements to fix their order, which must be that
        // of WriteEntity.
        const uint32_t index = bits_.ReadBits(Entity::NumIndexBits);
        const uint32_t version = bits_.ReadBits(Entity::NumVersionBits);
        return {static_cast<uint16_t>(index), static_cast<uint8_t>(version), Entity::Relative};
    }
    std::vector<uint8_t> ReadBytesList();

private:
    InBitStream& bits_;
};

/// How many frames a field is newer than its entity's reference frame; small numbers take few bits.
void WriteFieldSimFrameDelta(OutProtocolBitStream& stream, uint8_t delta);
uint8_t ReadFieldSimFrameDelta(InProtocolBitStream& stream);

}  // namespace tessary
