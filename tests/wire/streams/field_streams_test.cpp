/*
 * Compares fields bit for bit with layouts written out as text. A callback writes the field and
 * its bits are turned into text; then a second stream, filled from the expected text, is read
 * back. Writer and reader are thus each held to the literal layout. The other cases cover strings
 * that are cut, values refused before a bit is written, and the tags of a stream made with its
 * debug flag on. Output has to be flushed before its octets are read, and lengths are given in
 * bits.
 */
#include "wire/streams/field_streams.h"

#include <gmock/gmock.h>

#include <functional>

#include "tests/support/log_lines.h"

namespace tessary {
namespace {

using testing::ThrowsMessage;

const Logger logger;

std::string Repeat(std::string_view text, int count) {
    std::string out;
    for (int i = 0; i < count; ++i) out += text;
    return out;
}

/// The bits that something writes, as a text of 0 and 1. Blanks in the expected texts only group them.
std::string Bits(const std::function<void(OutProtocolBitStream&)>& write) {
    OutOctetStream octets(1024);
    OutBitStream bits(octets);
    OutProtocolBitStream stream(bits, logger);
    write(stream);
    bits.Flush();
    // The length in bits keeps the padding of the last octet out of the text: 3 bits written give
    // 3 characters, not 8.
    InBitStream in(octets.Written(), bits.Position());
    std::string text;
    while (!in.IsEof()) text += in.ReadBits(1) ? '1' : '0';
    return text;
}
std::string Plain(std::string text) {
    std::erase(text, ' ');
    return text;
}

/// Each kind of field, written and read back.
template <class T>
void ExpectField(const std::string& bits, const T& value, const std::function<void(OutProtocolBitStream&)>& write,
                 const std::function<T(InProtocolBitStream&)>& read) {
    // The reader below gets the expected bits, not the ones just written, so that matching
    // mistakes in writer and reader cannot hide each other.
    EXPECT_EQ(Bits(write), Plain(bits));
    OutOctetStream octets(64);
    OutBitStream out(octets);
    // Plain has to come first, because a blank would turn into 32 - 48 = -16 here.
    for (const char bit : Plain(bits)) out.WriteBits(bit - '0', 1);
    out.Flush();
    InBitStream in(octets.Written(), out.Position());
    InProtocolBitStream stream(in);
    EXPECT_EQ(read(stream), value) << bits;
    // Equal values are not enough: a reader that leaves bits behind would shift each field that
    // follows.
    EXPECT_TRUE(in.IsEof()) << bits;
}
// The arguments after Kind go to both the write and the read call, so the two cannot disagree on a
// width or a range. The type of the value selects T, which is why the cases spell out types such
// as uint8_t{254}. A braced value with commas needs parentheses around it, or the preprocessor
// splits it.
#define EXPECT_FIELD(bits, value, Kind, ...)                                               \
    ExpectField<std::decay_t<decltype(value)>>(                                            \
        bits, value, [](auto& out) { out.Write##Kind(value __VA_OPT__(, ) __VA_ARGS__); }, \
        [](auto& in) { return in.Read##Kind(__VA_ARGS__); })

TEST(FieldStreamsTest, EveryTypeHasItsLayout) {
    EXPECT_FIELD("101", 5u, Bits, 3);
    EXPECT_FIELD("11111110", uint8_t{254}, Byte);
    EXPECT_FIELD("11111110", int8_t{-2}, SByte);
    EXPECT_FIELD("11111111 11111110", int16_t{-2}, Short);
    EXPECT_FIELD("11111111 11111110", uint16_t{65534}, UShort);
    EXPECT_FIELD("00100000 10101100", u'\u20AC', Char);
    // Ranges send the distance from the minimum: -3 - (-8) = 5, which is 0101 in 4 bits.
    EXPECT_FIELD("0101", -3, IntegerRange, 4, -8);
    // The distance is 2^31 here, and 2^32 - 1 in the next case. Neither fits int32_t, so a signed
    // subtraction would overflow.
    EXPECT_FIELD("10000000000000000000000000000000", 0, IntegerRange, 32, INT32_MIN);
    EXPECT_FIELD("11111111111111111111111111111111", INT32_MAX, IntegerRange, 32, INT32_MIN);
    EXPECT_FIELD("0011", 13u, UIntegerRange, 4, 10);
    EXPECT_FIELD(std::string(62, '1') + "10", int64_t{-2}, Long);
    EXPECT_FIELD("1" + std::string(63, '0'), uint64_t{1} << 63, ULong);
    EXPECT_FIELD("1 01111111111 1000" + std::string(48, '0'), -1.5, Double);
    EXPECT_FIELD("1 01111111 10000000000000000000000", -1.5f, Float, FloatMeta::NoCompression());
    // Truncation to 16 bits leaves the sign, the 8 exponent bits and the upper 7 bits of the
    // mantissa.
    EXPECT_FIELD("1 01111111 1000000", -1.5f, Float, FloatMeta::ForTruncated(16));
    // The range of 20 in steps of 0.01 has 2000 steps and takes 11 bits; 0 lies 1000 steps above
    // -10.
    EXPECT_FIELD("01111101000", 0.0f, Float, FloatMeta::ForFixedPoint(-10, 10, 0.01));
    EXPECT_FIELD("00 01", Vector2(0, 1), Vector2, FloatMeta::ForFixedPoint(0, 3, 1));
    EXPECT_FIELD("00 01 10", Vector3(0, 1, 2), Vector3, FloatMeta::ForFixedPoint(0, 3, 1));
    EXPECT_FIELD("00 01 10 11", Vector4(0, 1, 2, 3), Vector4, FloatMeta::ForFixedPoint(0, 3, 1));
    EXPECT_FIELD("00 01 10 11", (Color{0, 1, 2, 3}), Color, FloatMeta::ForFixedPoint(0, 3, 1));
    // Since -0.0 equals 0.0, only the comparison of the written bits shows that the sign is kept.
    EXPECT_FIELD("0011111111110000" + std::string(48, '0') + std::string(64, '0') + "1" + std::string(63, '0'),
                 Vector3d(1, 0, -0.0), Vector3d);
    // With 4 bits a component runs from -7 to 7, so -1 becomes -7, or 1001. The last bit is the
    // sign of the first constructor argument, which is not sent otherwise, as the next case shows.
    EXPECT_FIELD("0000 1001 0000 0", Quaternion(0, 0, -1, 0), Quaternion, 4);
    EXPECT_FIELD("0000 0000 0000 1", Quaternion(-1, 0, 0, 0), Quaternion, 4);
    EXPECT_FIELD("1", true, Bool);
    EXPECT_FIELD("0", false, Mask);
    EXPECT_FIELD("111111", 63u, Enum);
    EXPECT_FIELD("00110", 6u, MaskBits, 5);
    EXPECT_FIELD("0000000000000011 1111", Entity(3, 15, Entity::Relative), Entity);
    // A length of 6 bits comes first, then the octets. Lists of octets have a length of 9 bits.
    EXPECT_FIELD("000010 01100001 01100010", std::string("ab"), ShortString);
    EXPECT_FIELD("000000", std::string(), ShortString);
    EXPECT_FIELD("000000010 00000001 11111111", (std::vector<uint8_t>{1, 255}), BytesList);
    EXPECT_FIELD("000000000", std::vector<uint8_t>(), BytesList);
}

TEST(FieldStreamsTest, FrameDeltasTakeAsManyBitsAsTheyNeed) {
    // The prefix tells the width: 0 stands for zero itself, 10 is followed by 2 bits, 110 by 4 and
    // 111 by 8. The cases are the smallest and largest value of each width.
    const std::pair<uint8_t, const char*> cases[] = {
        {0, "0"},         {1, "10 01"},         {3, "10 11"},          {4, "110 0100"},
        {15, "110 1111"}, {16, "111 00010000"}, {255, "111 11111111"},
    };
    for (const auto& [delta, bits] : cases)
        ExpectField<uint8_t>(
            bits, delta, [delta = delta](auto& out) { WriteFieldSimFrameDelta(out, delta); },
            [](auto& in) { return ReadFieldSimFrameDelta(in); });
    // The first four bits are the prefix 10 and the value 00. The writer sends zero as a single
    // bit, but the reader has to accept this longer form too.
    const uint8_t zeroInTwoBits[] = {0b10000000};
    InBitStream in(zeroInTwoBits, 4);
    InProtocolBitStream stream(in);
    EXPECT_EQ(ReadFieldSimFrameDelta(stream), 0);
}

TEST(FieldStreamsTest, ShortStringsAreCutAt63Octets) {
    // The cut goes by UTF-8 octets, the warning by UTF-16 units. In the last row 63 octets hold
    // "aa" and 15 characters of four octets, which makes 62; the odd octet reads as U+FFFD.
    struct {
        std::string text;
        std::string read;
        std::vector<std::string> log;
    } const cases[] = {
        {std::string(63, 'a'), std::string(63, 'a'), {}},
        {std::string(64, 'a'), std::string(63, 'a'), {"Error String too long, truncating. len=64 max=63"}},
        // 40 characters of two octets are not too long, yet the last one loses its half.
        {Repeat("\u00E4", 40), Repeat("\u00E4", 31) + "\uFFFD", {}},
        // These 33 characters are 64 UTF-16 units.
        {"aa" + Repeat("\U0001F600", 31),
         "aa" + Repeat("\U0001F600", 15) + "\uFFFD",
         {"Error String too long, truncating. len=126 max=63"}},
    };
    for (const auto& row : cases) {
        LogLines log;
        // 64 octets just hold the longest string: 6 + 63 * 8 = 510 bits.
        OutOctetStream octets(64);
        OutBitStream out(octets);
        OutProtocolBitStream(out, logger).WriteShortString(row.text);
        out.Flush();
        InBitStream in(octets.Written(), out.Position());
        EXPECT_EQ(out.Position(), 6u + 63 * 8);
        EXPECT_EQ(InProtocolBitStream(in).ReadShortString(), row.read);
        EXPECT_EQ(log.lines, row.log);
    }
}

TEST(FieldStreamsTest, RefusedValuesWriteNothing) {
    OutOctetStream octets(1024);
    OutBitStream bits(octets);
    // The refusals share one stream, so the single check of the position after them shows a
    // partial write by any of them.
    OutProtocolBitStream out(bits, logger);
    // 8 - (-8) = 16 is one more than 4 bits can hold.
    EXPECT_THAT([&] { out.WriteIntegerRange(8, 4, -8); },
                ThrowsMessage<Exception>("insufficient bits (4) for value (16), max value is 15"));
    EXPECT_THAT([&] { out.WriteEnum(64); }, ThrowsMessage<Exception>("Enum too large. Max enum value: 63 bytes."));
    EXPECT_THAT([&] { out.WriteBytesList(std::vector<uint8_t>(512)); },
                ThrowsMessage<ArgumentException>("Array too long. Max size: 511 bytes."));
    EXPECT_THAT(
        [&] {
            out.WriteEntity({7, 0, Entity::Absolute});
        },
        ThrowsMessage<Exception>("expected relative entityID, got absolute 7"));
    EXPECT_THAT([&] { out.WriteFloat(1, {.Compression = static_cast<FloatCompression>(3)}); },
                ThrowsMessage<ArgumentException>("Unsupported compression type"));
    EXPECT_EQ(bits.Position(), 0u);
    // The longest list that a 9-bit length can describe, and the stream still works after the
    // refusals.
    out.WriteBytesList(std::vector<uint8_t>(511));
    EXPECT_EQ(bits.Position(), 9u + 4088);
}

TEST(FieldStreamsTest, EachPartOfAFieldHasItsTag) {
    OutOctetStream octets(1024);
    OutBitStream bits(octets, true);
    OutProtocolBitStream out(bits, logger);
    out.WriteBytesList(std::vector<uint8_t>(2));
    // The length and each of the two octets have a tag, which makes three.
    EXPECT_EQ(bits.Position(), 9u + 16 + DebugBitsSize(3));
    bits.Seek(0);
    WriteFieldSimFrameDelta(out, 4);
    // The value 4 takes 3 prefix bits and 4 value bits. The four tags show that each prefix bit is
    // a part of its own.
    EXPECT_EQ(bits.Position(), 7 + DebugBitsSize(4));
    bits.Seek(0);
    out.WriteQuaternion({1, 0, 0, 0}, 32);
    // Three components of 32 bits and the sign bit make 97 bits in four parts.
    EXPECT_EQ(bits.Position(), 97 + DebugBitsSize(4));
}

}  // namespace
}  // namespace tessary
