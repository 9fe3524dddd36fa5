#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "cloud/services/cloud_call.h"
#include "cloud/services/lobbies/lobby_records.h"
#include "cloud/services/single_flight.h"

namespace tessary {

class LobbySession;

/// Finds, creates and joins lobbies, where players gather before they play, and keeps a session for each lobby that the
/// player is in. CloudRooms owns one. Main thread only.
class LobbiesService {
public:
    using Session = std::shared_ptr<LobbySession>;
    using Lobbies = std::vector<LobbyData>;
    using Texts = std::optional<std::vector<std::string>>;

    /// Without credentials, it creates its own and logs in as a guest.
    explicit LobbiesService(std::optional<CloudCredentialsPair> credentials = {},
                            const RuntimeSettings* settings = nullptr);
    ~LobbiesService();

    /// The owner of one of the player's lobbies has started the game. A listener must join the room itself.
    Event<const std::string& /*lobbyId*/, const RoomData&> OnPlaySessionStarted;
    /// Raised instead of OnPlaySessionStarted while that has no listeners. The bridge listens to this and joins the
    /// room.
    Event<const RoomData&> OnPlaySessionStartedInternal;

    /// Joins a matching lobby, or creates one if there is none.
    void FindOrCreateLobby(const FindLobbyOptions& findOptions, const CreateLobbyOptions& createOptions,
                           RequestCallback<Session> callback);
    Task<Session> FindOrCreateLobbyAsync(const FindLobbyOptions& findOptions, const CreateLobbyOptions& createOptions);
    TimeSpan GetFindOrCreateLobbyCooldown() const;

    void CreateLobby(const CreateLobbyOptions& createOptions, RequestCallback<Session> callback);
    Task<Session> CreateLobbyAsync(const CreateLobbyOptions& createOptions);
    TimeSpan GetCreateLobbyCooldown() const;

    /// Searches for lobbies. Callbacks that are added during a search receive its response, even if their options
    /// differ.
    void FindLobbies(RequestCallback<Lobbies> callback, const FindLobbyOptions& findOptions = {});
    Task<Lobbies> FindLobbiesAsync(const FindLobbyOptions& findOptions = {});
    TimeSpan GetFindLobbiesCooldown() const;

    void JoinLobby(const LobbyData& lobby, RequestCallback<Session> callback,
                   std::optional<CloudAttributes> playerAttr = {}, std::optional<std::string> secret = {});
    Task<Session> JoinLobbyAsync(const LobbyData& lobby, std::optional<CloudAttributes> playerAttr = {},
                                 std::optional<std::string> secret = {});

    /// Fetches the record of a lobby. For a member, this creates a new active session. The older one keeps working as
    /// long as it is referenced. Refreshes within the cooldown of an earlier one wait until it is over, and share one
    /// request.
    void RefreshLobby(const std::string& lobbyId, RequestCallback<LobbyData> callback);
    void RefreshLobby(const LobbyData& lobby, RequestCallback<LobbyData> callback);
    Task<LobbyData> RefreshLobbyAsync(const std::string& lobbyId);
    Task<LobbyData> RefreshLobbyAsync(const LobbyData& lobby) { return RefreshLobbyAsync(lobby.Id); }

    void FetchLobbyStats(RequestCallback<LobbyStats> callback, Texts tags = {}, Texts regions = {});
    Task<LobbyStats> FetchLobbyStatsAsync(Texts tags = {}, Texts regions = {});

    /// Returns the player's session of a lobby, or null if the player is not a member. If there is no session yet, as
    /// for the lobbies that a login response lists, it fetches the lobby from the cloud.
    Task<Session> GetActiveLobbySessionForLobbyId(std::string lobbyId);
    /// Returns one session for each lobby, in the order in which the player entered them.
    std::vector<Session> GetLobbySessions();

    /// Also disposes all sessions.
    void Dispose();
    Task<> DisposeAsync() { co_return Dispose(); }

private:
    friend class LobbySession;

    void FindOrCreate(const FindLobbyOptions& findOptions, const CreateLobbyOptions& createOptions,
                      Reply<Session> reply);
    void Create(const CreateLobbyOptions& createOptions, Reply<Session> reply);
    void Search(const FindLobbyOptions& findOptions, Reply<Lobbies> reply);
    void Enter(const CloudCall& call, std::string path, std::string body, Reply<Session> reply);
    void Join(const std::string& lobbyId, std::optional<CloudAttributes> attributes, std::optional<std::string> secret,
              Reply<Session> reply);
    void Refresh(const std::string& lobbyId, Reply<LobbyData> reply);
    Task<> RefreshAfterCooldown(std::string lobbyId);
    void SendRefresh(const std::string& lobbyId, Reply<LobbyData> reply);
    void FetchStats(Texts tags, Texts regions, Reply<LobbyStats> reply);
    CreateLobbyOptions WithSimulatorSlug(CreateLobbyOptions options) const;
    LobbyData DeserializeLobbyData(const std::string& text) const;
    void OnPlayStarted(const std::string& body);

    Session FindActiveSession(const std::string& lobbyId) const;
    // These may dispose sessions, whose listeners may destroy the service. The caller must not use the service
    // afterwards.
    Session CreateActiveLobbySession(const LobbyData& lobby);
    void DisposeSessionsOf(const std::string& lobbyId);
    void DisposeSessions(const std::function<bool(const Session&)>& isMeant);

    CloudCaller caller_;
    SingleFlight<Lobbies> search_;
    std::map<std::string, std::vector<Reply<LobbyData>>> waitingRefreshes_;  ///< by lobby id
    std::vector<Session> lobbySessions_;                                     ///< the newest session of each lobby
    std::vector<Session> replaced_;  ///< older sessions that the game still references
    /// Tells the sessions, which may outlive the service, whether it still exists. Does not own the service.
    const std::shared_ptr<LobbiesService> self_{this, [](LobbiesService*) {}};
    TaskOwner tasks_;
    Subscriptions subscriptions_;
};

}  // namespace tessary
