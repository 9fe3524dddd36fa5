/*
 * Asks a server's health address over HTTP and reports whether the status was 200. One request
 * function serves three forms: a task, a callback built on that task, and a blocking call that
 * waits on a future.
 */
#include "cloud/services/replication_server_utils.h"

#include <future>

#include "web/http_client.h"

namespace tessary {
namespace {

/// Calls back on the network thread.
void AskForHealth(std::string_view host, int32_t port, std::function<void(bool)> done) {
    constexpr int32_t defaultSeconds = 5;
    // Zero and negative timeouts both become five seconds.
    const int32_t seconds = ReplicationServerUtils::Timeout > 0 ? ReplicationServerUtils::Timeout : defaultSeconds;
    HttpClient::Send({.target = Format("http://{0}:{1}/health", host, port)}, std::chrono::seconds(seconds),
                     [done = std::move(done)](const HttpResponse& response) { done(response.status == 200); });
}

}  // namespace

Task<bool> ReplicationServerUtils::PingHttpServerAsync(std::string_view host, int32_t port) {
    const TaskSource<bool> answer;
    AskForHealth(host, port, [answer](bool isHealthy) { answer.SetResult(isHealthy); });
    return answer.GetTask();
}

void ReplicationServerUtils::PingHttpServer(std::string_view host, int32_t port,
                                            std::function<void(bool)> onCompleted) {
    PingHttpServerAsync(host, port).Then([onCompleted = std::move(onCompleted)](const Task<bool>& ping) {
        if (onCompleted) onCompleted(ping.Result());
    });
}

bool ReplicationServerUtils::PingHttpServer(std::string_view host, int32_t port) {
    // Waiting on a task's main-thread callback would block the thread that has to run it, so the
    // network thread fulfils a promise instead. The promise is shared because std::function needs
    // a copyable callback.
    const auto answer = std::make_shared<std::promise<bool>>();
    std::future<bool> isHealthy = answer->get_future();
    AskForHealth(host, port, [answer](bool result) { answer->set_value(result); });
    return isHealthy.get();
}

}  // namespace tessary
