/*
 * Converts between the octets of a NetStream and plain HTTP values, with Beast's parser for the
 * incoming side. Both read functions start an HttpReading, which feeds the parser chunk by chunk
 * and hands the message or an error to a lambda that builds the result. A request that fails goes
 * to an HttpRefusal, which answers, drains and closes the stream before the caller is told. Both
 * ToHttpText overloads collect headers and then share one function that checks and writes them.
 * Readers and refusals are kept alive by their pending callbacks alone.
 */
#include "web/internal/http_io.h"

#include <algorithm>

#include <boost/asio/error.hpp>
#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/string_body.hpp>

#include "foundation/errors.h"

namespace tessary {
namespace {

namespace http = boost::beast::http;

/// Reads from the stream into the parser until the message is complete.
template <bool isRequest>
class HttpReading : public std::enable_shared_from_this<HttpReading<isRequest>> {
public:
    using Message = http::message<isRequest, http::string_body>;
    using Done = std::function<void(const boost::system::error_code&, Message&)>;

    HttpReading(std::shared_ptr<NetStream> stream, size_t maxBodySize, bool hasBody, Done done)
        : stream_(std::move(stream)), done_(std::move(done)) {
        parser_.header_limit(32 * 1024);
        parser_.body_limit(maxBodySize);
        // Without a body, the message is complete after the head, even if the head states a
        // length, as in the answer to a HEAD request.
        parser_.skip(!hasBody);
        parser_.eager(true);  // otherwise the parser waits for more octets than the body has
    }

    // Captures a shared pointer, because the pending read writes into buffer_, a member of this
    // object.
    void Read() {
        stream_->ReadSome(buffer_, [self = this->shared_from_this()](const auto& error, size_t count) {
            self->OnRead(error, count);
        });
    }

private:
    void OnRead(boost::system::error_code error, size_t count) {
        if (!error) {
            unparsed_.append(buffer_.data(), count);
            // The parser consumes only what it can finish. An incomplete head stays in unparsed_
            // and is offered again together with the next octets.
            unparsed_.erase(0, parser_.put(boost::asio::buffer(unparsed_), error));
            const bool wantsMore = error == http::error::need_more || (!error && !parser_.is_done());
            if (wantsMore && unparsed_.size() <= MaxUnparsed) return Read();
        } else if (error == boost::asio::error::eof && parser_.got_some()) {
            parser_.put_eof(error);  // the end of the connection ends a response without a length
        }
        done_(error, parser_.get());
    }

    static constexpr size_t MaxUnparsed = 64 * 1024;  // the parser has no limit for the head of a chunk

    std::shared_ptr<NetStream> stream_;
    Done done_;
    http::parser<isRequest, http::string_body> parser_;
    std::array<char, 8192> buffer_;
    std::string unparsed_;
};

/// Sends a refusal and closes the connection. Before that, it reads what the client is still sending, because closing
/// a connection with unread data discards a response that the client has not read yet.
class HttpRefusal : public std::enable_shared_from_this<HttpRefusal> {
public:
    HttpRefusal(std::shared_ptr<NetStream> stream, int32_t status, std::function<void()> done)
        : stream_(std::move(stream)), response_(ToHttpText(HttpResponse{status})), done_(std::move(done)) {}

    void Send() {
        // The deadline covers the write and the draining. Closing makes the pending operation
        // fail, which ends ReadOn even if the client never stops sending. The stream stores this
        // callback, so a shared pointer in it would keep the stream alive through itself.
        stream_->SetDeadline(Patience, [stream = stream_.get()] { stream->Close(); });
        stream_->Write(response_, [self = shared_from_this()](const auto&, size_t) {
            self->stream_->EndWriting();
            self->ReadOn();
        });
    }

private:
    void ReadOn() {
        stream_->ReadSome(buffer_, [self = shared_from_this()](const auto& error, size_t) {
            // The content is discarded; an error, normally the client's end of the connection, is
            // the way out of the loop.
            if (!error) return self->ReadOn();
            self->stream_->Close();
            self->done_();
        });
    }

