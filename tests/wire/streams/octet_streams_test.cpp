/*
 * Pins down the octet order, the buffer limits and the exact refusal messages of the octet
 * streams, the hexadecimal texts and the ring queue. Most refusals are followed by a look at the
 * position or the content, because a failed call must leave both as they were. The remaining cases
 * use a stream or queue again after a reset, a resize or a wrap, where old content or indices
 * could show through.
 */
#include "wire/streams/octet_streams.h"

#include <gmock/gmock.h>

#include "wire/streams/octet_queue.h"

namespace tessary {
namespace {

using testing::ElementsAre;
using testing::ThrowsMessage;

TEST(OctetStreamsTest, IntegersAreLittleEndian) {
    // 1 + 2 + 4 + 8 octets fill the stream exactly.
    OutOctetStream out(15);
    out.WriteUint8(0xFF);
    out.WriteUint16(0x1234);
    out.WriteUint32(0x56789ABC);
    out.WriteUint64(0x0102030405060708);
    EXPECT_THAT(out.Written(), ElementsAre(0xFF, 0x34, 0x12, 0xBC, 0x9A, 0x78, 0x56, 8, 7, 6, 5, 4, 3, 2, 1));

    InOctetStream in(out.Written());
    EXPECT_EQ(in.ReadUint8(), 0xFF);
    EXPECT_EQ(in.ReadUint16(), 0x1234);
    EXPECT_EQ(in.ReadUint32(), 0x56789ABCu);
    EXPECT_EQ(in.ReadUint64(), 0x0102030405060708u);
    EXPECT_EQ(in.RemainingOctetCount(), 0u);
}

TEST(OctetStreamsTest, FailedReadsReadNothing) {
    const uint8_t octets[] = {1, 171, 255};
    InOctetStream in(octets);
    EXPECT_EQ(in.ToString(), "01-AB-FF");
    in.ReadUint16();
    EXPECT_THAT([&] { in.ReadOctets(2); }, ThrowsMessage<Exception>("Reading too. Pos: 2, Len: 3, Read: 2"));
    EXPECT_THAT([&] { in.ReadOctets(-1); }, ThrowsMessage<Exception>("Reading too. Pos: 2, Len: 3, Read: -1"));
    // This message counts in bits, unlike the two above: 16 are wanted and one octet is left.
    EXPECT_THAT([&] { in.ReadUint16(); }, ThrowsMessage<EndOfStreamException>("requested:16 remaining:8"));
    EXPECT_THAT(in.GetOffsetBuffer(), ElementsAre(255));
    EXPECT_EQ(in.ReadUint8(), 255);
    // This stream reads the caller's octets. Only one made with a capacity of its own, as in
    // AnInputStreamCanBeReused, takes new content.
    EXPECT_THAT([&] { in.ResetAndWrite(octets); },
                ThrowsMessage<InvalidOperationException>("Stream is not resettable"));
}

TEST(OctetStreamsTest, TruncatedHexadecimalTextsSaySo) {
    const uint8_t octets[] = {1, 171, 255};
    EXPECT_EQ(HexConverter::ToString(octets, 3), "01ABFF");
    EXPECT_EQ(HexConverter::ToString(octets, 2), "01AB...");
    EXPECT_EQ(HexConverter::ToString({}, 0), "");
}

TEST(OctetStreamsTest, AnInputStreamCanBeReused) {
    InOctetStream in(2);
    EXPECT_EQ(in.Length(), 0u);
    // Three octets are more than the initial capacity of 2, so the buffer has to grow.
    in.ResetAndWrite(std::vector<uint8_t>{1, 2, 3});
    in.ReadUint16();
    // Shorter content must hide the rest of the longer one and start again at position 0.
    in.ResetAndWrite(std::vector<uint8_t>{4});
    EXPECT_THAT(in.GetBuffer(), ElementsAre(4));
    EXPECT_EQ(in.ReadUint8(), 4);
}

TEST(OctetStreamsTest, AnOutputStreamNeverGrowsByWriting) {
    uint8_t memory[4] = {};
    OutOctetStream out(memory);
    out.WriteUint32(0x04030201);
    EXPECT_THROW(out.WriteUint8(5), Exception);
    // Seeking back shortens what Written() returns but leaves the octets in memory.
    out.Seek(1);
    EXPECT_THAT(out.Written(), ElementsAre(1));
    EXPECT_THROW(out.Seek(5), ArgumentOutOfRangeException);
    // Three octets are left behind position 1. The fourth does not fit, so not even the first
    // three may be written.
    EXPECT_THROW(out.WriteOctets(std::vector<uint8_t>(4)), Exception);
    EXPECT_THAT(memory, ElementsAre(1, 2, 3, 4));

    // Two octets fit the caller's memory, which therefore stays in use, as memory[0] shows below.
    // The later resize to 8 exceeds its 4 octets and needs another buffer.
    out.ResizeAndReset(2);
    EXPECT_EQ(out.RemainingOctetCount(), 2u);
    out.WriteUint16(0x0909);
    EXPECT_EQ(memory[0], 9);
    out.ResizeAndReset(8);
    out.WriteUint64(1);
    EXPECT_EQ(out.Capacity(), 8u);

    // An empty span over real memory and a span without memory are refused with different
    // exceptions.
    EXPECT_THAT([&] { OutOctetStream(std::span(memory, 0)); },
                ThrowsMessage<ArgumentException>("Buffer length must be greater than 0"));
    EXPECT_THROW(OutOctetStream(std::span<uint8_t>()), ArgumentNullException);
}

TEST(OctetQueueTest, KeepsTheOrderWhenItsRingWraps) {
    OctetQueue queue(8);
    queue.Enqueue(std::vector<uint8_t>{1, 2, 3, 4, 5, 6});
    queue.Skip(4);
    // The tail goes from 6 to (6 + 5) % 8 = 3, behind the head at 4, with 2 + 5 = 7 octets held.
    queue.Enqueue(std::vector<uint8_t>{7, 8, 9, 10, 11});
    EXPECT_THAT([&] { queue.Enqueue(std::vector<uint8_t>(2)); }, ThrowsMessage<Exception>("Buffer is out of capacity"));
    EXPECT_THAT([&] { queue.Skip(8); }, ThrowsMessage<Exception>("Can not skip 8"));
    EXPECT_EQ(queue.ToString(), "[OctetQueue: length=7 (head:4, tail:3)]");
    // Now the ring is full and head and tail are both 4, as they could be in an empty one. Only
    // the length tells the two apart.
    queue.Enqueue(std::vector<uint8_t>{12});

    uint8_t buffer[9] = {};
    EXPECT_EQ(queue.Peek(std::span(buffer, 2)), 2u);
    // Peek removes nothing, so this one starts at 5 again. It returns the smaller of the queue's
    // length and the buffer's size.
    EXPECT_EQ(queue.Peek(buffer), 8u);
    EXPECT_THAT(buffer, ElementsAre(5, 6, 7, 8, 9, 10, 11, 12, 0));
    queue.Skip(8);
    // An emptied queue starts over at 0; by wrapping alone, both indices would stand at 4.
    EXPECT_EQ(queue.ToString(), "[OctetQueue: length=0 (head:0, tail:0)]");
}

}  // namespace
}  // namespace tessary
