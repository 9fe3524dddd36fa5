#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "foundation/tasks/task.h"

namespace tessary {

class JsonRecord;
class WebServer;

struct GameServerStats {
    int32_t ConnectedPlayers = 0;
    void DescribeJson(JsonRecord& json);
};

/// An HTTP server that reports the status of a dedicated game server to the hosting platform: "/health", "/stats" and
/// "/metrics". It requires no authentication. The game server owns it, on the main thread.
class HttpServer {
public:
    /// Called on the network thread, so it must not access the scene. Without a function, the server reports no
    /// players.
    using StatsFunction = std::function<GameServerStats()>;

    HttpServer();
    ~HttpServer();  ///< calls Stop

    /// Starts the server, after stopping it if it is running. The task returns true once the server is stopped, or
    /// false if it cannot start.
    Task<bool> Start(int32_t port, StatsFunction statsFn, std::string bind = "0.0.0.0");
    /// Stops the server. Afterwards, the stats function is no longer called.
    void Stop();
    uint16_t Port() const;  ///< 0 unless the server is running

private:
    std::unique_ptr<WebServer> listener_;
    TaskSource<bool> ended_;
};

}  // namespace tessary
