/*
 * Fetches the region names from the cloud and keeps the latest list. The callback, task and wait
 * forms all end in Fetch, where a single flight lets callers share a request, and the read
 * function stores the list before it is handed on.
 */
#include "cloud/services/room_regions_service.h"

#include "cloud/services/room_records.h"

namespace tessary {
namespace {

constexpr char regionsPath[] = "/rooms/regions";
constexpr CloudCall fetchRegionsCall{"GET", "RoomRegionsService.FetchRegions", "RoomRegionsService.FetchRegionsAsync"};

}  // namespace

RoomRegionsService::RoomRegionsService(CloudCredentialsPair credentials)
    : caller_(Log::GetLogger<RoomRegionsService>(), std::move(credentials)) {}

RoomRegionsService::~RoomRegionsService() = default;

// Path and method must match those of the fetch, or the cooldown of another request is returned.
TimeSpan RoomRegionsService::GetFetchRegionsCooldown() const {
    return caller_.Requests().GetRequestCooldown(regionsPath, "GET");
}

void RoomRegionsService::FetchRegions(RequestCallback<Names> onRequestFinished) { Fetch(std::move(onRequestFinished)); }

Task<RoomRegionsService::Names> RoomRegionsService::FetchRegionsAsync() {
    return AsTask<Names>([&](Reply<Names> reply) { Fetch(std::move(reply)); });
}

WaitForRequestResponse<RoomRegionsService::Names> RoomRegionsService::WaitForFetchRegions() {
    return WaitForRequestResponse<Names>([&](RequestCallback<Names> done) { Fetch(std::move(done)); });
}

void RoomRegionsService::Fetch(Reply<Names> reply) {
    const auto read = [this](const std::string& text) {
        return regions_ = TessaryJson::DeserializeObject<RegionFetchResponse>(text).Regions;
    };
    flight_.Run(std::move(reply), caller_.SessionToken(), regionsPath, [this, read](Reply<Names> shared) {
        // Clearing inside the flight's function ties it to a request that really starts, so a
        // caller who merely joins one does not empty the list.
        regions_.clear();
        caller_.Call<Names>(fetchRegionsCall, {.path = regionsPath}, std::move(shared), read);
    });
}

}  // namespace tessary
