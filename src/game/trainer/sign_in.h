#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/scene_object.h"

namespace tessary {
class TessaryBridge;
struct WorldData;
template <class T>
struct RequestResponse;
}  // namespace tessary

namespace tessary::game {

class MPlayerController;
class PlayerHandler;

/// Takes the player from the sign-in screen into the game, and again whenever the bridge connects or the player service
/// is replaced by another one. It belongs to the trainer, which has the references to the screen. Its routines are
/// sequences of the trainer, so they end with the sign-in.
class SignIn {
public:
    explicit SignIn(MPlayerController& trainer) : trainer_(trainer) {}
    SignIn(const SignIn&) = delete;

    /// Fills the sign-in screen with the account that the device remembers.
    void LoadStored();
    /// Lets the player type at once, or press Enter.
    void ReachFirstControl() const;
    void ShowPasswordLogin();
    void HidePasswordLogin();

    /// Connects to a world; the rest follows when the bridge has connected.
    void Connect();
    void OnConnected(const engine::Ref<TessaryBridge>& connected);
    void OnUpdate();
    /// The player service has let the trainer in.
    void OnAccepted();
    /// Ends the attempt, or the play, and tells the player why.
    void End(const std::string& why);

    bool IsPlaying() const { return stage_ == Stage::Playing; }
    bool IsCreatingAccount() const { return accountCreation_ && !accountCreation_->IsCompleted(); }
    /// Whether the last list of worlds had any; none without a network.
    bool HasWorlds() const { return hasWorlds_; }

private:
    enum class Stage { Idle, Connecting, Asked, Playing };  ///< Asked: the service has got the sign-in

    void ResetScreen() const;
    void ReachControl(const engine::Ref<engine::SceneObject>& object) const;
    void AllowConnecting(bool isAllowed) const;
    void UseBridge(TessaryBridge& bridge);
    engine::Routine WaitForCloudService(int32_t waitTime);
    void OnWorldsFetched(const RequestResponse<std::vector<WorldData>>& response);
    engine::Routine WatchJoin();
    bool HasConnection() const;
    void Begin(double secondsInSilence);
    /// Shows what the player is waiting for.
    engine::Routine ExplainTheWait(double secondsInSilence);
    std::string_view Awaited() const;
    void ShowMessage(const std::string& text) const;
    engine::Routine Run();
    Task<> CreateAccount(std::string newEmail);
    bool TrySendLogin(const std::string& password);
    engine::Routine StartPlay();

    MPlayerController& trainer_;
    Stage stage_ = Stage::Idle;
    engine::Ref<PlayerHandler> signedInAt_;
    engine::RoutineHandle explanation_;  ///< of the wait
    engine::Ref<TessaryBridge> bridge_;
    bool hasWorlds_ = false;
    std::optional<Task<>> accountCreation_;  ///< outlasts its attempt, for it alone knows the new password
};

}  // namespace tessary::game
