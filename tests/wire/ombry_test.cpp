/*
 * Exercises the header that numbers reliable packets and acknowledges those received from the
 * other side. The fixture holds one endpoint: Send makes it emit packets, and Receive feeds it
 * handwritten octets as if a remote had sent them. An acknowledgement names the latest id received
 * plus a 32-bit mask, from which the endpoint derives one delivery report per packet sent. Ids run
 * from 0 to 127 and wrap, so 127 stands for "nothing yet" at the start.
 */
#include "wire/ombry.h"

#include <gmock/gmock.h>

#include "tests/support/log_lines.h"

namespace tessary {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::ThrowsMessage;

class OmbryTest : public testing::Test {
protected:
    OmbryTest() { ombry.Connected = true; }

    /// Sends reliable packets; returns the octets of the last one's header.
    std::vector<uint8_t> Send(int count) {
        std::vector<uint8_t> octets;
        for (int i = 0; i < count; ++i) {
            // Seven octets are exactly one reliable header: flag, packet id, received id and four
            // octets of mask.
            OutOctetStream stream(7);
            const OmbryHeader header = ombry.WriteHeader(stream, true);
            // A send takes both calls: the id that WriteHeader chose has to be handed back here.
            ombry.OnPacketSent(header.packetId, true);
            octets.assign(stream.Written().begin(), stream.Written().end());
        }
        return octets;
    }
    bool Receive(std::vector<uint8_t> octets) {
        InOctetStream stream(octets);
        // Each accepted reliable header leaves just its own reports here, not those of earlier
        // calls. If this throws, unread keeps its previous value.
        const bool isAccepted = ombry.ReadHeader(stream, header, reports);
        unread = stream.RemainingOctetCount();
        return isAccepted;
    }
    /// "+0 -1 +2": what arrived and what was lost.
    std::string Reports() const {
        std::string text;
        for (const DeliveryInfo& info : reports)
            text += Format("{0}{1} ", info.WasDelivered ? "+" : "-", info.PacketSequenceId.Value());
        return text;
    }

