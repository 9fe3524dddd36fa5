#pragma once

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "cloud/core/credentials_pair.h"
#include "cloud/core/waits.h"
#include "foundation/json.h"

/// The steps that all service operations share: send the request, parse the response, log a parse failure, and reply.
/// An operation consists of a CloudCall constant and one private function, which its two public forms call:
///     constexpr CloudCall getCall{"GET", "Pets.Get", "Pets.GetAsync"};
///     void Pets::Fetch(const std::string& id, Reply<Pet> reply) {
///         caller_.Call<Pet>(getCall, {.path = "/pets/" + EscapeUriData(id)}, std::move(reply));
///     }
///     void Pets::Get(const std::string& id, RequestCallback<Pet> callback) { Fetch(id, std::move(callback)); }
///     Task<Pet> Pets::GetAsync(const std::string& id) {
///         return AsTask<Pet>([&](Reply<Pet> reply) { Fetch(id, std::move(reply)); });
///     }
namespace tessary {

/// Describes one operation. Its strings must be constants.
struct CloudCall {
    std::string_view method;
    std::string_view callbackName, taskName;  ///< for the throttle's message, such as "CloudRoomsService.FetchRooms"
    bool hasSecret = false;                   ///< the response may contain a secret and must not be logged
    std::string_view logName;                 ///< the name in parse errors, by default the part after the dot
    std::string_view exceptionArg = "exception";

    std::string_view Name(bool isTask) const { return isTask ? taskName : callbackName; }
};

/// Parses a response and applies its effects. If it throws, the response counts as unreadable.
template <class T>
using ReadAnswer = std::function<T(const std::string& text)>;

/// The reader for operations whose response is not parsed.
inline std::string KeepText(const std::string& text) { return text; }

/// Parses the responses of one service until that service is disposed or destroyed. Later responses are dropped and
/// their tasks cancelled, so a reader may safely use the service.
class AnswerReader {
public:
    explicit AnswerReader(Logger logger) : logger_(std::move(logger)) {}
    AnswerReader(const AnswerReader&) = delete;
    ~AnswerReader() { Dispose(); }

    const Logger& GetLogger() const { return logger_; }
    void Dispose() { disposed_.request_stop(); }
    bool IsDisposed() const { return disposed_.stop_requested(); }
    std::stop_token Disposal() const { return disposed_.get_token(); }  ///< for work that may outlive the service

    /// Returns a reply for the request layer, which parses the response and passes it on. An unreadable response is
    /// logged and fails the call with a ResponseDeserializationException.
    template <class T>
    Reply<std::string> Reading(const CloudCall& call, Reply<T> reply, ReadAnswer<T> read) const {
        const bool isTask = reply.isTask;
        auto onAnswer = [call, logger = logger_, reply = std::move(reply),
                         read = std::move(read)](const TextResponse& text) {
            auto response = RequestResponse<T>::GetRequestResponse(text);
            try {
                if (text.IsSuccess()) response.Result = read(text.Result);
            } catch (...) {
                response = {FailUnreadable(logger, call, reply.isTask, text.Result)};
            }
            reply(response);
        };
        return WhileAlive(std::move(onAnswer), isTask);
    }

    /// Logs the exception that is being handled, so call it in a catch block. Pass no text if it may contain a secret.
    static void LogUnreadable(const Logger& logger, std::string_view name, std::optional<std::string_view> text,
                              std::string_view exceptionArg = "exception");

private:
    static RequestOutcome FailUnreadable(const Logger& logger, const CloudCall& call, bool isTask,
                                         std::string_view text);
    Reply<std::string> WhileAlive(TextCallback callback, bool isTask) const;

    const Logger logger_;
    std::stop_source disposed_;
};

/// Sends a service's requests to the cloud. Make it a member of the service.
class CloudCaller : public AnswerReader {
public:
    /// Without credentials, it creates and owns a pair that logs in as a guest. Without settings, it uses those of the
    /// credentials, or else the preloaded ones.
    CloudCaller(Logger logger, std::optional<CloudCredentialsPair> credentials,
                const RuntimeSettings* settings = nullptr);
    ~CloudCaller();

    const CloudCredentialsPair& Credentials() const { return credentials_; }
    AuthClient& Auth() const { return *credentials_.authClient; }
    RequestFactory& Requests() const { return *credentials_.requestFactory; }
    const RuntimeSettings& Settings() const { return settings_; }
    bool IsLoggedIn() const { return credentials_.IsLoggedIn(); }
    const std::string& SessionToken() const { return Auth().SessionToken().Serialize(); }
    /// For engine routines to wait for. The wait also ends if the service is disposed or destroyed.
    WaitForPredicate WaitUntil(std::function<bool(const CloudCredentialsPair&)> holds) const;

    /// The usual way to parse a response.
    template <class T>
    static T ReadRecord(const std::string& text) {
        return TessaryJson::DeserializeObject<T>(text);
    }
    /// Sends a request. Set only its path and body: the method, name and session are added here.
    template <class T>
    void Call(const CloudCall& call, CloudRequest request, Reply<T> reply, ReadAnswer<T> read = ReadRecord<T>) const {
        const auto readOrForget = [requests = credentials_.requestFactory, path = request.path, method = call.method,
                                   read = std::move(read)](const std::string& text) {
            try {
                return read(text);
            } catch (...) {
                requests->Throttle().ForgetAnswer(path, method);
                throw;
            }
        };
        Send(call, std::move(request), Reading<T>(call, std::move(reply), readOrForget));
    }

    /// Also disposes the credentials if it owns them. Later calls fail.
    void Dispose();

private:
    void Send(const CloudCall& call, CloudRequest request, Reply<std::string> reply) const;

    const RuntimeSettings settings_;
    bool ownsCredentials_;
    const CloudCredentialsPair credentials_;
};

}  // namespace tessary
