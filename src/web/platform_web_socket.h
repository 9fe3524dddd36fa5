#pragma once

#include <memory>
#include <string>
#include <vector>

#include "web/web_socket.h"

namespace tessary {

/// A client's WebSocket for one connection, used from the main thread while the network thread does the work. What
/// happens waits in an inbox that goes with the socket, so a late report never reaches a successor.
class PlatformWebSocket {
public:
    PlatformWebSocket();
    PlatformWebSocket(const PlatformWebSocket&) = delete;
    ~PlatformWebSocket();  ///< closes

    // These return at once. The socket is opened first, and once.
    void OpenSocket(std::string endpoint, std::chrono::milliseconds patience = WebSocket::DefaultPatience);
    void Send(int32_t counter, std::string text);
    void CloseSocket();

    /// What has happened since the last call, in order.
    std::vector<WebSocketReport> TakeReports();

private:
    struct Shared;
    std::shared_ptr<Shared> shared_;
};

}  // namespace tessary
