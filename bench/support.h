#pragma once

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdint>

/// How many allocations the program has made; support.cpp, a part of every benchmark program, counts them.
/// A benchmark that must not allocate once warm says
///     AllocationCounter allocations(state);
/// in front of its loop, and the column "allocs" shows how many an iteration made.
extern std::atomic<int64_t> allocationCount;

class AllocationCounter {
public:
    explicit AllocationCounter(benchmark::State& state) : state_(state), before_(allocationCount) {}
    ~AllocationCounter() {
        state_.counters["allocs"] =
            benchmark::Counter(static_cast<double>(allocationCount - before_), benchmark::Counter::kAvgIterations);
    }

private:
    benchmark::State& state_;
    int64_t before_;
};
