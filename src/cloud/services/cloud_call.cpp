/*
 * Carries a service call from its CloudCall constant to the request layer and guards the way back.
 * Call wraps the typed reply in a reader, WhileAlive ties that to the stop source, and Send adds
 * the method and name. Disposal requests a stop, which silences earlier calls and ends waits.
 */
#include "cloud/services/cloud_call.h"

namespace tessary {

void AnswerReader::LogUnreadable(const Logger& logger, std::string_view name, std::optional<std::string_view> text,
                                 std::string_view exceptionArg) {
    const ExceptionRef exception = CurrentException();
    const LogArg request{"Request", name}, failure{exceptionArg, exception};
    if (text) {
        logger.Error(Error::RuntimeCloudDeserializationException, {request, {"Response", *text}, failure});
    } else {
        logger.Error(Error::RuntimeCloudDeserializationException, {request, failure});
    }
}

RequestOutcome AnswerReader::FailUnreadable(const Logger& logger, const CloudCall& call, bool isTask,
                                            std::string_view text) {
    const std::string_view name = call.Name(isTask);
    // By default the log name is what follows the dot: "CloudRoomsService.FetchRooms" is logged as
    // "FetchRooms". Without a dot, npos + 1 wraps to 0 and the whole name is kept.
    LogUnreadable(logger, call.logName.empty() ? name.substr(name.find('.') + 1) : call.logName,
                  call.hasSecret ? std::nullopt : std::optional(text), call.exceptionArg);
    return RequestOutcome::Failure(
        ResponseDeserializationException(Result::InvalidResponse, CurrentException()->Message()));
}

Reply<std::string> AnswerReader::WhileAlive(TextCallback callback, bool isTask) const {
    // A call that begins after the disposal still receives its failure.
    const std::stop_token disposed = IsDisposed() ? std::stop_token() : disposed_.get_token();
    // A call made before the disposal holds the real token and is dropped once that is stopped. A
    // call made afterwards holds an empty token, which never reports a stop, so wasDisposed has to
    // filter out successes.
    return {[disposed, wasDisposed = IsDisposed(), callback = std::move(callback)](const TextResponse& response) {
                if (!disposed.stop_requested() && !(wasDisposed && response.IsSuccess())) callback(response);
            },
            isTask};
}

// The initializers rely on the declaration order: settings_ and ownsCredentials_ inspect the
// argument before credentials_ moves from it, and ForClient needs settings_ to be ready.
CloudCaller::CloudCaller(Logger logger, std::optional<CloudCredentialsPair> credentials,
                         const RuntimeSettings* settings)
    : AnswerReader(std::move(logger)),
      settings_(settings      ? *settings
                : credentials ? credentials->requestFactory->Settings()
                              : RuntimeSettings::Instance()),
      ownsCredentials_(!credentials),
      credentials_(credentials ? std::move(*credentials)
                               : CloudCredentialsFactory::ForClient(settings_, {}, /*autoLoginAsGuest*/ true)) {}

CloudCaller::~CloudCaller() { Dispose(); }

void CloudCaller::Dispose() {
    AnswerReader::Dispose();
    // The exchange clears the flag, so the destructor does not dispose owned credentials again
    // after an explicit Dispose.
    if (std::exchange(ownsCredentials_, false)) credentials_.Dispose();
}

WaitForPredicate CloudCaller::WaitUntil(std::function<bool(const CloudCredentialsPair&)> holds) const {
    return WaitForPredicate([this, disposed = Disposal(), holds = std::move(holds)] {
        // The token is tested first because it outlives this object, while credentials_ must not
        // be touched after destruction.
        return disposed.stop_requested() || holds(credentials_);
    });
}

void CloudCaller::Send(const CloudCall& call, CloudRequest request, Reply<std::string> reply) const {
    if (IsDisposed()) return FailAsDisposed(reply);
    request.method = call.method;
    request.requestName = call.Name(reply.isTask);
    credentials_.SendRequest(std::move(request), std::move(reply));
}

}  // namespace tessary
