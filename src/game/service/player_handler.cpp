/*
 * Runs the player service on the game server: it loads the records, keeps them in step with the
 * scene and uploads them. OnStart creates the services on the instance with authority, and
 * FetchPlayerInfo loads the records before it starts the repeating refresh, upload and companion
 * check. A command finds its player with Find and changes the record in playerInfo, while replies
 * passed to Send wait until the connection has room. End takes the table for itself, refreshes the
 * records a last time and waits for the final upload.
 */
#include "game/service/player_handler.h"

#include "core/client_core.h"
#include "engine/describe.h"
#include "foundation/log/printable.h"
#include "game/find.h"
#include "game/service/deployment_settings.h"
#include "game/service/identity_service.h"
#include "game/service/snapshot_table.h"
#include "game/service_commands.h"
#include "game/trainer/trainer.h"
#include "packages/animals/animal_controller.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {
namespace {

constexpr double refreshSeconds = 1, uploadSeconds = 10, companionCheckSeconds = 5, retrySeconds = 5;
constexpr float longestWalk = 10;            ///< more than a trainer can walk between two refreshes
constexpr size_t mostWaitingBits = 8 * 640;  ///< half a packet, so that entity updates have room too

}  // namespace

const engine::ClassInfo& PlayerHandler::Class() {
    using Self = PlayerHandler;
    static const engine::ClassInfo info =
        engine::Describe<Self, Component>("PlayerHandler")
            .ExecutionOrder(-1100)  // so that OnQuit can still read the trainers before the bridge removes them
            .Field<&Self::dryRun>("dryRun")
            .Field<&Self::companionTemplate>("companionTemplate")
            .Field<&Self::foodTemplate>("foodTemplate")
            .Field<&Self::gemTemplate>("gemTemplate")
            .Field<&Self::isReady>("isReady")
            .Method<&Self::KillGrovlin>("KillGrovlin", "grovlin")
            .Method<&Self::RelocateCompanion>("RelocateCompanion", "trainer")
            .Method<&Self::PlayerLogin>("PlayerLogin", "trainer", "email", "password")
            .Method<&Self::SpawnCompanion>("SpawnCompanion", "trainer")
            .Method<&Self::PickItem>("PickItem", "playerSync", "itemSync")
            .Method<&Self::DropItem>("DropItem", "playerSync", "itemId")
            .Method<&Self::BuyItem>("BuyItem", "playerSync", "itemId", "itemName", "spentCoins", "amount")
            .Method<&Self::UpdateGrovlinStats>("UpdateGrovlinStats", "gvl")
            .Method<&Self::UpdateQuestVariable>("UpdateQuestVariable", "playerSync", "variable", "value")
            .Method<&Self::AbandonCompanionAuthority>("AbandonCompanionAuthority", "playerSync", "companionSync")
            .Method<&Self::AddGvlExp>("AddGvlExp", "gvlSync", "level", "expYield", "isWild")
            .Method<&Self::DespawnPlayer>("DespawnPlayer", "bridge", "state", "reason");
    return info;
}

std::string PlayerHandler::ConnectedPlayer::ToString() const {
    return ToPrintable(Format("({0}, {1})", email, userName));
}

// Both are defined here because the header only declares IdentityService and SnapshotTable, and a
// std::unique_ptr needs the complete type to delete its object.
PlayerHandler::PlayerHandler() = default;
PlayerHandler::~PlayerHandler() = default;

void PlayerHandler::OnStart() {
    // Remote copies stop here. Their table_ stays null, which UploadPlayerInfo and End test for.
    if (!HasAuthority()) return;
    const Deployment* const deployment = GetEngine().Find<Deployment>();
    if (!deployment) throw InvalidOperationException("The player service has no deployment settings.");
    logsStats_ = deployment->logsStats;
    AwsClient& client = GetEngine().Get<AwsClient>();
    identity_ = std::make_unique<IdentityService>(client, deployment->settings);
    table_ = std::make_unique<SnapshotTable>(client, deployment->settings, playerInfo);

    if (const auto bridge = GetObject().Get<TessarySync>()->TessaryBridge()) {
        Listen(bridge->onDisconnected, [this](auto&&...) { DropAllPlayers(); });
        Listen(bridge->onConnectionError, [this](auto&&...) { DropAllPlayers(); });
    }
    StartRoutine(FetchPlayerInfo());
}

