/*
 * Implements TCP streams and listeners on Asio. A client stream collects endpoints from the URL,
 * tries them one after another and, for a secure URL, puts a TLS layer over the connected socket;
 * reads and writes then go through that layer. An accepted stream starts with an open socket and
 * uses no TLS. Callbacks passed to Asio hold a shared pointer to their stream or listener, so
 * these live while an operation is pending. There are no locks: the thread that runs the context
 * must make the calls. PolledContext lets an owner run the callbacks on its own thread.
 */
#include "web/internal/net_stream.h"

#include <netinet/tcp.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/ssl/host_name_verification.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <boost/asio/steady_timer.hpp>

#include "foundation/errors.h"

namespace tessary {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using boost::system::error_code;

asio::ssl::context& TlsContext() {
    static asio::ssl::context& context = *[] {  // created once, because loading the system's certificates is slow
        auto* made = new asio::ssl::context(asio::ssl::context::tls_client);
        made->set_default_verify_paths();
        // With verify_none, OpenSSL would continue after a failed certificate check.
        made->set_verify_mode(asio::ssl::verify_peer);
        ::SSL_CTX_set_min_proto_version(made->native_handle(), TLS1_2_VERSION);
        return made;
    }();
    return context;
}

class AsioStream final : public NetStream, public std::enable_shared_from_this<AsioStream> {
public:
    AsioStream(asio::io_context& context, tcp::socket socket)
        : context_(context), socket_(std::move(socket)), resolver_(context), timer_(context) {
        if (socket_.is_open()) SendAtOnce();
    }

    asio::io_context& Context() override { return context_; }

    void Connect(const Url& url, Done done) override {
        url_ = url;
        error_code isName;
        // Url::host has no brackets, so "::1" is parsed as an address and needs no lookup.
        const asio::ip::address address = asio::ip::make_address(url.host, isName);
        if (!isName) {
            endpoints_ = {{address, url.port}};
        } else if (url.host ==
                   "localhost") {  // unencrypted requests must not leave the machine, so this name is not looked up
            endpoints_ = {{asio::ip::address_v4::loopback(), url.port}, {asio::ip::address_v6::loopback(), url.port}};
        } else {
            return LookUp(std::move(done));
        }
        ConnectTo(0, std::move(done));
    }

    void ReadSome(std::span<char> octets, Done done) override {
        const asio::mutable_buffer buffer(octets.data(), octets.size());
        if (tls_) {
            tls_->async_read_some(buffer, Held(std::move(done)));
        } else {
            socket_.async_read_some(buffer, Held(std::move(done)));
        }
    }

    void Write(std::string_view octets, Done done) override { WriteFrom(0, octets, std::move(done)); }

    void SetDeadline(std::chrono::milliseconds after, std::function<void()> onExpired) override {
        onExpired_ = std::move(onExpired);
        timer_.expires_after(after);
        timer_.async_wait([self = shared_from_this()](const error_code& error) {
            // A cancelled wait arrives with an error and is ignored. The callback is moved out
            // before it runs, because it may call Close, which clears onExpired_ and would destroy
            // the running function.
            if (!error && self->onExpired_) std::exchange(self->onExpired_, nullptr)();
        });
    }

    void LiftDeadline() override {
        // cancel cannot recall a wait that has already ended and is queued without an error, so
        // the callback goes too.
        onExpired_ = nullptr;
        timer_.cancel();
    }

    void EndWriting() override {
        error_code ignored;
        socket_.shutdown(tcp::socket::shutdown_send, ignored);
    }

    void Close() override {
        // A lookup or connection that has already succeeded may still be queued. LookUp and
        // ConnectTo check this flag, so they do not open the socket again.
        isClosed_ = true;
        error_code ignored;
        socket_.close(ignored);
        resolver_.cancel();
        LiftDeadline();
    }

private:
    struct Completion {
        std::shared_ptr<AsioStream> stream;
        Done done;
        // The default count fits operations that report only an error, such as a handshake.
        void operator()(const error_code& error, size_t count = 0) const { done(error, count); }
    };
    Completion Held(Done done) { return {shared_from_this(), std::move(done)}; }

