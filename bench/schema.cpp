#include "bench/support.h"
#include "foundation/log/log.h"
#include "game_schema/definition.h"
#include "schema/registry.h"
#include "wire/streams/field_streams.h"

/// Records on the wire, each beside the same fields written and read by straight code over the same stream. That code
/// is not inlined, as if it stood in a file of its own.
namespace tessary {
namespace {

constexpr AbsoluteSimulationFrame Reference = 1000, Sampled = 1002;
constexpr FloatMeta Plain = FloatMeta::NoCompression();

/// A packet that is written again and again.
struct Packet {
    OutOctetStream octets{1280};
    Logger logger;

    template <class Write>
    void Fill(Write&& write) {
        octets.Reset();
        OutBitStream bits(octets);
        OutProtocolBitStream stream(bits, logger);
        write(stream);
        bits.Flush();
    }
    template <class Read>
    void Parse(Read&& read) const {
        InBitStream bits(octets.Written(), octets.Position() * 8);
        read(bits);
    }
};

struct Position {
    static constexpr const ComponentType& Component = FindComponent("WorldPosition");
    uint32_t fieldsMask = 1, stoppedMask = 0;
    AbsoluteSimulationFrame frame = Sampled;
    Vector3 value{1, 2, 3};

    [[gnu::noinline]] void Write(OutProtocolBitStream& out) const {
        if (out.WriteMask(stoppedMask != 0)) out.WriteMaskBits(stoppedMask, 1);
        if (!out.WriteMask(fieldsMask & 1)) return;
        WriteFieldSimFrameDelta(out, static_cast<uint8_t>(frame.Frame - Reference.Frame));
        out.WriteVector3(value, Plain);
    }
    [[gnu::noinline]] void Read(InProtocolBitStream& in) {
        stoppedMask = in.ReadMask() ? in.ReadMaskBits(1) : 0;
        fieldsMask = in.ReadMask();
        if (!fieldsMask) return;
        frame = Reference.Frame + ReadFieldSimFrameDelta(in);
        value = in.ReadVector3(Plain);
    }
};

/// A text that is too long to be stored without memory of its own.
struct Label {
    static constexpr const ComponentType& Component =
        FindComponent("_055a9a95d494b4bf89a181a942186ce3_5436907370134493751", game_schema::components);
    uint32_t fieldsMask = 1, stoppedMask = 0;
    std::string text = "a label of thirty-two characters";

    [[gnu::noinline]] void Write(OutProtocolBitStream& out) const {
        if (out.WriteMask(stoppedMask != 0)) out.WriteMaskBits(stoppedMask, 1);
        if (out.WriteMask(fieldsMask & 1)) out.WriteShortString(text);
    }
    [[gnu::noinline]] void Read(InProtocolBitStream& in) {
        stoppedMask = in.ReadMask() ? in.ReadMaskBits(1) : 0;
        fieldsMask = in.ReadMask();
        text.clear();
        if (fieldsMask) in.ReadShortString(text);
    }
};

/// The trainer's animator parameters.
struct Animator {
    static constexpr const ComponentType& Component =
        FindComponent("_861edf5d44f9b4a779d51509bfb5992e_2228985114283205249", game_schema::components);
    uint32_t fieldsMask = (1u << 21) - 1, stoppedMask = 0;
    bool strafe = true, movement = true, grounded = true, sprint = false;
    int32_t mode = 3, modeStatus = -1, stance = 2, state = 7, lastState = 1, stateEnterStatus = 0, stateExitStatus = 0;
    int32_t random = 42, stateProfile = 0, lastStance = 1;
    float modePower = 0.5f, vertical = 1, horizontal = -0.25f, upDown = 0, stateFloat = 3.5f, aimHorizontal = 90;
    float speedMultiplier = 1;