bool PlayerHandler::HasAuthority() const {
    const auto sync = GetObject().Get<TessarySync>();
    return sync && sync->HasStateAuthority();
}

PlayerHandler::Player PlayerHandler::Find(const engine::Ref<TessarySync>& trainer) {
    // A none reference and a trainer who has not signed in both give an empty Player, so callers
    // need only one test.
    const auto found = trainer ? connectedPlayers_.find(trainer->EntityID()) : connectedPlayers_.end();
    if (found == connectedPlayers_.end()) return {};
    return {&found->second, &playerInfo.FindOrAdd(found->second.email)};
}

PlayerHandler::Player PlayerHandler::Find(const engine::Ref<engine::SceneObject>& trainer) {
    return Find(FindAround<TessarySync>(trainer));
}

engine::Routine PlayerHandler::FetchPlayerInfo() {
    // Polls the load once per frame, so the game goes on meanwhile. After a failure it starts a
    // new load 5 seconds later, with no limit on the attempts.
    while (!isReady) {
        const Task<> load = table_->Load();
        while (!load.IsCompleted()) co_await engine::NextFrame();
        if (const ExceptionRef error = load.Error()) {
            EngineConsole::Error("[server] could not load the records: " + AwsException::ForLog(*error));
            co_await engine::Seconds(retrySeconds);
        } else {
            isReady = true;
        }
    }
    loaded_.SetResult();
    StartRoutine(Repeat(refreshSeconds, &PlayerHandler::UpdatePlayerInfo));
    StartRoutine(Repeat(uploadSeconds, &PlayerHandler::UploadPlayerInfo));
    StartRoutine(Repeat(companionCheckSeconds, &PlayerHandler::CheckCompanions));
}

engine::Routine PlayerHandler::Repeat(double seconds, void (PlayerHandler::*work)()) {
    if (!HasAuthority()) co_return;
    for (;;) {
        (this->*work)();
        co_await engine::Seconds(seconds);
    }
}

// The work must not add or remove players, since that could invalidate the iterator of this loop.
// An exception ends the work for one player only: it is logged, and the loop goes on with the
// next.
void PlayerHandler::ForEachPlayer(std::string_view failure, void (PlayerHandler::*work)(ConnectedPlayer&)) {
    for (auto& [entity, player] : connectedPlayers_) {
        try {
            if (!player.email.empty()) (this->*work)(player);
        } catch (...) {
            EngineConsole::Log(Format("[server] {0}: {1} | {2}", failure, player, CurrentException()->ToString()));
        }
    }
}

void PlayerHandler::UpdatePlayerInfo() { ForEachPlayer("error updating", &PlayerHandler::Refresh); }

void PlayerHandler::Refresh(ConnectedPlayer& player) {
    // signInTime is infinite until LoginSuccess has been sent, so the comparison also holds back
    // players who are still being welcomed.
    if (!player.trainer || GetEngine().clock.Time() < player.signInTime) return;
    // Comes before the checks on the position, so that health and mana are stored even while the
    // position must wait. With a sign-in at 20 s and a position in the record, the stats are
    // stored from 20 s on, but a new position only from 21 s on.
    UpdateGrovlinStats(player.companion);
    PlayerRecord& record = playerInfo.FindOrAdd(player.email);
    // The trainer is at its old position until the client has received the stored one and has replicated the move.
    if (record.Position() && GetEngine().clock.Time() < player.signInTime + refreshSeconds) return;
    const Vector3 place = player.trainer->GetTransform().Position();
    // After a defeat, the trainer stays beside the foe for some seconds before it comes back to the stored position.
    if (HasLostCompanion(player) && glm::distance(place, record.Position().value_or(place)) > longestWalk) return;
    // A place in mid-air is not stored, because the player would come back there.
    if (player.trainer->GetObject().Get<engine::AnimalController>()->Grounded()) record.SetPosition(place);
}

void PlayerHandler::UploadPlayerInfo() {
    if (table_ && !dryRun) table_->Upload();
}

