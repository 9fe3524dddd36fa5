#include <bitset>

#include "core/payload/payload_header.h"
#include "core/payload/run_length.h"
#include "core/stats.h"
#include "tests/core/client_fixture.h"
#include "tests/support/random_input.h"

namespace tessary {
namespace {

TEST(RunLength, EncodesAndDecodes) {
    const auto signedCode = [](int32_t value) {
        return std::pair([value](OutBitStream& out) { WriteRleSigned(out, value); },
                         [value](InBitStream& in) { return ReadRleSigned(in) == value; });
    };
    const auto code = [](uint32_t value, uint32_t read) {
        return std::pair([value](OutBitStream& out) { WriteRle(out, value); },
                         [read](InBitStream& in) { return ReadRle(in) == read; });
    };
    const auto delta = [](int32_t value) {
        return std::pair([value](OutBitStream& out) { WriteDelta(out, value); },
                         [value](InBitStream& in) {
                             const auto magnitude = static_cast<int32_t>(ReadRle(in));
                             return (in.ReadBits(1) ? magnitude : -magnitude) == value;
                         });
    };
    const struct {
        std::pair<std::function<void(OutBitStream&)>, std::function<bool(InBitStream&)>> code;
        std::string bits;
    } cases[] = {
        {code(0, 0), "0000"},
        {code(7, 7), "0111"},
        {code(8, 8), "1000001000"},
        {code(255, 255), "1011111111"},
        {code(256, 256), "1100000000100000000"},
        {code(65534, 65534), "1101111111111111110"},
        {code(65535, 65535), "111"},
        {code(1'000'000, 65535), "111"},
        {signedCode(-5), "10101"},
        {signedCode(5), "00101"},
        {delta(-5), "01010"},
        {delta(0), "00001"},
    };
    for (const auto& [code, bits] : cases) {
        OutOctetStream octets(8);
        OutBitStream out(octets);
        code.first(out);
        const uint32_t length = out.Position();
        out.Flush();
        std::string written;
        for (const uint8_t octet : octets.Written()) written += std::bitset<8>(octet).to_string();
        EXPECT_EQ(written.substr(0, length), bits);
        InBitStream in(octets.Written(), length);
        EXPECT_TRUE(code.second(in)) << bits;
        EXPECT_TRUE(in.IsEof());
    }
}

TEST(PayloadHeader, ReadsServerHeaders) {
    const struct {
        std::vector<uint8_t> front;
        std::string text;
    } cases[] = {
        {{0x20}, "[basic [simframe 1000 (232)] Normal Factor:[timefactor 1]]"},
        {{0x81, 0xE8, 0x03, 0x20}, "[basic [simframe 1000 (232)] Reset Factor:[timefactor 1]]"},
        {{0x83, 0xDC, 0x05, 0x28}, "[basic [simframe 1000 (232)] Synced Factor:[timefactor 1.5]]"},
        {{0x82, 0x20}, "[basic [simframe 1000 (232)] Syncing Factor:[timefactor 0]]"},
        {{0x40}, "Only bitstream packet type is supported got 2"},
    };
    for (auto [octets, text] : cases) {
        octets.insert(octets.end(), {0xE8, 0x03, 0, 0, 0, 0, 0, 0});
        InOctetStream stream{Octets(octets)};
        try {
            EXPECT_EQ(PayloadHeader::Read(stream).ToString(), text);
            EXPECT_EQ(stream.RemainingOctetCount(), 0u);
        } catch (const Exception& exception) {
            EXPECT_EQ(exception.Message(), text);
        }
    }
}

TEST(Stats, PublishesOncePerFrame) {
    Stats stats;
    stats.TrackIncomingPacket(100);
    stats.Flush(0, 1);  // the first frame is 1
    EXPECT_EQ(stats.FetchSimpleInStats(), SimpleStats());
    stats.TrackIncomingPacket(20);
    stats.TrackIncomingMessages(MessageType::EcsWorldUpdate, 3);
    stats.TrackIncomingMessages(MessageType::Command, 2);
    stats.TrackIncomingMessages(MessageType::EndOfMessages, 1);
    stats.TrackOutgoingMessages(MessageType::Input, 4);
    stats.Flush(1, 0.0165);
    stats.TrackIncomingPacket(1);
    stats.Flush(1, 0.1);  // the same frame
    using std::chrono::milliseconds;
    EXPECT_EQ(stats.FetchSimpleInStats(), (SimpleStats{2, 120, 6, 3, 2, 0, milliseconds(17), 1}));
    EXPECT_EQ(stats.FetchSimpleOutStats(), (SimpleStats{0, 0, 4, 0, 0, 4, milliseconds(17), 1}));
    stats.Flush(2, 0);
    EXPECT_EQ(stats.FetchSimpleInStats(), (SimpleStats{1, 1, 0, 0, 0, 0, {}, 2}));
}

}  // namespace
}  // namespace tessary
