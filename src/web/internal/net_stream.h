#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "web/url.h"

namespace boost::asio {
class io_context;
}
namespace boost::system {
class error_code;
}

namespace tessary {

/// A TCP connection, with or without TLS. The interface has no templates, so code that uses it is compiled once for
/// both, and without the headers of the socket library. A stream belongs to the thread that runs its context. Each
/// operation calls its callback once, never from inside the call, and keeps the stream alive until then.
class NetStream {
public:
    using Done = std::function<void(const boost::system::error_code& error, size_t count)>;

    static std::shared_ptr<NetStream> Create(boost::asio::io_context& context);
    virtual ~NetStream() = default;

    virtual boost::asio::io_context& Context() = 0;
    /// Connects to the first address of the host that accepts. A secure host needs a trusted certificate for its name.
    virtual void Connect(const Url& url, Done done) = 0;
    virtual void ReadSome(std::span<char> buffer, Done done) = 0;
    /// Writes all octets. The caller must keep them until the callback.
    virtual void Write(std::string_view octets, Done done) = 0;
    /// Calls back when the time is over, unless the deadline is cleared or the stream is closed first.
    virtual void SetDeadline(std::chrono::milliseconds after, std::function<void()> onExpired) = 0;
    virtual void LiftDeadline() = 0;
    /// Ends the sending direction, so that the peer can read what was written up to its end.
    virtual void EndWriting() = 0;
    /// Closes the stream. Pending operations fail.
    virtual void Close() = 0;

    /// Whether the error only means that the peer has disconnected.
    static bool IsEnd(const boost::system::error_code& error);
};

/// Listens on a TCP port and accepts connections until it is closed.
class NetListener {
public:
    using OnAccepted = std::function<void(std::shared_ptr<NetStream> stream)>;

    /// Throws an IOException if the port is in use.
    static std::shared_ptr<NetListener> Open(boost::asio::io_context& context, const std::string& address,
                                             uint16_t port);
    virtual ~NetListener() = default;

    virtual uint16_t Port() const = 0;
    virtual void Start(OnAccepted onAccepted) = 0;
    virtual void Close() = 0;
};

/// An io_context that has no thread and is polled by its owner.
class PolledContext {
public:
    PolledContext();
    ~PolledContext();

    boost::asio::io_context& Get() { return *context_; }
    /// Runs the handlers that are ready, but starts none after 10 ms. If there are none, this takes one system call,
    /// regardless of the number of sockets.
    void Poll();
    /// Calls back once, in the first poll in which the socket has something to read or accept.
    void WhenReadable(int handle, std::function<void()> callback);

private:
    std::unique_ptr<boost::asio::io_context> context_;
};

}  // namespace tessary
