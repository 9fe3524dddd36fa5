#pragma once

#include <compare>
#include <optional>
#include <string>
#include <vector>

#include "cloud/services/endpoint_records.h"
#include "cloud/services/lobbies/lobby_filter.h"
#include "foundation/tasks/gcc12_guard.h"

/// The cloud's records of lobbies and their players, and the options for finding or creating a lobby.
namespace tessary {

/// A member of a lobby. Copies share their attributes, and compare by the user's id alone.
struct Player {
    std::string UserId, Username;
    SharedList<CloudAttribute> playerAttributes;

    const CloudAttributes& Attributes() const { return *playerAttributes; }
    std::optional<CloudAttribute> GetAttribute(std::string_view key) const { return FindAttribute(Attributes(), key); }

    void DescribeJson(JsonRecord& json);
    bool operator==(const Player& other) const { return UserId == other.UserId; }
    std::strong_ordering operator<=>(const Player& other) const { return UserId <=> other.UserId; }
};

/// The description of a lobby. Copies share their players and attributes.
struct LobbyData {
    std::string Id, Name, Region, Tag;
    int32_t MaxPlayers = 0;
    bool Closed = false;     ///< accepts no new players
    bool Unlisted = false;   ///< is found only by its id
    bool IsPrivate = false;  ///< requires a secret
    std::string OwnerId, SimulatorSlug;
    int64_t RoomId = 0;
    std::optional<tessary::RoomData> RoomData;  ///< set once the game has started
    SharedList<Player> players;
    SharedList<CloudAttribute> lobbyAttributes;

    const std::vector<Player>& Players() const { return *players; }
    const CloudAttributes& Attributes() const { return *lobbyAttributes; }
    std::optional<CloudAttribute> GetAttribute(std::string_view key) const { return FindAttribute(Attributes(), key); }
    const Player* FindPlayer(std::string_view userId) const;  ///< null if the player is not a member
    /// Returns a copy that shares nothing with this record.
    LobbyData Clone() const;

    void DescribeJson(JsonRecord& json);
};

struct LobbyPlayersFilteredStats {
    int32_t PlayersInLobbies = 0, PlayersInRooms = 0;
    std::string Filter;  ///< the region or tag that was counted
    void DescribeJson(JsonRecord& json);
    bool operator==(const LobbyPlayersFilteredStats&) const = default;
};

struct LobbyPlayerStats {
    int32_t PlayersOnline = 0, PlayersInLobbies = 0, PlayersInRooms = 0;
    std::vector<LobbyPlayersFilteredStats> Regions, Tags;
    void DescribeJson(JsonRecord& json);
    bool operator==(const LobbyPlayerStats&) const = default;
};

struct LobbyStats {
    LobbyPlayerStats PlayersStats;
    void DescribeJson(JsonRecord& json);
};

struct MessagesReceived {
    static constexpr char PushPath[] = "/lobbies/messages";
    std::string LobbyId;
    std::string PlayerId;  ///< the sender
    int32_t Time = 0;      ///< Unix time in seconds
    std::vector<std::string> Messages;
    void DescribeJson(JsonRecord& json);
};

/// The options for a new lobby, and the body of the request that creates it. Members that are not set are sent as null.
struct CreateLobbyOptions {
    static CreateLobbyOptions Default() { return {}; }

    std::optional<std::string> Region, Name, Tag;
    int32_t MaxPlayers = 0;
    bool Unlisted = false;
    std::optional<std::string> Secret;
    std::optional<std::string> SimulatorSlug;  ///< by default that of the settings
    std::optional<CloudAttributes> LobbyAttributes, PlayerAttributes;
    Gcc12Guard guard{};
    void DescribeJson(JsonRecord& json);
};

TESSARY_ENUM(SortOptions, int32_t, createdAt = 0, tag, maxPlayers, numPlayers)

struct LobbySortOption {
    SortOptions Key = SortOptions::createdAt;
    bool Descending = false;
    void DescribeJson(JsonRecord& json);
};

struct FindLobbyOptions {
    static constexpr size_t MaxFilters = 3;  ///< the cloud ignores further ones
    static FindLobbyOptions Default() { return {}; }

    std::optional<std::vector<LobbyFilter>> LobbyFilters;
    std::optional<std::vector<LobbySortOption>> Sort;  ///< the first has the highest priority
    int32_t Limit = 10;
};

}  // namespace tessary

template <>
struct std::hash<tessary::Player> {
    size_t operator()(const tessary::Player& player) const { return std::hash<std::string>()(player.UserId); }
};
