#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/log/log.h"
#include "foundation/net/entity.h"
#include "wire/streams/bit_streams.h"
#include "wire/streams/quantisation.h"

/// Writes and reads the fields of records on a bit stream. Both classes are thin views, created on the stack for each
/// record. A value that does not fit its field throws and writes nothing. The bit stream deals with a full packet.
namespace tessary {

/// The layouts of the composite fields, each described once for both directions: Transfer writes a value into an
/// OutProtocolBitStream and fills it in from an InProtocolBitStream.
namespace layout {

void TransferEntity(auto& stream, auto& entity) {
    stream.Transfer(entity.Index, Entity::NumIndexBits);
    stream.Transfer(entity.Version, Entity::NumVersionBits);
}
void TransferVector(auto& stream, auto& vector, const FloatMeta& meta) {
    for (int i = 0; i < vector.length(); ++i) stream.Transfer(vector[i], meta);
}
void TransferVector3d(auto& stream, auto& vector) {
    stream.Transfer(vector.x);
    stream.Transfer(vector.y);
    stream.Transfer(vector.z);
}
void TransferQuaternion(auto& stream, auto& code, uint32_t bitsPerComponent) {
    stream.Transfer(code.x, bitsPerComponent);
    stream.Transfer(code.y, bitsPerComponent);
    stream.Transfer(code.z, bitsPerComponent);
    stream.Transfer(code.isNegativeW, 1);
}
/// Transfers the number of octets, then the octets.
void TransferOctets(auto& stream, auto& octets, uint32_t lengthBits) {
    auto length = static_cast<uint32_t>(octets.size());
    stream.Transfer(length, lengthBits);
    if constexpr (requires { octets.resize(length); }) octets.resize(length);
    for (auto& octet : octets) stream.Transfer(octet, 8);
}

}  // namespace layout

class OutProtocolBitStream {
public:
    static constexpr uint32_t BytesListLengthBits = 9, BytesListMaxLength = 511;
    static constexpr uint32_t ShortStringLengthBits = 6, ShortStringMaxSize = 63;
    static constexpr uint32_t EnumLengthBits = 6, EnumMaxValue = 63;

    /// Texts that are too long are reported to the logger.
    OutProtocolBitStream(OutBitStream& bitStream, const Logger& logger) : bits_(bitStream), logger_(logger) {}
    OutProtocolBitStream(OutBitStream& bitStream, const Logger&& temporary) = delete;

    void WriteBits(uint32_t value, uint32_t count) { bits_.WriteBits(value, count); }
    void WriteByte(uint8_t value) { Transfer(value, 8); }
    void WriteSByte(int8_t value) { Transfer(value, 8); }
    void WriteShort(int16_t value) { Transfer(value, 16); }
    void WriteUShort(uint16_t value) { Transfer(value, 16); }
    void WriteChar(char16_t value) { Transfer(value, 16); }
    /// Writes the distance from the offset.
    void WriteIntegerRange(int32_t value, uint32_t bitCount, int32_t offset) {
        WriteUIntegerRange(static_cast<uint32_t>(value), bitCount, static_cast<uint32_t>(offset));
    }
    void WriteUIntegerRange(uint32_t value, uint32_t bitCount, uint32_t offset) { WriteBits(value - offset, bitCount); }
    void WriteLong(int64_t value) { bits_.WriteUint64(static_cast<uint64_t>(value)); }
    void WriteULong(uint64_t value) { bits_.WriteUint64(value); }
    void WriteDouble(double value) { Transfer(value); }
    void WriteFloat(float value, const FloatMeta& meta) { Transfer(value, meta); }
    void WriteVector2(const Vector2& value, const FloatMeta& meta) { layout::TransferVector(*this, value, meta); }
    void WriteVector3(const Vector3& value, const FloatMeta& meta) { layout::TransferVector(*this, value, meta); }
    void WriteVector4(const Vector4& value, const FloatMeta& meta) { layout::TransferVector(*this, value, meta); }
    void WriteColor(const Color& c, const FloatMeta& meta) { WriteVector4({c.r, c.g, c.b, c.a}, meta); }
    void WriteVector3d(const Vector3d& value) { layout::TransferVector3d(*this, value); }
    void WriteQuaternion(const Quaternion& value, int32_t bitsPerComponent) {
        const auto code = QuaternionCode::Encode(value, bitsPerComponent);
        layout::TransferQuaternion(*this, code, static_cast<uint32_t>(bitsPerComponent));
    }
    /// Writes at most 63 octets of UTF-8 and drops the rest.
    void WriteShortString(std::string_view text);
    void WriteBool(bool value) { WriteBits(value, 1); }
    void WriteEnum(uint32_t value);
    /// Writes one bit and returns it, so that the caller can branch on it.
    bool WriteMask(bool value) {
        WriteBits(value, 1);
        return value;
    }
    void WriteMaskBits(uint32_t mask, uint32_t numBits) { WriteBits(mask, numBits); }
    void WriteEntity(Entity entity) {
        entity.AssertRelative();
        layout::TransferEntity(*this, entity);
    }
    void WriteBytesList(Octets data);

