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

/// One of the players who play on this device side by side, each in a window. They share the data folder, and each has
/// a last account of their own. Get it with engine.Get<LocalPlayer>().
struct LocalPlayer {
    explicit LocalPlayer(engine::Engine&) {}

    size_t index = 0;  ///< 0 for the first player. Set it before the first scene loads.
};

/// Takes the player from the sign-in screen into the game, and again whenever the bridge connects or the player service
/// is replaced by another one. It belongs to the trainer, which has the references to the screen. Its routines are
/// sequences of the trainer, so they end with the sign-in.
class SignIn {
public:
    explicit SignIn(MPlayerController& trainer) : trainer_(trainer) {}
    SignIn(const SignIn&) = delete;

    /// Fills the sign-in screen with the account that is stored on the device.
    void LoadStored();
    /// Gives the first control the focus, so that the player can type or press Enter at once.
    void ReachFirstControl() const;
    void ShowPasswordLogin();
    void HidePasswordLogin();

    /// Connects to a world. OnConnected continues the sign-in.
    void Connect();
    void OnConnected(const engine::Ref<TessaryBridge>& connected);
    void OnUpdate();
    /// Starts to play. Called when the player service has accepted the sign-in.
    void OnAccepted();
    /// Ends the attempt or the play, and shows the player the reason.
    void End(const std::string& why);

    bool IsPlaying() const { return stage_ == Stage::Playing; }
    bool IsCreatingAccount() const { return accountCreation_ && !accountCreation_->IsCompleted(); }
    /// Whether the last list of worlds contained any. False without a network.
    bool HasWorlds() const { return hasWorlds_; }

private:
    enum class Stage { Idle, Connecting, Asked, Playing };  ///< Asked: the sign-in was sent to the player service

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
    engine::RoutineHandle explanation_;  ///< runs ExplainTheWait
    engine::Ref<TessaryBridge> bridge_;
    bool hasWorlds_ = false;
    std::optional<Task<>> accountCreation_;  ///< outlives the attempt, so that its response counts
};

}  // namespace tessary::game
