/*
 * Translates between endpoints and the system's socket calls. Address carries an endpoint into
 * bind, connect and sendto, and brings one back from getsockname, recvmmsg and accept4. Check
 * turns a failed call into an exception, whereas Result puts its errno into a Transfer. Sockets
 * are created and accepted as nonblocking, so a transfer that cannot proceed reports EWOULDBLOCK,
 * and waiting is left to poll.
 */
#include "wire/transports/socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "foundation/numbers.h"

namespace tessary {
namespace {

/// Enough for the datagrams of some seconds, in case the main thread is busy loading.
constexpr int systemBufferSize = 1 << 20;

/// An endpoint in the operating system's format.
struct Address {
    sockaddr_in6 storage{};  // large enough for both families
    // When the system fills in an address, it takes this as the capacity and replaces it with the
    // actual length.
    socklen_t size = sizeof storage;

    Address() = default;
    explicit Address(const IPEndpoint& endpoint) {
        if (endpoint.isIPv6) {
            storage.sin6_family = AF_INET6;
            storage.sin6_port = htons(endpoint.port);
            std::memcpy(&storage.sin6_addr, endpoint.address.data(), 16);
        } else {
            sockaddr_in v4{};
            v4.sin_family = AF_INET;
            v4.sin_port = htons(endpoint.port);
            std::memcpy(&v4.sin_addr, endpoint.address.data(), 4);
            // The last argument also reduces the size, because the system expects the length that
            // belongs to the family.
            std::memcpy(&storage, &v4, size = sizeof v4);
        }
    }
    sockaddr* Get() { return reinterpret_cast<sockaddr*>(&storage); }

