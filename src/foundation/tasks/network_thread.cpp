#include "foundation/tasks/network_thread.h"

#include <openssl/crypto.h>

#include <atomic>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <future>

#include "foundation/log/unhandled.h"
#include "foundation/tasks/network_context.h"

namespace tessary {
namespace {

using boost::asio::io_context;

/// Runs the context until the process exits.
class Runner {
public:
    explicit Runner(io_context& context)
        : context_(context), work_(context.get_executor()), ended_(std::async(std::launch::async, [this] { Run(); })) {}

    /// Waits for posted work, such as the last octets of a connection, but only for a limited time.
    ~Runner() {
        work_.reset();
        if (ended_.wait_for(std::chrono::milliseconds(100)) != std::future_status::ready) context_.stop();
        ended_.wait();
    }

private:
    void Run() {
        for (;;) {
            try {
                context_.run();
                return;
            } catch (...) {
                LogUnhandled("NetworkThread", *CurrentException());
            }
        }
    }

    io_context& context_;
    boost::asio::executor_work_guard<io_context::executor_type> work_;
    std::future<void> ended_;
};

}  // namespace

io_context& NetworkContext() {
    static auto& context = *new io_context(1);  // never destroyed, because sockets and timers may outlive the thread
    // Initialised before the thread starts, so that the library is cleaned up after the thread has ended.
    [[maybe_unused]] static const int crypto = ::OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
    static Runner runner(context);
    return context;
}

void NetworkThread::Post(std::function<void()> work) { boost::asio::post(NetworkContext(), std::move(work)); }

void NetworkThread::Run(const std::function<void()>& work) {
    const auto task = std::make_shared<std::packaged_task<void()>>(work);  // still in use when the future is ready
    Post([task] { (*task)(); });
    task->get_future().get();
}

/// The state of a timer. Only the network thread uses the timer itself.
struct RepeatingTimer::State : std::enable_shared_from_this<State> {
    State(TimeSpan p, std::function<void()> t) : period(p), tick(std::move(t)) {}

    void Run() {
        if (isStopped) return;
        timer.expires_after(std::chrono::duration_cast<std::chrono::steady_clock::duration>(period));
        timer.async_wait([self = shared_from_this()](const boost::system::error_code& error) {
            if (!error) self->Run();
        });
        tick();
    }

    const TimeSpan period;
    const std::function<void()> tick;
    std::atomic<bool> isStopped{false};
    boost::asio::steady_timer timer{NetworkContext()};
};

RepeatingTimer::RepeatingTimer(TimeSpan period, std::function<void()> tick)
    : state_(std::make_shared<State>(period, std::move(tick))) {
    NetworkThread::Post([state = state_] { state->Run(); });
}

void RepeatingTimer::Stop() {
    if (!state_) return;
    state_->isStopped = true;
    NetworkThread::Post([state = std::move(state_)] { state->timer.cancel(); });
    state_ = nullptr;
}

}  // namespace tessary
