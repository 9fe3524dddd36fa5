#include "game/trainer/sign_in.h"

#include "cloud/cloud_service.h"
#include "cloud/core/auth_client.h"
#include "cloud/core/request_factory.h"
#include "cloud/services/worlds_service.h"
#include "core/client_core.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/event_system.h"
#include "foundation/file_lock.h"
#include "foundation/log/console.h"
#include "foundation/platform.h"
#include "foundation/random.h"
#include "foundation/settings/credential_store.h"
#include "foundation/settings/prefs.h"
#include "game/trainer/dialogue_sync.h"
#include "game/trainer/requests.h"
#include "game/trainer/trainer.h"
#include "packages/animals/animal_controller.h"
#include "packages/dialogue/dialogue.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "web/http_client.h"

namespace tessary::game {

using engine::Ref;
using engine::SceneObject;

namespace {

const char* const emailKey = "email";  ///< the address of each local player's last account, in a line of its own
const char* const plainPasswordKey = "password";  ///< the first local player's password, until it is encrypted
const char* const sessionEnd = "Your session has ended. Press Play to begin another.";
/// The seconds after which a login without an answer is repeated. On a bad network, the world drops a command that
/// names a trainer whose creation is late. The player service ignores a repetition.
constexpr double loginPeriod = 10;
constexpr double patience = 4;  ///< the seconds of waiting after which the player is shown the reason

struct NewAccount {
    struct Message {
        std::string email, pwd;
        bool operator==(const Message&) const = default;
        void DescribeJson(JsonRecord& json) { json("email", email)("pwd", pwd); }
    } message;
    void DescribeJson(JsonRecord& json) { json("message", message); }
};

struct AccountRefusal {
    std::string message;
    void DescribeJson(JsonRecord& json) { json("message", message); }
};

std::string TextIn(const Ref<SceneObject>& input) {
    const Ref<engine::TextField> field = PartOf<engine::TextField>(input);
    return field ? field->text : "";
}

/// Returns the e-mail address in the form in which accounts are stored. Nobody can see a blank around it.
std::string AddressIn(const Ref<SceneObject>& input) { return ToLower(Trim(TextIn(input))); }

void PutTextIn(const Ref<SceneObject>& input, const std::string& text) {
    if (const Ref<engine::TextField> field = PartOf<engine::TextField>(input)) field->text = text;
}

void ShowGroupOf(const Ref<SceneObject>& input, bool isShown) {
    if (const auto group = input ? input->GetTransform().Parent() : nullptr) Show(group->GetObject(), isShown);
}

/// Returns the key under which the device keeps the password of any address. Each has its own, so that no account can
/// replace another one's.
std::string PasswordKeyOf(const std::string& email) { return Format("protected.password.{0}", email); }

/// Returns the address of each local player's last account, or an empty text. Contains at least this player's.
std::vector<std::string> LastAddresses(size_t player = 0) {
    const std::string stored = Prefs::GetString(emailKey, "");
    const std::vector<std::string_view> lines = Split(stored, '\n');
    std::vector<std::string> addresses(lines.begin(), lines.end());
    addresses.resize(std::max(addresses.size(), player + 1));
    return addresses;
}

/// Reads the preferences again, because the file may have been unreadable before, or changed by another window.
/// Encrypts a plain password in it, which belongs to the first address: after a change of that address, it would
/// replace another account's. Throws an IOException if the file cannot be read or the password cannot be encrypted.
void ReloadPrefs() {
    Prefs::Reload();
    const std::string plain = Prefs::GetString(plainPasswordKey, "");
    if (plain.empty()) return;
    CredentialStore::SetString(PasswordKeyOf(LastAddresses().front()), plain);
    Prefs::DeleteKey(plainPasswordKey);
    Prefs::Save();
    Prefs::Save();  // again, because the file's backup still has the plain text
}

/// Returns the password that the device has for the address, or an empty text.
std::string StoredPassword(const std::string& email) {
    return CredentialStore::GetString(PasswordKeyOf(email)).value_or("");
}

/// Returns the password with which this device creates the account, or has created it. Throws if that password cannot
/// be stored first, because nobody else knows it.
std::string PasswordForNewAccount(const std::string& email) {
    try {
        ReloadPrefs();
        std::string password = StoredPassword(email);
        if (!password.empty()) return password;
        const std::string key = PasswordKeyOf(email);
        if (Prefs::HasKey(key)) throw Exception("The stored password of this account cannot be read.");
        password = NewHyphenatedGuid().substr(0, 10);
        CredentialStore::SetString(key, password);
        Prefs::SaveOrForget(key);
        return password;
    } catch (const IOException& error) {
        EngineConsole::Warning("The account cannot be stored. " + error.Message());
        // The screen has no room for the path.
        throw Exception(Format("The account cannot be stored: {0}.", Trim(Split(error.Message(), ':').back())));
    }
}

/// Stores the account with which the local player's next start signs in. If that fails, only logs a warning, because
/// the player can still sign in.
void StoreSignIn(engine::Engine& game, const std::string& email, const std::string& password) {
    const size_t player = game.Get<LocalPlayer>().index;
    try {
        // No other window may store its player between our read and write.
        const FileLock lock(Platform::Current().persistentDataPath / "sign_in.lock");
        ReloadPrefs();
        std::vector<std::string> addresses = LastAddresses(player);
        const std::string previous = addresses[player];
        CredentialStore::SetString(PasswordKeyOf(email), password);
        std::ranges::replace(addresses, email, previous);  // or two windows would offer the same account
        addresses[player] = email;
        Prefs::SetString(emailKey, Join(addresses, "\n"));
        Prefs::SaveOrForget(emailKey);
    } catch (const Exception& error) {
        EngineConsole::Warning(Format("The sign-in cannot be kept on this device: {0}", error.Message()));
    }
}

/// Whether a password may be sent to the URL, which must be encrypted or on this machine.
bool MayCarryPassword(std::string_view url) {
    constexpr std::string_view local = "http://localhost";
    if (!url.starts_with(local)) return url.starts_with("https://");
    const std::string_view port = url.substr(local.size(), url.find('/', local.size()) - local.size());
    return port.empty() || (port.front() == ':' && ParseInteger<uint16_t>(port.substr(1)));
}

/// Prepares a response for the log and the screen: removes the password, which it may repeat, and truncates it.
std::string Redact(std::string text, const std::string& password) {
    for (size_t at; (at = text.find(password)) != text.npos;) text.replace(at, password.size(), "***");
    return ToValidUtf8(Trim(text).substr(0, 200));
}

/// Returns the message for the player: the service's own if it has refused the request, or cloudFailure if it has
/// failed.
std::string RefusalIn(const HttpResponse& response) {
    try {
        const auto refusal = TessaryJson::DeserializeObject<AccountRefusal>(response.body);
        if (response.status < 500 && !refusal.message.empty()) return refusal.message;
    } catch (const JsonException&) {
        // An unreadable response means that the service has failed.
    }
    return cloudFailure;
}

}  // namespace

void SignIn::LoadStored() {
    try {
        ReloadPrefs();
    } catch (const IOException&) {
        // The values that this process has read before are good enough.
    }
    const size_t player = trainer_.GetEngine().Get<LocalPlayer>().index;
    const std::string storedEmail = LastAddresses(player)[player], password = StoredPassword(storedEmail);
    trainer_.isCreateAccount = storedEmail.empty() || password.empty();
    trainer_.email = trainer_.isCreateAccount ? "" : storedEmail;
    if (!trainer_.isCreateAccount) EngineConsole::Log("setting email & pwd: " + trainer_.email);
    PutTextIn(trainer_.emailInput, trainer_.email);
    PutTextIn(trainer_.passwordInput, trainer_.isCreateAccount ? "" : password);
    ResetScreen();
    Show(trainer_.manualLoginButton, true);  // because the device may have several players
}

/// Resets the screen. The address of a stored account has no text field, because another address would be sent with the
/// stored password.
void SignIn::ResetScreen() const {
    SetText(trainer_.storedAccountText, trainer_.email);
    ShowGroupOf(trainer_.emailInput, trainer_.isCreateAccount);
    ShowGroupOf(trainer_.passwordInput, false);
    for (const auto& hidden : {trainer_.backButton, trainer_.errorDialog}) Show(hidden, false);
}

void SignIn::ReachFirstControl() const {
    ReachControl(trainer_.isCreateAccount ? trainer_.emailInput : trainer_.connectButton);
}

void SignIn::ReachControl(const Ref<SceneObject>& object) const {
    const Ref<engine::Control> control = PartOf<engine::Control>(object);
    if (const auto events = engine::EventSystem::Current(trainer_.GetEngine()); events && control)
        events->Reach(control);
}

/// Enables or disables the connect button, and the controls that change the inputs, because each sign-in reads those
/// again.
void SignIn::AllowConnecting(bool isAllowed) const {
    for (const auto& object : {trainer_.connectButton, trainer_.manualLoginButton, trainer_.backButton,
                               trainer_.emailInput, trainer_.passwordInput})
        if (const Ref<engine::Control> control = PartOf<engine::Control>(object)) control->isInteractable = isAllowed;
}

void SignIn::ShowPasswordLogin() {
    for (const auto& input : {trainer_.emailInput, trainer_.passwordInput}) {
        PutTextIn(input, "");
        ShowGroupOf(input, true);
    }
    trainer_.isCreateAccount = false;
    for (const auto& hidden : {trainer_.manualLoginButton, trainer_.errorDialog}) Show(hidden, false);
    Show(trainer_.backButton, true);
    ReachControl(trainer_.emailInput);
}

void SignIn::HidePasswordLogin() {
    LoadStored();
    ReachFirstControl();
}

void SignIn::Connect() {
    AllowConnecting(false);
    if (!bridge_) {
        const Ref<TessaryBridge> found =
            trainer_.GetEngine().Get<TessaryBridgeStore>().TryGetBridge(trainer_.GetObject().GetScene());
        if (!found)
            return EngineConsole::Error(
                "Couldn't find a TessaryBridge in your scene. This dialog will not function properly.");
        UseBridge(*found);
    }
    // The device may have slept or changed its network, and must not wait for the old socket's timeout.
    const std::shared_ptr<CloudService> cloud = bridge_->CloudService();
    if (cloud && cloud->IsLoggedIn()) cloud->RequestFactory().Reconnect();
    trainer_.EndSequences();
    stage_ = Stage::Connecting;
    explanation_ = trainer_.StartSequence(ExplainTheWait(patience));
    trainer_.StartSequence(WaitForCloudService(0));  // may end the attempt at once, with all its sequences
}

void SignIn::UseBridge(TessaryBridge& bridge) {
    bridge_ = bridge;
    const auto fail = [this](const std::string& why) {
        if (stage_ != Stage::Idle && bridge_ && bridge_->IsReady()) End(why);  // but not at the end of the game
    };
    trainer_.Listen(bridge.onConnected, [this](const Ref<TessaryBridge>& connected) { OnConnected(connected); });
    trainer_.Listen(bridge.onConnectionError, [fail](auto, const ConnectionException& error) {
        EngineConsole::Log("connection error: " + error.Message());
        const auto* const denial = dynamic_cast<const ConnectionDeniedException*>(&error);
        const bool hasClosed = denial && denial->CloseReason() == ConnectionCloseReason::GracefulClose;
        fail(hasClosed ? "The host has closed the world. Press Play when it is open again."
                       : "The world cannot be reached. Check the network, then Play.");
    });
    trainer_.Listen(bridge.onDisconnected, [fail](auto, ConnectionCloseReason reason) {
        fail(Format("The connection to the world has ended ({0}). Press Play.", reason));
    });
}

engine::Routine SignIn::WaitForCloudService(int32_t waitTime) {
    EngineConsole::Log("waiting for cloud service");
    Enable(trainer_.Animal(), false);
    if (waitTime > 0) co_await engine::Seconds(waitTime);
    const std::shared_ptr<CloudService> cloud = bridge_ ? bridge_->CloudService() : nullptr;
    if (!cloud) co_return End(cloudFailure);
    bool isOpenTwice = false;  // if true, the client does not log in again automatically
    const Subscription onError = cloud->AuthClient().OnError.Subscribe(
        [&](const LoginError& error) { isOpenTwice |= error.Type == ErrorType::ConcurrentConnection; });
    cloud->AuthClient().LoginForWaitingPlayer();
    for (; !cloud->IsLoggedIn(); co_await engine::NextFrame()) {
        if (isOpenTwice) co_return End(sessionEnd);
        if (!cloud->RequestFactory().HasSocket())
            co_return End("Refused: update the game, or check the invitation key.");
    }
    while (cloud->Worlds().GetFetchWorldsCooldown() > TimeSpan::zero()) co_await engine::NextFrame();
    const auto fetch = cloud->Worlds().WaitForFetchWorlds();
    co_await fetch;
    OnWorldsFetched(fetch.Response());
}

void SignIn::OnWorldsFetched(const RequestResponse<std::vector<WorldData>>& response) {
    if (!response.IsSuccess()) {
        EngineConsole::Error("Error fetching Worlds: " + response.Exception->Message());
        AuthClient& auth = bridge_->CloudService()->AuthClient();
        const auto* const refusal = response.FailureAs<RequestException>();
        if (refusal && refusal->StatusCode() == StatusCodes::Unauthorized) auth.Logout();
        // The session may also have ended while the request was under way.
        return End(auth.LoggedIn() ? cloudFailure : sessionEnd);
    }
    hasWorlds_ = !response.Result.empty();
    if (!hasWorlds_) {
        EngineConsole::Error("No worlds... waiting");
        trainer_.StartSequence(WaitForCloudService(3));
        return;
    }
    EngineConsole::Log(Format("worlds fetched: {0}", response.Result.size()));
    bridge_->JoinWorld(response.Result.front());
    if (stage_ == Stage::Connecting && !bridge_->IsConnected()) trainer_.StartSequence(WatchJoin());
}

/// Ends the attempt if the bridge stops without raising an event. That happens if the world has no address, or if the
/// bridge is stopped before it has connected. A connection or an error ends this routine first.
engine::Routine SignIn::WatchJoin() {
    do co_await engine::NextFrame();
    while (HasConnection());
    End("The world could not be joined. Press Play again.");
}

/// Whether the client is connected or connecting.
bool SignIn::HasConnection() const {
    const ClientCore* const client = bridge_ ? bridge_->Client() : nullptr;
    return client && (client->IsConnected() || client->IsAttemptingToConnect());
}

void SignIn::OnConnected(const Ref<TessaryBridge>& connected) {
    if (connected && !bridge_) UseBridge(*connected);
    Begin(patience);
}

/// Signs in again if the player service has been restarted, because it has no signed-in players then.
void SignIn::OnUpdate() {
    if (stage_ < Stage::Asked || signedInAt_ || !bridge_ || !bridge_->IsConnected()) return;
    // The trainer becomes a new entity, so that late answers of the old service, which may still come, do not reach it.
    const Ref<TessarySync> sync = trainer_.GetObject().Get<TessarySync>();
    sync->SetEnabled(false);
    sync->SetEnabled(true);
    Begin(0);
}

engine::Routine SignIn::ExplainTheWait(double secondsInSilence) {
    co_await engine::Seconds(secondsInSilence);
    for (;;) {
        const std::string text = Format("Waiting for {0}", Awaited());
        // The sign-in panel has its own message, because it would cover an alert.
        if (trainer_.connectButton && trainer_.connectButton->IsActive()) {
            ShowMessage(text);
        } else {
            trainer_.ShowAlert(text, 0.6);
        }
        co_await engine::Seconds(0.5);
    }
}

void SignIn::ShowMessage(const std::string& text) const {
    SetText(ChildAt(trainer_.errorDialog, "Text"), text);
    Show(trainer_.errorDialog, true);
}

std::string_view SignIn::Awaited() const {
    if (IsCreatingAccount()) return "your new account...";
    if (bridge_->IsConnected()) return "the game server...";
    return bridge_->CloudService()->IsLoggedIn() ? "the world. Check the network." : "the cloud. Check the network.";
}

void SignIn::Begin(double secondsInSilence) {
    trainer_.EndSequences();
    stage_ = Stage::Connecting;
    AllowConnecting(false);
    Show(trainer_.errorDialog, false);
    Enable(trainer_.Animal(), false);
    trainer_.inventory.clear();
    trainer_.ShowCounters();
    trainer_.GetEngine().Get<engine::Dialogue>().Reset();
    trainer_.StartSequence(Run());
    explanation_ = trainer_.StartSequence(ExplainTheWait(secondsInSilence));
}

engine::Routine SignIn::Run() {
    if (AddressIn(trainer_.emailInput).size() > mostOctetsInCommand ||
        TextIn(trainer_.passwordInput).size() > mostOctetsInCommand) {
        co_await engine::NextFrame();  // because End must not run within the bridge's event
        co_return End("E-mail or password is too long: 63 letters at most.");
    }
    const auto needsPassword = [this] { return TextIn(trainer_.passwordInput).empty(); };
    // The request of an earlier attempt may be for another address. If not, its answer fills in the password.
    while (needsPassword() && IsCreatingAccount()) co_await engine::NextFrame();
    if (needsPassword()) {
        accountCreation_ = CreateAccount(AddressIn(trainer_.emailInput));
        do co_await engine::NextFrame();
        while (IsCreatingAccount());
        if (const ExceptionRef error = accountCreation_->Error()) co_return End(error->Message());
    }
    trainer_.email = AddressIn(trainer_.emailInput);
    const std::string password = TextIn(trainer_.passwordInput);
    EngineConsole::Log("trying sending command: login: " + trainer_.email);
    // Only an accepted password may replace the stored one, which the player has never seen.
    for (double repeatAt = 0; stage_ != Stage::Playing; co_await engine::NextFrame()) {
        const bool isReplaced = stage_ == Stage::Asked && !signedInAt_;  // OnUpdate signs in to the next service
        if (isReplaced || trainer_.GetEngine().clock.Time() < repeatAt) continue;
        if (TrySendLogin(password)) {
            repeatAt = trainer_.GetEngine().clock.Time() + loginPeriod;
        } else {
            EngineConsole::Log("failed login, trying again... PlayerHandler not ready...");
            co_await engine::Seconds(1);
        }
    }
    StoreSignIn(trainer_.GetEngine(), trainer_.email, password);
    ResetScreen();
}

Task<> SignIn::CreateAccount(std::string newEmail) {
    co_await OwnedBy(trainer_.GetTaskOwner());
    if (!MayCarryPassword(trainer_.accountCreationEndpoint))
        throw Exception("The account service's address is not encrypted.");
    // If the response is lost, the account may exist nevertheless, and the next request must have the same password.
    const std::string password = PasswordForNewAccount(newEmail);
    HttpRequest request{.method = "POST", .target = trainer_.accountCreationEndpoint};
    request.headers.Set("Content-Type", "application/json");
    request.body = TessaryJson::SerializeObject(NewAccount{{newEmail, password}});
    const HttpResponse response = co_await HttpClient::SendAsync(std::move(request), std::chrono::seconds(30));
    const std::string answer = Redact(response.body, password);
    if (response.status / 100 != 2) {
        EngineConsole::Log(Format("Account not created: {0} {1}{2}", response.status, response.error, answer));
        throw Exception(Redact(RefusalIn(response), password));
    }
    EngineConsole::Log("Account created successfully: " + answer);
    StoreSignIn(trainer_.GetEngine(), newEmail, password);
    // Meanwhile the attempt may have ended, and the player may be signing in to another account.
    if (!TextIn(trainer_.passwordInput).empty() || AddressIn(trainer_.emailInput) != newEmail) co_return;
    trainer_.isCreateAccount = false;
    PutTextIn(trainer_.passwordInput, password);
}

bool SignIn::TrySendLogin(const std::string& password) {
    signedInAt_ = FindOne<PlayerHandler>(trainer_.GetEngine());
    if (!signedInAt_ || !signedInAt_->isReady) return false;
    const auto service = signedInAt_->GetObject().Get<TessarySync>();
    // Unordered, because only an unordered command waits for the trainer that it refers to.
    if (!service || HasLeftTheNetwork(*service) ||
        !service->SendCommand<&PlayerHandler::PlayerLogin>(signedInAt_, MessageTarget::AuthorityOnly,
                                                           trainer_.GetObject(), trainer_.email, password))
        return false;
    stage_ = std::max(stage_, Stage::Asked);
    return true;
}

void SignIn::OnAccepted() {
    explanation_.Stop();
    Show(trainer_.errorDialog, false);
    Show(trainer_.manualLoginButton, false);
    trainer_.StartSequence(StartPlay());
}

engine::Routine SignIn::StartPlay() {
    co_await engine::Seconds(2);
    stage_ = Stage::Playing;
    Enable(trainer_.Animal(), true);
    trainer_.AllowInput(true);
    AllowConnecting(true);
    engine::Engine& game = trainer_.GetEngine();
    if (const auto story = FindOne<GvlDialogueSync>(game)) story->TrackQuestVariables();
    trainer_.GetObject().tag = "Player";  // lets places notice the trainer, because the story is stored from now on
    trainer_.StartSequence(trainer_.AlertWhenFree("Lost? Ask the guide.", 10));
    trainer_.onLoginSuccess.Raise();
    if (game.Get<engine::Dialogue>().Holds(R"(Variable["main.progress"] >= 1)"))
        trainer_.onLoginSuccessAndFreeToPlay.Raise();
}

void SignIn::End(const std::string& why) {
    stage_ = Stage::Idle;
    EngineConsole::Log("Login Error: " + why);
    trainer_.EndSequences();
    trainer_.AllowInput(false);
    ShowMessage(why);
    PlaySound(trainer_.GetObject(), "SFX/error");
    AllowConnecting(true);
    Show(trainer_.manualLoginButton, true);
    trainer_.onSignedOut.Raise();
    ReachFirstControl();
    if (HasConnection()) bridge_->Disconnect();
}

}  // namespace tessary::game
