#pragma once

#include <memory>
#include <string>
#include <vector>

#include "web/web_socket.h"

namespace tessary {

/// A client WebSocket for one connection. Use it from the main thread; the network thread does the I/O. Events are
/// queued in an inbox that belongs to this socket, so a late event never reaches the socket that replaces it.
class PlatformWebSocket {
public:
    PlatformWebSocket();
    PlatformWebSocket(const PlatformWebSocket&) = delete;
    ~PlatformWebSocket();  ///< closes the socket

    // These return at once. Call OpenSocket first, and only once.
    void OpenSocket(std::string endpoint, std::chrono::milliseconds patience = WebSocket::DefaultPatience);
    void Send(int32_t counter, std::string text);
    void CloseSocket();

    /// Returns the events since the last call, in order.
    std::vector<WebSocketReport> TakeReports();

private:
    struct Shared;
    std::shared_ptr<Shared> shared_;
};

}  // namespace tessary
