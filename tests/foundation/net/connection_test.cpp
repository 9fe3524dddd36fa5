/*
 * Checks small connection values against literal results: exception messages, the disconnect
 * timeout, the text of a ping, and request ids. The last case is the only one with threads: four
 * workers draw from one shared source, and each fills its own list, so the source is all they
 * contend for.
 */
#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "foundation/net/connection_errors.h"
#include "foundation/net/connection_settings.h"
#include "foundation/net/request_id_source.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;

TEST(ConnectionErrorTest, MessagesAreBuiltFromTheirParts) {
    const ExceptionRef inner = std::make_shared<Exception>("inner");
    const auto timeout = [](TimeSpan after) { return ConnectionTimeoutException(after, "Late").Message(); };
    const auto denied = [](auto... args) {
        return ConnectionDeniedException(ConnectionCloseReason::RoomFull, args...).Message();
    };
    // An inner message comes first and the reason or timeout last. Days appear only when needed:
    // 26 hours and 1500 ms are 1 day, 2 hours and 1.5 seconds, so 1:2:00:01.5.
    const std::pair<std::string, std::string> cases[] = {
        {ConnectionException("own").Message(), "own"},
        {ConnectionException("own", inner).Message(), "inner: own"},
        {timeout(5s), "Late, Timeout: 0:00:05"},
        {timeout(26h + 1500ms), "Late, Timeout: 1:2:00:01.5"},
        {timeout(-10min), "Late, Timeout: -0:10:00"},
        {ConnectionTimeoutException(5s, "Late", inner).Message(), "inner: Late, Timeout: 0:00:05"},
        {denied(), "DenyReason: RoomFull"},
        {denied("Sorry"), "Sorry, DenyReason: RoomFull"},
        {denied("Sorry", inner), "inner: Sorry, DenyReason: RoomFull"}};
    for (const auto& [message, expected] : cases) EXPECT_EQ(message, expected);
}

TEST(ConnectionSettingsTest, OnlyTheMillisecondsAreClampedToZero) {
    ConnectionSettings settings;
    EXPECT_EQ(settings.DisconnectTimeout(), 5s);
    // This setter raises negative values to 0, while the duration setter below keeps -1500 ms as
    // given.
    settings.SetDisconnectTimeoutMilliseconds(-5);
    EXPECT_EQ(settings.DisconnectTimeoutMilliseconds(), 0);
    settings.SetDisconnectTimeout(-1500ms);
    EXPECT_EQ(settings.DisconnectTimeoutMilliseconds(), -1500);
    EXPECT_EQ(settings.DisconnectTimeout(), -1500ms);
}

TEST(PingTest, ShowsTheRoundTrip) { EXPECT_EQ(ToText(Ping{40}), "AverageRoundTripMs: 80, IsStable: False"); }

TEST(ConcurrentRequestIdSourceTest, EveryIdIsNew) {
    RequestIdSource source;
    std::vector<std::string> ids[4];
    {
        // The jthreads join at the end of this block, so the lists are complete before they are
        // read.
        std::vector<std::jthread> threads;
        for (auto& own : ids)
            threads.emplace_back([&] {
                for (int i = 0; i < 1000; ++i) own.push_back(source.Next());
            });
    }
    std::set<std::string> all;
    for (const auto& own : ids) all.insert(own.begin(), own.end());
    EXPECT_EQ(all.size(), 4000u);

    int32_t counter = 0;
    const std::string next = source.Next(counter);
    // Four threads took 1000 ids each, so the next count is 4001. The size of 13 leaves 8
    // characters before ":4001".
    EXPECT_EQ(counter, 4001);
    EXPECT_EQ(next.size(), 13u);
    EXPECT_TRUE(next.ends_with(":4001"));
}

}  // namespace
}  // namespace tessary
