#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "cloud/services/cloud_call.h"
#include "cloud/services/game_server_records.h"

namespace tessary {

/// Deploys, finds and deletes the dedicated game servers that the cloud hosts. Suspending, resuming or deleting a
/// server requires its secret, which only the service that deployed it has, in memory. The cloud service owns one. Main
/// thread only.
class GameServersService {
public:
    static constexpr char DeployPath[] = "/gameservers", ListPath[] = "/gameservers",
                          MatchPath[] = "/gameservers/match";

    /// Without credentials, it creates its own and logs in as a guest.
    explicit GameServersService(std::optional<CloudCredentialsPair> credentials = {},
                                const RuntimeSettings* settings = nullptr);
    ~GameServersService();

    Task<GameServerDeployResult> DeployAsync(const GameServerDeployOptions& options);
    /// The default has no braces, because GCC 12 would refuse them in a statement with a co_await.
    Task<std::vector<GameServerData>> ListAsync(const GameServerListOptions& options = GameServerListOptions());
    Task<OptionalGameServerData> MatchAsync(const GameServerMatchOptions& options);
    Task<GameServerData> GetAsync(uint64_t serverId);
    Task<> SuspendAsync(uint64_t serverId) { return SetStateAsync(serverId, true); }
    Task<> ResumeAsync(uint64_t serverId) { return SetStateAsync(serverId, false); }
    Task<> DeleteAsync(uint64_t serverId);

    void Dispose() { caller_.Dispose(); }
    Task<> DisposeAsync() { co_return Dispose(); }

private:
    template <class T, class TaskResult = T, class... Read>
    Task<TaskResult> Call(const CloudCall& call, const CloudRequest& request, Read... read);
    Task<> SetStateAsync(uint64_t serverId, bool suspended);
    std::optional<std::string> SecretOf(uint64_t serverId) const;

    CloudCaller caller_;
    std::map<uint64_t, std::string> secrets_;
};

}  // namespace tessary