    [[gnu::noinline]] void Write(OutProtocolBitStream& out) const {
        if (out.WriteMask(stoppedMask != 0)) out.WriteMaskBits(stoppedMask, 21);
        const auto number = [&](int32_t value) { out.WriteIntegerRange(value, 32, INT32_MIN); };
        if (out.WriteMask(fieldsMask >> 0 & 1)) out.WriteBool(strafe);
        if (out.WriteMask(fieldsMask >> 1 & 1)) number(mode);
        if (out.WriteMask(fieldsMask >> 2 & 1)) number(modeStatus);
        if (out.WriteMask(fieldsMask >> 3 & 1)) out.WriteFloat(modePower, Plain);
        if (out.WriteMask(fieldsMask >> 4 & 1)) number(stance);
        if (out.WriteMask(fieldsMask >> 5 & 1)) out.WriteFloat(vertical, Plain);
        if (out.WriteMask(fieldsMask >> 6 & 1)) out.WriteFloat(horizontal, Plain);
        if (out.WriteMask(fieldsMask >> 7 & 1)) out.WriteFloat(upDown, Plain);
        if (out.WriteMask(fieldsMask >> 8 & 1)) number(state);
        if (out.WriteMask(fieldsMask >> 9 & 1)) number(lastState);
        if (out.WriteMask(fieldsMask >> 10 & 1)) number(stateEnterStatus);
        if (out.WriteMask(fieldsMask >> 11 & 1)) number(stateExitStatus);
        if (out.WriteMask(fieldsMask >> 12 & 1)) out.WriteFloat(stateFloat, Plain);
        if (out.WriteMask(fieldsMask >> 13 & 1)) out.WriteBool(movement);
        if (out.WriteMask(fieldsMask >> 14 & 1)) out.WriteFloat(aimHorizontal, Plain);
        if (out.WriteMask(fieldsMask >> 15 & 1)) out.WriteBool(grounded);
        if (out.WriteMask(fieldsMask >> 16 & 1)) out.WriteFloat(speedMultiplier, Plain);
        if (out.WriteMask(fieldsMask >> 17 & 1)) number(random);
        if (out.WriteMask(fieldsMask >> 18 & 1)) out.WriteBool(sprint);
        if (out.WriteMask(fieldsMask >> 19 & 1)) number(stateProfile);
        if (out.WriteMask(fieldsMask >> 20 & 1)) number(lastStance);
    }
    [[gnu::noinline]] void Read(InProtocolBitStream& in) {
        stoppedMask = in.ReadMask() ? in.ReadMaskBits(21) : 0;
        uint32_t mask = 0;
        // Always inlined, so that the baseline stays straight-line code.
        const auto has = [&](uint32_t field) __attribute__((always_inline)) {
            if (!in.ReadMask()) return false;
            mask |= 1u << field;
            return true;
        };
        if (has(0)) strafe = in.ReadBool();
        if (has(1)) mode = in.ReadIntegerRange(32, INT32_MIN);
        if (has(2)) modeStatus = in.ReadIntegerRange(32, INT32_MIN);
        if (has(3)) modePower = in.ReadFloat(Plain);
        if (has(4)) stance = in.ReadIntegerRange(32, INT32_MIN);
        if (has(5)) vertical = in.ReadFloat(Plain);
        if (has(6)) horizontal = in.ReadFloat(Plain);
        if (has(7)) upDown = in.ReadFloat(Plain);
        if (has(8)) state = in.ReadIntegerRange(32, INT32_MIN);
        if (has(9)) lastState = in.ReadIntegerRange(32, INT32_MIN);
        if (has(10)) stateEnterStatus = in.ReadIntegerRange(32, INT32_MIN);
        if (has(11)) stateExitStatus = in.ReadIntegerRange(32, INT32_MIN);
        if (has(12)) stateFloat = in.ReadFloat(Plain);
        if (has(13)) movement = in.ReadBool();
        if (has(14)) aimHorizontal = in.ReadFloat(Plain);
        if (has(15)) grounded = in.ReadBool();
        if (has(16)) speedMultiplier = in.ReadFloat(Plain);
        if (has(17)) random = in.ReadIntegerRange(32, INT32_MIN);
        if (has(18)) sprint = in.ReadBool();
        if (has(19)) stateProfile = in.ReadIntegerRange(32, INT32_MIN);
        if (has(20)) lastStance = in.ReadIntegerRange(32, INT32_MIN);
        fieldsMask = mask;
    }
};

template <class Fields>
void BaselineWrite(benchmark::State& state) {
    Packet packet;
    Fields fields;
    for (auto _ : state) {
        benchmark::DoNotOptimize(fields);
        packet.Fill([&](OutProtocolBitStream& out) { fields.Write(out); });
    }
}

template <class Fields>
void BaselineRead(benchmark::State& state) {
    Packet packet;
    packet.Fill([&](OutProtocolBitStream& out) { Fields().Write(out); });
    Fields fields;
    for (auto _ : state) {
        packet.Parse([&](InBitStream& bits) {
            InProtocolBitStream in(bits);
            fields.Read(in);
        });
        benchmark::DoNotOptimize(fields);
    }
}

/// The record that straight code would have written.
template <class Fields>
ComponentRecord MakeRecord() {
    Packet packet;
    packet.Fill([&](OutProtocolBitStream& out) { Fields().Write(out); });
    std::vector<ComponentRecord> records;
    packet.Parse([&](InBitStream& bits) {
        game_schema::definition.ReadComponentUpdate(Fields::Component.id, Reference, bits, records);
    });
    return std::move(records.front());
}

template <class Fields>
void WriteRecord(benchmark::State& state) {
    Packet packet;
    const ComponentRecord record = MakeRecord<Fields>();
    AllocationCounter allocations(state);
    for (auto _ : state)
        packet.Fill([&](OutProtocolBitStream& out) {
            game_schema::definition.WriteComponentUpdate(record, record.GetComponentType(), true, Reference, out,
                                                         packet.logger);
        });
}

/// As packets are read: a new record at the end of a list.
template <class Fields>
void ReadRecord(benchmark::State& state) {
    Packet packet;
    packet.Fill([&](OutProtocolBitStream& out) { Fields().Write(out); });
    std::vector<ComponentRecord> records;
    records.reserve(1);
    AllocationCounter allocations(state);
    for (auto _ : state) {
        records.clear();
        packet.Parse([&](InBitStream& bits) {
            game_schema::definition.ReadComponentUpdate(Fields::Component.id, Reference, bits, records);
        });
        benchmark::DoNotOptimize(records.data());
    }
}

template <class Fields>
void ReadRecordAgain(benchmark::State& state) {
    Packet packet;
    packet.Fill([&](OutProtocolBitStream& out) { Fields().Write(out); });
    ComponentRecord record = MakeRecord<Fields>();
    AllocationCounter allocations(state);
    for (auto _ : state) {
        packet.Parse([&](InBitStream& bits) {
            InProtocolBitStream in(bits);
            record.Reset(record.Type());
            record.Deserialize(in, Reference);
        });
        benchmark::DoNotOptimize(record);
    }
}

BENCHMARK(BaselineWrite<Position>);
BENCHMARK(WriteRecord<Position>);
BENCHMARK(BaselineRead<Position>);
BENCHMARK(ReadRecord<Position>);
BENCHMARK(BaselineWrite<Animator>);
BENCHMARK(WriteRecord<Animator>);
BENCHMARK(BaselineRead<Animator>);
BENCHMARK(ReadRecord<Animator>);
BENCHMARK(BaselineWrite<Label>);
BENCHMARK(WriteRecord<Label>);
BENCHMARK(BaselineRead<Label>);
BENCHMARK(ReadRecordAgain<Label>);

}  // namespace
}  // namespace tessary
