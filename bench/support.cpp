#include "bench/support.h"

#include <cstdlib>
#include <new>
#include <thread>

#include "foundation/log/log_settings.h"

std::atomic<int64_t> allocationCount{0};

// Not inlined, because the compiler would then take free for the wrong partner of new.
[[gnu::noinline]] void* operator new(size_t size) {
    allocationCount.fetch_add(1, std::memory_order_relaxed);
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

int main(int argc, char** argv) {
    std::thread([] {}).join();  // as in the game, where the libraries must count references across threads
    tessary::StartLog(tessary::LogLevel::Info);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
