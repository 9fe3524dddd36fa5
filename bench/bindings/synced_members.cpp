/*
 * Measures the steps that carry members from changed objects to their copies, apart from any
 * connection. Herd keeps two lists of equally bound objects: a value set on one in `own` is
 * sampled into the record list of the same index in `updates`, received by the copy of that index
 * and interpolated there. The stages share `frame`, from which the time is derived, and among them
 * Send alone advances it, so Receive and Interpolate work at the moment of the last Send. The
 * benchmarks time single stages, or repeat some of them without Move to see what members cost at
 * rest.
 */
#include "bench/support.h"
#include "interpolation/interpolation_settings.h"
#include "schema/definition.h"
#include "tests/support/sample_objects.h"

/// Objects with 20 members: 17 plain ones that share a record, and an interpolated position, rotation and scale.
/// "member" is the time for one member. Each benchmark also runs with twice the objects.
namespace {

using namespace tessary;
using sample::Sync;

// Has to equal the number of member pointers given to PoseFields below, since Make binds the names
// "0" to "16" and uses the same numbers as places in the record.
constexpr size_t plainCount = 17;

/// Some parameters of an animator.
struct Pose {
    bool strafe = false;
    int32_t mode = 0, modeStatus = 0;
    float modePower = 0;
    int32_t stance = 0;
    float vertical = 0, horizontal = 0, upDown = 0;
    int32_t state = 0, lastState = 0, enterStatus = 0, exitStatus = 0;
    float stateFloat = 0;
    bool movement = false;
    float aim = 0;
    bool grounded = false;
    float speed = 0;
    bool operator==(const Pose&) const = default;
};

// Makes a component from a list of member pointers. The record and the class description unfold
// the same list, so the member called "3" in the description is also field 3 of the record.
template <auto... fields>
struct PoseFields {
    struct Body : engine::Component, Pose {
        // The member access yields a reference type, which has to be stripped to get the plain
        // type of the field.
        static constexpr auto record = Fields(Field<std::remove_cvref_t<decltype(Pose().*fields)>>("")...);
        static const engine::ClassInfo& Class() {
            // Built at the first call and kept, so later calls return the same description.
            static const engine::ClassInfo info = [] {
                engine::Describe<Body, Component> description("Body");
                int number = 0;
                (description.template Field<fields>(ToText(number++)), ...);
                return engine::ClassInfo(description);
            }();
            return info;
        }
        // The negation turns 0 into 1 and anything else into 0, for numbers as for truth values.
        // So each member differs from its last value after each call, whatever its type.
        void Change() { ((this->*fields = !(this->*fields)), ...); }
    };
};
using Body =
    PoseFields<&Pose::strafe, &Pose::mode, &Pose::modeStatus, &Pose::modePower, &Pose::stance, &Pose::vertical,
               &Pose::horizontal, &Pose::upDown, &Pose::state, &Pose::lastState, &Pose::enterStatus, &Pose::exitStatus,
               &Pose::stateFloat, &Pose::movement, &Pose::aim, &Pose::grounded, &Pose::speed>::Body;

// Lives as long as the program, as the bindings keep a pointer to its entry.
constexpr auto records = GameTypes(std::to_array<ComponentType>({{"Pose", Body::record}}));

// Bits, which Make tests singly: 3 is both 1 and 2.
enum Members { Plain = 1, Interpolated = 2, All = 3 };

class Herd {
public:
    Herd(benchmark::State& state, Members members) : state_(state) {
        engine_.scenes.Create("Herd");
        auto& smooth = InterpolationSettings::CreateDefault(engine_);
        // Both lists are filled by the same calls, so equal indices mean equal bindings, on which
        // Receive relies.
        for (int64_t i = 0; i < state.range(0); ++i) own.push_back(Make(members, smooth));
        for (int64_t i = 0; i < state.range(0); ++i) copies.push_back(Make(members, smooth));
        updates.resize(own.size());
        // Full rounds before any timing, so that first-time work is over. They leave the frame at
        // 300 and Time() at 5.001.
        for (int i = 0; i < 100; ++i) {
            Move();
            Send();
            Receive();
            Interpolate();
        }
    }
    // The counter is set here because a herd ends together with its benchmark function. The
    // library multiplies the count by the iterations, divides by the time and inverts the result:
    // with 20,000 members, an iteration of 1 ms shows as 50 ns. At least one object is needed, as
    // the first one tells the number of bindings.
    ~Herd() {
        state_.counters["member"] = {static_cast<double>(own.size() * own[0].sync->bindings.size()),
                                     benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert};
    }

