/*
 * Times the interpolation of many members of six types, with BindingInterpolator and with a
 * minimal loop over flat arrays. Members and BareMembers offer the same Receive and Stage, so
 * RunStages can drive either: it feeds samples every third frame, runs the stage of each list and
 * takes the CPU time of the stages alone. Moving keeps the samples coming, while Settled stops
 * them and waits until the values rest.
 */
#include <array>
#include <cmath>
#include <ctime>
#include <string>
#include <tuple>
#include <vector>

#include "bench/support.h"
#include "engine/engine.h"
#include "interpolation/binding_interpolator.h"

// One stage over objects with 20 interpolated members each: 2 vectors, a rotation, 10 floats, 4 whole numbers, 2 flags
// and a text. Samples come every third frame, with jitter; only the stages are timed, but all allocations are counted.
namespace {

using namespace tessary;

template <class T>
T ValueOfFrame(int64_t frame) {
    // A wave takes 2π / 0.02, or about 314 frames. Numbers swing between 100 and 300, and flags
    // change with every sample, as every third frame is odd and even in turn.
    const auto wave = static_cast<float>(std::sin(0.02 * static_cast<double>(frame)));
    if constexpr (std::same_as<T, Quaternion>) {
        return glm::angleAxis(wave, Vector3(0.6f, 0.8f, 0));
    } else if constexpr (std::same_as<T, bool>) {
        return frame % 2 == 0;
    } else {
        return T(200 + 100 * wave);
    }
}
template <>
std::string ValueOfFrame(int64_t frame) {
    // Forty characters are more than common libraries keep inside a string, so copies have to
    // allocate.
    return std::string(40, static_cast<char>('a' + frame % 26));
}

/// All members of one type, as a binding drives them.
template <class T>
class Members {
public:
    Members(InterpolationSettings& settings, size_t count) : values_(count) {
        interpolators_.reserve(count);
        while (interpolators_.size() < count) interpolators_.emplace_back(settings, 20);
        // Worked out in advance, so that Receive does not spend its time on sines and new texts.
        for (size_t frame = 0; frame < samples_.size(); ++frame) samples_[frame] = ValueOfFrame<T>(frame);
    }

    void Receive(int64_t frame) {
        const T& value = samples_[frame % samples_.size()];
        for (size_t i = 0; i < values_.size(); ++i) {
            // A member at rest starts again from the value it rested at, one frame back, so that
            // the pause is not taken for a long, slow change.
            if (values_[i].hasSettled) interpolators_[i].Resume(values_[i].known, (frame - 1) / 60.0);
            values_[i].hasSettled = false;
            // The samples are 4 or 5 frames old in turn: frames 603, 606 and 609 bring those of
            // 598, 602 and 604. The gaps are then 4 and 2 instead of an even 3.
            interpolators_[i].AppendSample(value, false, frame - 4 - frame / 3 % 2, frame);
        }
    }
    void Stage(double time) {
        for (size_t i = 0; i < values_.size(); ++i) {
            Value& value = values_[i];
            // A settled member costs only this comparison, as long as nobody else has changed its
            // live value.
            if (value.hasSettled && value.live == value.known) continue;
            value.live = interpolators_[i].PerformInterpolation(value.live, time);
            value.hasSettled = interpolators_[i].HasSettled();
            // Remembered both to notice a change from outside and to resume from.
            if (value.hasSettled) value.known = value.live;
        }
    }

private:
    struct Value {
        T live{}, known{};
        bool hasSettled = false;
    };

    std::vector<Value> values_;
    std::vector<BindingInterpolator<T>> interpolators_;
    std::array<T, 314> samples_;  ///< one wave
};

/// The same members in flat arrays: a blend between two known samples, and a spring for each smoothed component.
template <class T>
class BareMembers {
public:
    BareMembers(InterpolationSettings& settings, size_t count)
        : smoothTime_(settings.smoothing.smoothTime),
          values_(count, {ValueOfFrame<T>(0), ValueOfFrame<T>(9), ValueOfFrame<T>(0)}) {}

