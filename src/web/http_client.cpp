/*
 * Runs each request as a chain of callbacks on the network thread: connect, write, read. Each step
 * starts the next if it succeeds, while errors and the timeout lead to Fail. Both outcomes meet in
 * End, which closes the stream and reports the response.
 */
#include "web/http_client.h"

#include <boost/system/error_code.hpp>

#include "foundation/tasks/network_context.h"
#include "foundation/tasks/network_thread.h"
#include "web/internal/http_io.h"

namespace tessary {
namespace {

/// One running request. The pending operation of its stream keeps it alive.
class HttpTransfer : public std::enable_shared_from_this<HttpTransfer> {
public:
    explicit HttpTransfer(std::function<void(HttpResponse)> done) : done_(std::move(done)) {}

    void Start(const HttpRequest& request, TimeSpan timeout) {
        const std::optional<Url> url = Url::Parse(request.target);
        if (!url) return Fail("Malformed URL");
        try {
            // Kept in a member because the write goes on after Write has returned.
            text_ = ToHttpText(request, *url);
        } catch (const ArgumentException& error) {
            return Fail(error.Message());
        }
        // A response to HEAD has no body, even if its headers state a length.
        expectsBody_ = request.method != "HEAD";
        // Rounded up, so that a timeout of 0.4 ms becomes 1 ms and not 0. Set before connecting,
        // so that it covers every step.
        stream_->SetDeadline(std::chrono::ceil<std::chrono::milliseconds>(timeout),
                             [self = shared_from_this()] { self->Fail("Request timeout"); });
        stream_->Connect(*url, Then(&HttpTransfer::Write));
    }

private:
    NetStream::Done Then(void (HttpTransfer::*next)()) {
        return [self = shared_from_this(), next](const boost::system::error_code& error, size_t) {
            if (error) {
                self->Fail(error.message());
            } else {
                std::invoke(next, *self);
            }
        };
    }
    void Write() { stream_->Write(text_, Then(&HttpTransfer::Read)); }
    void Read() {
        ReadHttpResponse(stream_, HttpClient::MaxBodySize, expectsBody_,
                         [self = shared_from_this()](HttpResponse response) { self->End(std::move(response)); });
    }
    void Fail(std::string why) { End({.status = 0, .error = std::move(why)}); }
    void End(HttpResponse response) {
        stream_->Close();
        // Taking the callback out makes a second End harmless, for instance when the deadline has
        // fired and the interrupted operation then reports its error as well.
        if (const auto done = std::exchange(done_, nullptr)) done(std::move(response));
    }

    std::function<void(HttpResponse)> done_;
    std::shared_ptr<NetStream> stream_ = NetStream::Create(NetworkContext());
    std::string text_;
    bool expectsBody_ = true;
};

}  // namespace

void HttpClient::Send(HttpRequest request, TimeSpan timeout, std::function<void(HttpResponse)> done) {
    NetworkThread::Post([request = std::move(request), timeout, done = std::move(done)]() mutable {
        // Start is separate from the constructor because shared_from_this works only once a
        // shared_ptr owns the object.
        std::make_shared<HttpTransfer>(std::move(done))->Start(request, timeout);
    });
}

Task<HttpResponse> HttpClient::SendAsync(HttpRequest request, TimeSpan timeout) {
    const TaskSource<HttpResponse> source;
    Send(std::move(request), timeout, [source](HttpResponse response) { source.SetResult(std::move(response)); });
    return source.GetTask();
}

}  // namespace tessary