    void Move() {
        // Grows from round to round as Send advances the frame, so the position, the rotation and
        // the scale get new values too.
        const auto t = static_cast<float>(Time());
        for (const auto& [sync, body] : own) {
            body->Change();
            sync->SetPosition({t, 0, 0});
            sync->SetRotation(glm::angleAxis(t, Vector3(0, 1, 0)));
            sync->SetScale({1, 1, t});
        }
    }
    /// So much later that all members are due.
    void Send() {
        // Three frames are 50 ms by Time().
        frame += 3;
        for (size_t i = 0; i < own.size(); ++i) {
            updates[i].Clear();
            own[i].sync->members.Sample(Time());
            own[i].sync->members.GetComponentUpdates(updates[i], Time(), frame, false);
        }
    }
    void Receive() {
        for (size_t i = 0; i < own.size(); ++i)
            for (const ComponentRecord& record : updates[i].Records())
                copies[i].sync->members.Receive(record, frame, {0, 0, 0});
    }
    void Interpolate() {
        // Two passes, so that callbacks run when the members of all copies have been interpolated.
        for (const Animal& copy : copies) copy.sync->members.Interpolate(Time());
        for (const Animal& copy : copies) copy.sync->members.InvokeCallbacks();
    }
    // At 60 frames a second, and a millisecond past the start of the frame instead of exactly on
    // the boundary: frame 3 gives 0.051.
    double Time() const { return static_cast<double>(frame) / 60 + 0.001; }

    // The components belong to the engine's objects. The herd's destructor can still read them,
    // because engine_ is destroyed after its body has run.
    struct Animal {
        Sync* sync;
        Body* body;
    };
    std::vector<Animal> own, copies;
    std::vector<RecordList> updates;
    int64_t frame = 0;

private:
    Animal Make(Members members, InterpolationSettings& smooth) {
        engine::SceneObject& object = engine_.Create("Animal");
        Animal animal{&object.Add<Sync>(), &object.Add<Body>()};
        if (members & Interpolated)
            for (const char* name : {"tessaryPosition", "tessaryRotation", "tessaryLocalScale"})
                animal.sync->bindings.Bind(*animal.sync, name).interpolationSettings = smooth;
        // The test of the bit is part of the loop's condition, so without Plain nothing is bound
        // here.
        for (uint8_t field = 0; members & Plain && field < plainCount; ++field) {
            // The name leads to the member in the description, and bakedField to its place in the
            // record that all 17 bindings share.
            Binding& binding = animal.sync->bindings.Bind(*animal.body, ToText(field));
            binding.bakedRecord = &records[0];
            binding.bakedField = field;
        }
        // Comes last, when the bindings are in place.
        animal.sync->members.Activate(false);
        return animal;
    }

    benchmark::State& state_;
    engine::Engine engine_{{}};
};

// If the cost grows in step with the objects, "member" stays the same for both sizes.
void Sizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(1000)->Arg(2000)->Unit(benchmark::kMicrosecond);
}

/// Times one stage of frames in which everything changes.
void RunStage(benchmark::State& state, Members members, void (Herd::*timed)()) {
    Herd herd(state, members);
    const AllocationCounter allocations(state);
    for (auto _ : state)
        for (const auto stage : {&Herd::Move, &Herd::Send, &Herd::Receive, &Herd::Interpolate}) {
            // All four stages run in their order, since each needs what the one before it has
            // left, but the clock stands still around the three that are not asked for.
            if (stage != timed) state.PauseTiming();
            (herd.*stage)();
            if (stage != timed) state.ResumeTiming();
        }
}

void BareCompare(benchmark::State& state) {
    Herd herd(state, Plain);
    std::vector<Pose> known;
    // Copies just the Pose part of the component. As the copies stay equal, the comparison cannot
    // stop early and goes through all 17 members.
    for (const auto& animal : herd.own) known.push_back(*animal.body);
    for (auto _ : state)
        for (size_t i = 0; i < known.size(); ++i) benchmark::DoNotOptimize(known[i] == *herd.own[i].body);
}
BENCHMARK(BareCompare)->Apply(Sizes);

void TestUnchanged(benchmark::State& state, Members members) {
    Herd herd(state, members);
    const AllocationCounter allocations(state);
    // Without Move, each call samples the same values again.
    for (auto _ : state) herd.Send();
}
BENCHMARK_CAPTURE(TestUnchanged, plain, Plain)->Apply(Sizes);
BENCHMARK_CAPTURE(TestUnchanged, all, All)->Apply(Sizes);

void InterpolateUnchanged(benchmark::State& state, Members members) {
    Herd herd(state, members);
    // Without new values, these rounds give the interpolation 600 frames, or 10 seconds by Time(),
    // to come to rest. The timed loop then goes on by single frames and receives nothing more.
    for (int i = 0; i < 200; ++i) {
        herd.Send();
        herd.Receive();
        herd.Interpolate();
    }
    const AllocationCounter allocations(state);
    for (auto _ : state) {
        ++herd.frame;
        herd.Interpolate();
    }
}
BENCHMARK_CAPTURE(InterpolateUnchanged, plain, Plain)->Apply(Sizes);
BENCHMARK_CAPTURE(InterpolateUnchanged, all, All)->Apply(Sizes);

void Send(benchmark::State& state) { RunStage(state, All, &Herd::Send); }
BENCHMARK(Send)->Apply(Sizes);
void Receive(benchmark::State& state) { RunStage(state, All, &Herd::Receive); }
BENCHMARK(Receive)->Apply(Sizes);
void Interpolate(benchmark::State& state) { RunStage(state, All, &Herd::Interpolate); }
BENCHMARK(Interpolate)->Apply(Sizes);

}  // namespace
