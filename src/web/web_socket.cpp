/*
 * Runs the client and the server end of a WebSocket over a NetStream. Connect or Accept starts the
 * opening handshake, OnOpened starts the read loop and sends what was queued, and End closes the
 * stream and makes the final report. Asynchronous steps of the socket go through Then, whose Step
 * keeps the object alive and does nothing once listener_ is null, so listener_ also marks a socket
 * that has not ended. Send only queues: Write starts one operation at a time, and its completion
 * starts the next.
 */
#include "web/web_socket.h"

#include <boost/asio/io_context.hpp>
#include <boost/beast/core/bind_handler.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/empty_body.hpp>
#include <boost/beast/websocket/stream.hpp>
#include <deque>

#include "foundation/text.h"
#include "web/internal/net_stream.h"

// Only this file includes the WebSocket library, which is slow to compile. Client and server, plain and encrypted,
// share one stream type and one handler type.
namespace tessary {
namespace {

namespace beast = boost::beast;
namespace websocket = beast::websocket;

/// Adapts a NetStream to the stream interface of the library.
struct BeastStream {
    using executor_type = boost::asio::io_context::executor_type;

    std::shared_ptr<NetStream> stream;
    std::string outgoing;  ///< header and content of a frame, so that they are sent together

    executor_type get_executor() const { return stream->Context().get_executor(); }

    template <class Buffers, class Handler>
    void async_read_some(const Buffers& buffers, Handler&& handler) {
        // One non-empty buffer is enough, because a read may deliver fewer octets than the library
        // asked for.
        boost::asio::mutable_buffer first;
        for (const boost::asio::mutable_buffer buffer : beast::buffers_range_ref(buffers))
            if (first.size() == 0) first = buffer;
        stream->ReadSome({static_cast<char*>(first.data()), first.size()}, Copyable(std::forward<Handler>(handler)));
    }

    template <class Buffers, class Handler>
    void async_write_some(const Buffers& buffers, Handler&& handler) {
        outgoing.clear();
        for (const boost::asio::const_buffer buffer : beast::buffers_range_ref(buffers))
            outgoing.append(static_cast<const char*>(buffer.data()), buffer.size());
        stream->Write(outgoing, Copyable(std::forward<Handler>(handler)));
    }

    template <class Handler>
    static NetStream::Done Copyable(Handler handler) {
        // A handler of the library may be movable only. Behind a shared pointer the callable can
        // be copied, and all copies share the one handler.
        return [held = std::make_shared<Handler>(std::move(handler))](const beast::error_code& error, size_t count) {
            (*held)(error, count);
        };
    }
};

// The library finds this function by argument-dependent lookup and calls it when one of its
// timeouts expires.
void beast_close_socket(BeastStream& layer) { layer.stream->Close(); }

template <class Handler>
void async_teardown(beast::role_type, BeastStream& layer, Handler&& handler) {
    layer.stream->Close();
    // Posted, because an asynchronous operation must not call its handler before the function that
    // started it returns.
    boost::asio::post(layer.get_executor(),
                      beast::bind_front_handler(std::forward<Handler>(handler), beast::error_code()));
}

class BeastWebSocket final : public WebSocket, public std::enable_shared_from_this<BeastWebSocket> {
public:
    BeastWebSocket(std::shared_ptr<NetStream> stream, Listener listener, std::chrono::milliseconds patience)
        : socket_(BeastStream{stream}),
          stream_(std::move(stream)),
          listener_(std::make_shared<Listener>(std::move(listener))),
          patience_(patience) {
        // The two values limit the handshake and the silence of the peer. A ping goes out after
        // half the idle time: with a patience of 30 seconds, after 15 seconds without traffic.
        socket_.set_option(websocket::stream_base::timeout{patience, patience, /*keep_alive_pings*/ true});
        socket_.read_message_max(MaxMessageSize);
        // Each message goes out as a single frame.
        socket_.auto_fragment(false);
    }

    void Connect(const std::string& address) override {
        const std::optional<Url> url = Url::Parse(address);
        if (!url) return End(WebSocketEvent::OpenFailed, "Malformed URL");
        url_ = *url;
        // Covers connecting and the handshake together, until OnOpened lifts it. If the socket has
        // ended before it fires, End returns without a second report.
        stream_->SetDeadline(patience_,
                             [self = shared_from_this()] { self->End(WebSocketEvent::OpenFailed, "Connect timeout"); });
        stream_->Connect(url_, Then(&BeastWebSocket::OnConnected));
    }

    void Accept(const HttpRequest& request) override {
        // The request has already been read from the stream, so the library gets a rebuilt one
        // instead of reading it itself. Using insert keeps headers that occur more than once.
        beast::http::request<beast::http::empty_body> upgrade;
        upgrade.method_string(request.method);
        for (const auto& [name, value] : request.headers) upgrade.insert(name, value);
        socket_.async_accept(upgrade, Then(&BeastWebSocket::OnOpened));
    }

    void Send(std::string text, int32_t counter) override {
        // After the final report listener_ is null and Report does nothing, so this failure is
        // heard only while the socket is closing.
        if (!listener_ || isClosing_) return Report({WebSocketEvent::SendFailed, "The socket is closed", counter});
        unsentSize_ += text.size();
        unsent_.push_back({std::move(text), counter});
        // Checked after queueing, so that End reports this message as unsent along with the
        // others.
        if (unsentSize_ > MaxUnsentSize) return End(WebSocketEvent::Dropped, "The peer is not reading");
        Write();
    }

    void Close() override {
        if (std::exchange(isClosing_, true)) return;
        if (isOpen_) {
            // If a write is under way, this does nothing, and OnWritten comes back to Write. The
            // close frame follows once the queue is empty.
            Write();
        } else {
            // Without an open connection there is no close handshake. End reports queued messages
            // as SendFailed before Closed.
            End(WebSocketEvent::Closed, {});
        }
    }

