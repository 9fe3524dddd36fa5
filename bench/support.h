#pragma once

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdlib>
#include <new>

/// What every benchmark program includes once: it counts allocations. A benchmark that must not allocate once warm says
///     AllocationCounter allocations(state);
/// in front of its loop, and the column "allocs" shows how many an iteration made.
inline std::atomic<int64_t> allocationCount{0};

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

// Not inlined, because the compiler would then take free for the wrong partner of new.
[[gnu::noinline]] void* operator new(size_t size) {
    allocationCount.fetch_add(1, std::memory_order_relaxed);
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }
