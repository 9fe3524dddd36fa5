#pragma once

#include <string>
#include <vector>

#include "cloud/services/cloud_call.h"
#include "cloud/services/single_flight.h"

namespace tessary {

/// Fetches and caches the regions in which the cloud can start rooms. CloudRooms owns it. Main thread only.
class RoomRegionsService {
public:
    using Names = std::vector<std::string>;

    explicit RoomRegionsService(CloudCredentialsPair credentials);
    ~RoomRegionsService();

    /// Returns the cached regions. The list is cleared when a fetch begins, and filled when it succeeds.
    const Names& Regions() const { return regions_; }
    TimeSpan GetFetchRegionsCooldown() const;

    void FetchRegions(RequestCallback<Names> onRequestFinished);
    Task<Names> FetchRegionsAsync();
    WaitForRequestResponse<Names> WaitForFetchRegions();

    void Dispose() { caller_.Dispose(); }

private:
    void Fetch(Reply<Names> reply);

    Names regions_;
    CloudCaller caller_;
    SingleFlight<Names> flight_;
};

}  // namespace tessary