/// Sends a reply as soon as the connection has room for it.
void PlayerHandler::Send(ConnectedPlayer& player, Reply reply) {
    player.replies.push_back(std::move(reply));
    SendReplies();
}

/// Sends replies until the connection is busy. All players share it, so those with the fewest replies come first. A
/// long record or a flood of requests then delays only the player who has caused it.
void PlayerHandler::SendReplies() {
    // size() is unsigned, so 0 - 1 wraps to the largest value: players with 3, 0 and 1 replies get
    // the keys 2, the maximum and 0, and the last of them is served.
    const auto order = [](const auto& entry) { return entry.second.replies.size() - 1; };  // the largest if it has none
    for (;;) {
        const auto next = std::ranges::min_element(connectedPlayers_, {}, order);
        if (next == connectedPlayers_.end() || next->second.replies.empty()) return;
        const auto bridge = GetObject().Get<TessarySync>()->TessaryBridge();
        // Tested before each reply, so a single long one may exceed the limit of 5120 bits. The
        // rest stays queued until OnUpdate tries again.
        if (bridge && bridge->Client() && bridge->Client()->WaitingCommandBits() > mostWaitingBits) return;
        // Taken off the queue before it runs, so that a reply that throws is not repeated.
        const Reply send = std::move(next->second.replies.front());
        next->second.replies.pop_front();
        send();
    }
}

void PlayerHandler::UpdateQuestVariable(engine::Ref<TessarySync> playerSync, const std::string& variable,
                                        const std::string& value) {
    if (!HasAuthority()) return;
    const std::string key = ToValidUtf8(variable), text = ToValidUtf8(value);
    EngineConsole::Log(ToPrintable(Format("[server] updating quest var: {0} -> {1}", key, text)));
    const Player player = Find(playerSync);
    if (!player) return;
    const auto store = [&](PlayerRecord& record) { record.SetValue(PlayerRecord::Quests, key, text); };
    if (HasRoom(player, key, "There is no room for your progress: it is not saved.", store)) store(*player.record);
}

/// Whether the record has room for the change. If not, sends the notice to the player.
bool PlayerHandler::HasRoom(const Player& player, std::string_view forWhat, const char* notice,
                            const RecordChange& change) {
    if (playerInfo.HasRoomFor(*player.record, change)) return true;
    EngineConsole::Warning(
        ToPrintable(Format("[server] the record of {0} is full, not storing: {1}", player.entry->email, forWhat)));
    // The reply may run in a later frame. It copies the reference to the trainer but only the
    // pointer to the notice, so pass a string literal.
    Send(*player.entry, [trainer = player.entry->trainer, notice] {
        SendToAuthority<&MPlayerController::Notify>(trainer, std::string(notice));
    });
    return false;
}

/// Removes all players after a disconnect, because their entities have ended without an event, and the ids will be
/// reused.
void PlayerHandler::DropAllPlayers() {
    // Each map is emptied before the work on its contents. request_stop runs stop callbacks at
    // once, and these must not change a map during its loop.
    for (auto& [entity, signIn] : std::exchange(signIns_, {})) signIn.request_stop();
    // The defeat is judged before the companion is destroyed, because one that is gone counts as
    // lost, too.
    for (const auto& [entity, player] : std::exchange(connectedPlayers_, {})) {
        if (HasLostCompanion(player)) StoreDefeat(player);
        engine::Destroy(player.companion);
        engine::Destroy(player.olderCompanion);
    }
}

void PlayerHandler::End() {
    // OnQuit and OnDestroyed both call End. Moving the table out makes the second call return at
    // once.
    const std::unique_ptr<SnapshotTable> table = std::move(table_);
    if (!table || dryRun) return;
    // The refresh must come before StoreDefeat, so that the start position has the last word over
    // the place of the defeat.
    UpdatePlayerInfo();
    for (const auto& [entity, player] : connectedPlayers_)
        if (HasLostCompanion(player)) StoreDefeat(player);
    if (!table->UploadAndWait()) GetEngine().Get<Deployment>().hasLastSnapshotFailed = true;
}

}  // namespace tessary::game
