#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/scene_object.h"
#include "engine/stored_event.h"

namespace tessary {
class TessaryBridge;
class TessarySync;
}  // namespace tessary

namespace tessary::engine {
class AnimalController;
class RuntimeSet;
class Slider;
struct TextLabel;
}  // namespace tessary::engine

namespace tessary::game {

class CompanionAuthority;
class FlyingSpheres;
class GrovlinItem;
class SignIn;
class TrainerCamera;

/// One entry of a client's inventory. The other data of the item is in the item database.
struct InventoryItem {
    std::string itemId, itemName;
    int32_t amount = 0;
};

/// Controls the trainer, a player's character. The player's own client has authority over it. There it signs in,
/// receives commands from the player service and the creatures, and displays them. All other peers have a passive
/// remote copy. The scene sets the references, and any of them may be empty. In commands, any object may arrive as
/// none.
class MPlayerController : public engine::Component {
public:
    using ObjectRef = engine::Ref<engine::SceneObject>;
    using LabelRef = engine::Ref<engine::TextLabel>;

    static const engine::ClassInfo& Class();
    MPlayerController();
    ~MPlayerController() override;
    void OnWake() override;
    void OnStart() override;
    void OnUpdate() override;

    engine::Ref<TessarySync> Sync() const;
    /// Ends the conversation and closes bag and chest. Call this before the play buttons are shown again, because both
    /// react to the same keys.
    void CloseScreens() const;
    /// Lets the keys move the trainer, or ignores them.
    void AllowInput(bool isAllowed) const;
    /// Starts a routine that ends with this sign-in at the latest.
    engine::RoutineHandle StartSequence(engine::Routine routine);

    // ---- From the connect control to the start of play: sign_in.h

    void ConnectToWorld();
    /// Lets the player type the address and password of an existing account.
    void SetManualLogin();
    /// Restores the sign-in screen to its state at the start of the game.
    void CancelManualLogin();
    /// Signs in over a bridge that has connected, and again whenever it connects.
    void Login(engine::Ref<TessaryBridge> connected);
    /// Whether the player has signed in and can walk.
    bool IsPlaying() const;

    virtual void LoginSuccess(const std::string& posStr, const std::string& username, const std::string& address);
    virtual void LoginError(const std::string& errorStr);

    bool dryRun = false;  ///< whether to play without a network
    bool debug = true;    ///< whether OnWake logs the shiny materials
    std::string accountCreationEndpoint;
    ObjectRef emailInput, passwordInput;  ///< text fields, each shown and hidden with its parent
    ObjectRef connectButton, manualLoginButton, backButton;
    ObjectRef errorDialog;       ///< its child "Text" shows the reason
    LabelRef storedAccountText;  ///< shows the address that is stored on the device
    LabelRef playerName, playerLevel, playerNameFloat, playerLevelFloat;
    engine::StoredEvent<> onLoginSuccess, onLoginSuccessAndFreeToPlay;
    engine::StoredEvent<> onSignedOut;  ///< raised if a sign-in fails, or if play ends with the connection

    std::string email, address = "0x0";
    bool isCreateAccount = false;
    bool IsCreatingAccount() const;

    // ---- Items: trainer_inventory.cpp

    bool HasItem(const std::string& itemId, double amount) const;
    int32_t ItemCount(std::string_view itemId) const;
    int32_t GetCoins() const;
    /// Picks up the first item within reach.
    void PickItem();
    void PickItem(ObjectRef object);
    void DropItem(const std::string& itemId);
    void RefreshUI();

    virtual void TakeItemSuccess(const std::string& itemId, const std::string& itemName, int32_t amount, bool uiAlert);

    engine::Ref<engine::RuntimeSet> itemsSet;  ///< the items within reach
    ObjectRef takeItemButton;
    LabelRef coinsText, gemsText;
    engine::StoredEvent<> OnLocalCoinPickup;

    std::vector<InventoryItem> inventory;  ///< built only from the commands of the player service

    // ---- The companion, and moving the trainer: trainer_orders.cpp

    void SpawnCompanion();
    void OrderFollowPlayer();
    void OrderAttackNow() { OrderAttackNow(-1); }
    void OrderAttackNow(int32_t attack);  ///< takes the id of a move
    void GiveFood();
    void MP_GiveFood();
    void RequestCompanionAuthority();
    void AbandonCompanionAuthority();
    void MoveTo(ObjectRef place);
    void TransportTo(ObjectRef place);
    void OpenBrowser(const std::string& url);

    virtual void AssignCompanion(ObjectRef creature);
    virtual void CompanionDied(const Vector3& spawnPoint);

    ObjectRef cmMainTarget, mobileCanvas, meatObject;
    std::vector<ObjectRef> panels;  ///< the panels of the bag and the chest

