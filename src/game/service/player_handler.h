#pragma once

#include <deque>
#include <limits>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>

#include "engine/scene_object.h"
#include "foundation/net/entity.h"
#include "game/service/player_records.h"

namespace tessary {
class NetworkEntityState;
class TessaryBridge;
class TessarySync;
}  // namespace tessary

namespace tessary::game {

class GrovlinController;
class IdentityService;
class MPlayerController;
class SnapshotTable;

/// The player service, which keeps each player's persistent data. It runs in the game server's scene. Clients have a
/// passive remote copy, to which they address their requests. It needs a Deployment (deployment_settings.h).
class PlayerHandler : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    PlayerHandler();
    ~PlayerHandler() override;

    bool dryRun = false;  ///< if true, no records are uploaded
    engine::Ref<engine::SceneObject> companionTemplate, foodTemplate, gemTemplate;

    bool isReady = false;  ///< whether the records are loaded; synced, as is the enabled state of the component
    PlayerRecords playerInfo;
    size_t ConnectedPlayerCount() const { return connectedPlayers_.size(); }

    // Commands. The replication server ensures that the sender has authority over the first object argument. Any object
    // argument may arrive as none.

    virtual void KillGrovlin(engine::Ref<engine::SceneObject> grovlin);
    virtual void RelocateCompanion(engine::Ref<engine::SceneObject> trainer);
    virtual void PlayerLogin(engine::Ref<engine::SceneObject> trainer, const std::string& email,
                             const std::string& password);
    virtual void SpawnCompanion(engine::Ref<engine::SceneObject> trainer);
    virtual void PickItem(engine::Ref<TessarySync> playerSync, engine::Ref<TessarySync> itemSync);
    virtual void DropItem(engine::Ref<TessarySync> playerSync, const std::string& itemId);
    virtual void BuyItem(engine::Ref<TessarySync> playerSync, const std::string& itemId, const std::string& itemName,
                         int32_t spentCoins, int32_t amount);
    virtual void UpdateGrovlinStats(engine::Ref<engine::SceneObject> gvl);
    virtual void UpdateQuestVariable(engine::Ref<TessarySync> playerSync, const std::string& variable,
                                     const std::string& value);
    virtual void AbandonCompanionAuthority(engine::Ref<TessarySync> playerSync, engine::Ref<TessarySync> companionSync);
    virtual void AddGvlExp(engine::Ref<TessarySync> gvlSync, int32_t level, int32_t expYield, bool isWild);

    /// The scene binds it to the bridge's onNetworkEntityDestroyed.
    void DespawnPlayer(engine::Ref<TessaryBridge> bridge, const NetworkEntityState& state, DestroyReason reason);

    void OnStart() override;
    void OnUpdate() override { SendReplies(); }
    void OnQuit() override { End(); }
    void OnDestroyed() override { End(); }

private:
    using Reply = std::function<void()>;  ///< sends a command to a trainer
    /// A signed-in trainer.
    struct ConnectedPlayer {
        std::string ToString() const;

        engine::Ref<engine::SceneObject> companion;       ///< the newest companion
        engine::Ref<engine::SceneObject> olderCompanion;  ///< the previous one, which is dead unless a client cheats
        std::string email;
        engine::Ref<MPlayerController> trainer;
        engine::Ref<TessarySync> sync;  ///< the trainer's TessarySync
        std::string userName;
        float aside = 0;  ///< metres from the spawn point to the player's own place there
        std::map<std::string, std::string> attributes;
        std::deque<Reply> replies;                                    ///< those that wait for the connection
        double signInTime = std::numeric_limits<double>::infinity();  ///< when LoginSuccess was sent
    };
    /// The entry and the record of a trainer. Either both are set or neither. Valid until the end of a command.
    struct Player {
        explicit operator bool() const { return record; }

        ConnectedPlayer* entry = nullptr;
        PlayerRecord* record = nullptr;
    };
    using RecordChange = std::function<void(PlayerRecord&)>;
    /// An item that a player has dropped.
    struct Drop {
        std::string email;
        engine::Ref<engine::SceneObject> object;
    };

    // player_handler.cpp
    bool HasAuthority() const;
    Player Find(const engine::Ref<TessarySync>& trainer);
    Player Find(const engine::Ref<engine::SceneObject>& trainer);
    engine::Routine FetchPlayerInfo();
    engine::Routine Repeat(double seconds, void (PlayerHandler::*work)());
    void ForEachPlayer(std::string_view failure, void (PlayerHandler::*work)(ConnectedPlayer&));
    void UpdatePlayerInfo();
    void Refresh(ConnectedPlayer& player);
    void UploadPlayerInfo();
    void Send(ConnectedPlayer& player, Reply reply);
    void SendReplies();
    void DropAllPlayers();
    void End();
    bool HasRoom(const Player& player, std::string_view forWhat, const char* notice, const RecordChange& change);

    // player_handler_sign_in.cpp
    Task<> SignIn(ConnectedPlayer player, std::string password, std::stop_token cancellation);
    void Welcome(Entity entity, const ConnectedPlayer& signedIn);
    void FinishWelcome(ConnectedPlayer& player);
    engine::Routine WarnOfOtherWindow(engine::Ref<TessarySync> trainer);

    // player_handler_companions.cpp
    float ChooseAside() const;
    Vector3 StoreDefeat(const ConnectedPlayer& player);
    static bool HasLostCompanion(const ConnectedPlayer& player);
    engine::Ref<engine::SceneObject> MakeCompanion(const Player& player);
    void CheckCompanions();
    void CheckCompanion(ConnectedPlayer& player);
    engine::Routine MakeGrovlinFollowPlayer(engine::Ref<GrovlinController> companion, double delay);

    // player_handler_items.cpp
    void Give(const Player& player, std::string_view itemId, std::string_view itemName, int32_t change,
              bool showsNotice);
    bool HasRoomForItem(const Player& player, std::string_view itemId, int32_t change, int32_t changeOfCoins = 0);
    void AddDrop(const std::string& email, engine::SceneObject& object);

    std::unordered_map<Entity, ConnectedPlayer, EntityHash> connectedPlayers_;
    /// The running sign-ins. Each is cancelled when its trainer is destroyed, because the entity's id may be reused.
    std::unordered_map<Entity, std::stop_source, EntityHash> signIns_;
    std::vector<Drop> drops_;    ///< oldest first
    const TaskSource<> loaded_;  ///< completes when the records are loaded
    bool logsStats_ = false;
    // Null on remote copies.
    std::unique_ptr<IdentityService> identity_;
    std::unique_ptr<SnapshotTable> table_;
};

}  // namespace tessary::game
