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
    std::string signingName;  ///< empty when its requests are not signed
    std::string accessKeyId, secretAccessKey;
};

/// A failed call. The message is meant for the player: the service's own if it has refused the call, and cloudFailure
/// if it gave no usable answer.
class AwsException : public Exception {
public:
    AwsException(std::string message, std::string summary)
        : Exception(std::move(message)), summary_(std::move(summary)) {}

    /// The text form of any error for the log. Of this kind it tells operation, status and type alone, because a
    /// service's message may quote the request.
    static std::string ForLog(const Exception& error);

private:
    std::string summary_;
};

/// Calls AWS services through libcurl, which signs the requests, without using a thread. Get it with
/// engine.Get<AwsClient>(). Calls that are still running when the engine is destroyed never complete.
class AwsClient {
public:
    static constexpr double TimeoutSeconds = 30;  ///< by the engine's unscaled clock; waiting counts
    /// For each service. Further calls wait, so that sign-ins can neither use up the sockets nor delay an upload.
    static constexpr size_t MaxRunningCalls = 32;

    explicit AwsClient(engine::Engine& engine);
    ~AwsClient();

    /// The answer is an object. Fails with an AwsException. The token cancels the call only while it waits: an aborted
    /// call would still occupy the service, and make room here for the next one.
    Task<Json> Call(const AwsService& service, std::string operation, const Json& request,
                    std::stop_token cancellation = {});
    /// The same for a program that ends, and has no frame left.
    static Json CallAndWait(const AwsService& service, std::string operation, const Json& request, TimeSpan timeout);

    // For those whose time stands still while an answer is due.
    size_t RunningCalls() const;  ///< without those that wait
    /// Waits until something arrives, so long at most, and does the work of a frame.
    void Wait(TimeSpan timeout);

private:
    class Transfer;
    /// The calls to one service, oldest first. The first MaxRunningCalls run.
    using Line = std::vector<std::unique_ptr<Transfer>>;
    void Update();
    void StartCalls(const Line& line);
    bool TryFinish(Transfer& transfer);

    engine::Engine& engine_;
    void* multi_;
    std::map<std::string, Line> lines_;  ///< by target prefix, since services may share an endpoint
    Subscription updates_;               ///< while a call runs
};

}  // namespace tessary::game
