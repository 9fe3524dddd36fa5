#pragma once

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <span>
#include <system_error>
#include <utility>

#include "foundation/errors.h"
#include "foundation/text.h"
#include "wire/streams/octet_streams.h"
#include "wire/transports/ip_endpoint.h"

namespace tessary {

/// A socket error reported by the operating system, as an errno.
class SocketException : public Exception {
public:
    explicit SocketException(int error) : Exception(TextOf(error)) {}
    SocketException(int error, const std::string& failure) : Exception(failure + ": " + TextOf(error)) {}
    static std::string TextOf(int error) { return std::generic_category().message(error); }
};

/// Owns an operating-system socket and closes it on destruction. Creating and binding throw SocketException on failure.
/// The other calls return their errno instead, or 0, because some errors are expected. Only WaitUntilWritable blocks,
/// and no write raises a signal. Several threads may send and receive at once, as long as none closes the socket.
class Socket {
public:
    enum class Kind { Datagram, Stream };
    struct Transfer {
        size_t count = 0;
        int error = 0;
        bool WouldBlock() const { return error == EWOULDBLOCK; }
    };
    /// A received datagram and the memory for it.
    struct Datagram {
        std::span<uint8_t> memory;
        size_t size = 0;  ///< its full length, even if it did not fit
        IPEndpoint from;
        Octets Content() const { return memory.first(std::min(size, memory.size())); }
    };
    static constexpr size_t MaxBatchSize = 8;

    Socket() = default;
    /// Creates a socket of the endpoint's address family.
    Socket(Kind kind, const IPEndpoint& endpoint);
    Socket(Socket&& other) noexcept : handle_(std::exchange(other.handle_, -1)) {}
    Socket& operator=(Socket&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~Socket() { Close(); }

    bool IsOpen() const { return handle_ >= 0; }
    int Handle() const { return handle_; }  ///< the file descriptor, for polling
    void Close();
    void Bind(const IPEndpoint& local);
    IPEndpoint LocalEndpoint() const;

    /// For a stream, this only starts the connection. Once the socket is writable, TakeError returns the result.
    int Connect(const IPEndpoint& remote);
    int TakeError();
    /// Returns false if the socket does not become writable within this time.
    bool WaitUntilWritable(TimeSpan timeout) const;

    Transfer Send(Octets octets) const;
    Transfer SendTo(const IPEndpoint& to, Octets datagram) const;
    /// A count of 0 without an error means the end of a stream.
    Transfer Receive(std::span<uint8_t> memory) const;
    /// Receives up to MaxBatchSize datagrams in one system call, and returns their number.
    Transfer ReceiveFrom(std::span<Datagram> datagrams) const;

    void Listen(int queueLength = 4096);  ///< limits the waiting clients; the system may allow fewer
    /// Returns the next waiting client, or a socket that is not open if there is none.
    Socket Accept(IPEndpoint& from) const;
    void ShutdownSend();

private:
    int handle_ = -1;
};

}  // namespace tessary
