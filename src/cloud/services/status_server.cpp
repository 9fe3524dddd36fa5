/*
 * Answers HTTP requests about the state of a game server, as JSON or plain text. Start gives the
 * listener a handler that owns the stats function, and the handler passes each request to
 * AnswerStatusRequest, which chooses the answer by path. A non-null listener_ marks the server as
 * running, and ended_ holds the outcome of the current run: false if the start failed, true once
 * Stop has ended it.
 */
#include "cloud/services/status_server.h"

#include "foundation/json.h"
#include "foundation/log/log.h"
#include "web/url.h"
#include "web/web_server.h"

namespace tessary {
namespace {

std::string PrometheusMetric(std::string_view type, std::string_view name, std::string_view description,
                             int32_t value) {
    // The format takes its arguments out of order: {0} is the type. A gauge "connected_players" of
    // 3 ends with the line "connected_players 3".
    return Format("# HELP {1} {2}\n# TYPE {1} {0}\n{1} {3}\n\n", type, name, description, value);
}

HttpResponse AnswerStatusRequest(const HttpRequest& request, const HttpServer::StatsFunction& stats) {
    HttpResponse response{.headers = {{"Cache-Control", "private, no-store"}, {"Content-Type", "text/plain"}}};
    // Any method but GET gets an empty path, which matches no branch, so a POST to "/health" ends
    // as a 404.
    const std::string_view path = request.method == "GET" ? PathOf(request.target) : "";
    if (path == "/stats") {
        response.headers.Set("Content-Type", "application/json");
        response.body = TessaryJson::SerializeObject(stats());
    } else if (path == "/metrics") {
        response.body =
            PrometheusMetric("gauge", "connected_players", "Number of connected players.", stats().ConnectedPlayers);
    } else if (path != "/health") {
        response.status = 404;
    }
    return response;
}

}  // namespace

void GameServerStats::DescribeJson(JsonRecord& json) { json("connected_players", ConnectedPlayers); }

HttpServer::HttpServer() = default;

HttpServer::~HttpServer() { Stop(); }

Task<bool> HttpServer::Start(int32_t port, StatsFunction statsFn, std::string bind) {
    // Must come before ended_ is replaced. Otherwise Stop would complete the new task, and the
    // task of the previous run would never end.
    Stop();
    ended_ = {};
    if (!statsFn) statsFn = [] { return GameServerStats(); };
    try {
        if (!std::in_range<uint16_t>(port)) throw ArgumentOutOfRangeException("port", "There is no such port.");
        listener_ = std::make_unique<WebServer>(
            WebServer::Options{std::move(bind), static_cast<uint16_t>(port), /*runsOnNetworkThread*/ true},
            [stats = std::move(statsFn)](const std::shared_ptr<HttpExchange>& exchange) {
                exchange->Respond(AnswerStatusRequest(exchange->Request(), stats));
            });
        Log::GetLogger<HttpServer>().Info(Format("HTTP Server listening on {0}", Port()));
    } catch (const Exception& error) {
        Log::GetLogger<HttpServer>().Error(Error::RuntimeCloudGameServersErrorMsg, error.ToString());
        ended_.SetResult(false);
    }
    return ended_.GetTask();
}

void HttpServer::Stop() {
    if (!listener_) return;
    Log::GetLogger<HttpServer>().Info("Stopping HTTP server");
    // Goes first, so that code resumed by the result already sees port 0.
    listener_ = nullptr;
    ended_.SetResult(true);
}

uint16_t HttpServer::Port() const { return listener_ ? listener_->Port() : 0; }

}  // namespace tessary
