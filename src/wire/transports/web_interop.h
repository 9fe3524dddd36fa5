#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "wire/octets.h"

/// The interface between a client that runs in a browser and the script of its page. All calls, in both directions, run
/// on the page's main thread, except that the keep-alive calls WebSend on the network thread.
namespace tessary {

/// The page's report of a failed connection.
struct JsError {
    enum class Type { Unknown, OfferError, ChannelError };
    enum class Code { Unknown, InvalidChallenge, RoomNotFound, RoomFull };
    struct Response {
        Code ErrorCode = Code::Unknown;
    };

    int32_t StatusCode = 0;
    std::string ErrorMessage;
    Response ErrorResponse;  ///< the server's reason, if it gave one
    Type ErrorType = Type::Unknown;
};

/// The functions that the page implements. Outside a browser, each of them throws "Non WebGL platform" by default.
struct WebBridge {
    using ConnectCallback = void (*)(int32_t id);
    using PacketCallback = void (*)(int32_t id, int32_t length, const uint8_t* octets);
    using ErrorCallback = void (*)(int32_t id, const char* errorJson);

    /// Returns the id of a new connection.
    std::function<int32_t(ConnectCallback, PacketCallback, ErrorCallback)> WebInitialize;
    std::function<void(int32_t id, const std::string& host, int32_t roomId, const std::string& token,
                       const std::string& uniqueRoomId, const std::string& worldId, const std::string& region,
                       const std::string& schemaId)>
        WebConnect;
    std::function<void(int32_t id)> WebDisconnect;
    std::function<void(int32_t id, Octets octets)> WebSend;

    WebBridge();
};

struct WebCallbacks {
    std::function<void()> OnOpen;
    std::function<void(Octets)> OnPacket;  ///< the octets are the page's memory: copy them before returning
    std::function<void(const JsError&)> OnError;
};

/// Routes the page's reports to the callbacks of their connection. Reports for an unknown id are dropped. An exception
/// from a callback is logged, because it must not unwind into the page.
struct WebInterop {
    /// Returns the connection's id.
    static int32_t InitializeConnection(const WebBridge& bridge, WebCallbacks callbacks);
    /// Removes the callbacks. One of them may call this.
    static void ReleaseConnection(int32_t id);

    // Called by the page.
    static void OnConnect(int32_t id);
    static void OnPacket(int32_t id, int32_t length, const uint8_t* octets);
    static void OnError(int32_t id, const char* errorJson);
};

}  // namespace tessary
