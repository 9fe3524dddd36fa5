/*
 * Sends JSON requests to AWS services through libcurl, and turns each response into a JSON object
 * or an exception. Call appends a transfer to its service's line, and the transfers at the front
 * of a line are added to one shared multi handle. Update moves data, notes which transfers have
 * ended, completes their tasks and fills the free places from the queue; it runs through a
 * subscription, which is dropped when no calls are left, or through Wait. CallAndWait uses a
 * transfer of its own, and touches neither the lines nor the multi handle.
 */
#include "game/service/aws_client.h"

#include <curl/curl.h>

#include <nlohmann/json.hpp>
#include <ranges>

#include "cloud/core/updater.h"
#include "engine/engine.h"
#include "game/service/deployment_settings.h"
#include "game/service_commands.h"

namespace tessary::game {
namespace {

constexpr size_t maxAwsAnswerSize = 4 << 20;  // a row has up to 400 kB, and is longer when escaped

// Rounds up, because 0.4 ms cut to 0 would mean no time limit to CURLOPT_TIMEOUT_MS.
long WholeMilliseconds(TimeSpan span) { return std::chrono::ceil<std::chrono::milliseconds>(span).count(); }

std::string TextMember(const Json& json, const char* name) {
    const auto found = json.find(name);
    return found != json.end() && found->is_string() ? found->get<std::string>() : std::string();
}

}  // namespace

AwsService AwsService::Identity(const DeploymentSettings& settings) {
    return {settings.identityEndpoint, "AWSCognitoIdentityProviderService", "application/x-amz-json-1.1"};
}

AwsService AwsService::Table(const DeploymentSettings& settings) {
    return {settings.tableEndpoint, "DynamoDB_20120810", "application/x-amz-json-1.0", "dynamodb",
            settings.accessKeyId,   settings.CRED_SECRET};
}

std::string AwsException::ForLog(const Exception& error) {
    const auto* const failedCall = dynamic_cast<const AwsException*>(&error);
    return failedCall ? failedCall->summary_ : error.ToString();
}

/// A request, and the received part of its response.
class AwsClient::Transfer {
public:
    Transfer(const AwsService& service, std::string operation, const Json& request) : operation_(std::move(operation)) {
        if (!handle) throw IOException("No request can be made.");
        // Do not add a header without a value, because some versions of libcurl sign it, but do not send it.
        headers_ = curl_slist_append(headers_, ("Content-Type: " + service.contentType).c_str());
        headers_ =
            curl_slist_append(headers_, Format("X-Amz-Target: {0}.{1}", service.targetPrefix, operation_).c_str());
        body_ = TessaryJson::SerializeObject(request);
        curl_easy_setopt(handle, CURLOPT_URL, service.endpoint.c_str());
        curl_easy_setopt(handle, CURLOPT_HTTPHEADER, headers_);
        // libcurl does not copy this text, so body_ must live as long as the transfer runs.
        curl_easy_setopt(handle, CURLOPT_POSTFIELDS, body_.c_str());
        curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);
        curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, &Transfer::Receive);
        curl_easy_setopt(handle, CURLOPT_WRITEDATA, this);
        // Otherwise each connection reads the system's certificates again, on the main thread.
        curl_easy_setopt(handle, CURLOPT_CAPATH, nullptr);
        // An unencrypted request must not leave this machine, even if the environment sets a proxy.
        if (!service.endpoint.starts_with("https:")) curl_easy_setopt(handle, CURLOPT_PROXY, "");
        if (service.signingName.empty()) return;
        curl_easy_setopt(handle, CURLOPT_AWS_SIGV4, ("aws:amz:us-east-1:" + service.signingName).c_str());
        curl_easy_setopt(handle, CURLOPT_USERNAME, service.accessKeyId.c_str());
        curl_easy_setopt(handle, CURLOPT_PASSWORD, service.secretAccessKey.c_str());
    }
    // libcurl holds the address of this object, so it must stay in place. The lines therefore
    // store pointers.
    Transfer(const Transfer&) = delete;
    ~Transfer() {
        // The handle goes first, as it still refers to the header list. If it was added to the
        // multi handle, it must have been removed from there before.
        curl_easy_cleanup(handle);
        curl_slist_free_all(headers_);
    }

    // Fails on a transport error, on a status other than 2xx and on an answer that is no JSON
    // object. A status 400 with a message passes that message on, while a 503 gives cloudFailure
    // whatever the body says.
    Json ReadAnswer(CURLcode code) const {
        if (code != CURLE_OK) Fail(cloudFailure, curl_easy_strerror(code));
        long status = 0;
        curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
        Json answer = ParseOrNull();
        if (status / 100 == 2 && answer.is_object()) return answer;

        std::string message = TextMember(answer, "message");
        if (message.empty()) message = TextMember(answer, "Message");
        if (message.empty() || status >= 500) message = cloudFailure;
        const std::string type = TextMember(answer, "__type");
        Fail(message, Format("status {0}, {1}", status, type.empty() ? "no usable answer" : type.substr(0, 100)));
    }

    CURL* const handle = curl_easy_init();
    TaskSource<Json> result;
    double deadline = 0;
    std::stop_token cancellation;
    bool isRunning = false;
    std::optional<CURLcode> end;

