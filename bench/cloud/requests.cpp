// What the request layer costs: a request and its answer beside a bare echo, a quiet frame, and what stays behind.

#include <arpa/inet.h>
#include <malloc.h>
#include <unistd.h>

#include <thread>

#include "bench/support.h"
#include "cloud/core/request_factory.h"
#include "foundation/random.h"
#include "foundation/tasks/main_thread.h"
#include "local/cloud/cloud_server.h"
#include "local/harness/settable_clock.h"

namespace tessary {
namespace {

// Comes to 320 octets, which the bare echo sends in each direction.
constexpr size_t bodySize = 200, frameSize = bodySize + 120;

/// A request layer that is connected to a local server in the same thread.
class Connected {
public:
    Connected() {
        // Set before the request layer exists, so that the layer finds this clock from its start.
        // The benchmarks move it by hand.
        MainThreadQueue::Instance().SetClock(&clock);
        server.Routes().Add(
            "GET", "/echo", [](local::ApiCall& call) { return call.body; }, local::Access::Anybody);
        RuntimeSettings settings;
        settings.runtimeKey = "key";
        settings.SetApiEndpoint(Format("http://localhost:{0}/play/api/v1", server.Settings().port));
        layer = std::make_shared<RequestFactory>(settings, /*useWebSocket*/ true);
        while (!layer->IsReady()) Frame();
    }
    // The queue outlives this object and holds a plain pointer to the clock, so the pointer is
    // taken back before the member goes. The layer is disposed before that, while its clock and
    // server still exist.
    ~Connected() {
        layer->Dispose();
        MainThreadQueue::Instance().SetClock(nullptr);
        std::filesystem::remove_all(server.Settings().dataPath);
    }

    // One turn of both ends. The server has no thread of its own here, so whoever waits for an
    // answer has to keep calling this.
    void Frame() {
        server.Update();
        MainThreadQueue::Instance().Drain();
    }
    void Ask(const CloudRequest& request) {
        // The callback refers to this local variable, which works because Ask does not return
        // before the callback has set it.
        bool isAnswered = false;
        layer->SendRequest(request, TextCallback([&](const TextResponse& response) {
                               if (response.Result != request.body) std::abort();
                               isAnswered = true;
                           }));
        for (Frame(); !isAnswered; Frame()) std::this_thread::yield();
    }

    SettableClock clock;
    // The fresh directory name keeps runs apart, and the huge burst keeps the server's request
    // limit out of the measurement.
    local::CloudServer server{
        {.dataPath = std::filesystem::temp_directory_path() / NewGuid(), .runtimeKey = "key", .requestBurst = 1e12},
        Logger()};
    std::shared_ptr<RequestFactory> layer;
};

/// The same number of octets, to a thread that sends them back over TCP.
void BareEcho(benchmark::State& state) {
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const int listener = ::socket(AF_INET, SOCK_STREAM, 0), near = ::socket(AF_INET, SOCK_STREAM, 0);
    // The order matters: port 0 lets the system choose at the binding, getsockname writes the
    // chosen port into the address, and connect uses it. Connecting works before accept is called,
    // since the system completes the connection for a listening socket.
    if (::bind(listener, generic, size) || ::listen(listener, 1) || ::getsockname(listener, generic, &size) ||
        ::connect(near, generic, size))
        return state.SkipWithError("no loopback");
    const int far = ::accept(listener, nullptr, nullptr);
    // Waits for whole frames and ends when recv returns 0, after the near end has been closed.
    std::thread echo([far] {
        char octets[frameSize];
        while (::recv(far, octets, frameSize, MSG_WAITALL) > 0) ::send(far, octets, frameSize, MSG_NOSIGNAL);
    });
    char octets[frameSize] = {};
    for (auto _ : state) {
        ::send(near, octets, frameSize, MSG_NOSIGNAL);
        ::recv(near, octets, frameSize, MSG_WAITALL);
    }
    ::close(near);
    // The near end is closed before this, or the thread would go on waiting in recv and the join
    // would not return.
    echo.join();
    ::close(far);
    ::close(listener);
}
// The work is shared by two threads, so the processor time of the whole process is counted, not
// just that of this one.
BENCHMARK(BareEcho)->MeasureProcessCPUTime()->UseRealTime();

void RequestAndAnswer(benchmark::State& state) {
    Connected cloud;
    cloud.layer->SetRequestThrottling({});
    const CloudRequest request{"GET", "/echo", std::string(bodySize, 'x')};
    for (auto _ : state) cloud.Ask(request);
}
BENCHMARK(RequestAndAnswer)->MeasureProcessCPUTime()->UseRealTime();

void QuietFrame(benchmark::State& state) {
    Connected cloud;
    // One full request first, so that what is set up at first use is not counted as part of a
    // quiet frame.
    cloud.Ask({"GET", "/echo", "warm"});
    const AllocationCounter allocations(state);
    for (auto _ : state) {
        // Moves the time by a frame, so that whatever waits for a time can fall due. The server is
        // left out; IdleServer measures it alone.
        cloud.clock.now += std::chrono::milliseconds(16);
        MainThreadQueue::Instance().Drain();
    }
}
BENCHMARK(QuietFrame);

void IdleServer(benchmark::State& state) {
    Connected cloud;
    const AllocationCounter allocations(state);
    for (auto _ : state) cloud.server.Update();
}
BENCHMARK(IdleServer);

/// The column "kept" is the octets in use afterwards, less those before; "peak" the same before the minute has passed.
void TenThousandPaths(benchmark::State& state) {
    // Counts the whole process, thus the server's memory along with the request layer's.
    const auto inUse = [] { return static_cast<double>(::mallinfo2().uordblks); };
    Connected cloud;
    // These paths differ from the measured ones, which are therefore all new to both ends.
    for (int i = 0; i < 100; ++i) cloud.Ask({"GET", Format("/echo?warm{0}", i), std::string(bodySize, 'x')});
    for (auto _ : state) {
        const double before = inUse();
        for (int i = 0; i < 10'000; ++i) cloud.Ask({"GET", Format("/echo?{0}", i), std::string(bodySize, 'x')});
        state.counters["peak"] = inUse() - before;
        // After the minute, one frame lets both ends act on the new time before memory is read
        // again.
        cloud.clock.now += std::chrono::minutes(1);
        cloud.Frame();
        state.counters["kept"] = inUse() - before;
    }
}
// A second iteration would ask for the same paths again and overwrite both counters.
BENCHMARK(TenThousandPaths)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessary
