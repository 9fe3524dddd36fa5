#pragma once

#include <memory>
#include <optional>

#include "cloud/services/lobbies/lobby_owner_session.h"
#include "cloud/services/lobbies/lobby_protocol.h"

namespace tessary {

class LobbiesService;

/// The live view of one lobby that the player is in, kept up to date by the cloud's pushes. LobbiesService creates it
/// and shares it with the game. It ends permanently when the player leaves, is kicked or logs out. Main thread only.
class LobbySession : public std::enable_shared_from_this<LobbySession> {
public:
    /// If the record does not list the player, the session is disposed from the start.
    LobbySession(LobbiesService& service, const tessary::LobbyData& lobby, CloudCredentialsPair credentials);
    ~LobbySession();

    Event<LobbySession&, const MessagesReceived&> OnMessageReceived;
    Event<LobbySession&, const Player&> OnPlayerJoined;
    Event<LobbySession&, const Player&, const std::string& /*reason*/> OnPlayerLeft;
    Event<LobbySession&, const Player&, const CloudAttributes& /*all of them*/> OnPlayerAttributesChanged;
    Event<LobbySession&, const Player&> OnLobbyOwnerChanged;
    Event<LobbySession&, const CloudAttributes& /*all of them*/> OnLobbyAttributesChanged;
    Event<LobbySession&> OnLobbyUpdated;   ///< raised after each of the above except OnMessageReceived
    Event<LobbySession&> OnLobbyDisposed;  ///< if the player was kicked, raised before OnPlayerLeft

    const tessary::LobbyData& LobbyData() const { return lobby_; }
    const std::optional<Player>& MyPlayer() const { return myPlayer_; }
    const Player& OwnerPlayer() const { return ownerPlayer_; }
    /// Returns null unless the player owns the lobby.
    std::shared_ptr<LobbyOwnerSession> LobbyOwnerActions() const { return ownerActions_; }
    bool IsDisposed() const { return disposal_.IsDisposed(); }

    // On a disposed session the callback forms of these three throw a RequestException, and the tasks fail with it.

    void LeaveLobby(RequestCallback<bool> callback);
    Task<bool> LeaveLobbyAsync();

    /// Without targets, the messages are sent to all other members.
    using Targets = std::optional<std::vector<Player>>;
    void SendMessage(const std::vector<std::string>& messages, RequestCallback<bool> callback,
                     const Targets& targets = {});
    Task<bool> SendMessageAsync(const std::vector<std::string>& messages, const Targets& targets = {});
    TimeSpan GetSendMessageCooldown() const;

    void AddOrUpdateMyAttributes(const CloudAttributes& attributes, RequestCallback<bool> callback);
    Task<bool> AddOrUpdateMyAttributesAsync(const CloudAttributes& attributes);
    TimeSpan GetAddOrUpdateMyAttributesCooldown() const;

    /// Fetches the lobby's record, to catch up with pushes that were missed while the socket was down. Also calls back
    /// after a failure.
    void RefreshLobby(std::function<void()> onFinished);
    Task<> RefreshLobbyAsync();

    /// Ends only this session: the player stays in the lobby.
    void Dispose();

private:
    void ParseLobbyData();
    void UpdateLobbyOwnerSession();
    void ThrowIfDisposed() const;

    void Leave(Reply<bool> reply);
    void HandleHavingLeft();
    void Send(const std::vector<std::string>& messages, const Targets& targets, Reply<bool> reply);
    void SetMyAttributes(const CloudAttributes& attributes, Reply<bool> reply);
    void Refresh(Reply<tessary::LobbyData> reply);
    std::string MyPath() const;
    std::string MessagesPath() const;

    template <class Payload>
    void ListenTo();
    void Handle(MessagesReceived& push);
    void Handle(PlayerJoinedPayload& push);
    void Handle(PlayerLeftPayload& push);
    void Handle(PlayerAttributesChangedPayload& push);
    void Handle(OwnerChangedPayload& push);
    void Handle(LobbyAttributesChangedPayload& push);

    const std::weak_ptr<LobbiesService> service_;
    const CloudCredentialsPair credentials_;
    const Logger logger_;
    tessary::LobbyData lobby_;
    std::optional<Player> myPlayer_;
    Player ownerPlayer_;
    std::shared_ptr<LobbyOwnerSession> ownerActions_;
    DisposalTracker disposal_;
    Subscriptions subscriptions_;
};

}  // namespace tessary