private:
    static size_t Receive(const char* octets, size_t, size_t count, void* transfer) {
        std::string& answer = static_cast<Transfer*>(transfer)->answer_;
        // Returning less than was offered makes libcurl abort the transfer with a write error,
        // which ReadAnswer then reports.
        if (answer.size() + count > maxAwsAnswerSize) return 0;
        answer.append(octets, count);
        return count;
    }

    Json ParseOrNull() const {
        try {
            return TessaryJson::DeserializeObject(answer_);
        } catch (const JsonException&) {
            // Null is no object, so ReadAnswer treats a malformed answer as a failure even if the
            // status is 200.
            return nullptr;
        }
    }

    [[noreturn]] void Fail(std::string message, std::string_view cause) const {
        throw AwsException(std::move(message), Format("{0} has failed: {1}", operation_, cause));
    }

    const std::string operation_;
    std::string body_, answer_;
    curl_slist* headers_ = nullptr;
};

AwsClient::AwsClient(engine::Engine& engine) : engine_(engine) {
    [[maybe_unused]] static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    multi_ = curl_multi_init();
}

AwsClient::~AwsClient() {
    // Running handles must leave the multi handle before its cleanup, and before lines_ is
    // destroyed after this body, which cleans up the handles themselves.
    for (const auto& [service, line] : lines_)
        for (const auto& transfer : line)
            if (transfer->isRunning) curl_multi_remove_handle(multi_, transfer->handle);
    curl_multi_cleanup(multi_);
}

Task<Json> AwsClient::Call(const AwsService& service, std::string operation, const Json& request,
                           std::stop_token cancellation) {
    if (!updates_) updates_ = Updater::RegisterForUpdate([this] { Update(); });
    Line& line = lines_[service.targetPrefix];
    // The reference survives any growth of the line, because the transfer itself is on the heap.
    Transfer& transfer = *line.emplace_back(std::make_unique<Transfer>(service, std::move(operation), request));
    transfer.deadline = engine_.clock.FrameUnscaledTime() + TimeoutSeconds;
    transfer.cancellation = std::move(cancellation);
    StartCalls(line);
    return transfer.result.GetTask();
}

size_t AwsClient::RunningCalls() const {
    size_t count = 0;
    // Lines of 40 and 5 calls count as 32 + 5 = 37.
    for (const auto& [service, line] : lines_) count += std::min(line.size(), MaxRunningCalls);
    return count;
}

Json AwsClient::CallAndWait(const AwsService& service, std::string operation, const Json& request, TimeSpan timeout) {
    Transfer transfer(service, std::move(operation), request);
    curl_easy_setopt(transfer.handle, CURLOPT_TIMEOUT_MS, WholeMilliseconds(timeout));
    return transfer.ReadAnswer(curl_easy_perform(transfer.handle));
}

void AwsClient::Wait(TimeSpan timeout) {
    curl_multi_poll(multi_, nullptr, 0, static_cast<int>(WholeMilliseconds(timeout)), nullptr);
    Update();
}

void AwsClient::Update() {
    int count = 0;
    curl_multi_perform(multi_, &count);
    // Only notes the result here, because removing a handle would invalidate the message that is
    // being read.
    while (const CURLMsg* const message = curl_multi_info_read(multi_, &count))
        for (const auto& [service, line] : lines_)
            for (const auto& transfer : line)
                if (transfer->handle == message->easy_handle) transfer->end = message->data.result;

    // The callers resume in the next drain, so no call is added meanwhile.
    for (auto& [service, line] : lines_) {
        // Erasing moves queued calls up into the first MaxRunningCalls places, where StartCalls
        // finds them.
        std::erase_if(line, [this](const auto& transfer) { return TryFinish(*transfer); });
        StartCalls(line);
    }
    // Zero running calls also means an empty queue, since each line that is not empty counts at
    // least one.
    if (RunningCalls() == 0) updates_.Reset();
}

void AwsClient::StartCalls(const Line& line) {
    // The flag is set in the same step, so a handle is added once however often this runs.
    for (const auto& transfer : line | std::views::take(MaxRunningCalls))
        if (!std::exchange(transfer->isRunning, true)) curl_multi_add_handle(multi_, transfer->handle);
}

/// Completes the task of a call that was answered, has timed out or was cancelled. Returns false for any other call.
bool AwsClient::TryFinish(Transfer& transfer) {
    if (!transfer.isRunning && transfer.cancellation.stop_requested()) {
        transfer.result.SetCanceled();
        return true;
    }
    if (!transfer.end && engine_.clock.FrameUnscaledTime() < transfer.deadline) return false;
    // A queued transfer was never added. A running one must be removed before Update erases it,
    // which cleans up its handle.
    if (transfer.isRunning) curl_multi_remove_handle(multi_, transfer.handle);
    try {
        transfer.result.SetResult(transfer.ReadAnswer(transfer.end.value_or(CURLE_OPERATION_TIMEDOUT)));
    } catch (const AwsException&) {
        // The failure goes to the caller's task. Thrown from here, it would break off Update for
        // the other calls.
        transfer.result.SetException(std::current_exception());
    }
    return true;
}

}  // namespace tessary::game
