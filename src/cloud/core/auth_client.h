#pragma once

#include <memory>
#include <optional>
#include <string>

#include "cloud/core/session_records.h"
#include "foundation/event.h"
#include "foundation/log/disposal.h"
#include "foundation/log/log.h"
#include "foundation/tasks/task.h"

namespace tessary {

class RequestFactory;

/// Logs in a player or a simulator, and keeps the session that all services send with their requests. A login never
/// throws because of the cloud's response: a failure raises OnError and is the result of the task. The creator of the
/// client must dispose it. Main thread only.
class AuthClient : public std::enable_shared_from_this<AuthClient> {
public:
    static constexpr char SimulatorInCloudUniqueId[] = "SimulatorInCloud";
    static constexpr char ConnectionClosedPath[] = "/connection/closed";
    static constexpr TimeSpan SimulatorRefreshPeriod = std::chrono::hours(24);
    static constexpr TimeSpan SimulatorRetryPeriod = std::chrono::minutes(1);
    static constexpr TimeSpan AutomaticLoginPeriod = std::chrono::seconds(10);
    static constexpr TimeSpan WaitingPlayerLoginPeriod = std::chrono::seconds(5);
    /// How long a waiting player waits for the response to an earlier login, which may have been lost.
    static constexpr TimeSpan ResponsePatience = std::chrono::seconds(3);

    /// Creates a player's client. Without a unique id, it takes one from the pool. The automatic login runs on every
    /// connect, uses the guest account that is stored for the id, and repeats until it succeeds. After another
    /// connection has taken over the account, it pauses until LoginForWaitingPlayer is called or the game logs in
    /// itself.
    static std::shared_ptr<AuthClient> ForPlayer(std::shared_ptr<RequestFactory> requestFactory, std::string projectId,
                                                 std::string uniqueId = {}, bool autoLoginAsGuest = false);
    /// Like ForPlayer with automatic login, but each login creates a new guest account, which is not stored.
    static std::shared_ptr<AuthClient> ForPassingGuest(std::shared_ptr<RequestFactory> requestFactory,
                                                       std::string projectId, std::string uniqueId = {});
    /// Creates a simulator's client. It renews the session from the command line once a day, and retries a failed
    /// renewal after a minute, unless the cloud has refused the session.
    static std::shared_ptr<AuthClient> ForSimulator(std::shared_ptr<RequestFactory> requestFactory,
                                                    std::string projectId);
    ~AuthClient();

    Event<const LoginResponse&> OnLogin;  ///< also raised when a session is renewed
    Event<> OnLogout;
    Event<const LoginError&> OnError;

    bool LoggedIn() const { return isLoggedIn_; }
    // The user and the id are kept after a logout.
    const tessary::User& User() const { return user_; }
    const std::string& UserId() const { return user_.UserId; }
    /// Returns the token of the session, which only a successful login or a logout changes.
    const tessary::SessionToken& SessionToken() const { return sessionToken_; }
    const UserGuid& UniqueID() const { return uniqueId_; }

    // These wait until the socket has connected or failed. Without a socket, they use HTTP. If one succeeds, those that
    // began earlier fail with AlreadyLoggedIn, and the automatic login ends.
    Task<LoginResult> LoginAsGuest();  ///< creates a new guest account
    Task<LoginResult> LoginWithPassword(std::string username, std::string password, bool autoSignup = false);
    Task<LoginResult> LoginWithToken(tessary::SessionToken sessionToken);
    void Logout();
    /// Call it when a player begins to wait for the automatic login, also after a logout. The login then starts at
    /// once. If an earlier one is running, that has 3 s to succeed before the new one replaces it. The login repeats
    /// every 5 s instead of every 10 s until it succeeds. A client without an automatic login ignores it. Do not call
    /// it again while the player waits, because a slow login would then be replaced again and again.
    void LoginForWaitingPlayer();

    /// Begins a disposal that waits for the player's data. Saves the preferences, ends the automatic login, and
    /// releases the identity to the pool, so that the next client gets it. Other clients in this process then wait
    /// before they log in the same player, because that would end this session: until Dispose, but for at most 5 s.
    void BeginDisposal();
    /// Cancels the logins in progress.
    void Dispose();
    /// Completes after 5 s, in which a long frame, such as the one that loads a scene, counts as at most half a second.
    static Task<> DisposalPatience();

private:
    AuthClient(std::shared_ptr<RequestFactory> requestFactory, std::string projectId, UserGuid uniqueId,
               tessary::SessionToken sessionToken);

    using Action = void (AuthClient::*)();
    void OnEveryConnect(Action action);
    Task<> LoginAfter(TimeSpan pause);
    void LoginAutomatically();
    Task<> RepeatGuestLogin();
    LoginRequest AutomaticGuest() const;
    Task<LoginResult> Login(TaskOwner& owner, LoginRequest request, tessary::SessionToken token = {});
    Task<std::optional<LoginError>> WaitUntilConnected();
    Task<std::string> Send(const LoginRequest& request, const tessary::SessionToken& token, std::string requestName);
    LoginResult HandleLogin(const LoginRequest& request, const std::string& answer, int32_t number);
    LoginResult Fail(Result type, const LoginError& error);
    LoginResult FailAndWarn(Result type, const LoginError& error);
    Task<> HandleConnectionClosed(std::string body);
    Task<> DelayOtherLogins();
    void SavePrefs(const LoginRequest* guestToRemember);

    void InitializeSimulatorAuthentication();
    Task<> RefreshPeriodically();

    enum class Refresh : uint8_t { NotStarted, Trying, Succeeded, Ended };

    const std::shared_ptr<RequestFactory> requests_;
    const std::string projectId_;
    const Logger logger_;
    DisposalTracker disposal_;
    UserGuid uniqueId_;
    tessary::SessionToken sessionToken_;
    tessary::User user_;
    const LoginRequest newGuest_;  ///< the same for each attempt, because a login may succeed and its response get lost
    TimeSpan loginPeriod_ = AutomaticLoginPeriod;
    int32_t loginCount_ = 0;   ///< how many logins the game has begun, without the automatic ones
    int32_t newestLogin_ = 0;  ///< the number of the latest of them that has succeeded
    bool isIdFromPool_ = false, isLoggedIn_ = false, wasThrownOut_ = false, remembersGuests_ = true;
    Refresh refresh_ = Refresh::NotStarted;
    Action onEveryConnect_ = nullptr;  ///< null without an automatic login
    Subscription onConnect_, onConnectionClosed_;
    std::optional<Task<LoginResult>> automaticAttempt_;  ///< the newest of the automatic logins
    TaskOwner logins_, refreshes_;
    TaskOwner automaticLogins_;  ///< has no tasks while somebody is logged in
};

}  // namespace tessary