    void SendAtOnce() {
        error_code ignored;
        socket_.set_option(tcp::no_delay(true), ignored);
    }

    void LookUp(Done done) {
        auto onFound = [this, done = Held(std::move(done))](const error_code& error, tcp::resolver::results_type all) {
            if (error || isClosed_) return done(error ? error : asio::error::operation_aborted);
            for (const auto& entry : all) endpoints_.push_back(entry.endpoint());
            ConnectTo(0, done.done);
        };
        resolver_.async_resolve(url_.host, ToText(url_.port), std::move(onFound));
    }

    /// If all addresses fail, reports the first error, because the last one is often only that there is no IPv6.
    void ConnectTo(size_t index, Done done, error_code firstFailure = {}) {
        error_code ignored;
        // Each attempt needs a fresh socket, because IPv4 and IPv6 differ in protocol. It is
        // opened here, not by async_connect, so that the option below has a descriptor to act on.
        socket_.close(ignored);
        socket_.open(endpoints_.at(index).protocol(), ignored);  // async_connect tries again and reports the failure
        // A silent address must leave time for the next one. After one repetition, the system gives up within 3 s.
        const int repetitions = 1;
        if (index + 1 < endpoints_.size())
            ::setsockopt(socket_.native_handle(), IPPROTO_TCP, TCP_SYNCNT, &repetitions, sizeof repetitions);
        socket_.async_connect(endpoints_.at(index), Held([=, this](const error_code& error, size_t) {
                                  if (isClosed_) return done(asio::error::operation_aborted, 0);
                                  if (!error) return OnConnected(done);
                                  const error_code failure = firstFailure ? firstFailure : error;
                                  if (index + 1 < endpoints_.size()) {
                                      ConnectTo(index + 1, done, failure);
                                  } else {
                                      done(failure, 0);
                                  }
                              }));
    }

    void OnConnected(Done done) {
        SendAtOnce();
        if (!url_.isSecure) return done({}, 0);
        tls_.emplace(socket_, TlsContext());
        // verify_peer checks the certificate's chain but not for whom it was issued; this callback
        // compares the host name. The call after it sends the name (SNI), so that a server with
        // several hosts can choose the right certificate.
        tls_->set_verify_callback(asio::ssl::host_name_verification(url_.host));
        ::SSL_set_tlsext_host_name(tls_->native_handle(), url_.host.c_str());
        tls_->async_handshake(asio::ssl::stream_base::client, Held(std::move(done)));
    }

    // Repeats until all is written. Of 10000 octets, a first write may take 4096; the next then
    // starts at 4096 with 5904 left, and done gets 10000. After an error, done gets the count
    // written so far.
    void WriteFrom(size_t written, std::string_view octets, Done done) {
        const asio::const_buffer buffer(octets.data() + written, octets.size() - written);
        auto onWritten = Held([=, this, done = std::move(done)](const error_code& error, size_t count) mutable {
            if (error || written + count == octets.size()) return done(error, written + count);
            WriteFrom(written + count, octets, std::move(done));
        });
        if (tls_) {
            tls_->async_write_some(buffer, std::move(onWritten));
        } else {
            socket_.async_write_some(buffer, std::move(onWritten));
        }
    }

    asio::io_context& context_;
    tcp::socket socket_;
    // Refers to socket_, so it is declared after it and destroyed before it. Empty without TLS and
    // until the connection stands.
    std::optional<asio::ssl::stream<tcp::socket&>> tls_;
    tcp::resolver resolver_;
    asio::steady_timer timer_;
    std::function<void()> onExpired_;
    Url url_;
    std::vector<tcp::endpoint> endpoints_;
    bool isClosed_ = false;
};

class AsioListener final : public NetListener, public std::enable_shared_from_this<AsioListener> {
public:
    // Asks the acceptor for the port, because with port 0 the system chooses one. The acceptor
    // binds and listens here and throws if it cannot.
    AsioListener(asio::io_context& context, const tcp::endpoint& endpoint)
        : context_(context), acceptor_(context, endpoint), port_(acceptor_.local_endpoint().port()), pause_(context) {}