    Ombry ombry{Logger()};
    OmbryHeader header;
    DeliveryReports reports;
    uint32_t unread = 0;
};

TEST_F(OmbryTest, WritesItsHeader) {
    EXPECT_THAT(Send(1), ElementsAre(1, 0, 127, 0, 0, 0, 0));
    ASSERT_TRUE(Receive({1, 0, 127, 0, 0, 0, 0}));
    ASSERT_TRUE(Receive({1, 9, 127, 0, 0, 0, 0}));
    // Bit n of the mask stands for the received id minus n. With 9 as the latest, bit 0 is packet
    // 9 and bit 9 is packet 0, giving 0x0201, lowest octet first.
    EXPECT_THAT(Send(1), ElementsAre(1, 1, 9, 0x01, 0x02, 0, 0));
    OutOctetStream stream(1);
    // An unreliable header is the single octet 0 and uses up no id, so the next outgoing id stays
    // 2.
    EXPECT_EQ(ombry.WriteHeader(stream, false), OmbryHeader());
    EXPECT_THAT(stream.Written(), ElementsAre(0));
    EXPECT_EQ(ombry.OutgoingSequenceId(), SequenceId(2));
    EXPECT_EQ(header.ToString(),
              "isReliable: True, packetId: [SequenceId 9], receivedId: [SequenceId 127], "
              "receiveMask: [Mask:00000000000000000000000000000000]");
}

TEST_F(OmbryTest, ReportsEachPacketOnceAndInOrder) {
    Send(5);
    // Mask 0b101 below id 2 means 2 and 0 arrived and 1 did not.
    EXPECT_TRUE(Receive({1, 0, 2, 0b101, 0, 0, 0}));
    EXPECT_EQ(Reports(), "+0 -1 +2 ");
    EXPECT_TRUE(Receive({1, 1, 2, 0b101, 0, 0, 0}));
    EXPECT_EQ(Reports(), "");
    // Bit 0 is clear, so 4 is lost, and bit 1 says 3 arrived. Bit 3 now claims that 1 arrived, but
    // its loss has been reported and stays final.
    EXPECT_TRUE(Receive({1, 2, 4, 0b11110, 0, 0, 0}));
    EXPECT_EQ(Reports(), "+3 -4 ");
    EXPECT_EQ(ombry.LastReceivedByRemote(), SequenceId(4));
}

TEST_F(OmbryTest, AllowsAtMost32PacketsInFlight) {
    const uint8_t all = 0xFF;
    Send(32);
    // Ids 0 to 31 are out and none is acknowledged. From 127 to 32 is a distance of 33, one more
    // than the window allows.
    EXPECT_FALSE(ombry.CanSend() || ombry.IsValidSeqToSend(SequenceId(32)));
    EXPECT_THAT([&] { Send(1); },
                ThrowsMessage<Exception>("Can't increment ombry, outgoing: [SequenceId 32] last received: "
                                         "[SequenceId 127] number of pending 33 "));
    ombry.OnPacketSent(SequenceId(31), true);  // sent again
    EXPECT_TRUE(Receive({1, 0, 31, all, all, all, all}));
    EXPECT_EQ(std::distance(reports.begin(), reports.end()), 32);
    // Three rounds with 32, 64 and 96 use up the remaining ids. Each incoming packet id is 32
    // ahead of the one before, the largest step that is accepted.
    for (uint8_t next = 32; next != 0; next = (next + 32) % 128) {
        Send(32);
        EXPECT_TRUE(Receive({1, next, static_cast<uint8_t>(next + 31), all, all, all, all}));
    }
    EXPECT_EQ(ombry.OutgoingSequenceId(), SequenceId(0));  // ids wrap around
    EXPECT_TRUE(ombry.CanSend() && ombry.IsValidSeqToSend(SequenceId(0)));
    // Id 1 would lie within the window, but 0 has to go first.
    EXPECT_FALSE(ombry.IsValidSeqToSend(SequenceId(1)));
}

TEST_F(OmbryTest, RefusesPacketsOutsideTheWindow) {
    // After 5, id 4 is behind, 5 is a duplicate and 38 is 33 ahead. The refusals leave the last
    // received id at 5, so 37, 32 ahead, is still accepted.
    const std::pair<uint8_t, bool> packets[] = {{5, true}, {4, false}, {5, false}, {38, false}, {37, true}, {6, false}};
    for (const auto& [id, isAccepted] : packets) EXPECT_EQ(Receive({1, id, 127, 0, 0, 0, 0}), isAccepted) << int{id};
    EXPECT_THAT(Send(1), ElementsAre(1, 0, 37, 1, 0, 0, 0));  // 5 has left the mask
}

TEST_F(OmbryTest, OnlyReliablePacketsWaitForTheHandshake) {
    ombry.Connected = false;
    LogLines log;
    EXPECT_FALSE(Receive({7, 0, 127, 0, 0, 0, 0}));  // any flag but 0 is reliable
    EXPECT_TRUE(Receive({0, 42}));
    // Just the flag was consumed; the payload octet 42 is left for the caller.
    EXPECT_EQ(unread, 1u);
    EXPECT_THAT(log.lines, IsEmpty());
}

TEST_F(OmbryTest, DropsUnreadablePackets) {
    Send(2);
    // Ids 0 and 1 have been sent, so acknowledging 2 is already wrong. In the third case one octet
    // is left where the mask needs 32 bits.
    const std::pair<std::vector<uint8_t>, const char*> cases[] = {
        {{}, "Warning Invalid ombry packet - header too small"},
        {{1, 128, 0, 0, 0, 0, 0}, "exception=Exception: Illegal SequenceID:128"},
        {{1, 0, 0, 0}, "exception=EndOfStreamException: requested:32 remaining:8"},
        {{1, 0, 2, 7, 0, 0, 0}, "exception=Exception: [SequenceId 2] is acknowledged but was never sent."},
        {{1, 0, 31, 7, 0, 0, 0}, "exception=Exception: [SequenceId 31] is acknowledged but was never sent."},
    };
    for (const auto& [octets, line] : cases) {
        LogLines log;
        EXPECT_FALSE(Receive(octets));
        EXPECT_EQ(header, OmbryHeader());
        EXPECT_THAT(log.lines, ElementsAre(testing::HasSubstr(line)));
    }
    // Packet id 0 was also used by the broken packets; it would be refused as a duplicate had one
    // of them been recorded.
    EXPECT_TRUE(Receive({1, 0, 1, 3, 0, 0, 0}));  // and nothing has changed
    EXPECT_EQ(Reports(), "+0 +1 ");
    // Going back from acknowledged id 1 to 0 is not merely refused: the exception reaches the
    // caller.
    EXPECT_THAT(
        [&] {
            Receive({1, 1, 0, 0, 0, 0, 0});
        },
        ThrowsMessage<UnorderedPacketException>(
            "last: [SequenceId 1] received:[SequenceId 0] msg:Stale packet detected"));
}

}  // namespace
}  // namespace tessary
