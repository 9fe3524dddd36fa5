/*
 * Keeps one lobby's record current and sends the member's own requests. The constructor clones the
 * record, derives the own player and the owner from it and subscribes to pushes; a push for this
 * lobby is applied to the record and then reported through events. ParseLobbyData has to run after
 * the player list changes or the record is replaced, because the own player, the owner and the
 * owner actions are copies taken from it. It also disposes the session once the player is no
 * longer listed.
 */
#include "cloud/services/lobbies/lobby_session.h"

#include <algorithm>

#include "cloud/services/lobbies/lobbies_service.h"
#include "cloud/services/lobbies/lobby_action.h"

namespace tessary {
namespace {

constexpr CloudCall leaveLobbyCall{"DELETE", "LobbySession.LeaveLobby", "LobbySession.LeaveLobbyAsync"};
constexpr CloudCall sendMessageCall{"POST", "LobbySession.SendMessage", "LobbySession.SendMessageAsync"};
constexpr CloudCall myAttributesCall{"PATCH", "LobbySession.AddOrUpdateMyAttributes",
                                     "LobbySession.AddOrUpdateMyAttributesAsync"};

}  // namespace

// Each session has its own lists. If two shared them, the second would not find the player that a push removes, and
// would never report that the player has left.
LobbySession::LobbySession(LobbiesService& service, const tessary::LobbyData& lobby, CloudCredentialsPair credentials)
    : service_(service.self_),
      credentials_(std::move(credentials)),
      logger_(Log::GetLogger<LobbySession>()),
      lobby_(lobby.Clone()) {
    ParseLobbyData();
    // Dispose has already cleared the subscriptions. Any added after it would stay until
    // destruction, because a second Dispose returns at once.
    if (IsDisposed()) return;
    ListenTo<MessagesReceived>();
    ListenTo<PlayerJoinedPayload>();
    ListenTo<PlayerLeftPayload>();
    ListenTo<PlayerAttributesChangedPayload>();
    ListenTo<OwnerChangedPayload>();
    ListenTo<LobbyAttributesChangedPayload>();
    subscriptions_.Listen(credentials_.authClient->OnLogout, [this] { Dispose(); });
}

LobbySession::~LobbySession() {
    // Destruction does not raise OnLobbyDisposed; it only logs a warning if the tracker returns
    // false.
    if (!disposal_.OnFinalized(*this))
        logger_.Warning(Warning::RuntimeCloudGameServicesResourceLeak,
                        disposal_.GetResourceLeakWarningMessage<LobbySession>());
}

void LobbySession::Dispose() {
    if (disposal_.OnDisposed()) return;
    const auto self = weak_from_this().lock();  // a listener may release the last reference
    subscriptions_.Reset();
    GuardedCall("Cloud", [this] { OnLobbyDisposed.Raise(*this); });
}

// Clears only the own player first, so ownerPlayer_ keeps the last known owner while the list
// lacks the current one. Both copies share their attribute lists with the entries in lobby_.
void LobbySession::ParseLobbyData() {
    myPlayer_.reset();
    for (const Player& player : lobby_.Players()) {
        if (player.UserId == credentials_.authClient->UserId()) myPlayer_ = player;
        if (player.UserId == lobby_.OwnerId) ownerPlayer_ = player;
    }
    // Comes before Dispose, so that listeners of OnLobbyDisposed find no owner actions for a
    // player who is no longer listed.
    UpdateLobbyOwnerSession();
    if (!myPlayer_) Dispose();
}

void LobbySession::UpdateLobbyOwnerSession() {
    // Compares user ids, and an empty myPlayer_ equals no owner. Each call makes a new object for
    // the owner, so one that the game has kept still holds the older record.
    ownerActions_ = myPlayer_ == ownerPlayer_ ? std::make_shared<LobbyOwnerSession>(lobby_, credentials_) : nullptr;
}

// Actions of a member.

void LobbySession::ThrowIfDisposed() const {
    if (IsDisposed())
        throw RequestException(ErrorCode::Unknown, 0,
                               "LobbySession has been disposed. This session is no longer usable.", false);
}

std::string LobbySession::MyPath() const { return LobbyPlayerPath(lobby_.Id, credentials_.authClient->UserId()); }
std::string LobbySession::MessagesPath() const { return LobbyPath(lobby_.Id) + "/messages"; }

void LobbySession::LeaveLobby(RequestCallback<bool> callback) { Leave(std::move(callback)); }

Task<bool> LobbySession::LeaveLobbyAsync() {
    return AsTask<bool>([&](Reply<bool> reply) { Leave(std::move(reply)); });
}

void LobbySession::Leave(Reply<bool> reply) {
    ThrowIfDisposed();
    const auto onAnswer = [self = shared_from_this(), reply](const RequestResponse<bool>& response) {
        // An answer that the player is not a member counts as success, since the player is out of
        // the lobby either way. Other failures leave the session open.
        if (!response.IsSuccess() && !SaysNoMember(response)) return reply(response);
        // Comes before the reply, so that the caller's callback already sees a disposed session.
        self->HandleHavingLeft();
        reply({{}, true});
    };
    SendLobbyAction(credentials_, leaveLobbyCall, {.path = MyPath()}, {onAnswer, reply.isTask});
}

/// Also disposes the sessions that refreshes have created for this lobby, because the cloud notifies only the other
/// members.
void LobbySession::HandleHavingLeft() {
    Dispose();
    if (const auto service = service_.lock()) service->DisposeSessionsOf(lobby_.Id);
}

void LobbySession::SendMessage(const std::vector<std::string>& messages, RequestCallback<bool> callback,
                               const Targets& targets) {
    Send(messages, targets, std::move(callback));
}

Task<bool> LobbySession::SendMessageAsync(const std::vector<std::string>& messages, const Targets& targets) {
    return AsTask<bool>([&](Reply<bool> reply) { Send(messages, targets, std::move(reply)); });
}

void LobbySession::Send(const std::vector<std::string>& messages, const Targets& targets, Reply<bool> reply) {
    ThrowIfDisposed();
    SendMessageRequest body{messages};
    // An empty list of targets is sent as an empty list, not as an absent one, which would address
    // all other members. Players "U1" and "U2" give ["U1", "U2"].
    if (targets) std::ranges::transform(*targets, std::back_inserter(body.Targets.emplace()), &Player::UserId);
    SendLobbyAction(credentials_, sendMessageCall, {.path = MessagesPath(), .body = TessaryJson::SerializeObject(body)},
                    std::move(reply));
}

TimeSpan LobbySession::GetSendMessageCooldown() const {
    return credentials_.requestFactory->GetRequestCooldown(MessagesPath(), sendMessageCall.method);
}

void LobbySession::AddOrUpdateMyAttributes(const CloudAttributes& attributes, RequestCallback<bool> callback) {
    SetMyAttributes(attributes, std::move(callback));
}

Task<bool> LobbySession::AddOrUpdateMyAttributesAsync(const CloudAttributes& attributes) {
    return AsTask<bool>([&](Reply<bool> reply) { SetMyAttributes(attributes, std::move(reply)); });
}

void LobbySession::SetMyAttributes(const CloudAttributes& attributes, Reply<bool> reply) {
    ThrowIfDisposed();
    const std::string body = TessaryJson::SerializeObject(SetAttributesRequest{attributes});
    SendLobbyAction(credentials_, myAttributesCall, {.path = MyPath() + "/attrs", .body = body}, std::move(reply),
                    [self = shared_from_this(), sent = attributes]() mutable {
                        // The player may have been removed while the request was under way. Going
                        // through self instead of a captured list reaches the current record even
                        // if a refresh has replaced it meanwhile.
                        if (self->myPlayer_) MergeAttributesWith(*self->myPlayer_->playerAttributes, sent);
                    });
}

TimeSpan LobbySession::GetAddOrUpdateMyAttributesCooldown() const {
    return credentials_.requestFactory->GetRequestCooldown(MyPath() + "/attrs", myAttributesCall.method);
}

void LobbySession::RefreshLobby(std::function<void()> onFinished) {
    Refresh({[onFinished = std::move(onFinished)](const auto&) {
        if (onFinished) onFinished();
    }});
}

Task<> LobbySession::RefreshLobbyAsync() {
    return AsTask<tessary::LobbyData, void>([&](Reply<tessary::LobbyData> reply) { Refresh(std::move(reply)); });
}

// Needs only the service, not an open session. A refresh does not reopen a disposed session: it
// updates the record, but only the constructor subscribes to pushes.
void LobbySession::Refresh(Reply<tessary::LobbyData> reply) {
    const auto service = service_.lock();
    if (!service) return FailAsDisposed(reply);
    const auto onAnswer = [self = shared_from_this(), reply](const RequestResponse<tessary::LobbyData>& response) {
        if (response.IsSuccess()) {
            // Without the clone, the session would share its lists with other holders of the
            // response. The reply comes last, so the caller sees the new record, or a disposed
            // session if the player is no longer listed.
            self->lobby_ = response.Result.Clone();
            self->ParseLobbyData();
        }
        reply(response);
    };
    service->Refresh(lobby_.Id, {onAnswer, reply.isTask});
}

// Pushes from the cloud. Listeners get copies, because one of them may change the record.

template <class Payload>
void LobbySession::ListenTo() {
    const auto onPush = [this](const std::string& body) {
        Payload push;
        try {
            TessaryJson::DeserializeObject(body, push);
        } catch (const JsonException&) {
            return AnswerReader::LogUnreadable(logger_, TypeName<Payload>(), body);
        }
        // Keeps the session alive until Handle returns, because a listener may release the last
        // reference between two events.
        const auto self = weak_from_this().lock();
        if (push.LobbyId == lobby_.Id) Handle(push);
    };
    subscriptions_.Add(credentials_.requestFactory->AddPushCallback(Payload::PushPath, onPush));
}

void LobbySession::Handle(MessagesReceived& push) { OnMessageReceived.Raise(*this, push); }

void LobbySession::Handle(PlayerJoinedPayload& push) {
    // A repeated push adds no second entry and leaves the listed one as it is, but the events are
    // raised again.
    if (!lobby_.FindPlayer(push.Player.UserId)) lobby_.players->push_back(push.Player);
    ParseLobbyData();
    OnPlayerJoined.Raise(*this, push.Player);
    OnLobbyUpdated.Raise(*this);
}

void LobbySession::Handle(PlayerLeftPayload& push) {
    const auto listed = std::ranges::find(*lobby_.players, push.PlayerId, &Player::UserId);
    if (listed == lobby_.players->end()) return;
    // Copied because the erase invalidates the iterator, while the event still needs the player.
    const Player player = *listed;
    lobby_.players->erase(listed);
    // If the own player was removed, this disposes the session, and the two events below are still
    // raised.
    ParseLobbyData();
    OnPlayerLeft.Raise(*this, player, push.Reason);
    OnLobbyUpdated.Raise(*this);
}

void LobbySession::Handle(PlayerAttributesChangedPayload& push) {
    const Player* const listed = lobby_.FindPlayer(push.PlayerId);
    if (!listed) return;
    const Player player = *listed;
    // The copy shares its attribute list with the listed player, so the merge updates the record,
    // and also myPlayer_ if it is the same player.
    MergeAttributesWith(*player.playerAttributes, push.Attributes);
    OnPlayerAttributesChanged.Raise(*this, player, player.Attributes());
    OnLobbyUpdated.Raise(*this);
}

void LobbySession::Handle(OwnerChangedPayload& push) {
    const Player* const listed = lobby_.FindPlayer(push.PlayerId);
    if (!listed) return;
    const Player player = *listed;
    // The owner and the owner actions are updated before the events, so a listener that has just
    // become owner can use LobbyOwnerActions at once.
    lobby_.OwnerId = player.UserId;
    ownerPlayer_ = player;
    UpdateLobbyOwnerSession();
    OnLobbyOwnerChanged.Raise(*this, player);
    OnLobbyUpdated.Raise(*this);
}

void LobbySession::Handle(LobbyAttributesChangedPayload& push) {
    // This handle shares the list, so the merge updates the record. It also keeps the list alive
    // if a listener replaces the record during the first event.
    const SharedList<CloudAttribute> attributes = lobby_.lobbyAttributes;
    MergeAttributesWith(*attributes, push.Attributes);
    OnLobbyAttributesChanged.Raise(*this, *attributes);
    OnLobbyUpdated.Raise(*this);
}

}  // namespace tessary
