#include "cloud/services/room_regions_service.h"

#include <set>

#include "cloud/services/room_records.h"

namespace tessary {
namespace {

constexpr char regionsPath[] = "/rooms/regions";
constexpr CloudCall fetchRegionsCall{"GET", "RoomRegionsService.FetchRegions", "RoomRegionsService.FetchRegionsAsync"};

}  // namespace

RoomRegionsService::RoomRegionsService(CloudCredentialsPair credentials)
    : caller_(Log::GetLogger<RoomRegionsService>(), std::move(credentials)) {}

RoomRegionsService::~RoomRegionsService() = default;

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
    const auto read = [this, isTask = reply.isTask](const std::string& text) {
        const Names fetched = TessaryJson::DeserializeObject<RegionFetchResponse>(text).Regions;
        std::set<std::string> known(regions_.begin(), regions_.end());  // the other form may have been faster
        for (const std::string& region : fetched)
            if (known.insert(region).second) regions_.push_back(region);
        return isTask ? regions_ : fetched;
    };
    flight_.Run(std::move(reply), [this, read](Reply<Names> shared) {
        regions_.clear();
        caller_.Call<Names>(fetchRegionsCall, {.path = regionsPath}, std::move(shared), read);
    });
}

}  // namespace tessary
