#include "core/host_resolver.h"

#include "foundation/tasks/main_thread.h"
#include "tests/support/log_lines.h"
#include "tests/support/transport_support.h"

namespace tessary {
namespace {

class ConcurrentHostResolver : public testing::Test {
protected:
    void Resolve(const std::string& name, std::stop_token cancellation = {}) {
        answer.clear();
        DomainNameResolver().Resolve(
            name, cancellation, Logger(), [this](const IPEndpoint& address) { answer = address.AddressText(); },
            [this] { answer = "failed"; });
    }
    bool HasAnswer() {
        MainThreadQueue::Instance().Drain();
        return !answer.empty();
    }
    std::string answer;
};

TEST_F(ConcurrentHostResolver, AnswersOnTheMainThread) {
    for (const char* literal : {"127.0.0.1", "::1"}) {
        Resolve(literal);
        EXPECT_EQ(answer, literal);  // at once
    }
    Resolve("localhost");
    EXPECT_EQ(answer, "");
    EXPECT_TRUE(Eventually([this] { return HasAnswer(); }));
    EXPECT_EQ(answer, "127.0.0.1");

    LogLines log;
    Resolve(std::string(300, 'x'));
    EXPECT_TRUE(Eventually([this] { return HasAnswer(); }));
    EXPECT_EQ(answer, "failed");
    ASSERT_EQ(log.lines.size(), 1u);
    EXPECT_NE(log.lines[0].find("inner task is faulted"), std::string::npos);
}

TEST_F(ConcurrentHostResolver, CancelledLookUpIsSilent) {
    std::stop_source cancellation;
    Resolve("localhost", cancellation.get_token());
    cancellation.request_stop();
    std::string first;
    DomainNameResolver().Resolve("localhost", {}, Logger(), [&](const IPEndpoint&) { first = "later one"; }, {});
    EXPECT_TRUE(Eventually([&] {
        MainThreadQueue::Instance().Drain();
        return !first.empty();
    }));
    EXPECT_FALSE(HasAnswer());
}

}  // namespace
}  // namespace tessary
