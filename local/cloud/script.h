#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "foundation/json.h"

namespace tessary::local {

/// A description of faults to inject into the cloud server, for tests and for seeing how the game copes with them.
struct CloudScript {
    // For the next requests whose path begins with `path`. The path of the WebSocket upgrade is "/play/ws/v1".
    std::string method;  ///< empty for any
    std::string path;
    int32_t times = 1;      ///< 0 ends the earlier scripts for these paths
    int32_t status = 0;     ///< the status of the response; the request has no other effect
    std::string errorCode;  ///< "ERR_LOBBY_FULL"
    std::string userMessage;
    bool retry = false;
    std::optional<std::string> body;  ///< the body of the response or push, which need not be JSON
    int32_t delayMs = 0;              ///< delays the response
    bool drop = false;                ///< handles the request, but closes the connection instead of responding

    // These take effect at once.
    std::string push, userId;  ///< sends a push of this path to that player
    std::string endSession;    ///< the id of a player, whose next request is refused
    bool close = false;        ///< closes all sockets
    bool abort = false;        ///< closes all sockets without a close frame

    void DescribeJson(JsonRecord& json) {
        json("method", method)("path", path)("times", times)("status", status)("error_code", errorCode);
        json("user_message", userMessage)("retry", retry)("body", body)("delay_ms", delayMs)("drop", drop);
        json("push", push)("user_id", userId)("end_session", endSession)("close", close)("abort", abort);
    }
};

}  // namespace tessary::local
