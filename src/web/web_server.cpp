/*
 * Accepts connections, reads one request from each and passes it to the handler as an exchange.
 * Core keeps connections in idle_ while their request is incomplete and drops the oldest when
 * there are too many or its time is over. With a complete request, the stream moves to a
 * StreamExchange, which ends with a response, an upgrade or an abort. The connections are served
 * either on the network thread or, with a PolledContext, inside Update, so Core needs no lock.
 */
#include "web/web_server.h"

#include <boost/system/error_code.hpp>
#include <deque>
#include <future>

#include "foundation/log/unhandled.h"
#include "foundation/tasks/network_context.h"
#include "foundation/tasks/network_thread.h"
#include "web/internal/http_io.h"

namespace tessary {
namespace {

class StreamExchange final : public HttpExchange {
public:
    StreamExchange(std::shared_ptr<NetStream> stream, HttpRequest request)
        : stream_(std::move(stream)), request_(std::move(request)) {}

    const HttpRequest& Request() const override { return request_; }

    void Respond(const HttpResponse& response) override {
        if (!stream_) return;
        // Formatted before stream_ is moved, because a bad header throws; if that leaves the
        // handler, OnRead can still answer 500. Shared, because the text must last until the write
        // has ended.
        const auto text = std::make_shared<const std::string>(ToHttpText(response));
        const auto stream = std::move(stream_);
        stream->SetDeadline(std::chrono::ceil<std::chrono::milliseconds>(WebServer::Patience),
                            [raw = stream.get()] { raw->Close(); });
        stream->Write(*text, [stream, text](const auto&, size_t) { stream->Close(); });
    }

    std::shared_ptr<WebSocket> Upgrade(WebSocket::Listener listener) override {
        if (!stream_) return nullptr;
        const auto socket = WebSocket::Create(std::move(stream_), std::move(listener));
        socket->Accept(request_);
        return socket;
    }

    void Abort() override { stream_ = nullptr; }

private:
    std::shared_ptr<NetStream> stream_;  ///< null once the exchange has ended
    const HttpRequest request_;
};

}  // namespace

/// The server's state. Only the thread that runs the context uses it.
class WebServer::Core : public std::enable_shared_from_this<Core> {
public:
    Core(Options options, Handler handler)
        : polled(options.runsOnNetworkThread ? nullptr : std::make_unique<PolledContext>()),
          listener(NetListener::Open(polled ? polled->Get() : NetworkContext(), options.bind, options.port)),
          clock_(std::move(options.clock)),
          handler_(std::move(handler)) {}

    void Start() {
        listener->Start([this](std::shared_ptr<NetStream> stream) { OnAccepted(std::move(stream)); });
    }

    // Exchanges that the handler already has are not in idle_ and can still be answered.
    void Stop() {
        listener->Close();
        while (!idle_.empty()) DropOldest();
    }

    // All get the same patience, so the front has the earliest deadline and the loop can end at
    // the first one that is not due.
    void DropSlowConnections() {
        while (!idle_.empty() && clock_->UtcNow() >= idle_.front().deadline) DropOldest();
    }

    // Null on the network thread. Declared before listener, whose construction uses it.
    const std::unique_ptr<PolledContext> polled;
    const std::shared_ptr<NetListener> listener;

private:
    /// A connection whose request is still incomplete.
    struct Idle {
        std::shared_ptr<NetStream> stream;
        DateTime deadline;
    };

    void OnAccepted(std::shared_ptr<NetStream> stream) {
        DropSlowConnections();
        if (idle_.size() == MaxIdleConnections) DropOldest();
        idle_.push_back({stream, clock_->UtcNow() + Patience});
        // A weak pointer, so that a slow client does not keep Core alive.
        ReadHttpRequest(stream, MaxBodySize, [weak = weak_from_this(), stream](std::optional<HttpRequest> request) {
            if (const auto self = weak.lock()) self->OnRead(stream, std::move(request));
        });
    }

    void OnRead(const std::shared_ptr<NetStream>& stream, std::optional<HttpRequest> request) {
        // No entry means that DropOldest has already closed this stream, so a late result is
        // ignored.
        const bool wasDropped = std::erase_if(idle_, [&](const Idle& idle) { return idle.stream == stream; }) == 0;
        if (wasDropped || !request) return;
        const auto exchange = std::make_shared<StreamExchange>(stream, std::move(*request));
        try {
            handler_(exchange);
        } catch (...) {
            LogUnhandled("WebServer", *CurrentException());
            // Has no effect if the handler has already answered, upgraded or aborted.
            exchange->Respond({500});
        }
    }

    void DropOldest() {
        idle_.front().stream->Close();
        idle_.pop_front();
    }

    const std::shared_ptr<const IDateTimeProvider> clock_;
    const Handler handler_;
    std::deque<Idle> idle_;  ///< the oldest first
};

WebServer::WebServer(Options options, Handler handler)
    : core_(std::make_shared<Core>(std::move(options), std::move(handler))) {
    // The port is open by now, so a failure has reached the caller as an exception in both modes.
    if (core_->polled) {
        core_->Start();
    } else {
        NetworkThread::Post([core = core_] { core->Start(); });
    }
}

WebServer::~WebServer() {
    // On the network thread, waiting for a posted task would block the thread that has to run it.
    if (core_->polled || NetworkContext().get_executor().running_in_this_thread()) {
        core_->Stop();
        return;
    }
    // Shared, because the task may run after the wait has been given up.
    const auto stopped = std::make_shared<std::promise<void>>();
    NetworkThread::Post([core = core_, stopped] {
        core->Stop();
        stopped->set_value();
    });
    stopped->get_future().wait_for(Patience);  // when the process exits, the thread may have ended
}

uint16_t WebServer::Port() const { return core_->listener->Port(); }

void WebServer::WhenReadable(int handle, std::function<void()> callback) {
    if (!core_->polled) throw InvalidOperationException("WhenReadable requires a server that is driven by Update.");
    core_->polled->WhenReadable(handle, std::move(callback));
}

void WebServer::Update() {
    if (!core_->polled) return;
    core_->polled->Poll();
    // Needed here too, because without new connections OnAccepted does not check the deadlines.
    core_->DropSlowConnections();
}

}  // namespace tessary
