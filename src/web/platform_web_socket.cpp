/*
 * Connects the main thread with a WebSocket that is used on the network thread. Commands are
 * posted there as tasks, and reports come back through an inbox under a lock. Tasks and the
 * listener hold Shared, not this object, so they can finish after its destruction.
 */
#include "web/platform_web_socket.h"

#include <mutex>
#include <utility>

#include "foundation/tasks/network_context.h"
#include "foundation/tasks/network_thread.h"
#include "web/internal/net_stream.h"

namespace tessary {

struct PlatformWebSocket::Shared {
    // Weak, because the socket's listener holds Shared, and a strong pointer back could keep both
    // alive.
    std::weak_ptr<WebSocket> socket;  ///< network thread only
    std::mutex lock;
    std::vector<WebSocketReport> inbox;

    void Add(WebSocketReport report) {
        const std::lock_guard guard(lock);
        inbox.push_back(std::move(report));
    }
};

PlatformWebSocket::PlatformWebSocket() : shared_(std::make_shared<Shared>()) {}
PlatformWebSocket::~PlatformWebSocket() { CloseSocket(); }

void PlatformWebSocket::OpenSocket(std::string endpoint, std::chrono::milliseconds patience) {
    NetworkThread::Post([shared = shared_, endpoint = std::move(endpoint), patience] {
        const auto listener = [shared](WebSocketReport report) { shared->Add(std::move(report)); };
        const auto socket = WebSocket::Create(NetStream::Create(NetworkContext()), listener, patience);
        shared->socket = socket;
        socket->Connect(endpoint);
    });
}

void PlatformWebSocket::Send(int32_t counter, std::string text) {
    NetworkThread::Post([shared = shared_, counter, text = std::move(text)]() mutable {
        // This also fails before OpenSocket has run. The counter tells the caller which message
        // was lost.
        if (const auto socket = shared->socket.lock()) return socket->Send(std::move(text), counter);
        shared->Add({WebSocketEvent::SendFailed, "The socket is closed", counter});
    });
}

void PlatformWebSocket::CloseSocket() {
    NetworkThread::Post([shared = shared_] {
        if (const auto socket = shared->socket.lock()) socket->Close();
    });
}

std::vector<WebSocketReport> PlatformWebSocket::TakeReports() {
    const std::lock_guard guard(shared_->lock);
    // Leaves an empty inbox, so no report is returned twice.
    return std::exchange(shared_->inbox, {});
}

}  // namespace tessary
