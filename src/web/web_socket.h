#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "foundation/enums.h"
#include "web/http_message.h"

namespace tessary {

class NetStream;

/// The events that a WebSocket reports. Closed and all values after it are final: no other event follows them.
TESSARY_ENUM(WebSocketEvent, uint8_t, Connected, Received, SendFailed, Closed, Dropped, ReceiveFailed, Declined,
             OpenFailed)

struct WebSocketReport {
    WebSocketEvent event;
    std::string text;     ///< the message, or what went wrong
    int32_t counter = 0;  ///< identifies the message that could not be sent

    bool IsLast() const { return event >= WebSocketEvent::Closed; }
};

/// The client or server end of a WebSocket. It belongs to the thread that runs its stream, and calls its listener on
/// that thread. It keeps itself alive until its final report. It disconnects a peer that does not answer pings.
class WebSocket {
public:
    using Listener = std::function<void(WebSocketReport)>;

    static constexpr size_t MaxMessageSize = 1 << 20;
    static constexpr std::chrono::milliseconds DefaultPatience{30'000};

    static std::shared_ptr<WebSocket> Create(std::shared_ptr<NetStream> stream, Listener listener,
                                             std::chrono::milliseconds patience = DefaultPatience);
    virtual ~WebSocket() = default;

    virtual void Connect(const std::string& address) = 0;
    /// Accepts the upgrade request that was received on the stream.
    virtual void Accept(const HttpRequest& request) = 0;
    /// Queues a message. Messages are sent in order, once the socket is open.
    virtual void Send(std::string text, int32_t counter = 0) = 0;
    /// Sends the queued messages and closes the connection with a close frame.
    virtual void Close() = 0;
    /// Closes the connection without a close frame.
    virtual void Abort() = 0;
};

}  // namespace tessary
