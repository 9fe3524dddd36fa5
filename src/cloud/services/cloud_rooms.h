#pragma once

#include <map>
#include <memory>
#include <string>

#include "cloud/services/room_regions_service.h"

namespace tessary {

class CloudRoomsService;
class LobbiesService;

/// The entry point for regions, rooms and lobbies. It owns their services; the cloud service owns it. Main thread only.
class CloudRooms {
public:
    using Names = RoomRegionsService::Names;

    /// Without credentials, it creates its own and logs in as a guest.
    explicit CloudRooms(std::optional<CloudCredentialsPair> credentials = {},
                        const RuntimeSettings* settings = nullptr);
    ~CloudRooms();

    bool IsConnectedToCloud() const { return caller_.Requests().IsReady(); }
    bool IsLoggedIn() const { return caller_.IsLoggedIn(); }

    const Names& Regions() const { return regions_.Regions(); }
    void RefreshRegions(RequestCallback<Names> callback) { regions_.FetchRegions(std::move(callback)); }
    Task<Names> RefreshRegionsAsync() { return regions_.FetchRegionsAsync(); }

    /// Returns the service of a region. It is created on first use, and this object owns it.
    CloudRoomsService& GetRoomServiceForRegion(const std::string& region);
    LobbiesService& LobbyService() const { return *lobbies_; }

    // For engine routines to wait for.
    WaitForPredicate WaitForCloudConnection() const;
    WaitForPredicate WaitForLogin() const { return caller_.WaitUntil(&CloudCredentialsPair::IsLoggedIn); }
    WaitForRequestResponse<Names> WaitForFetchRegions() { return regions_.WaitForFetchRegions(); }

    void Dispose();
    Task<> DisposeAsync() { co_return Dispose(); }

private:
    CloudCaller caller_;
    RoomRegionsService regions_;
    const std::unique_ptr<LobbiesService> lobbies_;
    std::map<std::string, std::unique_ptr<CloudRoomsService>> byRegion_;
};

}  // namespace tessary
