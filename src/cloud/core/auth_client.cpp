#include "cloud/core/auth_client.h"

#include <algorithm>

#include "cloud/core/identity.h"
#include "cloud/core/request_factory.h"
#include "foundation/json.h"
#include "foundation/random.h"
#include "foundation/settings/prefs.h"
#include "foundation/settings/simulator.h"

// An event handler may destroy the client. Code that raises an event keeps the client alive. A coroutine accesses no
// member between such a call and its next co_await, where it is dropped if the client no longer exists.
namespace tessary {
namespace {

constexpr char accountPath[] = "/account", sessionPath[] = "/session";

LoginRequest NewGuest() { return {LoginType::Guest, NewGuid(), NewGuid(), /*Autosignup*/ true}; }

/// The clients whose sessions other logins must not end yet.
std::vector<const AuthClient*>& LeavingClients() {
    static auto& clients = *new std::vector<const AuthClient*>;  // never destroyed: clients may be disposed at exit
    return clients;
}

bool WouldEndSessionInUse(const LoginRequest& request, const SessionToken& token) {
    return std::ranges::any_of(LeavingClients(), [&](const AuthClient* client) {
        if (!client->LoggedIn()) return false;
        return request.Type == LoginType::SessionToken ? client->SessionToken() == token
                                                       : client->User().Username == request.Username;
    });
}

}  // namespace

AuthClient::AuthClient(std::shared_ptr<RequestFactory> requestFactory, std::string projectId, UserGuid uniqueId,
                       tessary::SessionToken sessionToken)
    : requests_(std::move(requestFactory)),
      projectId_(std::move(projectId)),
      logger_(Log::GetLogger<AuthClient>()),
      uniqueId_(std::move(uniqueId)),
      sessionToken_(std::move(sessionToken)),
      user_{.Guid = uniqueId_, .SessionToken = sessionToken_},
      newGuest_(NewGuest()) {
    if (projectId_.empty()) return;
    isIdFromPool_ = uniqueId_.IsNone();
    if (isIdFromPool_) uniqueId_ = UniqueIdPool::Get(projectId_);
    onConnectionClosed_ = requests_->AddPushCallback(
        ConnectionClosedPath, [this](const std::string& body) { (void)HandleConnectionClosed(body); });
    requests_->ForceCreateWebSocket();
}

std::shared_ptr<AuthClient> AuthClient::ForPlayer(std::shared_ptr<RequestFactory> requestFactory, std::string projectId,
                                                  std::string uniqueId, bool autoLoginAsGuest) {
    const std::shared_ptr<AuthClient> client(
        new AuthClient(std::move(requestFactory), std::move(projectId), UserGuid(std::move(uniqueId)), {}));
    if (autoLoginAsGuest && !client->projectId_.empty()) client->OnEveryConnect(&AuthClient::LoginAutomatically);
    return client;
}

std::shared_ptr<AuthClient> AuthClient::ForPassingGuest(std::shared_ptr<RequestFactory> requestFactory,
                                                        std::string projectId, std::string uniqueId) {
    const auto client = ForPlayer(std::move(requestFactory), std::move(projectId), std::move(uniqueId));
    client->remembersGuests_ = false;
    if (!client->projectId_.empty()) client->OnEveryConnect(&AuthClient::LoginAutomatically);
    return client;
}

std::shared_ptr<AuthClient> AuthClient::ForSimulator(std::shared_ptr<RequestFactory> requestFactory,
                                                     std::string projectId) {
    const std::shared_ptr<AuthClient> client(new AuthClient(std::move(requestFactory), std::move(projectId),
                                                            UserGuid(SimulatorInCloudUniqueId),
                                                            tessary::SessionToken(SimulatorUtility::AuthToken())));
    if (client->projectId_.empty()) return client;
    if (client->sessionToken_.IsNone())
        client->logger_.Error(Error::RuntimeCloudSimulatorMissingToken,
                              "ForSimulator was used but SimulatorUtility.AuthToken was null or empty.");
    client->OnEveryConnect(&AuthClient::InitializeSimulatorAuthentication);
    return client;
}

void AuthClient::OnEveryConnect(Action action) {
    onEveryConnect_ = action;
    onConnect_ = requests_->OnWebSocketConnect().Subscribe([this, action] { std::invoke(action, this); });
    if (requests_->IsReady()) std::invoke(action, this);
}

AuthClient::~AuthClient() {
    if (!disposal_.OnFinalized(*this))
        logger_.Warning(Warning::RuntimeCloudGameServicesResourceLeak,
                        Format("{0}.\nuniqueId:\"{1}\".", disposal_.GetResourceLeakWarningMessage<AuthClient>(),
                               uniqueId_.Serialize()));
}

void AuthClient::BeginDisposal() {
    if (!projectId_.empty()) SavePrefs(nullptr);  // now, because the program may end before the disposal does
    if (std::exchange(isIdFromPool_, false)) UniqueIdPool::Release(projectId_, uniqueId_);
    onConnect_.Reset();
    onEveryConnect_ = nullptr;
    automaticLogins_.DropTasks();
    if (!disposal_.IsDisposed()) (void)DelayOtherLogins();
}

Task<> AuthClient::DelayOtherLogins() {
    co_await OwnedBy(logins_);
    LeavingClients().push_back(this);
    co_await DisposalPatience();
    std::erase(LeavingClients(), this);
}

Task<> AuthClient::DisposalPatience() {
    for (int32_t step = 0; step < 10; ++step) co_await Delay(std::chrono::milliseconds(500));
}

void AuthClient::Dispose() {
    if (disposal_.OnDisposed()) return;
    BeginDisposal();
    std::erase(LeavingClients(), this);
    onConnectionClosed_.Reset();
    for (TaskOwner* tasks : {&logins_, &refreshes_}) tasks->DropTasks();
}

void AuthClient::SavePrefs(const LoginRequest* guestToRemember) {
    try {
        if (guestToRemember)
            LegacyLoginData::SetCredentials(projectId_, uniqueId_, guestToRemember->Username,
                                            guestToRemember->Password);
        if (!Prefs::Save()) logger_.Warning(Warning::PrefsFailedToSave, {{"reason", "No data to save."}});
    } catch (...) {
        logger_.Warning(Warning::PrefsFailedToSave, {{"exception", CurrentException()}});
    }
}

// Logging in and out.

Task<LoginResult> AuthClient::LoginAsGuest() { return Login(logins_, NewGuest()); }

Task<LoginResult> AuthClient::LoginWithPassword(std::string username, std::string password, bool autoSignup) {
    return Login(logins_, {LoginType::Password, std::move(username), std::move(password), autoSignup});
}

Task<LoginResult> AuthClient::LoginWithToken(tessary::SessionToken sessionToken) {
    return Login(logins_, {LoginType::SessionToken}, std::move(sessionToken));
}

void AuthClient::LoginForWaitingPlayer() {
    if (isLoggedIn_ || !onEveryConnect_ || disposal_.IsDisposed()) return;
    loginPeriod_ = WaitingPlayerLoginPeriod;
    wasThrownOut_ = false;
    const bool isRunning = automaticAttempt_ && !automaticAttempt_->IsCompleted();
    (void)LoginAfter(isRunning ? ResponsePatience : TimeSpan::zero());
}

Task<> AuthClient::LoginAfter(TimeSpan pause) {
    co_await OwnedBy(automaticLogins_);
    co_await Delay(pause);
    std::invoke(onEveryConnect_, this);
}

void AuthClient::LoginAutomatically() {
    // Also drops an earlier login, because a late response to it would replace the session of the next one.
    automaticLogins_.DropTasks();
    if (!isLoggedIn_) (void)RepeatGuestLogin();
}

Task<> AuthClient::RepeatGuestLogin() {
    co_await OwnedBy(automaticLogins_);
    for (;;) {
        // The socket may reconnect before the throttle allows another login.
        while (requests_->GetRequestCooldown(accountPath, "POST") > TimeSpan::zero())
            co_await requests_->Throttle().WaitForCooldown(accountPath, "POST");
        if (wasThrownOut_ || !requests_->IsReady()) co_return;
        automaticAttempt_ = Login(automaticLogins_, AutomaticGuest());
        co_await *automaticAttempt_;
        co_await Delay(loginPeriod_);
    }
}

LoginRequest AuthClient::AutomaticGuest() const {
    if (!remembersGuests_) return NewGuest();
    const LegacyLoginData stored = LegacyLoginData::Get(projectId_, uniqueId_);
    if (stored.Username.empty() || stored.GuestPassword.empty()) return newGuest_;
    return {LoginType::Guest, stored.Username, stored.GuestPassword, /*Autosignup*/ true};
}

Task<LoginResult> AuthClient::Login(TaskOwner& owner, LoginRequest request, tessary::SessionToken token) {
    co_await OwnedBy(owner);
    if (isLoggedIn_)
        co_return Fail(Result::AlreadyLoggedIn,
                       {ErrorType::AlreadyLoggedIn, "You have to call Logout before attempting to log in again."});
    wasThrownOut_ = false;
    const int32_t number = &owner == &logins_ ? ++loginCount_ : newestLogin_;
    while (WouldEndSessionInUse(request, token)) co_await Yield();
    if (!requests_->IsReady() && requests_->HasSocket()) {
        const std::optional<LoginError> error = co_await WaitUntilConnected();
        if (error) co_return FailAndWarn(Result::ServerError, *error);
    }
    if (request.Type != LoginType::SessionToken && refresh_ != Refresh::NotStarted) {
        refresh_ = Refresh::Ended;
        refreshes_.DropTasks();
    }
    if (request.Type != LoginType::SessionToken) token = sessionToken_;
    std::string answer;
    try {
        answer = co_await Send(request, token, "AuthClient.Login");
    } catch (const RequestException& failure) {
        const bool isRefused = failure.HttpStatusCode == StatusCodes::Unauthorized;
        LoginResult result =
            FailAndWarn(isRefused ? Result::InvalidCredentials : Result::ServerError,
                        LoginError::Create(isRefused ? ErrorType::InvalidCredentials : ErrorType::ServerError, {},
                                           failure.UserMessage));
        result.ErrorMessage = failure.UserMessage;
        co_return result;
    }
    co_return HandleLogin(request, answer, number);
}

Task<std::optional<LoginError>> AuthClient::WaitUntilConnected() {
    co_await OwnedBy(logins_);
    const TaskSource<std::optional<LoginError>> first;
    Subscriptions waits;
    waits.Listen(requests_->OnWebSocketConnect(), [first] { first.SetResult(std::nullopt); });
    waits.Listen(requests_->OnWebSocketDisconnect(), [first] {
        first.SetResult(LoginError(ErrorType::ServerError, "Logging in failed because connection was lost."));
    });
    waits.Listen(requests_->OnWebSocketConnectionError(),
                 [first] { first.SetResult(LoginError::Create(ErrorType::ServerError)); });
    // If the cloud refuses the socket, the login uses HTTP, and its response says why.
    waits.Listen(requests_->OnWebSocketParametersNotValid(),
                 [first](const std::string&) { first.SetResult(std::nullopt); });
    co_return co_await first.GetTask();
}

Task<std::string> AuthClient::Send(const LoginRequest& request, const tessary::SessionToken& token,
                                   std::string requestName) {
    const bool isRenewal = request.Type == LoginType::SessionToken;
    const Task<std::string> sent =
        requests_->SendRequestAsync({.method = "POST",
                                     .path = isRenewal ? sessionPath : accountPath,
                                     .body = isRenewal ? "" : TessaryJson::SerializeObject(request),
                                     .requestName = std::move(requestName),
                                     .sessionToken = token.Serialize()});
    // Observe the error, because the awaiting task may have been dropped.
    sent.Then([](const Task<std::string>& ended) { ended.Error(); });
    return sent;
}

LoginResult AuthClient::HandleLogin(const LoginRequest& request, const std::string& answer, int32_t number) {
    const auto self = shared_from_this();
    LoginResponse response;
    try {
        if (!answer.empty()) TessaryJson::DeserializeObject(answer, response);
    } catch (const JsonException& exception) {
        constexpr std::string_view text = "LoginResponse deserialization exception";
        logger_.Warning(Warning::RuntimeCloudLoginFailedMsg, text, {{"exception", exception}});
        return Fail(Result::InvalidResponse, {ErrorType::InvalidResponse, Format("{0}\n{1}", text, exception)});
    }
    // Without a token every request would be refused, and a guest account that may not exist would be remembered.
    if (response.SessionToken.empty())
        return FailAndWarn(Result::InvalidResponse, LoginError::Create(ErrorType::InvalidResponse));

    // Several logins may be in progress at once. The response to an earlier one may be late, and its session may have
    // ended.
    if (number < newestLogin_)
        return Fail(Result::AlreadyLoggedIn, {ErrorType::AlreadyLoggedIn, "A later login has already succeeded."});
    // The services must discard the first player's data before the second login.
    if (response.UserId != user_.UserId) GuardedCall("AuthClient", [this] { Logout(); });
    automaticLogins_.DropTasks();  // a late response must not replace this session
    newestLogin_ = number;
    isLoggedIn_ = true;
    loginPeriod_ = AutomaticLoginPeriod;
    sessionToken_ = tessary::SessionToken(response.SessionToken);
    user_ = {response.UserId, uniqueId_, request.Username, sessionToken_};
    // The stored password may have been unreadable only for a moment. Its guest must not be replaced for good.
    if (request.Username == newGuest_.Username && AutomaticGuest().Username == newGuest_.Username) SavePrefs(&request);
    const LoginResult result{.User = user_,
                             .Type = Result::Success,
                             .UserId = response.UserId,
                             .GuestPassword = request.Type == LoginType::Guest ? request.Password : "",
                             .KeyValuePairStoreState = response.KvStoreState,
                             .LobbyIds = response.LobbyIds,
                             .response = response};
    GuardedCall("AuthClient", [&] { OnLogin.Raise(response); });
    return result;
}

LoginResult AuthClient::Fail(Result type, const LoginError& error) {
    const auto self = shared_from_this();
    GuardedCall("AuthClient", [&] { OnError.Raise(error); });
    return LoginResult::Failure(type, error);
}

LoginResult AuthClient::FailAndWarn(Result type, const LoginError& error) {
    logger_.Warning(Warning::RuntimeCloudLoginFailedMsg, error.Message());
    return Fail(type, error);
}

void AuthClient::Logout() {
    if (!std::exchange(isLoggedIn_, false)) return;
    const auto self = shared_from_this();
    sessionToken_ = {};
    OnLogout.Raise();
}

Task<> AuthClient::HandleConnectionClosed(std::string body) {
    co_await OwnedBy(logins_);
    wasThrownOut_ = true;  // otherwise two clients of one player would disconnect each other forever
    co_await Yield();      // a login whose response came just before takes effect first
    const auto self = shared_from_this();
    try {
        const LoginError error = LoginError::Create(ErrorType::ConcurrentConnection, body);
        Logout();
        OnError.Raise(error);
        logger_.Warning(Warning::RuntimeCloudGameServicesShutdownError, error.Message());
    } catch (...) {
        logger_.Error(Error::RuntimeCloudDeserializationException,
                      {{"Request", "ConnectionClosedResponse"}, {"Response", body}, {"exception", CurrentException()}});
    }
}

// The session of a simulator.

void AuthClient::InitializeSimulatorAuthentication() {
    if (sessionToken_.IsNone())
        return logger_.Error(Error::RuntimeCloudSimulatorAuthToken,
                             "InitializeSimulatorAuthentication called but sessionToken was null or empty.");
    if (refresh_ == Refresh::Succeeded || refresh_ == Refresh::Ended) return;
    refreshes_.DropTasks();  // the last renewal has failed, or was lost with its socket
    (void)RefreshPeriodically();
}

Task<> AuthClient::RefreshPeriodically() {
    co_await OwnedBy(refreshes_);
    const LoginRequest renewal{LoginType::SessionToken};
    for (;;) {
        refresh_ = Refresh::Trying;
        TimeSpan pause = SimulatorRefreshPeriod;
        co_await requests_->Throttle().WaitForCooldown(sessionPath, "POST");
        try {
            if (sessionToken_.IsNone()) {
                Fail(Result::InvalidCredentials, {ErrorType::InvalidCredentials, ""});
            } else {
                const std::string answer = co_await Send(renewal, sessionToken_, "AuthClient.RefreshSessionToken");
                const auto self = shared_from_this();
                const bool hasSucceeded = HandleLogin(renewal, answer, newestLogin_) == Result::Success;
                if (!hasSucceeded) pause = SimulatorRetryPeriod;
                if (hasSucceeded && refresh_ == Refresh::Trying) refresh_ = Refresh::Succeeded;
            }
        } catch (const RequestException& failure) {
            logger_.Error(Error::RuntimeCloudSimulatorAuthToken, failure.ToString());
            if (failure.HttpStatusCode != StatusCodes::Unauthorized) pause = SimulatorRetryPeriod;
        }
        co_await Delay(pause);
    }
}

}  // namespace tessary
