/*
 * Leads the player from the connect button to the start of play, and back to the sign-in screen if
 * that fails. ConnectToWorld waits for the cloud and joins the first world. When the bridge
 * connects, Login starts the SignIn routine, which creates an account if none is stored and asks
 * the player service until it takes the command. The service answers with LoginSuccess or
 * LoginError. The progress is kept in stage_, from Idle through Connecting and Asked to Playing.
 * EndAttempt sets it back, and EndSequences stops the routines of the attempt before another
 * begins.
 */
#include "cloud/cloud_service.h"
#include "cloud/core/request_exception.h"
#include "cloud/services/worlds_service.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/event_system.h"
#include "foundation/log/console.h"
#include "foundation/random.h"
#include "foundation/settings/credential_store.h"
#include "foundation/settings/prefs.h"
#include "game/gvl_serializer.h"
#include "game/screen/effects.h"
#include "game/trainer/dialogue_sync.h"
#include "game/trainer/requests.h"
#include "game/trainer/trainer.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/dialogue/dialogue.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit_extras/queries/tag_query.h"
#include "web/http_client.h"

namespace tessary::game {

using engine::Ref;
using engine::SceneObject;

namespace {

const char* const emailKey = "email";
const char* const passwordKey = "password";  ///< where earlier versions kept it in the clear
const char* const protectedPasswordKey = "protected.password";

// Serialized as an object "message" that holds "email" and "pwd".
struct NewAccount {
    struct Message {
        std::string email, pwd;
        bool operator==(const Message&) const = default;
        void DescribeJson(JsonRecord& json) { json("email", email)("pwd", pwd); }
    } message;
    void DescribeJson(JsonRecord& json) { json("message", message); }
};

// The part of a refusal that is shown to the player. WhyRefused copes with a body that has another
// form.
struct AccountRefusal {
    std::string message;
    void DescribeJson(JsonRecord& json) { json("message", message); }
};

// A missing field counts as an empty one, so the scene may leave it out.
std::string TextIn(const Ref<SceneObject>& input) {
    const Ref<engine::TextField> field = PartOf<engine::TextField>(input);
    return field ? field->text : "";
}

void PutTextIn(const Ref<SceneObject>& input, const std::string& text) {
    if (const Ref<engine::TextField> field = PartOf<engine::TextField>(input)) field->text = text;
}

// Acts on the parent, so that whatever stands beside the field, such as its caption, appears and
// disappears with it.
void ShowGroupOf(const Ref<SceneObject>& input, bool isShown) {
    if (const auto group = input ? input->GetTransform().Parent() : nullptr) Show(group->GetObject(), isShown);
}

/// A device that cannot keep it still lets the player in.
void StoreSignIn(const std::string& email, const std::string& password) {
    try {
        // The password is stored first. If that throws, the old entry is not deleted, and
        // LoadStoredSignIn tries again at the next start.
        CredentialStore::SetString(protectedPasswordKey, password);
        Prefs::SetString(emailKey, email);
        Prefs::DeleteKey(passwordKey);
        Prefs::Save();
    } catch (const Exception& error) {
        EngineConsole::Warning(Format("The sign-in cannot be kept on this device: {0}", error.Message()));
    }
}

/// Encrypted, or on this machine.
bool MayCarryPassword(std::string_view url) {
    constexpr std::string_view local = "http://localhost";
    if (!url.starts_with(local)) return url.starts_with("https://");
    // What stands between the host and the next slash must be nothing or a port. So "" and ":8080"
    // pass, while ".example" fails, because it makes another host of the name, and ":70000" fails,
    // because it does not fit into 16 bits. Without a slash, the difference is huge and substr
    // stops at the end of the text.
    const std::string_view port = url.substr(local.size(), url.find('/', local.size()) - local.size());
    return port.empty() || (port.front() == ':' && ParseInteger<uint16_t>(port.substr(1)));
}

/// What the endpoint has answered, fit for the log and the screen: it may be long, and may repeat the request.
std::string Harmless(std::string text, const std::string& password) {
    // The password must not be empty, because an empty text would be found forever. It is masked
    // before the text is cut to 200 octets, because a cut through it would leave a piece that no
    // longer matches. The cut can also split a letter, so the encoding is repaired last.
    for (size_t at; (at = text.find(password)) != text.npos;) text.replace(at, password.size(), "***");
    return ToValidUtf8(Trim(text).substr(0, 200));
}

// Prefers the service's own words, then falls back on the status. Status 0 means that no response
// came at all. A 409 with a message returns that message, and a 502 with a page of HTML returns
// the sentence with the number.
std::string WhyRefused(const HttpResponse& response) {
    if (response.status == 0) return "The account service does not answer: " + response.error;
    try {
        const auto refusal = TessaryJson::DeserializeObject<AccountRefusal>(response.body);
        if (!refusal.message.empty()) return refusal.message;
    } catch (const JsonException&) {
        // Then the status has to do.
    }
    return Format("The account service has answered {0} {1}.", response.status, HttpReason(response.status));
}

}  // namespace

void MPlayerController::LoadStoredSignIn() {
    // Moves a password that is still under the old key, before the lines below read the new one.
    if (const auto plain = Prefs::GetString(passwordKey)) StoreSignIn(Prefs::GetString(emailKey, ""), *plain);
    const std::string storedEmail = Prefs::GetString(emailKey, "");
    const std::string password = CredentialStore::GetString(protectedPasswordKey).value_or("");
    // One half of a sign-in is useless without the other, so if either is missing, a new account
    // is made.
    isCreateAccount = storedEmail.empty() || password.empty();
    email = isCreateAccount ? "" : storedEmail;
    if (!isCreateAccount) EngineConsole::Log("setting email & pwd: " + email);
    PutTextIn(emailInput, email);
    PutTextIn(passwordInput, isCreateAccount ? "" : password);
    // Comes last, because it shows what email and isCreateAccount now say.
    ResetSignInScreen();
}

/// A known account shows its address, but no field: another address would be sent with this one's password.
void MPlayerController::ResetSignInScreen() const {
    SetText(storedAccountText, email);
    ShowGroupOf(emailInput, isCreateAccount);
    // The password field stays hidden for a new account as well, because CreateAccount chooses the
    // password.
    ShowGroupOf(passwordInput, false);
    for (const ObjectRef& hidden : {manualLoginButton, backButton, errorDialog}) Show(hidden, false);
}

void MPlayerController::OnStart() { ReachFirstControl(); }

void MPlayerController::ReachFirstControl() const { ReachControl(isCreateAccount ? emailInput : connectButton); }

/// So that the player can type at once, or press Enter.
void MPlayerController::ReachControl(const ObjectRef& object) const {
    const Ref<engine::Control> control = PartOf<engine::Control>(object);
    if (const auto events = engine::EventSystem::Current(GetEngine()); events && control) events->Reach(control);
}

/// Back is disabled too, because it would change the inputs that a running attempt still reads.
void MPlayerController::AllowConnecting(bool isAllowed) const {
    for (const ObjectRef& button : {connectButton, backButton})
        if (const Ref<engine::Control> control = PartOf<engine::Control>(button)) control->isInteractable = isAllowed;
}

// Empties both fields, so that the stored password cannot go out with a newly typed address. With
// isCreateAccount false, SignIn uses what is typed and creates no account. Nothing stored is
// changed yet, so CancelManualLogin can bring it back.
void MPlayerController::SetManualLogin() {
    for (const ObjectRef& input : {emailInput, passwordInput}) {
        PutTextIn(input, "");
        ShowGroupOf(input, true);
    }
    isCreateAccount = false;
    Show(backButton, true);
    ReachControl(emailInput);
}

void MPlayerController::CancelManualLogin() {
    LoadStoredSignIn();
    ReachFirstControl();
}

void MPlayerController::ConnectToWorld() {
    if (dryRun) {
        // Without a network no service answers, so its answer is given here. StartPlay then
        // follows as usual.
        LoginSuccess(GvlSerializer::serialize({338, 0, 270}), "TEST", "0x0");
        GetEngine().Get<engine::Dialogue>().Set(std::string(mainProgressVariable), int64_t{9});
        return;
    }
    AllowConnecting(false);
    if (!bridge_) {
        const Ref<TessaryBridge> found = GetEngine().Get<TessaryBridgeStore>().TryGetBridge(GetObject().GetScene());
        if (!found)
            return EngineConsole::Error(
                "Couldn't find a TessaryBridge in your scene. This dialog will not function properly.");
        UseBridge(*found);
    }
    // Stops what an earlier attempt has left waiting, or two routines would both join a world.
    EndSequences();
    stage_ = Stage::Connecting;
    StartSequence(WaitForCloudService(0));
}

// Listens to the bridge for good, so it must run only once. Both callers therefore test bridge_
// first.
void MPlayerController::UseBridge(TessaryBridge& bridge) {
    bridge_ = bridge;
    const auto fail = [this](const std::string& why) {
        // EndAttempt disconnects the bridge, which reports that here again. By then the stage is
        // Idle, so the first reason stays on the screen.
        if (stage_ != Stage::Idle && bridge_ && bridge_->IsReady()) EndAttempt(why);  // not at the end of the game
    };
    Listen(bridge.onConnected, [this](const Ref<TessaryBridge>& connected) { Login(connected); });
    Listen(bridge.onConnectionError, [fail](auto, const ConnectionException& error) {
        EngineConsole::Log("connection error: " + error.Message());
        fail("The world cannot be reached. Check the network, then Play.");
    });
    Listen(bridge.onDisconnected, [fail](auto, ConnectionCloseReason reason) {
        fail(Format("The connection to the world has ended ({0}). Press Play.", reason));
    });
}

// Waits for the cloud's own login and then for the list of worlds. The shared pointer keeps the
// service alive during the waits, even if the bridge lets go of it.
engine::Routine MPlayerController::WaitForCloudService(int32_t waitTime) {
    EngineConsole::Log("waiting for cloud service");
    Enable(Animal(), false);
    if (waitTime > 0) co_await engine::Seconds(waitTime);
    const std::shared_ptr<CloudService> cloud = bridge_ ? bridge_->CloudService() : nullptr;
    if (!cloud) co_return EndAttempt("The cloud cannot be reached.");
    co_await cloud->Worlds().WaitForLogin();
    const auto fetch = cloud->Worlds().WaitForFetchWorlds();
    co_await fetch;
    OnWorldsFetched(fetch.Response());
}

void MPlayerController::OnWorldsFetched(const RequestResponse<std::vector<WorldData>>& response) {
    if (!response.IsSuccess()) {
        const std::string why = "Error fetching Worlds: " + response.Exception->Message();
        EngineConsole::Error(why);
        // The cloud ends a guest's session when the same device opens another.
        const auto* const refusal = dynamic_cast<const RequestException*>(response.Exception.get());
        const bool isThrownOut = refusal && refusal->StatusCode() == 401;
        return EndAttempt(isThrownOut ? "Is the game open twice? Close it and start it again." : why);
    }
    hasWorlds_ = !response.Result.empty();
    // An empty list is no failure: a world may still be starting. The routine starts anew every
    // three seconds until one appears or the attempt ends.
    if (!hasWorlds_) {
        EngineConsole::Error("No worlds... waiting");
        StartSequence(WaitForCloudService(3));
        return;
    }
    EngineConsole::Log(Format("worlds fetched: {0}", response.Result.size()));
    bridge_->JoinWorld(response.Result.front());
    // JoinWorld may already have connected or failed before it returns. Then there is nothing left
    // to watch.
    if (stage_ == Stage::Connecting && !bridge_->IsConnected()) StartSequence(WatchJoin());
}

/// The bridge raises no event for a world without an address, nor when it is stopped before it has connected. A connect
/// or an error ends this routine first.
engine::Routine MPlayerController::WatchJoin() {
    // Waits one frame before the first test, to give the bridge time to begin.
    do co_await engine::NextFrame();
    while (bridge_ && (bridge_->IsConnecting() || bridge_->IsConnected()));
    EndAttempt("The world could not be joined.");
}

// Also serves a bridge that has connected without ConnectToWorld. After a reconnection, the whole
// sign-in runs again.
void MPlayerController::Login(Ref<TessaryBridge> connected) {
    if (connected && !bridge_) UseBridge(*connected);
    BeginSignIn();
}

/// A restarted player service has no signed-in players.
void MPlayerController::OnUpdate() {
    // signedInAt_ becomes empty when the player handler that took the login disappears. Before
    // Asked, the loop in SignIn looks for the handler itself. BeginSignIn sets the stage back to
    // Connecting, so this does not repeat in the next frame.
    if (stage_ < Stage::Asked || signedInAt_ || !bridge_ || !bridge_->IsConnected()) return;
    BeginSignIn();
    // Must follow BeginSignIn, which stops all sequences.
    StartSequence(ExplainTheWait());
}

engine::Routine MPlayerController::ExplainTheWait() {
    while (stage_ != Stage::Playing) {
        GetEngine().Get<engine::Dialogue>().PlaySequence(
            "SetVariable(Alert,Waiting for the game server...); ShowAlert(0.6)");
        // Each alert lasts 0.6 seconds and is renewed after 0.5, so it does not flicker, and it
        // vanishes soon after play has begun.
        co_await engine::Seconds(0.5);
    }
}

// Starts from nothing, because the service sends the inventory and the state of the story again
// after each login. What was left would be counted twice or contradict it.
void MPlayerController::BeginSignIn() {
    EndSequences();
    stage_ = Stage::Connecting;
    AllowConnecting(false);
    Enable(Animal(), false);
    inventory.clear();
    ShowCounters();
    GetEngine().Get<engine::Dialogue>().Reset();
    StartSequence(SignIn());
}

/// Stops what the last sign-in has left running, and takes back what that had begun.
void MPlayerController::EndSequences() {
    // StartPlay turns the tracking on again. Until then, the reset of the story in BeginSignIn
    // must not look like the player's progress.
    if (const auto story = FindOne<GvlDialogueSync>(GetEngine())) story->PauseTracking();
    GetEngine().Get<engine::Dialogue>().EndConversation();
    // Comes before the loop below, because it may start a delayed camera switch, which has to be
    // stopped with the other sequences. It also needs the companion, which is cleared only
    // afterwards.
    ClearBattleUI(false);
    companion = nullptr;
    companionAuthority_.Reset();
    hasLostCompanion_ = false;
    // The list is emptied before the routines are stopped, so it cannot change while the loop runs
    // over it.
    for (engine::RoutineHandle& sequence : std::exchange(sequences_, {})) sequence.Stop();

    // A stopped routine does not reach its own last steps. So a dark screen, a turned camera and a
    // trainer that walks by itself are put right here.
    if (const auto fade = FindOne<ImageFadeOverTime>(GetEngine())) Show(fade->GetObject(), false);
    AimCamera(/*isAtBattle*/ false);
    Enable(GetObject().Get<engine::AIControl>(), false);
    Show(mobileCanvas, false);
}

engine::Routine MPlayerController::SignIn() {
    // The address is measured in lower case, because that is how it is sent, and some letters
    // change their length.
    if (ToLower(TextIn(emailInput)).size() > mostOctetsInCommand ||
        TextIn(passwordInput).size() > mostOctetsInCommand) {
        co_await engine::NextFrame();  // out of the bridge's event
        co_return LoginError("E-mail or password is too long: 63 letters at most.");
    }
    if (isCreateAccount) {
        // The creation is a task and not a sequence, so it goes on when a reconnection restarts
        // this routine. The new routine then waits for the same task, and does not create a second
        // account.
        if (!IsCreatingAccount()) accountCreation_ = CreateAccount(ToLower(TextIn(emailInput)));
        do co_await engine::NextFrame();
        while (IsCreatingAccount());
        if (const ExceptionRef error = accountCreation_->Error()) co_return LoginError(error->Message());
    }
    // Read only now, because CreateAccount has put the new address and password into the fields.
    email = ToLower(TextIn(emailInput));
    const std::string password = TextIn(passwordInput);
    EngineConsole::Log("trying sending command: login: " + email);
    // The player handler may appear later than the connection, so this asks once a second, without
    // limit, until the command is sent.
    while (!TrySendLogin(password)) {
        EngineConsole::Log("failed login, trying again... PlayerHandler not ready...");
        co_await engine::Seconds(1);
    }
    // Only what the service has accepted may replace the stored password, which the player has never seen.
    while (stage_ != Stage::Playing) co_await engine::NextFrame();
    StoreSignIn(email, password);
    // Shows the accepted address, and hides the fields of a manual login.
    ResetSignInScreen();
}

Task<> MPlayerController::CreateAccount(std::string newEmail) {
    co_await OwnedBy(GetTaskOwner());
    if (!MayCarryPassword(accountCreationEndpoint)) throw Exception("The account service's address is not encrypted.");
    const std::string password = NewHyphenatedGuid().substr(0, 10);
    HttpRequest request{.method = "POST", .target = accountCreationEndpoint};
    request.headers.Set("Content-Type", "application/json");
    request.body = TessaryJson::SerializeObject(NewAccount{{newEmail, password}});
    const HttpResponse response = co_await HttpClient::SendAsync(std::move(request), std::chrono::seconds(30));
    // Accepts 200 to 299. A status of 0, for no response, is refused here as well.
    if (response.status / 100 != 2) throw Exception(Harmless(WhyRefused(response), password));

    EngineConsole::Log("Account created successfully: " + Harmless(response.body, password));
    // From here on the account exists, so a further attempt must sign in and not create another.
    // It is stored before the first login, because nobody else on this device knows the password.
    isCreateAccount = false;
    PutTextIn(emailInput, newEmail);
    PutTextIn(passwordInput, password);
    StoreSignIn(newEmail, password);
}

// Returns false if there is no handler yet, if it is not ready, or if the command could not be
// sent. The handler is remembered, so that OnUpdate notices when it is gone.
bool MPlayerController::TrySendLogin(const std::string& password) {
    signedInAt_ = FindOne<PlayerHandler>(GetEngine());
    if (!signedInAt_ || !signedInAt_->isReady) return false;
    if (!TellHolder<&PlayerHandler::PlayerLogin>(signedInAt_, GetObject(), email, password)) return false;
    stage_ = std::max(stage_, Stage::Asked);
    return true;
}

// The answer reaches the remote copies of this trainer on other peers too, but only the player's
// own client may act on it.
void MPlayerController::LoginSuccess(const std::string& posStr, const std::string& username,
                                     const std::string& accountAddress) {
    if (!IsOwn()) return;
    const std::string name = ToValidUtf8(username);
    GetEngine().Get<engine::Dialogue>().Set("PlayerName", name);
    if (const Ref<engine::Camera> camera = engine::Camera::Main(GetEngine())) {
        // Takes the query that the camera already has, so that a second login replaces the tag and
        // does not add another query. The tag holds the name as received, because a repaired one
        // might not match.
        const Ref<TessaryTagQuery> query = camera->GetObject().Get<TessaryTagQuery>();
        (query ? *query : camera->GetObject().Add<TessaryTagQuery>()).tessaryTag = "user:" + username;
    }
    SetText(playerName, name);
    SetText(playerNameFloat, name);
    SetText(playerLevel, "1");
    SetText(playerLevelFloat, "lvl. 1");
    GetObject().layer = GetObject().tag = "Player";
    try {
        // If the place cannot be read, the trainer stays where it is, and the sign-in goes on.
        Place(GvlSerializer::deserializeVector3(posStr));
    } catch (const FormatException&) {
        EngineConsole::Warning("The place to start from cannot be read: " + ToValidUtf8(posStr));
    }
    Enable(Animal(), false);
    address = accountAddress;
    EngineConsole::Log("Address: " + ToValidUtf8(address));
    Show(errorDialog, false);
    Show(manualLoginButton, false);
    StartSequence(StartPlay());
}

engine::Routine MPlayerController::StartPlay() {
    co_await engine::Seconds(2);
    // Releases the routines that wait for this stage: SignIn then stores the password, and
    // ExplainTheWait stops.
    stage_ = Stage::Playing;
    Enable(Animal(), true);
    AllowInput(true);
    AllowConnecting(true);
    if (const auto story = FindOne<GvlDialogueSync>(GetEngine())) story->TrackQuestVariables();
    onLoginSuccess.Raise();
    // Raised in addition to onLoginSuccess, and only for a player whose story has already reached
    // step 1. With 0, the first event comes alone.
    if (GetEngine().Get<engine::Dialogue>().Holds(R"(Variable["main.progress"] >= 1)"))
        onLoginSuccessAndFreeToPlay.Raise();
}

/// A floating line would pass behind the sign-in panel, and too quickly for a message that nobody expects.
engine::Routine MPlayerController::AlertOncePlaying(std::string text) {
    while (stage_ != Stage::Playing) co_await engine::NextFrame();
    engine::Dialogue& story = GetEngine().Get<engine::Dialogue>();
    story.Set("Alert", ToValidUtf8(text));
    story.PlaySequence("ShowAlert(8)");
}

void MPlayerController::LoginError(const std::string& errorStr) {
    if (IsOwn()) EndAttempt(ToValidUtf8(errorStr));
}

// Can be called from a sequence, which EndSequences then stops. Such a caller must therefore do
// nothing more afterwards.
void MPlayerController::EndAttempt(const std::string& why) {
    // Comes first, so that neither OnUpdate nor the bridge's events react to what follows.
    stage_ = Stage::Idle;
    EngineConsole::Log("Login Error: " + why);
    EndSequences();
    AllowInput(false);
    SetText(ChildAt(errorDialog, "Text"), why);
    Show(errorDialog, true);
    PlaySound(GetObject(), "SFX/error");
    AllowConnecting(true);
    // After a failure the player may want to try another account, so only now is the manual login
    // offered.
    Show(manualLoginButton, true);
    onSignedOut.Raise();
    ReachFirstControl();
    // Also breaks off a connection that is still being made, because it would otherwise call Login
    // after the player has been told of the failure.
    if (bridge_ && (bridge_->IsConnected() || bridge_->IsConnecting())) bridge_->Disconnect();
}

}  // namespace tessary::game
