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

    /// Without credentials it logs in as a guest of its own.
    explicit WorldsService(std::optional<CloudCredentialsPair> credentials = {},
                           const RuntimeSettings* settings = nullptr);
    ~WorldsService();

    bool IsLoggedIn() const { return caller_.IsLoggedIn(); }
    TimeSpan GetFetchWorldsCooldown() const;

    /// While a fetch is under way, later callbacks get its answer, whatever they have asked for.
    void FetchWorlds(RequestCallback<Worlds> onRequestFinished, std::string region = {}, std::string simSlug = {});
    Task<Worlds> FetchWorldsAsync(std::string region = {}, std::string simSlug = {});

    // For routines of the engine.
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
