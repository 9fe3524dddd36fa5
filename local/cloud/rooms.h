#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cloud/services/room_records.h"
#include "foundation/random.h"
#include "local/cloud/features.h"
#include "local/cloud/routes.h"

namespace tessary::local {

/// The rooms that players and lobbies have created on the cloud server's replication server, which closes a room once
/// it has been empty for a minute. Only the creator of a room receives its secret.
class RoomList final : public CloudFeature {
public:
    static constexpr int32_t MaxPlayers = 100;

    explicit RoomList(CloudServer& server);

    /// Creates a room and returns its unique id.
    uint64_t Open(const RoomCreationRequest& request, const std::string& makerId, bool isListed);
    /// Returns the present data of a room, without the secret unless this player has created it. Returns none if the
    /// room has closed.
    std::optional<RoomData> View(uint64_t uniqueId, const std::string& userId) const;
    /// Counts the players in the rooms with all these tags, whether the rooms are listed or not.
    int32_t CountPlayers(const std::vector<std::string>& tags) const;

private:
    struct Entry {
        RoomData room;
        std::string makerId;
        bool isListed;
    };
    using Entries = std::vector<Entry>;

    std::string Create(const ApiCall& call);
    std::string Match(const ApiCall& call) const;
    std::string List(const ApiCall& call) const;
    std::string Unlist(const ApiCall& call);
    std::string Remove(const ApiCall& call);

    std::optional<RoomData> View(const Entry& entry, const std::string& userId) const;
    std::vector<RoomData> Listed(const RoomMatchRequest& wanted, const std::string& userId) const;
    std::optional<RoomData> FullestWithAPlace(const RoomMatchRequest& wanted, const std::string& userId) const;
    Entries::iterator Unlock(const std::string& uniqueId, const std::string& secret);

    CloudServer& server_;
    SystemRandom random_;
    Entries entries_;  ///< the oldest first; some may have closed
};

/// Whether the text names the only region. An empty text does too.
inline bool IsLocalRegion(std::string_view region) { return region.empty() || region == EndpointData::LocalRegion; }

}  // namespace tessary::local
