#include "cloud/core/request_factory.h"

#include <algorithm>

#include "cloud/core/updater.h"
#include "web/url.h"

namespace tessary {
namespace {

/// Whether the path contains an id "." or "..". Escaping does not change these, and a server or proxy would resolve
/// them to another path.
bool HasDotSegment(std::string_view target) {
    return std::ranges::any_of(Split(PathOf(target), '/'),
                               [](std::string_view segment) { return segment == "." || segment == ".."; });
}

}  // namespace

RequestFactory::RequestFactory(const RuntimeSettings& settings, bool useWebSocket)
    : settings_(settings), useWebSocket_(useWebSocket), logger_(Log::GetLogger<RequestFactory>()) {}

RequestFactory::~RequestFactory() {
    if (!disposal_.OnFinalized(*this))
        logger_.Warning(Warning::RuntimeCloudRequestFactoryResourceLeak,
                        disposal_.GetResourceLeakWarningMessage<RequestFactory>());
}

void RequestFactory::Dispose() {
    if (disposal_.OnDisposed()) return;
    const auto self = weak_from_this().lock();  // a dropped request may own the last reference
    disposed_.request_stop();
    update_.Reset();
    socket_.Dispose();
}

bool RequestFactory::IsReady() {
    ForceCreateWebSocket();
    return !disposal_.IsDisposed() && (!useWebSocket_ || (socket_.Enabled() && socket_.IsConnected()));
}

void RequestFactory::ForceCreateWebSocket() {
    if (update_ || !useWebSocket_ || settings_.runtimeKey.empty() || disposal_.IsDisposed()) return;
    socket_.Connect();
    update_ = Updater::RegisterForUpdate([this] {
        const auto self = shared_from_this();  // a callback may destroy our owner
        socket_.Step();
        throttle_.ForgetOldPaths();
    });
}

Subscription RequestFactory::AddPushCallback(const std::string& requestPath,
                                             std::function<void(const std::string&)> callback) {
    return socket_.Pushes(requestPath).Subscribe([callback = std::move(callback)](const std::string& body) {
        GuardedCall("Cloud", [&] { callback(body); });
    });
}

void RequestFactory::SendRequest(const CloudRequest& request, Reply<std::string> reply) {
    if (disposal_.IsDisposed()) return FailAsDisposed(reply);
    if (const auto answer = AnswerWithoutSending(request))
        return reply.AnswerInNextDrain(*answer, disposed_.get_token());
    ForceCreateWebSocket();
    if (socket_.Enabled()) return SendOverSocket(request, std::move(reply));
    Request::Execute(request, settings_, idSource_.Next(), std::move(reply), false, disposed_.get_token());
}

std::optional<TextResponse> RequestFactory::AnswerWithoutSending(const CloudRequest& request) {
    if (HasDotSegment(request.path))
        return {{RequestOutcome::Failure(RequestException(400, R"(An id in a path cannot be "." or "..")"))}};
    if (!throttle_.HandleTooManyRequests(request)) return {};
    if (const auto kept = throttle_.KeptAnswer(request)) return {{{}, *kept}};
    const std::string message = Format("Too many '{0}' requests. Please try again in a moment.", request.requestName);
    return {{RequestOutcome::Failure(RequestException(ErrorCode::TooManyRequests, 0, message, false))}};
}

Task<std::string> RequestFactory::SendRequestAsync(const CloudRequest& request) {
    return AsTask<std::string>([&](Reply<std::string> reply) { SendRequest(request, std::move(reply)); });
}

void RequestFactory::SendOverSocket(const CloudRequest& request, Reply<std::string> reply) {
    CloudRequest sent{.method = request.method,
                      .path = request.path,
                      .sessionToken = request.sessionToken,
                      .maskedPath = request.maskedPath};
    socket_.SendRequest(request, [this, sent = std::move(sent), reply = std::move(reply)](
                                     int32_t statusCode, const std::string& body, const std::string& requestId) {
        if (!StatusCodes::IsSuccess(statusCode))
            return reply({RequestOutcome::Failure(FailureOf(sent, statusCode, body, requestId))});
        if (sent.method == "GET") throttle_.KeepAnswer(sent, body);
        reply({{}, body});
    });
}

RequestException RequestFactory::FailureOf(const CloudRequest& request, int32_t statusCode, const std::string& body,
                                           const std::string& requestId) const {
    const LogArg id{"requestID", requestId}, path{"path", request.LoggedPath()}, method{"method", request.method},
        status{"statusCode", statusCode};
    if (const auto named = RequestException::TryParse(body, statusCode, logger_)) {
        logger_.Warning(Warning::RuntimeResponseFailed,
                        {id, path, method, status, {"message", named->Message()}, {"errorCode", named->ErrorCode}});
        return *named;
    }
    logger_.Warning(Warning::RuntimeResponseFailed, {id, path, method, status});
    return RequestException(statusCode, "Request failure");
}

void RequestFactory::SendCustomRequest(std::string_view endpoint, std::string_view path, std::string method,
                                       std::string body, Reply<std::string> reply) {
    Request::ExecuteCustom(endpoint, path, std::move(method), std::move(body), std::move(reply));
}

Task<std::string> RequestFactory::SendCustomRequestAsync(std::string_view endpoint, std::string_view path,
                                                         std::string method, std::string body) {
    return Request::ExecuteCustomAsync(endpoint, path, std::move(method), std::move(body));
}

}  // namespace tessary
