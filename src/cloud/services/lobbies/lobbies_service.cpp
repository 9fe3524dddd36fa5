/*
 * Sends the lobby requests and keeps the sessions that result from them. The callback form and the
 * task form of a request meet in one private method that takes a Reply. Answers that enter a lobby
 * pass through Enter and DeserializeLobbyData to CreateActiveLobbySession, and a refresh takes the
 * same way if it lists the player as a member who has not left meanwhile. A newer session of a
 * lobby moves the older one from lobbySessions_ to replaced_. Sessions are taken out of both lists
 * before they are disposed, because their listeners may call back or destroy the service.
 */
#include "cloud/services/lobbies/lobbies_service.h"

#include <algorithm>

#include "cloud/services/lobbies/lobby_action.h"
#include "cloud/services/lobbies/lobby_session.h"
#include "foundation/log/console.h"

namespace tessary {
namespace {

constexpr char lobbiesPath[] = "/lobbies", lobbyMatchPath[] = "/lobbies/match", lobbySearchPath[] = "/lobbies/search",
               lobbyStatsPath[] = "/lobbies/stats";

// A response may contain the secret of a lobby's room.
constexpr CloudCall findOrCreateLobbyCall{"POST", "LobbiesService.FindOrCreateLobby",
                                          "LobbiesService.FindOrCreateLobbyAsync", true};
constexpr CloudCall createLobbyCall{"POST", "LobbiesService.CreateLobby", "LobbiesService.CreateLobbyAsync", true};
constexpr CloudCall findLobbiesCall{"POST", "LobbiesService.FindLobbies", "LobbiesService.FindLobbiesAsync", true};
constexpr CloudCall joinLobbyCall{"POST", "LobbiesService.JoinLobby", "LobbiesService.JoinLobbyAsync", true};
constexpr CloudCall refreshLobbyCall{"GET", "LobbiesService.RefreshLobby", "LobbiesService.RefreshLobbyAsync", true};
constexpr CloudCall lobbyStatsCall{"POST", "LobbiesService.FetchLobbyStats", "LobbiesService.FetchLobbyStats"};

void WarnOfTooManyFilters(const FindLobbyOptions& options) {
    if (options.LobbyFilters && options.LobbyFilters->size() > FindLobbyOptions::MaxFilters)
        EngineConsole::Warning("Maximum amount of Lobby Filters are three. Additional Filters will be ignored.");
}

}  // namespace

// A logout ends all sessions but leaves the service usable. Both handlers capture this, so they
// are held in subscriptions_, which Dispose resets first.
LobbiesService::LobbiesService(std::optional<CloudCredentialsPair> credentials, const RuntimeSettings* settings)
    : caller_(Log::GetLogger<LobbiesService>(), std::move(credentials), settings) {
    subscriptions_.Listen(caller_.Auth().OnLogout, [this] { DisposeSessions([](const Session&) { return true; }); });
    subscriptions_.Add(caller_.Requests().AddPushCallback(PlayCallbackResponse::PushPath,
                                                          [this](const std::string& body) { OnPlayStarted(body); }));
}

LobbiesService::~LobbiesService() { Dispose(); }

// The order matters. Without subscriptions, no logout or push can reach a service that is half
// taken down. The waiting coroutines are dropped before the map they read is cleared. Sessions
// come last, because one of their listeners may destroy the service, after which no member may be
// touched.
void LobbiesService::Dispose() {
    subscriptions_.Reset();
    tasks_.DropTasks();
    waitingRefreshes_.clear();
    caller_.Dispose();
    DisposeSessions([](const Session&) { return true; });
}

// Entering a lobby.

void LobbiesService::FindOrCreateLobby(const FindLobbyOptions& findOptions, const CreateLobbyOptions& createOptions,
                                       RequestCallback<Session> callback) {
    FindOrCreate(findOptions, createOptions, std::move(callback));
}

Task<LobbiesService::Session> LobbiesService::FindOrCreateLobbyAsync(const FindLobbyOptions& findOptions,
                                                                     const CreateLobbyOptions& createOptions) {
    return AsTask<Session>([&](Reply<Session> reply) { FindOrCreate(findOptions, createOptions, std::move(reply)); });
}

void LobbiesService::FindOrCreate(const FindLobbyOptions& findOptions, const CreateLobbyOptions& createOptions,
                                  Reply<Session> reply) {
    WarnOfTooManyFilters(findOptions);
    const FindLobbyRequest body{WithSimulatorSlug(createOptions), findOptions};
    Enter(findOrCreateLobbyCall, lobbyMatchPath, TessaryJson::SerializeObject(body), std::move(reply));
}

void LobbiesService::CreateLobby(const CreateLobbyOptions& createOptions, RequestCallback<Session> callback) {
    Create(createOptions, std::move(callback));
}

Task<LobbiesService::Session> LobbiesService::CreateLobbyAsync(const CreateLobbyOptions& createOptions) {
    return AsTask<Session>([&](Reply<Session> reply) { Create(createOptions, std::move(reply)); });
}

void LobbiesService::Create(const CreateLobbyOptions& createOptions, Reply<Session> reply) {
    const LobbyCreationRequest body = WithSimulatorSlug(createOptions);
    Enter(createLobbyCall, lobbiesPath, TessaryJson::SerializeObject(body), std::move(reply));
}

// Works on its own copy, so the caller's options stay as they are. A missing slug and an empty one
// count the same: with "arena" in the settings, both become "arena", while "castle" in the options
// is kept.
CreateLobbyOptions LobbiesService::WithSimulatorSlug(CreateLobbyOptions options) const {
    const std::string& slug = caller_.Settings().simulatorSlug;
    if (options.SimulatorSlug.value_or("").empty() && !slug.empty()) options.SimulatorSlug = slug;
    return options;
}

void LobbiesService::JoinLobby(const LobbyData& lobby, RequestCallback<Session> callback,
                               std::optional<CloudAttributes> playerAttr, std::optional<std::string> secret) {
    Join(lobby.Id, std::move(playerAttr), std::move(secret), std::move(callback));
}

Task<LobbiesService::Session> LobbiesService::JoinLobbyAsync(const LobbyData& lobby,
                                                             std::optional<CloudAttributes> playerAttr,
                                                             std::optional<std::string> secret) {
    return AsTask<Session>([&](Reply<Session> reply) { Join(lobby.Id, playerAttr, secret, std::move(reply)); });
}

void LobbiesService::Join(const std::string& lobbyId, std::optional<CloudAttributes> attributes,
                          std::optional<std::string> secret, Reply<Session> reply) {
    const JoinLobbyRequest body{std::move(secret), std::move(attributes)};
    Enter(joinLobbyCall, LobbyPath(lobbyId) + "/players", TessaryJson::SerializeObject(body), std::move(reply));
}

// The read function turns the answer's text into a session, so finding, creating and joining
// differ only in call, path and body.
void LobbiesService::Enter(const CloudCall& call, std::string path, std::string body, Reply<Session> reply) {
    const auto read = [this](const std::string& text) { return CreateActiveLobbySession(DeserializeLobbyData(text)); };
    caller_.Call<Session>(call, {.path = std::move(path), .body = std::move(body)}, std::move(reply), read);
}

LobbyData LobbiesService::DeserializeLobbyData(const std::string& text) const {
    auto lobby = TessaryJson::DeserializeObject<LobbyData>(text);
    // Sessions are looked up by lobby id, so a record without one must not become a session.
    if (lobby.Id.empty()) throw JsonException("The answer holds no lobby.");
    if (lobby.RoomData) lobby.RoomData->Stamp(caller_.Settings(), caller_.SessionToken());
    return lobby;
}

// Queries.

void LobbiesService::FindLobbies(RequestCallback<Lobbies> callback, const FindLobbyOptions& findOptions) {
    // Only this callback form goes through search_ and shares a running search. FindLobbiesAsync
    // calls Search directly, so each of its tasks makes its own call.
    search_.Run(std::move(callback), caller_.SessionToken(), {},
                [this, findOptions](Reply<Lobbies> shared) { Search(findOptions, shared); });
}

Task<LobbiesService::Lobbies> LobbiesService::FindLobbiesAsync(const FindLobbyOptions& findOptions) {
    return AsTask<Lobbies>([&](Reply<Lobbies> reply) { Search(findOptions, std::move(reply)); });
}

void LobbiesService::Search(const FindLobbyOptions& findOptions, Reply<Lobbies> reply) {
    WarnOfTooManyFilters(findOptions);
    const std::string body = TessaryJson::SerializeObject(FetchLobbiesRequest{findOptions});
    caller_.Call<Lobbies>(findLobbiesCall, {.path = lobbySearchPath, .body = body}, std::move(reply));
}

void LobbiesService::RefreshLobby(const std::string& lobbyId, RequestCallback<LobbyData> callback) {
    Refresh(lobbyId, std::move(callback));
}

void LobbiesService::RefreshLobby(const LobbyData& lobby, RequestCallback<LobbyData> callback) {
    Refresh(lobby.Id, std::move(callback));
}

Task<LobbyData> LobbiesService::RefreshLobbyAsync(const std::string& lobbyId) {
    return AsTask<LobbyData>([&](Reply<LobbyData> reply) { Refresh(lobbyId, std::move(reply)); });
}

// Sends at once if the path has no cooldown and nobody is queued for this lobby, otherwise queues
// the reply. The queue is checked too, because the cooldown may be over before
// RefreshAfterCooldown has taken the waiting replies; a newcomer then joins them instead of
// sending a second request.
void LobbiesService::Refresh(const std::string& lobbyId, Reply<LobbyData> reply) {
    // The throttle would return the previous record, which would undo all pushes and departures since then.
    const bool mustWait = caller_.Requests().GetRequestCooldown(LobbyPath(lobbyId), "GET") > TimeSpan::zero() ||
                          waitingRefreshes_.contains(lobbyId);
    // After Dispose, a queued reply would have no coroutine to answer it, so the request goes
    // straight to the caller.
    if (!mustWait || caller_.IsDisposed()) return SendRefresh(lobbyId, std::move(reply));
    std::vector<Reply<LobbyData>>& waiting = waitingRefreshes_[lobbyId];
    waiting.push_back(std::move(reply));
    // Only the first waiter starts the coroutine. Of three refreshes during one cooldown, the
    // first starts it, and the second and third just add their replies.
    if (waiting.size() == 1) (void)RefreshAfterCooldown(lobbyId);
}

// Takes the id by value, because the coroutine outlives the call that started it. An entry for the
// id must exist when the wait ends: Refresh adds it before the start, and Dispose drops the
// coroutine before clearing the map.
Task<> LobbiesService::RefreshAfterCooldown(std::string lobbyId) {
    co_await OwnedBy(tasks_);
    co_await caller_.Requests().Throttle().WaitForCooldown(LobbyPath(lobbyId), "GET");
    // The entry must leave the map before Refresh runs again. Otherwise Refresh would find it, add
    // the joint reply as one more waiter, and start no coroutine, so that nobody would be
    // answered.
    const std::vector<Reply<LobbyData>> replies = std::move(waitingRefreshes_.extract(lobbyId).mapped());
    const auto answerAll = [replies](const RequestResponse<LobbyData>& response) {
        for (const Reply<LobbyData>& reply : replies) reply(response);
    };
    // Checks the cooldown again, because another service may have used the path.
    Refresh(lobbyId, {answerAll, replies.front().isTask});
}

// Notes at sending time whether there is an active session, to tell two cases apart when the
// answer arrives without one. If there was one, the player has left since, and the possibly
// outdated record must not bring the session back. If there was none, as after a login, a record
// that lists the player creates it.
void LobbiesService::SendRefresh(const std::string& lobbyId, Reply<LobbyData> reply) {
    const auto read = [this, wasMember = bool(FindActiveSession(lobbyId))](const std::string& text) {
        const LobbyData lobby = DeserializeLobbyData(text);
        const bool hasLeft = wasMember && !FindActiveSession(lobby.Id);  // since the request
        // Creating the session may end the service, so only the local record is used after this.
        if (lobby.FindPlayer(caller_.Auth().UserId()) && !hasLeft) CreateActiveLobbySession(lobby);
        return lobby;
    };
    // Holds its own copy of the reply, which stays valid even if disposing the sessions destroys
    // the service. The sessions end first, so the receiver no longer finds them active.
    const auto onAnswer = [this, lobbyId, reply](const RequestResponse<LobbyData>& response) {
        if (SaysNoMember(response)) DisposeSessionsOf(lobbyId);
        reply(response);
    };
    caller_.Call<LobbyData>(refreshLobbyCall, {.path = LobbyPath(lobbyId)}, {onAnswer, reply.isTask}, read);
}

void LobbiesService::FetchLobbyStats(RequestCallback<LobbyStats> callback, Texts tags, Texts regions) {
    FetchStats(std::move(tags), std::move(regions), std::move(callback));
}

Task<LobbyStats> LobbiesService::FetchLobbyStatsAsync(Texts tags, Texts regions) {
    return AsTask<LobbyStats>([&](Reply<LobbyStats> reply) { FetchStats(tags, regions, std::move(reply)); });
}

void LobbiesService::FetchStats(Texts tags, Texts regions, Reply<LobbyStats> reply) {
    const std::string body = TessaryJson::SerializeObject(StatsRequest{std::move(tags), std::move(regions)});
    caller_.Call<LobbyStats>(lobbyStatsCall, {.path = lobbyStatsPath, .body = body}, std::move(reply));
}

// The cooldown getters must name the same path and method as the calls, since cooldowns are looked
// up by both.
TimeSpan LobbiesService::GetFindOrCreateLobbyCooldown() const {
    return caller_.Requests().GetRequestCooldown(lobbyMatchPath, "POST");
}

TimeSpan LobbiesService::GetCreateLobbyCooldown() const {
    return caller_.Requests().GetRequestCooldown(lobbiesPath, "POST");
}

TimeSpan LobbiesService::GetFindLobbiesCooldown() const {
    return caller_.Requests().GetRequestCooldown(lobbySearchPath, "POST");
}

// Sessions.

LobbiesService::Session LobbiesService::FindActiveSession(const std::string& lobbyId) const {
    const auto found = std::ranges::find_if(lobbySessions_, [&](const Session& session) {
        return !session->IsDisposed() && session->LobbyData().Id == lobbyId;
    });
    return found == lobbySessions_.end() ? nullptr : *found;
}

Task<LobbiesService::Session> LobbiesService::GetActiveLobbySessionForLobbyId(std::string lobbyId) {
    co_await OwnedBy(tasks_);
    // The refreshed record itself is not needed. SendRefresh has created the session on the way if
    // the record lists the player, so the second lookup finds it, or null for others.
    if (!FindActiveSession(lobbyId)) co_await RefreshLobbyAsync(lobbyId);
    co_return FindActiveSession(lobbyId);
}

// Returns a copy, so the caller can leave lobbies while iterating over it.
std::vector<LobbiesService::Session> LobbiesService::GetLobbySessions() {
    std::erase_if(lobbySessions_, std::mem_fn(&LobbySession::IsDisposed));
    return lobbySessions_;
}

// Makes the new session the active one of its lobby, then clears out sessions that are no longer
// needed.
LobbiesService::Session LobbiesService::CreateActiveLobbySession(const LobbyData& lobby) {
    const auto session = std::make_shared<LobbySession>(*this, lobby, caller_.Credentials());
    if (!caller_.Auth().LoggedIn()) session->Dispose();  // the response has arrived after a logout
    // Without an active session this searches for null, which is never in the list, so the new
    // session is appended. Otherwise it takes the older one's place, which keeps the order of
    // entry.
    const auto place = std::ranges::find(lobbySessions_, FindActiveSession(lobby.Id));
    if (place == lobbySessions_.end()) {
        lobbySessions_.push_back(session);
    } else {
        replaced_.push_back(std::exchange(*place, session));
    }
    // A use count of 1 means that only the service's list still holds the session. A replaced
    // session that the game keeps has a count of 2 or more and survives; once released, it goes at
    // the next entry. The active session of a lobby is exempt, because the game need not hold it.
    DisposeSessions([this](const Session& held) {
        return held->IsDisposed() || (held.use_count() == 1 && FindActiveSession(held->LobbyData().Id) != held);
    });
    return session;
}

void LobbiesService::DisposeSessionsOf(const std::string& lobbyId) {
    DisposeSessions([&](const Session& session) { return session->LobbyData().Id == lobbyId; });
}

// First gathers the matching sessions and removes them from both lists, then disposes them.
// Dispose can run listeners that change the lists or destroy the service, so the last loop uses
// only the local vector, which also keeps the sessions alive. isMeant is not called after the
// gathering, so it may refer to the service.
void LobbiesService::DisposeSessions(const std::function<bool(const Session&)>& isMeant) {
    std::vector<Session> ending;
    for (std::vector<Session>* sessions : {&lobbySessions_, &replaced_}) {
        std::ranges::copy_if(*sessions, std::back_inserter(ending), isMeant);
        for (const Session& session : ending) std::erase(*sessions, session);
    }
    for (const Session& session : ending) session->Dispose();
}

void LobbiesService::OnPlayStarted(const std::string& body) {
    PlayCallbackResponse push;
    try {
        TessaryJson::DeserializeObject(body, push);
    } catch (const JsonException&) {
        // Do not log the text, which may contain the room's secret.
        return AnswerReader::LogUnreadable(caller_.GetLogger(), "PlayCallbackResponse", std::nullopt);
    }
    // Both events hand out this room, so it gets the settings and the session token before either
    // is raised.
    push.Room.Stamp(caller_.Settings(), caller_.SessionToken());
    if (OnPlaySessionStarted.HasHandlers()) {
        OnPlaySessionStarted.Raise(push.LobbyId, push.Room);
    } else {
        OnPlaySessionStartedInternal.Raise(push.Room);
    }
}

}  // namespace tessary
