#pragma once

#include "cloud/services/lobbies/lobby_records.h"

/// The lobby paths, and the bodies of lobby requests and pushes. The client and the local server share them.
namespace tessary {

/// Returns "/lobbies/" and the id, which is escaped so that it cannot name another path.
std::string LobbyPath(std::string_view lobbyId);
std::string LobbyPlayerPath(std::string_view lobbyId, std::string_view userId);

using LobbyCreationRequest = CreateLobbyOptions;

struct FindLobbyRequest {
    CreateLobbyOptions create;  ///< without name, secret and Unlisted
    FindLobbyOptions find;      ///< without the limit
    void DescribeJson(JsonRecord& json);
};

struct FetchLobbiesRequest {
    FindLobbyOptions find;
    bool PublicOnly = true;
    void DescribeJson(JsonRecord& json);
};

struct JoinLobbyRequest {
    std::optional<std::string> Secret;
    std::optional<CloudAttributes> Attributes;
    void DescribeJson(JsonRecord& json);
};

struct StatsRequest {
    std::optional<std::vector<std::string>> Tags, Regions;
    void DescribeJson(JsonRecord& json);
};

struct SendMessageRequest {
    std::vector<std::string> Messages;
    std::optional<std::vector<std::string>> Targets;  ///< without targets, all other members receive them
    void DescribeJson(JsonRecord& json);
};

struct SetAttributesRequest {
    CloudAttributes Attributes;
    void DescribeJson(JsonRecord& json);
};

struct StartGameSessionRequest {
    int32_t MaxPlayers = 0;
    bool UnlistLobby = false, CloseLobby = false;
    void DescribeJson(JsonRecord& json);
};

struct PlayerJoinedPayload {
    static constexpr char PushPath[] = "/lobbies/player/join";
    std::string LobbyId;
    tessary::Player Player;
    void DescribeJson(JsonRecord& json);
};

struct PlayerLeftPayload {
    static constexpr char PushPath[] = "/lobbies/player/leave";
    std::string LobbyId, PlayerId, Reason;
    void DescribeJson(JsonRecord& json);
};

struct PlayerAttributesChangedPayload {
    static constexpr char PushPath[] = "/lobbies/players/attrs";
    std::string LobbyId, PlayerId;
    CloudAttributes Attributes;
    void DescribeJson(JsonRecord& json);
};

struct OwnerChangedPayload {
    static constexpr char PushPath[] = "/lobbies/owner";
    std::string LobbyId, PlayerId;
    void DescribeJson(JsonRecord& json);
};

struct LobbyAttributesChangedPayload {
    static constexpr char PushPath[] = "/lobbies/attrs";
    std::string LobbyId;
    CloudAttributes Attributes;
    void DescribeJson(JsonRecord& json);
};

struct PlayCallbackResponse {
    static constexpr char PushPath[] = "/lobbies/play";
    std::string LobbyId;
    RoomData Room;
    void DescribeJson(JsonRecord& json);
};

}  // namespace tessary