    static constexpr std::chrono::seconds Patience{10};

    const std::shared_ptr<NetStream> stream_;
    const std::string response_;
    const std::function<void()> done_;
    std::array<char, 8192> buffer_;
};

HttpHeaders HeadersOf(const http::fields& fields) {
    HttpHeaders headers;
    // Appends, so a field that occurs twice, such as Set-Cookie, is kept twice.
    for (const auto& field : fields) headers.insert_or_assign(field.name_string(), field.value());
    return headers;
}

// Octets from 0x80 fail whether char is signed or not: they are either negative or above 0x7F.
bool IsToken(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c > ' ' && c < 0x7F && c != ':'; });
}

std::string WithHeadersAndBody(std::string text, const HttpHeaders& headers, std::string_view body) {
    for (const auto& [name, value] : headers) {
        // The length 3 is explicit because the set ends with a null character, where a plain
        // literal would stop.
        if (!IsToken(name) || value.find_first_of(std::string_view("\r\n\0", 3)) != value.npos)
            throw ArgumentException("A header holds a character that is not allowed.", "headers");
        text += Format("{0}: {1}\r\n", name, value);
    }
    return text.append("Connection: close\r\n\r\n").append(body);
}

}  // namespace

std::string_view HttpReason(int32_t status) {
    const http::status known = http::int_to_status(static_cast<unsigned>(status));
    return known == http::status::unknown ? std::string_view() : std::string_view(http::obsolete_reason(known));
}

void ReadHttpRequest(std::shared_ptr<NetStream> stream, size_t maxBodySize,
                     std::function<void(std::optional<HttpRequest>)> done) {
    auto onRead = [stream, done = std::move(done)](const auto& error, auto& message) {
        if (error) {
            const bool isTooLong = error == http::error::body_limit || error == http::error::header_limit;
            return std::make_shared<HttpRefusal>(stream, isTooLong ? 413 : 400, [done] { done({}); })->Send();
        }
        std::string target = message.target();
        if (const auto url = Url::Parse(target)) target = url->target;  // "GET http://host/path", as through a proxy
        done(HttpRequest{message.method_string(), std::move(target), HeadersOf(message), std::move(message.body())});
    };
    std::make_shared<HttpReading<true>>(std::move(stream), maxBodySize, true, std::move(onRead))->Read();
}

void ReadHttpResponse(std::shared_ptr<NetStream> stream, size_t maxBodySize, bool hasBody,
                      std::function<void(HttpResponse)> done) {
    auto onRead = [done = std::move(done)](const auto& error, auto& message) {
        if (error) return done({.status = 0, .error = error.message()});
        done({static_cast<int32_t>(message.result_int()), std::move(message.body()), HeadersOf(message)});
    };
    std::make_shared<HttpReading<false>>(std::move(stream), maxBodySize, hasBody, std::move(onRead))->Read();
}

std::string ToHttpText(const HttpRequest& request, const Url& url) {
    if (!IsToken(request.method)) throw ArgumentException("The method is not one word.", "method");
    // Later calls win: a caller can replace Host, but not a Content-Length that is set below.
    HttpHeaders headers{{"Host", url.authority}};
    headers.Set(request.headers);
    // A GET without a body states no length; a POST without one states 0.
    if (!request.body.empty() || request.method != "GET") headers.Set("Content-Length", ToText(request.body.size()));
    return WithHeadersAndBody(Format("{0} {1} HTTP/1.1\r\n", request.method, url.target), headers, request.body);
}

std::string ToHttpText(const HttpResponse& response) {
    HttpHeaders headers{{"Content-Type", "application/json"}};
    headers.Set(response.headers);
    headers.Set("Content-Length", ToText(response.body.size()));
    return WithHeadersAndBody(Format("HTTP/1.1 {0} {1}\r\n", response.status, HttpReason(response.status)), headers,
                              response.body);
}

}  // namespace tessary