    // Does nothing, as both ends of the blend are fixed. It is there so that RunStages can treat
    // both kinds of list alike.
    void Receive(int64_t) {}
    void Stage(double time) {
        // There are 20 samples a second, so over three frames t is 0, a third and two thirds, and
        // then starts again.
        const auto t = static_cast<float>(std::fmod(time * 20, 1));
        // The fraction stands in for exp(-x) without calling it: for x = 1 it gives 0.3683 instead
        // of 0.3679. The smooth time must not be zero.
        const float omega = 2 / smoothTime_, x = omega / 60, decay = 1 / (1 + x + 0.48f * x * x + 0.235f * x * x * x);
        const auto spring = [&](float& live, float target, double& velocity) {
            // A critically damped spring: it approaches the target without swinging around it. The
            // velocity is carried from frame to frame, so each component needs its own.
            const double change = double{live} - target, temp = (velocity + omega * change) * (1.0 / 60);
            velocity = (velocity - omega * temp) * decay;
            live = static_cast<float>(target + (change + temp) * decay);
        };
        for (Value& v : values_) {
            if constexpr (StepsOnly<T>) {
                v.live = v.to;
            } else if constexpr (std::integral<T>) {
                // Rounded, not cut off: from 200 to 217, a third of the way is 5.67, which gives
                // 206.
                v.live = v.from + static_cast<T>(std::nearbyint((v.to - v.from) * double{t}));
            } else if constexpr (std::same_as<T, float>) {
                spring(v.live, glm::mix(v.from, v.to, t), v.velocity[0]);
            } else {
                const T target = glm::mix(v.from, v.to, t);  // of rotations: along the arc
                for (int i = 0; i < T::length(); ++i) spring(v.live[i], target[i], v.velocity[i]);
            }
        }
        benchmark::DoNotOptimize(values_.data());
        benchmark::ClobberMemory();
    }

private:
    struct Value {
        T from, to, live;
        // One velocity for each float of a smoothed type. Other types still get one, as an array
        // cannot be empty.
        double velocity[IsSmoothed<T> ? sizeof(T) / sizeof(float) : 1] = {};
    };
    float smoothTime_;
    std::vector<Value> values_;
};

double CpuSeconds() {
    timespec now;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + 1e-9 * static_cast<double>(now.tv_nsec);
}

template <template <class> class List>
void RunStages(benchmark::State& state, bool keepsMoving) {
    engine::Engine engine;
    InterpolationSettings& settings = InterpolationSettings::CreateDefault(engine);
    const auto n = static_cast<size_t>(state.range(0));
    // For each object 2, 1, 10, 4, 2 and 1 members, 20 together, so 1000 objects have 20,000.
    std::tuple lists{List<Vector3>(settings, 2 * n), List<Quaternion>(settings, n), List<float>(settings, 10 * n),
                     List<int32_t>(settings, 4 * n), List<bool>(settings, 2 * n),   List<std::string>(settings, n)};
    int64_t frame = 600;
    const auto runFrame = [&](bool isMoving) {
        // The frame number goes up in any case, so time passes even if no samples come. Receiving
        // is done before the clock is read and is not timed.
        if (++frame % 3 == 0 && isMoving) std::apply([&](auto&... list) { (list.Receive(frame), ...); }, lists);
        const double start = CpuSeconds();
        std::apply([&](auto&... list) { (list.Stage(frame / 60.0), ...); }, lists);
        return CpuSeconds() - start;
    };
    // One and a half seconds with samples fill the buffers.
    for (int i = 0; i < 90; ++i) runFrame(true);
    // Three seconds without samples let the members settle. This is skipped if the benchmark is to
    // measure them moving.
    for (int i = 0; i < 180 && !keepsMoving; ++i) runFrame(false);

    AllocationCounter allocations(state);
    // The time is set by hand, as the library's own would include receiving.
    for (auto _ : state) state.SetIterationTime(runFrame(keepsMoving));
}

void BareLoop(benchmark::State& state) { RunStages<BareMembers>(state, true); }
void Moving(benchmark::State& state) { RunStages<Members>(state, true); }
void Settled(benchmark::State& state) { RunStages<Members>(state, false); }

void Objects(benchmark::internal::Benchmark* run) {
    run->Arg(1000)->Arg(2000)->UseManualTime()->Unit(benchmark::kMicrosecond);
}
BENCHMARK(BareLoop)->Apply(Objects);
BENCHMARK(Moving)->Apply(Objects);
BENCHMARK(Settled)->Apply(Objects);

}  // namespace
