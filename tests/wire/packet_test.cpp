/*
 * Checks the arithmetic of the two wrapping id types, sequence ids from 0 to 127 and message ids
 * from 0 to 32767. Distances are counted forwards, and values beyond the range are refused on
 * construction.
 */
#include "wire/packet.h"

#include <gmock/gmock.h>

namespace tessary {
namespace {

using testing::ThrowsMessage;

TEST(PacketTest, SequenceIdsWrapWithinAWindow) {
    struct {
        uint8_t from, to, distance;
        bool isSuccessor;
    } const cases[] = {{120, 3, 11, true}, {5, 5, 0, false},   {127, 0, 1, true},
                       {0, 32, 32, true},  {0, 33, 33, false}, {1, 0, 127, false}};
    for (const auto& row : cases) {
        // From 120 to 3 is 3 - 120 + 128 = 11. A successor is 1 to 32 steps ahead, so an equal id
        // is none, and neither is one step back, which counts as 127.
        EXPECT_EQ(SequenceId(row.from).Distance(SequenceId(row.to)), row.distance);
        EXPECT_EQ(SequenceId(row.from).IsValidSuccessor(SequenceId(row.to)), row.isSuccessor);
    }
    EXPECT_EQ(SequenceId::Max.Next(), SequenceId(0));
    EXPECT_THAT([] { SequenceId(128); }, ThrowsMessage<Exception>("Illegal SequenceID:128"));
    EXPECT_EQ(ToText(DeliveryInfo{true, SequenceId(9)}), "[Delivery [SequenceId 9] wasDelivered:True]");
}

TEST(PacketTest, MessageIdsWrap) {
    EXPECT_EQ(MessageID(32767).Next(), MessageID(0));
    // 40000 - 32768 = 7232.
    EXPECT_EQ(MessageID(0).Advance(40000), MessageID(7232));
    EXPECT_EQ(MessageID(32760).Distance(MessageID(10)), 18);
    EXPECT_THAT([] { MessageID(32768); }, ThrowsMessage<ArgumentException>("Invalid MessageID: 32768"));
}

}  // namespace
}  // namespace tessary
