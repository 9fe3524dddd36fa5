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
    /// It is called on the network thread, so it must not touch the scene. Without one there are no players.
    using StatsFunction = std::function<GameServerStats()>;

    HttpServer();
    ~HttpServer();  ///< stops

    /// The task gives true once it is stopped, and false when it cannot start. A second start ends the first.
    Task<bool> Start(int32_t port, StatsFunction statsFn, std::string bind = "0.0.0.0");
    /// Afterwards the stats function is not called any more.
    void Stop();
    uint16_t Port() const;  ///< 0 unless it serves

private:
    std::unique_ptr<WebServer> listener_;
    TaskSource<bool> ended_;
};

}  // namespace tessary
