/*
 * Covers writing and reading values of arbitrary bit width on top of octet streams. A writer
 * appends bits to an octet stream and has to be flushed before the octets are looked at; a reader
 * takes the octets together with the number of valid bits. Both can carry type tags, which must be
 * switched on at both ends. The last test compares random writes and rollbacks with a plain list
 * of bits.
 */
#include "wire/streams/bit_streams.h"

#include <gmock/gmock.h>

#include "tests/support/log_lines.h"
#include "tests/support/random_input.h"

namespace tessary {
namespace {

using testing::ElementsAre;
using testing::ThrowsMessage;

TEST(BitStreamsTest, PacksTheMostSignificantBitFirst) {
    OutOctetStream octets(5);
    octets.WriteUint8(0xEE);  // the bits begin behind it
    OutBitStream out(octets);
    out.WriteBits(1, 1);
    out.WriteBits(5, 3);
    out.WriteBits(0x1FF, 9);
    // The 13 bits 1, 101 and 111111111 join to 11011111 11111, and the flush fills the last octet
    // with zeros.
    out.Flush();
    EXPECT_THAT(octets.Written(), ElementsAre(0xEE, 0xDF, 0xF8));

    InBitStream in(octets.Written().subspan(1), 13);
    EXPECT_EQ(in.ReadBits(1), 1u);
    EXPECT_EQ(in.ReadBits(3), 5u);
    EXPECT_EQ(in.ReadBits(9), 0x1FFu);
    EXPECT_TRUE(in.IsEof());
}

TEST(BitStreamsTest, RefusesValuesThatDoNotFit) {
    OutOctetStream octets(8);
    OutBitStream out(octets, true);
    EXPECT_THAT([&] { out.WriteBits(8, 3); },
                ThrowsMessage<Exception>("insufficient bits (3) for value (8), max value is 7"));
    EXPECT_THAT([&] { out.WriteBits(1, 0); },
                ThrowsMessage<Exception>("insufficient bits (0) for value (1), max value is 0"));
    EXPECT_THAT([&] { out.WriteBits(1, 33); }, ThrowsMessage<Exception>("Max 32 bits to write "));
    // One of the 16 bits is the sign, which leaves 15 for the magnitude. So -32768 is refused
    // although an int16_t can hold it.
    EXPECT_THAT([&] { out.WriteSignedBits(-32768, 16); },
                ThrowsMessage<Exception>("insufficient bits (15) for value (32768), max value is 32767"));
    // A refused value leaves nothing behind, not even its tag.
    EXPECT_EQ(out.Position(), 0u);
}

TEST(BitStreamsTest, AFullWriterCountsTheMissingBits) {
    OutOctetStream octets(2);
    OutBitStream out(octets);
    out.WriteBits(0x3FF, 10);
    // A value is written whole or not at all: 10 + 8 bits exceed 16 by 2, so the position stays at
    // 10.
    out.WriteBits(0, 8);
    EXPECT_EQ(out.Position(), 10u);
    EXPECT_TRUE(out.IsFull());
    EXPECT_EQ(out.OverflowBitCount(), 2u);
    out.WriteBits(0, 5);  // would fit, but comes behind something that did not
    // Seeking to the current position discards nothing, so the writer stays full and the count
    // remains 2 + 5 = 7.
    out.Seek(10);         // no way out
    EXPECT_EQ(out.Position(), 10u);
    EXPECT_TRUE(out.IsFull());
    EXPECT_EQ(out.OverflowBitCount(), 7u);

    // Going back before the current position makes the writer usable again.
    out.Seek(8);
    EXPECT_FALSE(out.IsFull());
    EXPECT_EQ(out.OverflowBitCount(), 0u);
    out.WriteBits(0x55, 8);
    // Full also means that the last bit is taken, even with nothing lost.
    EXPECT_TRUE(out.IsFull());
    EXPECT_EQ(out.OverflowBitCount(), 0u);
    EXPECT_THAT([&] { out.Seek(17); }, ThrowsMessage<ArgumentOutOfRangeException>("Can't seek forwards."));
    out.Flush();
    // The two ones written earlier at bits 8 and 9 are replaced by 01, not merged with it.
    EXPECT_THAT(octets.Written(), ElementsAre(0xFF, 0x55));
}

TEST(BitStreamsTest, SignedNumbersAreSignAndMagnitude) {
    OutOctetStream octets(8);
    OutBitStream out(octets);
    out.WriteSignedBits(-5, 4);
    out.WriteSignedBits(5, 4);
    out.WriteSignedBits(-INT32_MAX, 32);
    out.Flush();
    // -5 is sign 1 and magnitude 101, 5 is 0 and 101, together 0xD5. -INT32_MAX is a sign followed
    // by 31 ones.
    EXPECT_THAT(octets.Written(), ElementsAre(0xD5, 0xFF, 0xFF, 0xFF, 0xFF));
    InBitStream in(octets.Written(), 40);
    EXPECT_EQ(in.ReadSignedBits(4), -5);
    EXPECT_EQ(in.ReadSignedBits(4), 5);
    EXPECT_EQ(in.ReadSignedBits(32), -INT32_MAX);
}

TEST(BitStreamsTest, TagsRevealAWrongLayout) {
    OutOctetStream octets(64);
    OutBitStream out(octets, true);
    out.WriteUint8(7);
    // A tag of 10 bits precedes the 8 bits of the value.
    EXPECT_EQ(out.Position(), 18u);
    out.WriteUint64(1);
    out.WriteInt16(-1);
    out.WriteRawBits(3, 2);
    out.Flush();
    // The tag is a type in 3 bits and a width in 7: 001 and 0001000 for 8 bits, followed by the
    // value 00000111. The next tag begins with 011 and the first bits of 1000000, which is 64.
    EXPECT_THAT(octets.Written().first(3), ElementsAre(0b00100010, 0b00000001, 0b11'011'100));

    // Each call starts a new reader at the first tag, so the failing reads below do not depend on
    // each other.
    auto reader = [&] { return InBitStream(octets.Written(), 8 * octets.Position(), true); };
    InBitStream in = reader();
    EXPECT_EQ(in.ReadUint8(), 7);
    EXPECT_EQ(in.ReadUint64(), 1u);
    EXPECT_EQ(in.ReadInt16(), -1);
    EXPECT_EQ(in.ReadRawBits(2), 3u);

    EXPECT_THAT(
        [&] { reader().ReadUint16(); },
        ThrowsMessage<Exception>("Expected type UnsignedBits bitcount 16 received type UnsignedBits 8 at pos: 0"));
    // The width matches here; the type alone causes the failure.
    EXPECT_THAT([&] { reader().ReadSignedBits(8); },
                ThrowsMessage<Exception>("Expected type SignedBits received UnsignedBits at pos: 0"));
}

TEST(BitStreamsTest, BitsAreCopiedFromAReaderWithoutTags) {
    const uint8_t source[] = {0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC};
    InBitStream in(source, 48);
    // Skipping four bits puts source and target out of step, and 36 bits are more than a single
    // WriteBits can take.
    in.ReadBits(4);
    OutOctetStream octets(8);
    OutBitStream out(octets, true);
    out.WriteFromStream(in, 36);
    out.Flush();
    // The nine digits 2 to A arrive without a tag, although the writer has tags switched on.
    EXPECT_THAT(octets.Written(), ElementsAre(0x23, 0x45, 0x67, 0x89, 0xA0));
    EXPECT_EQ(in.RemainingBits(), 8u);
}

TEST(BitStreamsTest, ReadingBeyondTheEndFails) {
    const uint8_t octets[] = {0xAB, 0xCD};
    LogLines log;
    InBitStream whole(octets, 16);
    EXPECT_THAT([&] { whole.ReadBits(17); }, ThrowsMessage<EndOfStreamException>("requested:17 remaining:16"));
    EXPECT_THAT([&] { whole.ReadBits(33); }, ThrowsMessage<Exception>("Max 32 bits to read"));
    EXPECT_THAT(log.lines, testing::IsEmpty());

    // The buffer holds 16 bits but 12 are declared valid. Reading 16 breaks the declared limit,
    // which is logged as well as thrown, unlike the read past the buffer above.
    InBitStream part(octets, 12);
    EXPECT_THAT([&] { part.ReadBits(16); }, ThrowsMessage<EndOfStreamException>("Position:0 bitsToRead:16 bitSize:12"));
    ASSERT_FALSE(log.lines.empty());
    EXPECT_EQ(log.lines.back(), "Warning Trying to read past end of stream. position=0 bitsToRead=16 bitSize=12");
    // The failed read has not moved the position.
    EXPECT_EQ(part.ReadBits(12), 0xABCu);
    EXPECT_TRUE(part.IsEof());
}

/// Any mix of writes and rollbacks gives the same bits as a plain list of them.
TEST(BitStreamsTest, MatchesASimpleModel) {
    RandomInput random;
    for (int round = 0; round < 500; ++round) {
        const uint32_t capacity = 1 + random.Below(40);
        OutOctetStream octets(capacity);
        OutBitStream out(octets);
        std::vector<bool> expected;
        for (int step = 0; step < 60; ++step) {
            if (random.Below(8) == 0) {
                // A rollback keeps a random prefix, anything from nothing to the whole list.
                expected.resize(random.Below(static_cast<uint32_t>(expected.size()) + 1));
                if (expected.size() != out.Position()) out.Seek(static_cast<uint32_t>(expected.size()));
            }
            const uint32_t count = random.Below(33);
            // The mask is built in 64 bits because count may be 32, and shifting a 32-bit number
            // that far is undefined.
            const auto value = static_cast<uint32_t>(random.Number() & ((uint64_t{1} << count) - 1));
            // Must be worked out before the write, which may itself fill the stream. Once a value
            // has been turned away, later ones are dropped too until a rollback.
            const bool fits = !out.IsFull() && expected.size() + count <= capacity * 8;
            out.WriteBits(value, count);
            // Goes from the highest bit down, the order in which the writer packs them.
            for (uint32_t bit = count; fits && bit-- > 0;) expected.push_back(value >> bit & 1);
            ASSERT_EQ(out.Position(), expected.size());
        }
        out.Flush();
        ASSERT_EQ(octets.Position(), (expected.size() + 7) / 8);

        // The extra octet makes room for the one skipped below, so the copy starts behind the
        // beginning of its buffer.
        std::vector<uint8_t> copy(capacity + 1);
        OutOctetStream copyOctets(copy);
        copyOctets.Seek(1);
        OutBitStream copyOut(copyOctets);
        copyOut.WriteBytesUnaligned(octets.Written(), out.Position());
        copyOut.Flush();
        InBitStream in(copyOctets.Written().subspan(1), out.Position());
        std::vector<uint8_t> read(capacity);
        // Reading a random number of single bits first makes the bulk read start at any offset
        // within an octet.
        const uint32_t first = random.Below(out.Position() + 1);
        for (uint32_t bit = 0; bit < first; ++bit) ASSERT_EQ(in.ReadBits(1), expected[bit]);
        in.ReadBytesUnaligned(read, in.RemainingBits());
        // The bulk read packs its result from the top bit of read[0]. Ten bits after first, for
        // example, is octet 1 shifted right by 7 - 2 = 5.
        for (size_t bit = first; bit < expected.size(); ++bit)
            ASSERT_EQ(read[(bit - first) / 8] >> (7 - (bit - first) % 8) & 1, expected[bit]);
    }
}

}  // namespace
}  // namespace tessary
