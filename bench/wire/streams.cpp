/*
 * Times the writing and the reading of bit fields over one shared set of packets, which is built
 * at the first use and kept for both benchmarks. Writing goes into the octets of each packet, and
 * reading takes its bits from there, with the widths that the groups hold. One iteration covers
 * all thousand packets, so a reported time is for 28,000 groups.
 */
#include <random>
#include <vector>

#include "bench/support.h"
#include "wire/streams/field_streams.h"

/// What fields cost in a stream of bits.
namespace tessary {
namespace {

/// As a record has them: some small fields, a float and a rotation.
struct Group {
    static constexpr int Size = 8;
    uint32_t values[Size];
    uint8_t widths[Size];  // 1 to 32 bits
    float number;
    Quaternion rotation;
};

struct Packet {
    std::vector<Group> groups;
    std::vector<uint8_t> octets;

    explicit Packet(std::mt19937& random) : groups(28), octets(1200) {
        for (Group& group : groups) {
            for (int i = 0; i < Group::Size; ++i) {
                group.widths[i] = static_cast<uint8_t>(1 + random() % 32);
                // Keeps as many bits as the field is wide: a width of 5 shifts by 27 and leaves 0
                // to 31. The width is at least 1, because a shift by 32 would be undefined.
                group.values[i] = static_cast<uint32_t>(random()) >> (32 - group.widths[i]);
            }
            group.number = static_cast<float>(random());
            // Two parts range from -4 to 4 and may both be zero. The constants 1 and 0.5 keep the
            // length above zero, so there is always something to normalize.
            group.rotation = normalize(Quaternion(1.0f, random() % 9 - 4.0f, random() % 9 - 4.0f, 0.5f));
        }
        // Gives ReadFields varied bits even when it runs without WriteFields before it.
        for (uint8_t& octet : octets) octet = static_cast<uint8_t>(random());
    }
};

/// A thousand different ones: a processor learns the branches of packets that repeat, and real traffic does not.
std::vector<Packet>& Packets() {
    static std::vector<Packet> packets = [] {
        // The fixed seed gives the same packets in every run, and the one generator, passed by
        // reference, makes each packet differ from the last.
        std::mt19937 random(1);
        std::vector<Packet> made;
        for (int i = 0; i < 1000; ++i) made.emplace_back(random);
        return made;
    }();
    return packets;
}

void WriteFields(benchmark::State& state) {
    const Logger logger;
    auto& packets = Packets();
    AllocationCounter allocations(state);
    for (auto _ : state)
        for (Packet& packet : packets) {
            OutOctetStream octets{std::span(packet.octets)};
            OutBitStream bits(octets);
            OutProtocolBitStream out(bits, logger);
            for (const Group& group : packet.groups) {
                for (int i = 0; i < Group::Size; ++i) out.WriteBits(group.values[i], group.widths[i]);
                out.WriteFloat(group.number, FloatMeta::NoCompression());
                out.WriteQuaternion(group.rotation, 32);
            }
            // Belongs after the last field, so that the cost of writing out the remaining bits is
            // measured too.
            bits.Flush();
            benchmark::ClobberMemory();
        }
}
BENCHMARK(WriteFields);

void ReadFields(benchmark::State& state) {
    const auto& packets = Packets();
    AllocationCounter allocations(state);
    for (auto _ : state)
        for (const Packet& packet : packets) {
            InBitStream bits(packet.octets, static_cast<uint32_t>(packet.octets.size() * 8));
            InProtocolBitStream in(bits);
            uint32_t sum = 0;
            // The stream does not tell the widths, so the reads follow the order of WriteFields:
            // eight values, the float, the rotation.
            for (const Group& group : packet.groups) {
                for (int i = 0; i < Group::Size; ++i) sum += in.ReadBits(group.widths[i]);
                sum += std::bit_cast<uint32_t>(in.ReadFloat(FloatMeta::NoCompression()));
                sum += std::bit_cast<uint32_t>(in.ReadQuaternion(32).w);
            }
            // Uses the sum, so that the compiler cannot remove the reads. Nothing compares it with
            // what was written.
            benchmark::DoNotOptimize(sum);
        }
}
BENCHMARK(ReadFields);

}  // namespace
}  // namespace tessary
