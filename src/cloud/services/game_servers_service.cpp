/*
 * Sends the game server requests through one CloudCaller and returns their answers as tasks.
 * Deploying stores the new server's secret in secrets_, changing the state or deleting looks it up
 * there, and a deletion removes it again. The secrets are not saved elsewhere, so another instance
 * cannot supply them for the same server.
 */
#include "cloud/services/game_servers_service.h"

namespace tessary {
namespace {

// One name fills all three name fields, so the calls below cannot get them out of step. The
// listing call is written out because it leaves logName at its default.
constexpr CloudCall GameServerCall(std::string_view method, std::string_view name, bool hasSecret = false) {
    return {method, name, name, hasSecret, /*logName*/ name};
}

// The answer to this call brings the server's secret, hence the flag.
constexpr CloudCall deployServerCall = GameServerCall("POST", "GameServersService.DeployAsync", /*hasSecret*/ true);
constexpr CloudCall listServersCall{"GET", "GameServersService.ListAsync", "GameServersService.ListAsync"};
constexpr CloudCall matchServerCall = GameServerCall("POST", "GameServersService.MatchAsync");
constexpr CloudCall getServerCall = GameServerCall("GET", "GameServersService.GetAsync");
constexpr CloudCall setServerStateCall = GameServerCall("POST", "GameServersService.SetStateAsync");
constexpr CloudCall deleteServerCall = GameServerCall("DELETE", "GameServersService.DeleteAsync");

std::string GameServerPath(uint64_t serverId) { return Format("/gameservers/{0}", serverId); }

}  // namespace

GameServersService::GameServersService(std::optional<CloudCredentialsPair> credentials, const RuntimeSettings* settings)
    : caller_(Log::GetLogger<GameServersService>(), std::move(credentials), settings) {}

GameServersService::~GameServersService() = default;

// T is what is read from the answer and TaskResult what the caller awaits; they differ where the
// text is dropped and the task returns nothing. Read is an optional function that replaces the
// default conversion of the answer.
template <class T, class TaskResult, class... Read>
Task<TaskResult> GameServersService::Call(const CloudCall& call, const CloudRequest& request, Read... read) {
    // The lambda holds references to the arguments, which are often temporaries, so it has to run
    // before this method returns.
    return AsTask<T, TaskResult>([&](Reply<T> reply) { caller_.Call<T>(call, request, std::move(reply), read...); });
}

Task<GameServerDeployResult> GameServersService::DeployAsync(const GameServerDeployOptions& options) {
    // Storing the secret while the answer is being read means that it is already known when the
    // caller's task completes, so SuspendAsync or DeleteAsync can follow at once.
    const auto keepSecret = [this](const std::string& text) {
        const auto deployed = TessaryJson::DeserializeObject<GameServerDeployResult>(text);
        if (deployed.Id == 0) throw JsonException("The answer holds no game server.");
        // An id that is already known keeps its first secret, and the deployment is reported as an
        // error.
        if (!secrets_.emplace(deployed.Id, deployed.Secret).second)
            throw ArgumentException(Format("The game server {0} has been deployed before.", deployed.Id));
        return deployed;
    };
    return Call<GameServerDeployResult>(
        deployServerCall, {.path = DeployPath, .body = TessaryJson::SerializeObject(options)}, keepSecret);
}

Task<std::vector<GameServerData>> GameServersService::ListAsync(const GameServerListOptions& options) {
    return Call<std::vector<GameServerData>>(listServersCall, {.path = ListPath + options.QueryParams()});
}

Task<OptionalGameServerData> GameServersService::MatchAsync(const GameServerMatchOptions& options) {
    return Call<OptionalGameServerData>(matchServerCall,
                                        {.path = MatchPath, .body = TessaryJson::SerializeObject(options)});
}

Task<GameServerData> GameServersService::GetAsync(uint64_t serverId) {
    return Call<GameServerData>(getServerCall, {.path = GameServerPath(serverId)});
}

// Suspending and resuming differ only in the flag: both post to "/gameservers/7/status" for server
// 7. If no secret is known, the request is still sent, and the decision is left to the cloud.
Task<> GameServersService::SetStateAsync(uint64_t serverId, bool suspended) {
    const std::string body = TessaryJson::SerializeObject(GameServerStateOptions{suspended, SecretOf(serverId)});
    return Call<std::string, void>(setServerStateCall, {.path = GameServerPath(serverId) + "/status", .body = body},
                                   KeepText);
}

Task<> GameServersService::DeleteAsync(uint64_t serverId) {
    const std::string body = TessaryJson::SerializeObject(GameServerDeleteOptions{SecretOf(serverId)});
    // The secret is erased only when an answer is read, not when the request is sent. A request
    // that gets no answer therefore keeps it for another attempt.
    const auto forgetSecret = [this, serverId](const std::string& text) {
        secrets_.erase(serverId);
        return text;
    };
    return Call<std::string, void>(deleteServerCall, {.path = GameServerPath(serverId), .body = body}, forgetSecret);
}

std::optional<std::string> GameServersService::SecretOf(uint64_t serverId) const {
    const auto found = secrets_.find(serverId);
    return found == secrets_.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace tessary
