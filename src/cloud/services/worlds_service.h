#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cloud/core/waits.h"
#include "cloud/services/cloud_call.h"
#include "cloud/services/endpoint_records.h"
#include "cloud/services/single_flight.h"

namespace tessary {

/// The exception with which FetchWorldsAsync fails if it cannot parse the response.
TESSARY_EXCEPTION(WorldsResolverException, ResultException);

/// Lists the worlds of the project, ready for TessaryBridge::JoinWorld. The cloud service owns one. Main thread only.
class WorldsService {
public:
    using Worlds = std::vector<WorldData>;

    /// Without credentials, it creates its own and logs in as a guest.
    explicit WorldsService(std::optional<CloudCredentialsPair> credentials = {},
                           const RuntimeSettings* settings = nullptr);
    ~WorldsService();

    bool IsLoggedIn() const { return caller_.IsLoggedIn(); }
    TimeSpan GetFetchWorldsCooldown() const;

    /// Fetches the worlds. Callbacks that are added while one waits receive its response, even if they ask for other
    /// worlds.
    void FetchWorlds(RequestCallback<Worlds> onRequestFinished, std::string region = {}, std::string simSlug = {});
    Task<Worlds> FetchWorldsAsync(std::string region = {}, std::string simSlug = {});

    // For engine routines to wait for.
    WaitForPredicate WaitForLogin() const { return caller_.WaitUntil(&CloudCredentialsPair::IsLoggedIn); }
    WaitForRequestResponse<Worlds> WaitForFetchWorlds(std::string region = {}, std::string simSlug = {});

    void Dispose() { caller_.Dispose(); }
    Task<> DisposeAsync() { co_return Dispose(); }

private:
    void Fetch(const std::string& region, const std::string& simSlug, Reply<Worlds> reply);

    CloudCaller caller_;
    SingleFlight<Worlds> flight_;
};

}  // namespace tessary