    template <std::integral T>
    void Transfer(T value, uint32_t count) {
        WriteBits(static_cast<std::make_unsigned_t<T>>(value), count);
    }
    void Transfer(float value, const FloatMeta& meta) {
        WriteBits(meta.Encode(value), static_cast<uint32_t>(meta.BitCount));
    }
    void Transfer(double value) { bits_.WriteUint64(std::bit_cast<uint64_t>(value)); }

private:
    OutBitStream& bits_;
    const Logger& logger_;
};

class InProtocolBitStream {
public:
    explicit InProtocolBitStream(InBitStream& bitStream) : bits_(bitStream) {}

    uint32_t ReadBits(uint32_t count) { return bits_.ReadBits(count); }
    uint8_t ReadByte() { return static_cast<uint8_t>(ReadBits(8)); }
    int8_t ReadSByte() { return static_cast<int8_t>(ReadBits(8)); }
    int16_t ReadShort() { return static_cast<int16_t>(ReadBits(16)); }
    uint16_t ReadUShort() { return static_cast<uint16_t>(ReadBits(16)); }
    char16_t ReadChar() { return static_cast<char16_t>(ReadBits(16)); }
    int32_t ReadIntegerRange(uint32_t bitCount, int32_t offset) {
        return static_cast<int32_t>(ReadUIntegerRange(bitCount, static_cast<uint32_t>(offset)));
    }
    uint32_t ReadUIntegerRange(uint32_t bitCount, uint32_t offset) { return ReadBits(bitCount) + offset; }
    int64_t ReadLong() { return static_cast<int64_t>(bits_.ReadUint64()); }
    uint64_t ReadULong() { return bits_.ReadUint64(); }
    double ReadDouble() { return std::bit_cast<double>(bits_.ReadUint64()); }
    float ReadFloat(const FloatMeta& meta) { return meta.Decode(ReadBits(static_cast<uint32_t>(meta.BitCount))); }
    Vector2 ReadVector2(const FloatMeta& meta) { return ReadVector<Vector2>(meta); }
    Vector3 ReadVector3(const FloatMeta& meta) { return ReadVector<Vector3>(meta); }
    Vector4 ReadVector4(const FloatMeta& meta) { return ReadVector<Vector4>(meta); }
    Color ReadColor(const FloatMeta& meta) {
        const Vector4 c = ReadVector4(meta);
        return {c.x, c.y, c.z, c.w};
    }
    Vector3d ReadVector3d() {
        Vector3d value;
        layout::TransferVector3d(*this, value);
        return value;
    }
    Quaternion ReadQuaternion(int32_t bitsPerComponent) {
        QuaternionCode code;
        layout::TransferQuaternion(*this, code, static_cast<uint32_t>(bitsPerComponent));
        return code.Decode(bitsPerComponent);
    }
    /// Reads a text. Octets that are not valid UTF-8 become replacement characters.
    std::string ReadShortString() {
        std::string text;
        ReadShortString(text);
        return text;
    }
    /// Appends the text to `out`, so that repeated reads need no new memory.
    void ReadShortString(std::string& out);
    bool ReadBool() { return ReadBits(1) != 0; }
    uint32_t ReadEnum() { return ReadBits(OutProtocolBitStream::EnumLengthBits); }
    bool ReadMask() { return ReadBool(); }
    uint32_t ReadMaskBits(uint32_t numBits) { return ReadBits(numBits); }
    Entity ReadEntity() {
        Entity entity;
        layout::TransferEntity(*this, entity);
        return entity;
    }
    std::vector<uint8_t> ReadBytesList();
    /// Appends the octets to `out`.
    void ReadBytesList(std::string& out);

    template <std::integral T>
    void Transfer(T& value, uint32_t count) {
        value = static_cast<T>(ReadBits(count));
    }
    void Transfer(float& value, const FloatMeta& meta) { value = ReadFloat(meta); }
    void Transfer(double& value) { value = ReadDouble(); }

private:
    template <class Vector>
    Vector ReadVector(const FloatMeta& meta) {
        Vector value;
        layout::TransferVector(*this, value, meta);
        return value;
    }
    InBitStream& bits_;
};

/// Writes by how many frames a field is newer than its entity's reference frame. Small numbers need few bits.
inline void WriteFieldSimFrameDelta(OutProtocolBitStream& stream, uint8_t delta) {
    if (!stream.WriteMask(delta > 0)) return;
    if (!stream.WriteMask(delta > 3)) return stream.WriteBits(delta, 2);
    if (!stream.WriteMask(delta > 15)) return stream.WriteBits(delta, 4);
    stream.WriteBits(delta, 8);
}
inline uint8_t ReadFieldSimFrameDelta(InProtocolBitStream& stream) {
    if (!stream.ReadMask()) return 0;
    const uint32_t bitCount = !stream.ReadMask() ? 2 : !stream.ReadMask() ? 4 : 8;
    return static_cast<uint8_t>(stream.ReadBits(bitCount));
}

}  // namespace tessary
