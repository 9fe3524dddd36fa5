/*
 * Measures the two halves of a connection separately, with no network between them. Sender gives
 * records to an OutConnection, which calls back for an empty packet and hands it over when it is
 * written; Receiver feeds payloads to an InConnection, which reports each entity back to it.
 * MakePayloads links the two by keeping what a Sender wrote, so that the same octets can be read
 * in many iterations. Each packet is acknowledged before the next one is made, and entities are
 * entered as known before payloads with mere updates are read.
 */
#include <vector>

#include "bench/support.h"
#include "core/incoming/in_connection.h"
#include "core/outgoing/out_connection.h"
#include "schema/definition.h"
#include "schema/registry.h"
#include "wire/streams/field_streams.h"

/// What entities cost that all change 20 times a second: position, rotation and three numbers each. An iteration is one
/// round for all of them, "component" the time for each changed component. The baselines write and read the same fields
/// with straight code over the same streams.
namespace tessary {
namespace {

// The fields are looked up at compile time, so no search by name falls into a timed loop.
constexpr auto position = FindField<Vector3>("WorldPosition", "value");
constexpr auto rotation = FindField<Quaternion>("WorldOrientation", "value");
constexpr FieldRef<int32_t> numbers[] = {FindField<int32_t>("GenericFieldInt0", "number"),
                                         FindField<int32_t>("GenericFieldInt1", "number"),
                                         FindField<int32_t>("GenericFieldInt2", "number")};
// Position, rotation and the three numbers: as many as the records a Sender makes.
constexpr int64_t componentCount = 5;

// The index has 16 bits, so the first index plus `i` must stay below 65,536 for the entities to be
// distinct. The largest `i` used here is 9,999.
Entity EntityAt(int64_t i) { return {static_cast<uint16_t>(Entity::ClientInitialIndex + i), 0, Entity::Relative}; }

// The library turns the count into time per component: 10,000 entities have 50,000 components, so
// an iteration of 1 ms shows as 20 ns.
void CountComponents(benchmark::State& state) {
    state.counters["component"] =
        benchmark::Counter(static_cast<double>(state.range(0) * componentCount),
                           benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

template <class Type>
ComponentRecord Record(FieldRef<Type> slot) {
    // The cast is valid just for fields of components, such as the five above.
    return ComponentRecord(static_cast<const ComponentType&>(*slot.type));
}

/// The sending half over a connection that keeps the payloads and acknowledges each at once.
class Sender final : public IOutConnection {
public:
    std::vector<std::vector<uint8_t>> payloads;
    // Off while sending is timed, so that copying the payloads does not count.
    bool keepsPayloads = false;
    Logger logger;
    // Gets a reference to this object, through which it asks for packets and sends them.
    OutConnection out{*this, [](EntityMeta&) {}, nullptr, logger};

    Sender() {
        // Records() relies on this order: position at 0, rotation at 1, numbers from 2 on.
        records_.push_back(Record(position));
        records_.push_back(Record(rotation));
        for (const auto& number : numbers) records_.push_back(Record(number));
    }

    /// New values of an entity. Plain records keep theirs when they are taken over.
    std::span<ComponentRecord> Records(int64_t i) {
        // The span returned leads to the same five records each time, so the next call overwrites
        // them. For a given entity, position and rotation repeat their values and the numbers move
        // with the frame: entity 7 gets 1007 in frame 1000 and 1008 in frame 1001.
        records_[0].Set(position, {static_cast<float>(i), 2, 3}, frame_);
        records_[1].Set(rotation, {1, 0, 0, 0}, frame_);
        for (size_t n = 0; n < std::size(numbers); ++n)
            records_[2 + n].Set(numbers[n], static_cast<int32_t>(i + frame_.Frame), frame_);
        return records_;
    }
    void SendPacket() {
        // Update comes first, because it may create a packet and so set last_, which the next line
        // reports as delivered.
        out.Update(++frame_);
        out.OnDeliveryInfo({true, last_});
    }
    // Takes as many packets as the changes fill, and each of them advances the frame by one.
    void SendAll() {
        while (out.Changes().HasChanges()) SendPacket();
    }

    bool CanSend() const override { return true; }
    bool UseDebugStreams() const override { return false; }
    OutPacket CreatePacket(bool) override {
        // Remembered for SendPacket, which acknowledges this very packet.
        last_ = last_.Next();
        return {pool_->Rent(), last_, true, false};
    }
    void Send(OutPacket packet) override {
        // Copied, since the stream goes back to the pool with the packet and is written again.
        if (keepsPayloads) payloads.emplace_back(packet.Stream->Written().begin(), packet.Stream->Written().end());
    }

private:
    // The streams are reset on their return, so a rented one starts empty.
    std::shared_ptr<Pool<OutOctetStream>> pool_ =
        Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(1280); })
            .WithReturnAction(&OutOctetStream::Reset)
            .Build();
    SequenceId last_;
    AbsoluteSimulationFrame frame_ = 1000;
    std::vector<ComponentRecord> records_;
};

void Send(benchmark::State& state) {
    Sender sender;
    const auto updateAll = [&] {
        for (int64_t i = 0; i < state.range(0); ++i) sender.out.UpdateEntity(EntityAt(i), sender.Records(i));
        sender.SendAll();
    };
    // These rounds create the entities' state and let the buffers grow before time and allocations
    // are counted.
    for (int i = 0; i < 3; ++i) updateAll();
    AllocationCounter allocations(state);
    for (auto _ : state) updateAll();
    CountComponents(state);
}
BENCHMARK(Send)->Arg(100)->Arg(1'000)->Arg(10'000);

/// As in a real connection, where one packet leaves at each change and most entities have to wait.
void SendOnePacket(benchmark::State& state) {
    Sender sender;
    const auto update = [&] {
        for (int64_t i = 0; i < state.range(0); ++i) sender.out.UpdateEntity(EntityAt(i), sender.Records(i));
        sender.SendPacket();
    };
    for (int i = 0; i < 3; ++i) update();
    for (auto _ : state) update();
    // Counts the components of all entities, including those that had to wait, so the figure is
    // not the cost of a component sent.
    CountComponents(state);
}
BENCHMARK(SendOnePacket)->Arg(100)->Arg(1'000)->Arg(10'000);

void BaselineWrite(benchmark::State& state) {
    const Logger logger;
    OutOctetStream octets(1280);
    for (auto _ : state) {
        // The step is missing here because the inner loop advances `i`. It stops between entities
        // once 500 bits or fewer are left, and the outer loop then starts the next packet.
        for (int64_t i = 0; i < state.range(0);) {
            octets.Reset();
            OutBitStream bits(octets);
            OutProtocolBitStream out(bits, logger);
            for (; i < state.range(0) && bits.RemainingBitCount() > 500; ++i) {
                out.WriteVector3({static_cast<float>(i), 2, 3}, FloatMeta::NoCompression());
                out.WriteQuaternion({1, 0, 0, 0}, 32);
                // With 32 bits from the smallest value on, the range covers every int32_t.
                for (int n = 0; n < 3; ++n) out.WriteIntegerRange(static_cast<int32_t>(i), 32, INT32_MIN);
            }
            // Brings the last bits into the octets; the barrier after it keeps the compiler from
            // dropping writes that nobody reads.
            bits.Flush();
            benchmark::ClobberMemory();
        }
    }
    CountComponents(state);
}
BENCHMARK(BaselineWrite)->Arg(100)->Arg(1'000)->Arg(10'000);

class Receiver final : public IReceivedDataHandler {
public:
    // Declared before the connection, which is given it and the logger when it is constructed.
    EntitySet known;
    Logger logger;
    InConnection in{{}, known, *this, nullptr, SystemDateTimeProvider::Instance(), logger};
    int64_t updateCount = 0;