    uint16_t Port() const override { return port_; }

    void Start(OnAccepted onAccepted) override {
        onAccepted_ = std::move(onAccepted);
        Accept();
    }

    void Close() override {
        error_code ignored;
        // The pending accept then fails, and its handler ends the loop. If a pause is running, its
        // handler calls Accept once more, which fails on the closed acceptor and ends in the same
        // way.
        acceptor_.close(ignored);
        pause_.cancel();
    }

private:
    void Accept() {
        acceptor_.async_accept([this, self = shared_from_this()](const error_code& error, tcp::socket socket) {
            if (!acceptor_.is_open()) return;
            if (error) return AcceptLater();
            Accept();  // first, because the rest may throw
            onAccepted_(std::make_shared<AsioStream>(context_, std::move(socket)));
        });
    }

    /// Pauses before the next accept. Without a pause, a process that is out of descriptors would spin.
    void AcceptLater() {
        pause_.expires_after(std::chrono::milliseconds(100));
        pause_.async_wait([self = shared_from_this()](const error_code&) { self->Accept(); });
    }

    asio::io_context& context_;
    tcp::acceptor acceptor_;
    const uint16_t port_;
    asio::steady_timer pause_;
    OnAccepted onAccepted_;
};

}  // namespace

std::shared_ptr<NetStream> NetStream::Create(asio::io_context& context) {
    return std::make_shared<AsioStream>(context, tcp::socket(context));
}

bool NetStream::IsEnd(const error_code& error) {
    return error == asio::error::eof || error == asio::error::connection_reset || error == asio::error::broken_pipe ||
           error == asio::ssl::error::stream_truncated;
}

std::shared_ptr<NetListener> NetListener::Open(asio::io_context& context, const std::string& address, uint16_t port) {
    error_code isNoAddress;
    const asio::ip::address ip = asio::ip::make_address(address, isNoAddress);
    if (isNoAddress) throw IOException(Format("{0} is not an IP address", address));
    try {
        return std::make_shared<AsioListener>(context, tcp::endpoint(ip, port));
    } catch (const boost::system::system_error& error) {
        throw IOException(Format("TCP port {0} of {1} cannot be opened: {2}", port, address, error.code().message()));
    }
}

PolledContext::PolledContext() : context_(std::make_unique<asio::io_context>(1)) {}
// Defined here because the header only declares io_context, and unique_ptr needs the complete type
// to delete it.
PolledContext::~PolledContext() = default;

void PolledContext::WhenReadable(int handle, std::function<void()> callback) {
    const auto copy =
        std::make_shared<asio::posix::stream_descriptor>(*context_);  // closes the descriptor that it is given
    error_code ignored;  // after a failure the wait ends at once, and the caller checks the socket itself
    // Assigns a duplicate, so the caller's handle stays open when copy is destroyed. The handler
    // holds copy, so that is after the callback.
    copy->assign(::fcntl(handle, F_DUPFD_CLOEXEC, 0), ignored);
    copy->async_wait(asio::posix::descriptor_base::wait_read,
                     [copy, callback = std::move(callback)](const error_code&) { callback(); });
}

void PolledContext::Poll() {
    // Peers that never stop sending must not block the owner.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(10);
    // The context stops when it runs out of work, and without a restart poll_one would return 0
    // from then on.
    context_->restart();
    // The time is checked after a handler, so at least one runs if one is ready.
    while (context_->poll_one() > 0 && std::chrono::steady_clock::now() < end) {
    }
}

}  // namespace tessary
