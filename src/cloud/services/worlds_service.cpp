/*
 * Fetches the worlds with one GET request, offered with a callback, as a task or as an object to
 * wait for. All three end in Fetch, which builds the query and passes the sending step to flight_
 * along with the session token and that query. Each world is stamped with the settings and the
 * token before a caller sees it.
 */
#include "cloud/services/worlds_service.h"

#include "web/url.h"

namespace tessary {
namespace {

constexpr char worldsPath[] = "/worlds";
constexpr CloudCall fetchWorldsCall{"GET",
                                    "WorldsService.FetchWorldsAsync",
                                    "WorldsService.FetchWorldsAsync",
                                    /*hasSecret*/ false,
                                    /*logName*/ {},
                                    "Exception"};

}  // namespace

WorldsService::WorldsService(std::optional<CloudCredentialsPair> credentials, const RuntimeSettings* settings)
    : caller_(Log::GetLogger<WorldsService>(), std::move(credentials), settings) {}

WorldsService::~WorldsService() = default;

TimeSpan WorldsService::GetFetchWorldsCooldown() const {
    // Looked up without the query, so region and slug make no difference to the cooldown.
    return caller_.Requests().GetRequestCooldown(worldsPath, "GET");
}

void WorldsService::FetchWorlds(RequestCallback<Worlds> onRequestFinished, std::string region, std::string simSlug) {
    Fetch(region, simSlug, std::move(onRequestFinished));
}

Task<WorldsService::Worlds> WorldsService::FetchWorldsAsync(std::string region, std::string simSlug) {
    return AsTask<Worlds>([&](Reply<Worlds> reply) {
        const auto onAnswer = [reply](const RequestResponse<Worlds>& response) {
            // Only the task form replaces an unreadable response with a WorldsResolverException,
            // keeping its code and message. Successes and other failures pass through unchanged.
            const auto* unreadable = response.FailureAs<ResponseDeserializationException>();
            if (!unreadable) return reply(response);
            reply({RequestOutcome::Failure(WorldsResolverException(unreadable->ErrorCode, unreadable->Message()))});
        };
        Fetch(region, simSlug, {onAnswer, /*forTask*/ true});
    });
}

WaitForRequestResponse<WorldsService::Worlds> WorldsService::WaitForFetchWorlds(std::string region,
                                                                                std::string simSlug) {
    return WaitForRequestResponse<Worlds>([&](RequestCallback<Worlds> done) { Fetch(region, simSlug, done); });
}

void WorldsService::Fetch(const std::string& region, const std::string& simSlug, Reply<Worlds> reply) {
    const RuntimeSettings& settings = caller_.Settings();
    const std::string query = ToQuery({{"rs_version", EngineVersionOf(settings)},
                                       {"schema_id", settings.schemaID},
                                       {"region", region},
                                       {"sim_slug", simSlug}});
    const auto read = [this](const std::string& text) {
        auto worlds = CloudCaller::ReadRecord<Worlds>(text);
        // The token is read when the response is parsed, not when the request is sent.
        for (WorldData& world : worlds) world.Stamp(caller_.Settings(), caller_.SessionToken());
        return worlds;
    };
    // Query and read are captured by value, because the call can outlast Fetch. The captured this
    // means the service has to exist when they run.
    const auto send = [this, query, read](Reply<Worlds> shared) {
        caller_.Call<Worlds>(fetchWorldsCall, {.path = worldsPath + query, .body = ""}, std::move(shared), read);
    };
    flight_.Run(std::move(reply), caller_.SessionToken(), query, send);
}

}  // namespace tessary