    void Receive(const std::vector<std::vector<uint8_t>>& payloads) {
        for (const auto& payload : payloads) {
            // A new stream for each payload starts at its beginning and leaves the payload as it
            // was, so it can be read again.
            InOctetStream stream{Octets(payload)};
            in.ProcessIncomingPacket(stream);
        }
    }

private:
    void HandleSimulationFrame(AbsoluteSimulationFrame) override {}
    void HandleEntityUpdate(IncomingEntityUpdate& update) override {
        // Entered here, so that the connection knows the entity in later packets. Creations and
        // updates both count below.
        if (update.Meta.Operation == EntityOperation::Create) known.Add(update.Entity());
        ++updateCount;
    }
    void HandleCommand(CommandRecord&) override {}
    void HandlePacketProcessed(uint32_t) override {}
};

// Creations or updates of the same entities with the same values, split into packets as the
// connection does it.
std::vector<std::vector<uint8_t>> MakePayloads(int64_t entityCount, bool creates) {
    Sender sender;
    sender.keepsPayloads = true;
    for (int64_t i = 0; i < entityCount; ++i) {
        if (creates)
            sender.out.CreateEntity(EntityAt(i), sender.Records(i));
        else
            sender.out.UpdateEntity(EntityAt(i), sender.Records(i));
    }
    sender.SendAll();
    return sender.payloads;
}

void Receive(benchmark::State& state) {
    const auto payloads = MakePayloads(state.range(0), false);
    Receiver receiver;
    // The payloads hold updates without creations, so the entities have to be known beforehand.
    for (int64_t i = 0; i < state.range(0); ++i) receiver.known.Add(EntityAt(i));
    receiver.Receive(payloads);
    AllocationCounter allocations(state);
    for (auto _ : state) receiver.Receive(payloads);
    CountComponents(state);
    // The extra round is the one before the loop: 100 entities and 50 iterations must give 5,100
    // updates.
    if (receiver.updateCount != state.range(0) * (state.iterations() + 1)) state.SkipWithError("updates are missing");
}
BENCHMARK(Receive)->Arg(100)->Arg(1'000)->Arg(10'000);

void BaselineRead(benchmark::State& state) {
    const std::vector<uint8_t> octets(1280, 0x55);
    for (auto _ : state) {
        for (int64_t i = 0; i < state.range(0);) {
            // Each packet starts again at the front of the same buffer. Its pattern is no real
            // packet, so the values read mean nothing.
            InBitStream bits(octets, 1280 * 8);
            InProtocolBitStream in(bits);
            for (; i < state.range(0) && bits.RemainingBits() > 500; ++i) {
                benchmark::DoNotOptimize(in.ReadVector3(FloatMeta::NoCompression()));
                benchmark::DoNotOptimize(in.ReadQuaternion(32));
                for (int n = 0; n < 3; ++n) benchmark::DoNotOptimize(in.ReadIntegerRange(32, INT32_MIN));
            }
        }
    }
    CountComponents(state);
}
BENCHMARK(BaselineRead)->Arg(100)->Arg(1'000)->Arg(10'000);

/// A client that joins hears of every entity once. The time for each must not grow with their number.
void Join(benchmark::State& state) {
    const auto payloads = MakePayloads(state.range(0), true);
    for (auto _ : state) {
        // New in each iteration, because the entities must be unknown for a join. Making and
        // destroying it is part of the time.
        Receiver receiver;
        receiver.Receive(payloads);
        if (receiver.updateCount != state.range(0)) state.SkipWithError("entities are missing");
    }
    CountComponents(state);
}
BENCHMARK(Join)->Arg(100)->Arg(1'000)->Arg(10'000);

/// The same for the server that tells it.
void TellWorld(benchmark::State& state) {
    Sender sender;
    for (auto _ : state) {
        // Makes the connection start over, so that the entities can be created again by the same
        // sender with its pooled streams.
        sender.out.Reset();
        for (int64_t i = 0; i < state.range(0); ++i) sender.out.CreateEntity(EntityAt(i), sender.Records(i));
        sender.SendAll();
    }
    CountComponents(state);
}
BENCHMARK(TellWorld)->Arg(100)->Arg(1'000)->Arg(10'000);

}  // namespace
}  // namespace tessary
