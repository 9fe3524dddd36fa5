/*
 * Checks the life of pooled objects: when they are created, which one is rented next, what runs on
 * rent and return, and when the pool itself ends. PoolItem counts its living instances in the
 * fixture's live, so a case can tell reuse from new construction by that number alone.
 */
#include "foundation/pool.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

namespace tessary {
namespace {

struct PoolItem {
    explicit PoolItem(int& live) : live(live) { ++live; }
    ~PoolItem() { --live; }
    void ResetState() { text.clear(); }
    int& live;
    std::string text;
};

class PoolTest : public testing::Test {
protected:
    Pool<PoolItem>::PoolBuilder Builder() {
        return Pool<PoolItem>::Builder([this] { return std::make_unique<PoolItem>(live); });
    }
    int live = 0;
};

TEST_F(PoolTest, RentsTheLastReturnedObject) {
    const auto pool = Builder().Prefill(2).Build();
    EXPECT_EQ(live, 2);
    // Two objects are prefilled, so the third rental has to create one.
    Pooled<PoolItem> a = pool->Rent(), b = pool->Rent(), c = pool->Rent();
    EXPECT_EQ(live, 3);
    PoolItem* const returned = b.Get();
    a.Return();
    b.Return();
    // The first Return emptied b, so this one does nothing; otherwise the same object would be in
    // the pool twice.
    b.Return();
    EXPECT_FALSE(b);
    EXPECT_EQ(pool->Rent().Get(), returned);
    c = pool->Rent();
    EXPECT_EQ(live, 3);
}

TEST_F(PoolTest, ActionsRunInOrderAfterTheReset) {
    std::string trace;
    const auto add = [&](char step) { return [&trace, step](PoolItem& item) { trace += step + item.text; }; };
    const auto pool =
        Builder().WithRentAction(add('a')).WithRentAction(add('b')).WithReturnAction(add('r')).WithReusables().Build();
    // The temporary rental ends with this statement. The reset clears "x" before the return action
    // sees it, so the trace is "abr" and not "abrx".
    pool->Rent()->text = "x";
    EXPECT_EQ(trace, "abr");
}

TEST_F(PoolTest, LivesUntilTheLastObjectIsReturned) {
    // No variable holds the pool, so the rented item alone keeps it alive; returning it ends both
    // and live drops to 0.
    Pooled<PoolItem> item = Builder().Build()->Rent();
    item->text = "still here";
    EXPECT_GT(live, 0);
    item.Return();
    EXPECT_EQ(live, 0);
}

TEST_F(PoolTest, BuildsOnceAndOnlyWithAGenerator) {
    auto builder = Builder();
    const auto pool = builder.Build();
    EXPECT_THROW(builder.Build(), InvalidOperationException);
    EXPECT_TRUE(pool->Rent());
    EXPECT_THROW(Pool<PoolItem>::Builder(nullptr).Build(), ArgumentNullException);
}

TEST(ConcurrentPoolTest, NeverRentsAnObjectTwice) {
    auto pool = Pool<int>::Builder([] { return std::make_unique<int>(0); }).Prefill(1).Concurrent().Build();
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([pool] {
            for (int n = 0; n < 2000; ++n) {
                const Pooled<int> item = pool->Rent();
                // The int is not atomic: if two threads held the same object, one could read 2
                // here.
                EXPECT_EQ(++*item, 1);
                --*item;
            }
        });
    pool.reset();  // the last thread ends it
}

}  // namespace
}  // namespace tessary