    IPEndpoint ToEndpoint() const {
        // Family and port have the same position in both formats, so they can be read before the
        // family is known.
        IPEndpoint endpoint{.port = ntohs(storage.sin6_port), .isIPv6 = storage.sin6_family == AF_INET6};
        if (endpoint.isIPv6) {
            std::memcpy(endpoint.address.data(), &storage.sin6_addr, 16);
        } else {
            sockaddr_in v4;
            std::memcpy(&v4, &storage, sizeof v4);
            std::memcpy(endpoint.address.data(), &v4.sin_addr, 4);
        }
        return endpoint;
    }
};

// Must directly follow the system call, because a later call may overwrite errno.
void Check(int result) {
    if (result < 0) throw SocketException(errno);
}

Socket::Transfer Result(ssize_t count) {
    if (count < 0) return {0, errno};
    return {static_cast<size_t>(count)};
}

/// Sets an option without which the socket also works, so a failure is ignored.
void Switch(int handle, int level, int option, int value) { setsockopt(handle, level, option, &value, sizeof value); }

}  // namespace

Socket::Socket(Kind kind, const IPEndpoint& endpoint)
    : handle_(socket(endpoint.isIPv6 ? AF_INET6 : AF_INET,
                     (kind == Kind::Datagram ? SOCK_DGRAM : SOCK_STREAM) | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {
    Check(handle_);
    if (kind == Kind::Datagram) {
        Switch(handle_, SOL_SOCKET, SO_RCVBUF, systemBufferSize);
    } else {
        Switch(handle_, SOL_SOCKET, SO_REUSEADDR, 1);  // lets a server restart while old connections are still closing
        // Sends small packets at once. Otherwise the system may hold them back until earlier data
        // is acknowledged.
        Switch(handle_, IPPROTO_TCP, TCP_NODELAY, 1);
    }
}

void Socket::Close() {
    // The handle is cleared first, so a second Close does nothing. The system may already have
    // given the same number to another file.
    if (IsOpen()) close(std::exchange(handle_, -1));
}

void Socket::Bind(const IPEndpoint& local) {
    Address address(local);
    if (bind(handle_, address.Get(), address.size) == 0) return;
    // Saved before the message is formatted, which may change errno.
    const int error = errno;
    throw SocketException(error, Format("Cannot listen on {0}", local));
}

IPEndpoint Socket::LocalEndpoint() const {
    Address address;
    Check(getsockname(handle_, address.Get(), &address.size));
    return address.ToEndpoint();
}

int Socket::Connect(const IPEndpoint& remote) {
    Address address(remote);
    // A nonblocking stream normally reports EINPROGRESS here, which means that the connection has
    // started and is not an error.
    return connect(handle_, address.Get(), address.size) == 0 || errno == EINPROGRESS ? 0 : errno;
}

int Socket::TakeError() {
    int error = 0;
    socklen_t size = sizeof error;
    // Reading this option also clears it, so a second call does not return the same error.
    Check(getsockopt(handle_, SOL_SOCKET, SO_ERROR, &error, &size));
    return error;
}

bool Socket::WaitUntilWritable(TimeSpan timeout) const {
    // Rounds up, so that a remainder of 0.3 ms waits 1 ms instead of polling without a pause. A
    // negative timeout becomes zero, because poll would wait forever.
    const auto milliseconds = std::chrono::ceil<std::chrono::milliseconds>(std::max(timeout, TimeSpan::zero()));
    pollfd request{handle_, POLLOUT, 0};
    // An error or a hang-up also ends the wait with true, and the next send then reports it.
    return poll(&request, 1, SaturateCast<int>(milliseconds.count())) > 0;
}

Socket::Transfer Socket::Send(Octets octets) const {
    return Result(send(handle_, octets.data(), octets.size(), MSG_NOSIGNAL));
}

Socket::Transfer Socket::SendTo(const IPEndpoint& to, Octets datagram) const {
    Address address(to);
    return Result(sendto(handle_, datagram.data(), datagram.size(), MSG_NOSIGNAL, address.Get(), address.size));
}

Socket::Transfer Socket::Receive(std::span<uint8_t> memory) const {
    return Result(recv(handle_, memory.data(), memory.size(), 0));
}

Socket::Transfer Socket::ReceiveFrom(std::span<Datagram> datagrams) const {
    std::array<Address, MaxBatchSize> senders;
    std::array<iovec, MaxBatchSize> memory;
    std::array<mmsghdr, MaxBatchSize> messages;
    // A longer span is filled only up to the batch size, so the caller must use the returned
    // count.
    const size_t limit = std::min(datagrams.size(), MaxBatchSize);
    for (size_t i = 0; i < limit; ++i) {
        memory[i] = {datagrams[i].memory.data(), datagrams[i].memory.size()};
        // The headers point into the two local arrays, which the system reads and writes during
        // the call. The members not named here become zero.
        messages[i].msg_hdr = {
            .msg_name = senders[i].Get(), .msg_namelen = senders[i].size, .msg_iov = &memory[i], .msg_iovlen = 1};
    }
    // MSG_TRUNC makes the system report the full length: a datagram of 1500 octets in 1200 octets
    // of memory gets size 1500, and Content returns 1200. After an error the count is 0, so the
    // loop below is skipped.
    const Transfer received = Result(recvmmsg(handle_, messages.data(), limit, MSG_TRUNC, nullptr));
    for (size_t i = 0; i < received.count; ++i) {
        datagrams[i].size = messages[i].msg_len;
        datagrams[i].from = senders[i].ToEndpoint();
    }
    return received;
}

void Socket::Listen(int queueLength) { Check(listen(handle_, queueLength)); }

Socket Socket::Accept(IPEndpoint& from) const {
    Address address;
    Socket client;
    // Polling is cheap, whereas accept creates a socket first, even if no client is waiting.
    pollfd request{handle_, POLLIN, 0};
    if (poll(&request, 1, 0) <= 0) return client;
    // The client may have gone since the poll. The handle is then negative, so the result is not
    // open, and the caller's endpoint stays unchanged.
    client.handle_ = accept4(handle_, address.Get(), &address.size, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (client.IsOpen()) from = address.ToEndpoint();
    return client;
}

// The peer reads the end of the stream after the data already sent, while this side can still
// receive.
void Socket::ShutdownSend() { shutdown(handle_, SHUT_WR); }

}  // namespace tessary