    ObjectRef companion;
    std::vector<ObjectRef> food;  ///< put down for the companion, and perhaps destroyed; only on the game server

    // ---- Battle and experience: trainer_battle_display.cpp

    bool isInBattle() const { return isBattle_; }
    void RefreshGrovlinStats();
    void SendFloatingSpheresToCompanionExpUI(ObjectRef from);
    /// Disables a button for five seconds, and shows the remaining time on its child "Time Slider".
    void ShowTimeSlider(ObjectRef targetObject);
    /// Does the same for the button of an order to attack, unless the order is refused.
    void ShowTimeSliderInBattle(ObjectRef targetObject);

    virtual void SetBattleUI();
    virtual void ClearBattleUI(bool avoidEvents);
    virtual void AddStat(engine::Ref<TessarySync> syncObj, const std::string& statName, float value,
                         ObjectRef localGvl);
    virtual void RemoveStat(engine::Ref<TessarySync> syncObj, const std::string& statName, float value,
                            ObjectRef localGvl);
    virtual void NewDamageEvent(engine::Ref<TessarySync> syncObj, float damage, bool isCritical);
    virtual void UpdateCompanionExp(int32_t exp, bool newLevel);
    virtual void SendFloatingSpheresToCompanionExpUI(engine::Ref<TessarySync> from);
    virtual void SendBattleMoveNotification(const std::string& type, const std::string& gvlName,
                                            const std::string& moveName);
    virtual void Notify(const std::string& text);

    engine::StoredEvent<> OnBattleStart, OnBattleEnd;
    ObjectRef cameraBrain;                                   ///< the object with the camera rig
    engine::Ref<engine::RuntimeSet> statSet, damageableSet;  ///< foes with a health bar; creatures that were hit
    engine::StoredEvent<float> UIHealthEvent, UIMPEvent;     ///< raised with the companion's stats, from 0 to 1
    LabelRef companionLevelText;
    engine::Ref<engine::Slider> expSlider;
    ObjectRef levelUpPanel;
    int32_t companionBaseAttack = 10, companionBaseDefense = 5, companionBaseHealth = 100, companionBaseMana = 100;
    ObjectRef spherePrefab, companionExpUI;
    float sphereTravelTime = 1;
    int32_t poolSize = 20;
    engine::StoredEvent<> OnFloatingSpheresSent, OnFloatingSpheresReceived;

    // ---- Talk and story: trainer_talking.cpp

    void StartConversation();
    void ContinueDialogue();
    void OnStartConversationAnimation(engine::Ref<engine::Transform> actor);
    void OnEndConversationAnimation(engine::Ref<engine::Transform> actor);
    void IncrementMainProgress(const std::string& condition);
    /// Shows an alert when the player has time for it: not during a battle, a defeat, a level-up or another alert.
    /// Shows none if the player talks to somebody first, who may say the same.
    void Announce(const std::string& text);

    virtual void SetQuestVariable(const std::string& key, const std::string& value);

private:
    friend class SignIn;

    bool IsOwn() const;
    engine::Ref<engine::AnimalController> Animal() const;
    void Place(const Vector3& position) const;
    void LogShinyMaterials() const;
    /// Stops the routines of the last sign-in, and undoes what they have left unfinished.
    void EndSequences();

    void WatchItemsNearby();
    engine::Routine OfferIfRefused(ObjectRef object);
    void ShowCounters() const;

    engine::Routine ShowDeath(Vector3 spawnPoint);
    engine::Routine Transport(ObjectRef place);

    void ShowLevelUp(int32_t level);
    engine::Routine ShowLevelUpPanel();
    engine::Routine SendSpheres(ObjectRef from);
    engine::Routine CoolDownInBattle(ObjectRef button);
    void ShowAlert(std::string_view text, double seconds) const;

    engine::Routine UseSelectionSoon();
    /// Waits at least `seconds`, because the level-up panel and the notices of items appear only after the event.
    engine::Routine AlertWhenFree(std::string text, double seconds);

    // The state of one sign-in.
    std::vector<engine::RoutineHandle> sequences_;
    engine::RoutineHandle death_;
    bool isBattle_ = false;
    bool hasLostCompanion_ = false;  ///< whether the next companion comes back after a death

    const std::unique_ptr<SignIn> signIn_;
    const std::unique_ptr<TrainerCamera> camera_;
    const std::unique_ptr<FlyingSpheres> spheres_;
    const std::unique_ptr<CompanionAuthority> authority_;
};

/// The position of a new companion, relative to its trainer's feet.
inline constexpr Vector3 companionOffset{0, 0, -5};

/// Returns feet + offset, or if an obstacle blocks the way there, the last free place before it.
Vector3 FreePlaceNear(const engine::SceneObject& trainer, const Vector3& feet, const Vector3& offset);

}  // namespace tessary::game
