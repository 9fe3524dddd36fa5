#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "foundation/event.h"
#include "foundation/json.h"
#include "foundation/tasks/task.h"

namespace tessary::engine {
class Engine;
}

namespace tessary::game {

struct DeploymentSettings;

/// The endpoint and credentials of an AWS service with a JSON API.
struct AwsService {
    static AwsService Identity(const DeploymentSettings& settings);
    static AwsService Table(const DeploymentSettings& settings);

    std::string endpoint, targetPrefix, contentType;
    std::string signingName;  ///< empty if its requests are not signed
    std::string accessKeyId, secretAccessKey;
};

/// A failed call. The message is meant for the player: the service's own if it has refused the call, and cloudFailure
/// if it gave no usable answer.
class AwsException : public Exception {
public:
    AwsException(std::string message, std::string summary)
        : Exception(std::move(message)), summary_(std::move(summary)) {}

    /// Returns the text of any exception for the log. For an AwsException, it only has operation, status and type,
    /// because a service's message may quote the request.
    static std::string ForLog(const Exception& error);

private:
    std::string summary_;
};

/// Calls AWS services through libcurl, which signs the requests, without using a thread. Get it with
/// engine.Get<AwsClient>(). Calls that are still running when the engine is destroyed never complete.
class AwsClient {
public:
    static constexpr double TimeoutSeconds = 30;  ///< in the engine's unscaled time, including the time in the queue
    /// The limit for each service. Further calls are queued, so that sign-ins can neither use up the sockets nor delay
    /// an upload.
    static constexpr size_t MaxRunningCalls = 32;

    explicit AwsClient(engine::Engine& engine);
    ~AwsClient();

    /// Sends a request, and returns the response, a JSON object. Fails with an AwsException. The token cancels the call
    /// only while it is queued, because the service would continue to process an aborted call while the next one starts
    /// here.
    Task<Json> Call(const AwsService& service, std::string operation, const Json& request,
                    std::stop_token cancellation = {});
    /// Does the same, but blocks. For a program that is ending and runs no more frames.
    static Json CallAndWait(const AwsService& service, std::string operation, const Json& request, TimeSpan timeout);

    // For programs that stop their clock while a response is due.
    size_t RunningCalls() const;  ///< not counting the queued ones
    /// Waits until data arrives or the timeout expires, and then does the work of a frame.
    void Wait(TimeSpan timeout);

private:
    class Transfer;
    /// The calls to one service, oldest first. The first MaxRunningCalls are running, and the others are queued.
    using Line = std::vector<std::unique_ptr<Transfer>>;
    void Update();
    void StartCalls(const Line& line);
    bool TryFinish(Transfer& transfer);

    engine::Engine& engine_;
    void* multi_;
    std::map<std::string, Line> lines_;  ///< by target prefix, since services may share an endpoint
    Subscription updates_;               ///< set while a call is running
};

}  // namespace tessary::game
