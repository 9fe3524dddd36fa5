/*
 * Times a log call that is refused, renting from a pool, and raising and subscribing to an event.
 * An integer comparison, a pop and push on a vector and three calls through function pointers are
 * the baselines for the first three; subscribing is compared with itself at two sizes. Barriers in
 * the baselines stop the compiler from removing the little work they do.
 */
#include <vector>

#include "bench/support.h"
#include "foundation/event.h"
#include "foundation/log/log.h"
#include "foundation/log/log_targets.h"
#include "foundation/pool.h"

/// What the hot paths of the foundation cost, each beside the least that the machine could do instead.
namespace tessary {
namespace {

void LogCallThatNoTargetTakes(benchmark::State& state) {
    auto target = std::make_shared<ConsoleTarget>();
    target->SetLevel(LogLevel::Error);
    const Logger logger("Bench", {}, {target});
    int frame = 0;
    AllocationCounter allocations(state);
    // A warning is below the target's level of Error. The fields are still put together at each
    // call, before the logger can turn it down, so their cost is included.
    for (auto _ : state) logger.Warning(Warning::OutPacketStreamNull, {{"frame", ++frame}, {"text", "unused"}});
}
BENCHMARK(LogCallThatNoTargetTakes);

void BaselineCompare(benchmark::State& state) {
    int level = 3, targetLevel = 4, taken = 0;
    for (auto _ : state) {
        // Without these two the compiler would know that 3 >= 4 is false and drop the comparison.
        benchmark::DoNotOptimize(level);
        benchmark::DoNotOptimize(targetLevel);
        taken += level >= targetLevel;
    }
    benchmark::DoNotOptimize(taken);
}
BENCHMARK(BaselineCompare);

struct Item {
    int value[16] = {};
};

void RentAndReturn(benchmark::State& state) {
    auto builder = Pool<Item>::Builder([] { return std::make_unique<Item>(); });
    if (state.range(0)) builder.Concurrent();
    const auto pool = builder.Build();
    AllocationCounter allocations(state);
    for (auto _ : state) {
        // Goes back at the end of each iteration, so no more than one item is out at a time.
        const Pooled<Item> item = pool->Rent();
        benchmark::DoNotOptimize(item.Get());
    }
}
BENCHMARK(RentAndReturn)->ArgName("concurrent")->Arg(0)->Arg(1);

void BaselineVectorPushAndPop(benchmark::State& state) {
    // Holds 32 null pointers, which are moved but never followed. Popping keeps the capacity, so
    // the push never allocates.
    std::vector<Item*> items(32);
    for (auto _ : state) {
        Item* item = items.back();
        items.pop_back();
        benchmark::DoNotOptimize(item);
        items.push_back(item);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BaselineVectorPushAndPop);

// Gives the listeners an effect that outlives the call. It grows across benchmarks, and its value
// does not matter.
int64_t sum = 0;
void Listen(int value) { sum += value; }

void RaiseEventWithThreeListeners(benchmark::State& state) {
    Event<int> event;
    // Held until the end of the benchmark, so that the listeners stay subscribed while the event
    // is raised.
    const Subscription subscriptions[] = {event.Subscribe(Listen), event.Subscribe(Listen), event.Subscribe(Listen)};
    AllocationCounter allocations(state);
    for (auto _ : state) event.Raise(1);
    benchmark::DoNotOptimize(sum);
}
BENCHMARK(RaiseEventWithThreeListeners);

/// The time for one listener must not grow with their number.
void SubscribeAndLeave(benchmark::State& state) {
    Event<int> event;
    std::vector<Subscription> subscriptions(state.range(0));
    for (auto _ : state) {
        for (Subscription& subscription : subscriptions) subscription = event.Subscribe(Listen);
        // They leave in the order they came, the oldest first, while all later ones are still
        // subscribed.
        for (Subscription& subscription : subscriptions) subscription.Reset();
    }
    // An item is one listener, so equal rates for 10 and 10,000 mean that the cost does not grow.
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(SubscribeAndLeave)->ArgName("listeners")->Arg(10)->Arg(10'000);

void BaselineThreeFunctionPointers(benchmark::State& state) {
    void (*listeners[])(int) = {Listen, Listen, Listen};
    // Hides the contents of the array, so that the calls stay indirect and Listen is not inlined.
    benchmark::DoNotOptimize(listeners);
    for (auto _ : state) {
        for (auto* listen : listeners) listen(1);
        benchmark::ClobberMemory();
    }
    benchmark::DoNotOptimize(sum);
}
BENCHMARK(BaselineThreeFunctionPointers);

}  // namespace
}  // namespace tessary
