#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "foundation/json.h"

namespace tessary::local {

/// A description of faults to inject into the cloud server, for tests and for seeing how the game copes with them.
struct CloudScript {
    // For the next requests whose path begins so. The upgrade to a WebSocket has the path "/play/ws/v1".
    std::string method;  ///< empty for any
    std::string path;
    int32_t times = 1;      ///< 0 ends the earlier scripts for these paths
    int32_t status = 0;     ///< they get this answer, and have no effect
    std::string errorCode;  ///< "ERR_LOBBY_FULL"
    std::string userMessage;
    bool retry = false;
    std::optional<std::string> body;  ///< is the answer, be it JSON or not; or the body of the push
    int32_t delayMs = 0;              ///< the answer comes later
    bool drop = false;                ///< the request takes effect, and the connection ends in place of the answer

    // At once.
    std::string push, userId;  ///< sends a push of this path to that player
    std::string endSession;    ///< the id of a player, whose next request is refused
    bool close = false;        ///< closes all sockets
    bool abort = false;        ///< the same without a word

    void DescribeJson(JsonRecord& json) {
        json("method", method)("path", path)("times", times)("status", status)("error_code", errorCode);
        json("user_message", userMessage)("retry", retry)("body", body)("delay_ms", delayMs)("drop", drop);
        json("push", push)("user_id", userId)("end_session", endSession)("close", close)("abort", abort);
    }
};

}  // namespace tessary::local