    void Abort() override { End(WebSocketEvent::Dropped, "Aborted"); }

private:
    static constexpr size_t MaxUnsentSize = 32 * MaxMessageSize;

    struct Unsent {
        std::string text;
        int32_t counter;
    };
    // The completion handler of an operation. The octet count has a default, so that it fits
    // operations that report one and those that do not.
    struct Step {
        std::shared_ptr<BeastWebSocket> self;
        void (BeastWebSocket::*next)(const beast::error_code&);
        void operator()(const beast::error_code& error, size_t = 0) const {
            // Operations still pending when the socket ends complete later. They must neither
            // touch its state nor report again.
            if (self->listener_) std::invoke(next, *self, error);
        }
    };
    Step Then(void (BeastWebSocket::*next)(const beast::error_code&)) { return {shared_from_this(), next}; }

    void OnConnected(const beast::error_code& error) {
        if (error) return End(WebSocketEvent::OpenFailed, error.message());
        socket_.async_handshake(url_.authority, url_.target, Then(&BeastWebSocket::OnOpened));
    }

    void OnOpened(const beast::error_code& error) {
        // Must precede the general test, which would turn a refusal by the server into OpenFailed.
        if (error == websocket::error::upgrade_declined) return End(WebSocketEvent::Declined, error.message());
        if (error) return End(WebSocketEvent::OpenFailed, error.message());
        stream_->LiftDeadline();
        isOpen_ = true;
        Read();
        Write();
        // Reported last, because the listener may call Send, Close or Abort at once and needs the
        // state complete.
        Report({WebSocketEvent::Connected});
    }

    // One read stays pending while the socket is open. The library handles pings and close frames
    // only during a read.
    void Read() { socket_.async_read(received_, Then(&BeastWebSocket::OnRead)); }

    void OnRead(const beast::error_code& error) {
        // While closing, any read error counts as the expected end.
        if (error == websocket::error::closed || (error && isClosing_)) return End(WebSocketEvent::Closed, {});
        if (error == websocket::error::message_too_big)
            return End(WebSocketEvent::ReceiveFailed,
                       Format("Response message size over the limit of {0} bytes", MaxMessageSize));
        if (error)
            return End(NetStream::IsEnd(error) ? WebSocketEvent::Dropped : WebSocketEvent::ReceiveFailed,
                       error.message());
        const std::string_view octets(static_cast<const char*>(received_.data().data()), received_.size());
        // Copied before the buffer is cleared, because octets points into it. The library has
        // already checked text messages for valid UTF-8, but not binary ones.
        std::string text = socket_.got_text() ? std::string(octets) : ToValidUtf8(octets);
        received_.clear();
        Read();
        if (!text.empty()) Report({WebSocketEvent::Received, std::move(text)});
    }

    void Write() {
        // isWriting_ stays set once the close has started, so nothing can follow the close frame.
        if (!isOpen_ || isWriting_ || (unsent_.empty() && !isClosing_)) return;
        isWriting_ = true;
        if (unsent_.empty()) return socket_.async_close(websocket::close_code::normal, Then(&BeastWebSocket::OnClosed));
        // The library does not copy the text. It stays in the queue until OnWritten removes it,
        // and push_back on a deque does not move existing elements.
        socket_.async_write(boost::asio::buffer(unsent_.front().text), Then(&BeastWebSocket::OnWritten));
    }

    /// After a failed write, the pending read makes the final report, because it may still receive the peer's close
    /// frame.
    void OnWritten(const beast::error_code& error) {
        const int32_t counter = unsent_.front().counter;
        unsentSize_ -= unsent_.front().text.size();
        unsent_.pop_front();
        isWriting_ = false;
        Write();
        if (error) Report({WebSocketEvent::SendFailed, error.message(), counter});
    }

    // The result does not matter: the socket was asked to close, so it reports Closed either way.
    void OnClosed(const beast::error_code&) { End(WebSocketEvent::Closed, {}); }

    void Report(WebSocketReport report) {
        if (const auto listener = listener_) (*listener)(std::move(report));
    }

    void End(WebSocketEvent event, std::string text) {
        // Keeps the object alive if the listener releases the last other pointer to it.
        const auto self = shared_from_this();
        // Taking the listener first makes the final report unique. It also protects the loop
        // below: a Send from within the listener no longer changes unsent_.
        const auto listener = std::exchange(listener_, nullptr);
        if (!listener) return;
        isOpen_ = false;
        stream_->Close();
        for (const Unsent& unsent : unsent_) (*listener)({WebSocketEvent::SendFailed, text, unsent.counter});
        (*listener)({event, std::move(text)});
    }

    // Declared before stream_, because the constructor copies its parameter for this member and
    // then moves it into stream_.
    websocket::stream<BeastStream, /*deflateSupported*/ false> socket_;
    std::shared_ptr<NetStream> stream_;
    std::shared_ptr<const Listener> listener_;  ///< null after the last report; held during each
    const std::chrono::milliseconds patience_;
    Url url_;
    beast::flat_buffer received_;
    std::deque<Unsent> unsent_;
    // Total size of the texts in unsent_, including the one being written.
    size_t unsentSize_ = 0;
    bool isOpen_ = false, isWriting_ = false, isClosing_ = false;
};

}  // namespace

std::shared_ptr<WebSocket> WebSocket::Create(std::shared_ptr<NetStream> stream, Listener listener,
                                             std::chrono::milliseconds patience) {
    return std::make_shared<BeastWebSocket>(std::move(stream), std::move(listener), patience);
}

}  // namespace tessary
