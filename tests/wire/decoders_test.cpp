/*
 * Feeds damaged and random octets to the decoders of packet headers, control messages and fields.
 * Feed() runs the decoder that each test passes in and swallows only our own exceptions, so any
 * other one fails the test.
 */
#include <gtest/gtest.h>

#include <functional>

#include "tests/support/random_input.h"
#include "wire/control_messages.h"
#include "wire/ombry.h"
#include "wire/streams/field_streams.h"

namespace tessary {
namespace {

/// Whatever a decoder is given, it reads it or throws one of our exceptions; the sanitizers watch for the rest.
void Feed(RandomInput& random, const std::vector<uint8_t>& valid, const std::function<void(InOctetStream&)>& decode) {
    // Odd rounds use purely random octets, even rounds a damaged copy of the valid ones, which
    // gets further into the decoder.
    for (int i = 0; i < 5000; ++i) {
        const std::vector<uint8_t> octets = i % 2 ? random.Octets(64) : random.Damaged(valid);
        InOctetStream stream(octets);
        try {
            decode(stream);
        } catch (const Exception&) {
        }
    }
}

TEST(DecodersTest, SurviveAnyPacketHeader) {
    RandomInput random;
    Ombry ombry{Logger()};
    ombry.Connected = true;
    // The same Ombry serves all rounds, so each header meets the state that the earlier ones left.
    // A failed ASSERT leaves only this lambda, not the loop in Feed().
    Feed(random, {1, 5, 3, 0xFF, 0, 0, 0}, [&](InOctetStream& stream) {
        OmbryHeader header;
        DeliveryReports reports;
        ombry.ReadHeader(stream, header, reports);
        ASSERT_LT(ombry.NumberOfPacketsPending(), 34);
        OutOctetStream out(7);
        // Without packets under way, the acknowledgements in the headers would have nothing to
        // settle.
        if (ombry.CanSend()) ombry.OnPacketSent(ombry.WriteHeader(out, true).packetId, true);
    });
}

TEST(DecodersTest, SurviveAnyControlMessage) {
    RandomInput random;
    const ConnectInfo info{.SchemaId = "schema", .AuthToken = "token", .RoomSecret = "secret", .RSVersion = "1.2"};
    OutOctetStream valid(200);
    SerializeOobMessage(valid, ConnectRequest{info});
    // What was decoded must also bear being written again and printed.
    Feed(random, {valid.Written().begin(), valid.Written().end()}, [](InOctetStream& stream) {
        const OobMessage message = DeserializeOobMessage(stream);
        OutOctetStream again(200);
        SerializeOobMessage(again, message);
        ToText(message);
    });
}

TEST(DecodersTest, SurviveAnyFields) {
    RandomInput random;
    const std::function<void(InProtocolBitStream&)> fields[] = {
        [](auto& in) { in.ReadIntegerRange(32, INT32_MIN); },
        [](auto& in) { in.ReadLong(); },
        [](auto& in) { in.ReadColor(FloatMeta::ForFixedPoint(-1000, 1000, 0.001)); },
        [](auto& in) { in.ReadVector3(FloatMeta::ForTruncated(11)); },
        [](auto& in) { in.ReadQuaternion(32); },
        [](auto& in) { in.ReadQuaternion(2); },
        [](auto& in) { in.ReadShortString(); },
        [](auto& in) { in.ReadBytesList(); },
        [](auto& in) { in.ReadEntity(); },
        [](auto& in) { ReadFieldSimFrameDelta(in); },
    };
    // The readers follow each other in random order, so a field can start at whatever bit the one
    // before it stopped.
    for (const bool isTagged : {false, true})
        Feed(random, std::vector<uint8_t>(64, 0x28), [&](InOctetStream& stream) {
            InBitStream bits(stream, isTagged);
            InProtocolBitStream in(bits);
            while (!bits.IsEof()) fields[random.Below(std::size(fields))](in);
        });
}

}  // namespace
}  // namespace tessary
