#pragma once

#include "cloud/services/cloud_call.h"
#include "cloud/services/room_records.h"
#include "cloud/services/rooms_service.h"

namespace tessary {

/// Manages the cloud's rooms in one region, for use with TessaryBridge::JoinRoom. CloudRooms owns one for each region.
class CloudRoomsService final : public IRoomsService {
public:
    /// Without credentials, it creates its own and logs in as a guest.
    explicit CloudRoomsService(std::string region, std::optional<CloudCredentialsPair> credentials = {},
                               const RuntimeSettings* settings = nullptr);

    TimeSpan GetCreateRoomCooldown() const { return CooldownOf("POST"); }
    TimeSpan GetFetchRoomsCooldown() const { return CooldownOf("GET"); }
    TimeSpan GetRemoveRoomCooldown() const { return CooldownOf("DELETE"); }

    /// Finds a room with these tags. If there is none, succeeds without a room.
    void MatchRoom(RequestCallback<RoomMatchResponse> onRequestFinished, const Tags& tags = {});
    Task<RoomMatchResponse> MatchRoomAsync(const Tags& tags = {});

    /// The room keeps running, but searches no longer find it.
    void UnlistRoom(uint64_t uniqueID, const std::string& secret, TextCallback onRequestFinished);
    Task<> UnlistRoomAsync(uint64_t uniqueID, const std::string& secret);

    void Dispose() override { caller_.Dispose(); }
    Task<> DisposeAsync() { co_return Dispose(); }

private:
    void SendRemove(uint64_t uniqueID, const std::string& secret, Reply<std::string> reply) override;
    void SendCreate(const RoomCreationOptions& options, Reply<RoomData> reply) override;
    void SendFetch(const Tags& tags, Reply<Rooms> reply) override;
    std::string SessionToken() const override { return caller_.SessionToken(); }
    void SendMatch(const Tags& tags, Reply<RoomMatchResponse> reply);
    void SendUnlist(uint64_t uniqueID, const std::string& secret, Reply<std::string> reply);
    void HandleCreated(RoomData& room);
    void ForgetLists() const;  ///< the cached responses do not contain a change that has just succeeded
    TimeSpan CooldownOf(std::string_view method) const;

    const std::string region_;
    CloudCaller caller_;
    Subscription onLogout_;
};

}  // namespace tessary
