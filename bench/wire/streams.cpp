#include <random>
#include <vector>

#include "bench/support.h"
#include "wire/streams/field_streams.h"

/// What fields cost beside the same bits packed by a bare loop over a 64-bit accumulator, which is even handed the
/// rotations as codes.
namespace tessary {
namespace {

/// As a record has them: some small fields, a float and a rotation.
struct Group {
    static constexpr int Size = 8;
    uint32_t values[Size];
    uint8_t widths[Size];  // 1 to 32 bits
    float number;
    Quaternion rotation;
    QuaternionCode rotationCode;  // for the bare loop
};

struct Packet {
    std::vector<Group> groups;
    std::vector<uint8_t> octets;

    explicit Packet(std::mt19937& random) : groups(28), octets(1200) {
        for (Group& group : groups) {
            for (int i = 0; i < Group::Size; ++i) {
                group.widths[i] = static_cast<uint8_t>(1 + random() % 32);
                group.values[i] = static_cast<uint32_t>(random()) >> (32 - group.widths[i]);
            }
            group.number = static_cast<float>(random());
            group.rotation = normalize(Quaternion(1.0f, random() % 9 - 4.0f, random() % 9 - 4.0f, 0.5f));
            group.rotationCode = QuaternionCode::Encode(group.rotation, 32);
        }
        for (uint8_t& octet : octets) octet = static_cast<uint8_t>(random());
    }
};

/// A thousand different ones: a processor learns the branches of packets that repeat, and real traffic does not.
std::vector<Packet>& Packets() {
    static std::vector<Packet> packets = [] {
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
            bits.Flush();
            benchmark::ClobberMemory();
        }
}
BENCHMARK(WriteFields);

class BareWriter {
public:
    explicit BareWriter(uint8_t* next) : next_(next) {}
    void Write(uint32_t value, uint32_t count) {
        accumulator_ = accumulator_ << count | value;
        occupied_ += count;
        if (occupied_ < 32) return;
        occupied_ -= 32;
        const uint32_t word = __builtin_bswap32(static_cast<uint32_t>(accumulator_ >> occupied_));
        std::memcpy(next_, &word, 4);
        next_ += 4;
    }

private:
    uint8_t* next_;
    uint64_t accumulator_ = 0;
    uint32_t occupied_ = 0;
};

void BaselineWrite(benchmark::State& state) {
    auto& packets = Packets();
    for (auto _ : state)
        for (Packet& packet : packets) {
            BareWriter out(packet.octets.data());
            for (const Group& group : packet.groups) {
                for (int i = 0; i < Group::Size; ++i) out.Write(group.values[i], group.widths[i]);
                out.Write(std::bit_cast<uint32_t>(group.number), 32);
                const QuaternionCode& code = group.rotationCode;
                out.Write(code.x, 32);
                out.Write(code.y, 32);
                out.Write(code.z, 32);
                out.Write(code.isNegativeW, 1);
            }
            out.Write(0, 31);
            benchmark::ClobberMemory();
        }
}
BENCHMARK(BaselineWrite);

void ReadFields(benchmark::State& state) {
    const auto& packets = Packets();
    AllocationCounter allocations(state);
    for (auto _ : state)
        for (const Packet& packet : packets) {
            InBitStream bits(packet.octets, static_cast<uint32_t>(packet.octets.size() * 8));
            InProtocolBitStream in(bits);
            uint32_t sum = 0;
            for (const Group& group : packet.groups) {
                for (int i = 0; i < Group::Size; ++i) sum += in.ReadBits(group.widths[i]);
                sum += std::bit_cast<uint32_t>(in.ReadFloat(FloatMeta::NoCompression()));
                sum += std::bit_cast<uint32_t>(in.ReadQuaternion(32).w);
            }
            benchmark::DoNotOptimize(sum);
        }
}
BENCHMARK(ReadFields);

class BareReader {
public:
    explicit BareReader(const uint8_t* next) : next_(next) {}
    uint32_t Read(uint32_t count) {
        if (available_ < count) {
            uint32_t word;
            std::memcpy(&word, next_, 4);
            next_ += 4;
            accumulator_ = accumulator_ << 32 | __builtin_bswap32(word);
            available_ += 32;
        }
        available_ -= count;
        return static_cast<uint32_t>(accumulator_ >> available_ & ((uint64_t{1} << count) - 1));
    }

private:
    const uint8_t* next_;
    uint64_t accumulator_ = 0;
    uint32_t available_ = 0;
};

void BaselineRead(benchmark::State& state) {
    const auto& packets = Packets();
    for (auto _ : state)
        for (const Packet& packet : packets) {
            BareReader in(packet.octets.data());
            uint32_t sum = 0;
            for (const Group& group : packet.groups) {
                for (int i = 0; i < Group::Size; ++i) sum += in.Read(group.widths[i]);
                sum += in.Read(32);
                sum += in.Read(32) + in.Read(32) + in.Read(32) + in.Read(1);
            }
            benchmark::DoNotOptimize(sum);
        }
}
BENCHMARK(BaselineRead);

}  // namespace
}  // namespace tessary
