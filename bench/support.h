#pragma once

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdint>

/// The number of allocations that the program has made. They are counted by support.cpp, which is part of every
/// benchmark program. In a benchmark that must not allocate once it is warm, declare
///     AllocationCounter allocations(state);
/// before the loop. The column "allocs" then shows the allocations per iteration.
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
