/*
 * Measures writing component records into a packet and reading them back, for a position, an
 * animator with 21 fields and a label with text. MakeRecord builds a sample through the
 * definition, Packet::Fill serialises it, and Packet::Read gives the readers a stream over the
 * octets written. Writer and readers share the Reference frame and the definition. Records and
 * packets are prepared before the counter starts, so the loops show the cost of the serialisation
 * itself.
 */
#include "bench/support.h"
#include "tests/support/sample_records.h"

/// Records on the wire.
namespace tessary {
namespace {

// Writing and reading must be given the same Reference. The samples are two frames later than it,
// so the two frames differ in the data.
constexpr AbsoluteSimulationFrame Reference = 1000, Sampled = 1002;

/// As many parameters as a character's animator has.
constexpr auto animator =
    Fields(Field<bool>("0"), Field<int32_t>("1"), Field<int32_t>("2"), Field<float>("3"), Field<int32_t>("4"),
           Field<float>("5"), Field<float>("6"), Field<float>("7"), Field<int32_t>("8"), Field<int32_t>("9"),
           Field<int32_t>("10"), Field<int32_t>("11"), Field<float>("12"), Field<bool>("13"), Field<float>("14"),
           Field<bool>("15"), Field<float>("16"), Field<int32_t>("17"), Field<bool>("18"), Field<int32_t>("19"),
           Field<int32_t>("20"));
constexpr auto label = Fields(Field<std::string_view>("text"));
// These names are the ones that MakeRecord looks up. "WorldPosition", which the benchmarks also
// ask for, is not in this list.
constexpr auto components = GameTypes(std::to_array<ComponentType>({{"Animator", animator}, {"Label", label}}));
constexpr Definition definition{.components = components};

/// A packet that is written again and again.
struct Packet {
    OutOctetStream octets{1280};

    void Fill(const ComponentRecord& record) {
        // Fill is called in a loop on one buffer, so each packet has to start again at its
        // beginning instead of being appended to the last.
        octets.Reset();
        OutBitStream bits(octets);
        OutProtocolBitStream stream(bits, logger);
        definition.WriteComponentUpdate(record, record.GetComponentType(), true, Reference, stream, logger);
        // Has to come before Read, which takes its length from the position in the octets.
        bits.Flush();
    }
    // The length is in bits but counts whole octets: 40 octets written give 320 bits, including
    // unused bits of the last one.
    InBitStream Read() const { return {octets.Written(), octets.Position() * 8}; }
};

/// A record with all fields. Its text is too long to be stored without memory of its own.
ComponentRecord MakeRecord(std::string_view type) {
    // The type must be known to the definition, as the result of the lookup is used without a
    // test.
    return SampleComponent(*definition.FindComponentType(type), 2, Sampled);
}

void WriteRecord(benchmark::State& state, std::string_view type) {
    Packet packet;
    const ComponentRecord record = MakeRecord(type);
    AllocationCounter allocations(state);
    for (auto _ : state) packet.Fill(record);
}

/// As packets are read: a new record at the end of a list.
void ReadRecord(benchmark::State& state, std::string_view type) {
    Packet packet;
    packet.Fill(MakeRecord(type));
    const uint32_t id = definition.FindComponentType(type)->id;
    std::vector<ComponentRecord> records;
    // Room for one record is made before the counting. Since clear keeps the capacity, the list
    // itself does not allocate in the loop.
    records.reserve(1);
    AllocationCounter allocations(state);
    for (auto _ : state) {
        records.clear();
        InBitStream bits = packet.Read();
        definition.ReadComponentUpdate(id, Reference, bits, records);
        benchmark::DoNotOptimize(records.data());
    }
}

void ReadRecordAgain(benchmark::State& state, std::string_view type) {
    Packet packet;
    ComponentRecord record = MakeRecord(type);
    packet.Fill(record);
    AllocationCounter allocations(state);
    for (auto _ : state) {
        InBitStream bits = packet.Read();
        InProtocolBitStream in(bits);
        // The same record is emptied and filled again, while ReadRecord destroys its last record
        // and makes a new one in each iteration.
        record.Reset(record.Type());
        record.Deserialize(in, Reference);
        benchmark::DoNotOptimize(record);
    }
}

BENCHMARK_CAPTURE(WriteRecord, Position, "WorldPosition");
BENCHMARK_CAPTURE(ReadRecord, Position, "WorldPosition");
BENCHMARK_CAPTURE(WriteRecord, Animator, "Animator");
BENCHMARK_CAPTURE(ReadRecord, Animator, "Animator");
BENCHMARK_CAPTURE(WriteRecord, Label, "Label");
BENCHMARK_CAPTURE(ReadRecordAgain, Label, "Label");

}  // namespace
}  // namespace tessary
