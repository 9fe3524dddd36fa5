/*
 * Takes a player from the sign-in request of a client to the start of the game. PlayerLogin
 * filters the requests and starts SignIn, a coroutine that waits for the identity service and for
 * the stored records. Welcome then enters the trainer in connectedPlayers_ and hands its items and
 * quests to Send, followed by FinishWelcome, which tells the client where to start. Meanwhile
 * signIns_ holds a stop source for the trainer's entity, and a stop makes the remaining steps
 * leave the player alone.
 */
#include "foundation/log/printable.h"
#include "game/find.h"
#include "game/gvl_serializer.h"
#include "game/items/item_database.h"
#include "game/service/companion_rules.h"
#include "game/service/identity_service.h"
#include "game/service/player_handler.h"
#include "game/service_commands.h"
#include "game/trainer/trainer.h"

namespace tessary::game {
namespace {

constexpr int32_t firstCoins = 10;

}  // namespace

void PlayerHandler::PlayerLogin(engine::Ref<engine::SceneObject> trainer, const std::string& email,
                                const std::string& password) {
    const auto sync = FindAround<TessarySync>(trainer);
    if (!HasAuthority() || !identity_ || !sync) return;
    ConnectedPlayer player{
        .email = ToValidUtf8(email), .trainer = sync->GetObject().Get<MPlayerController>(), .sync = sync};
    // Ignore a second sign-in. An error would disconnect the player, whom the first one has accepted or is about to.
    const auto connected = connectedPlayers_.find(sync->EntityID());
    // A trainer that is signed in under another e-mail address passes this test, and Welcome
    // refuses it later with an error.
    const bool isRepeated = connected != connectedPlayers_.end() && connected->second.email == player.email;
    if (!player.trainer || isRepeated || signIns_.contains(sync->EntityID())) return;
    // Asking for the token below creates the entry in signIns_, which blocks further requests of
    // this trainer until SignIn erases it.
    EngineConsole::Log("[server] starting login: " + ToPrintable(player.email));
    (void)SignIn(std::move(player), password, signIns_[sync->EntityID()].get_token());
}

Task<> PlayerHandler::SignIn(ConnectedPlayer player, std::string password, std::stop_token cancellation) {
    co_await OwnedBy(GetTaskOwner());
    const Entity entity = player.sync->EntityID();
    // Tested again after the waits, since a stop can be requested during each of them. A stopped
    // sign-in reports no error and leaves signIns_ as it is.
    const auto isAwaited = [&] { return !cancellation.stop_requested(); };
    try {
        const std::string accessToken = co_await identity_->DoLogin(player.email, password, cancellation);
        if (isAwaited()) player.attributes = co_await identity_->GetUserAttributes(accessToken, cancellation);
        co_await loaded_.GetTask();  // because loading replaces all records
        if (isAwaited() && player.trainer) {
            const auto userName = player.attributes.find("custom:username");
            if (userName == player.attributes.end()) throw Exception("The account has no user name.");
            player.userName = userName->second;
            player.aside = ChooseAside();
            Welcome(entity, player);
        }
    } catch (const Exception& error) {
        EngineConsole::Log(
            Format("[server] login exception: {0}: {1}", ToPrintable(player.email), AwsException::ForLog(error)));
        if (isAwaited()) SendToAuthority<&MPlayerController::LoginError>(player.trainer, error.Message());
    }
    // Reached after a failure too, so that the player can try again.
    if (isAwaited()) signIns_.erase(entity);
}

/// Registers the trainer as signed in, and begins to send it the record.
void PlayerHandler::Welcome(Entity entity, const ConnectedPlayer& signedIn) {
    // Both tests precede the first change, so a refusal here leaves neither a connection nor a new
    // record behind. An account that has a record passes the second one even in a full world.
    if (connectedPlayers_.contains(entity)) throw Exception("This trainer is signed in already.");
    if (!playerInfo.HasRoomFor(signedIn.email)) throw Exception("This world has no room for another player.");
    ConnectedPlayer& player = connectedPlayers_[entity] = signedIn;
    PlayerRecord& record = playerInfo.FindOrAdd(player.email);
    EngineConsole::Log("[server] login done: " + ToPrintable(player.userName));

    // Tests for the entry, not the amount: a player who has spent everything keeps an entry with 0
    // and gets no second gift.
    if (!record.HasItem(coinItemId)) record.AddItem(coinItemId, firstCoins);
    for (const PlayerRecord::Entry& item : record.Entries(PlayerRecord::Items))
        Send(player, [trainer = player.trainer, id = std::string(item.key), amount = PlayerRecord::AmountOf(item)] {
            SendToAuthority<&MPlayerController::TakeItemSuccess>(trainer, id, std::string(), amount, false);
        });
    for (const PlayerRecord::Entry& quest : record.Entries(PlayerRecord::Quests)) {
        if (!quest.value)
            throw FormatException(Format("The quest entry \"{0}\" has no value.", ToPrintable(quest.key)));
        Send(player, [trainer = player.trainer, key = std::string(quest.key), value = std::string(*quest.value)] {
            SendToAuthority<&MPlayerController::SetQuestVariable>(trainer, key, value);
        });
    }
    // Refers to the entry in connectedPlayers_, because signedIn belongs to the coroutine and ends
    // with it.
    Send(player, [this, &player] { FinishWelcome(player); });
}

void PlayerHandler::FinishWelcome(ConnectedPlayer& player) {
    const PlayerRecord& record = playerInfo.FindOrAdd(player.email);
    // Without a stored position, the player starts at the spawn point, moved along z by the offset
    // that SignIn chose.
    const Vector3 start = record.Position().value_or(getPlayerSpawnPoint(record) + Vector3(0, 0, player.aside));
    player.signInTime = GetEngine().clock.Time();
    const auto address = player.attributes.find("address");
    SendToAuthority<&MPlayerController::LoginSuccess>(player.trainer, GvlSerializer::serialize(start), player.userName,
                                                      address == player.attributes.end() ? "0x0" : address->second);
    StartRoutine(WarnOfOtherWindow(player.sync));
}

/// Warns a player who is signed in twice. Both games use the same record, but neither displays what the other spends.
/// After a crash, the old trainer remains until its connection times out, so this waits before it looks for one.
engine::Routine PlayerHandler::WarnOfOtherWindow(engine::Ref<TessarySync> trainer) {
    co_await engine::Seconds(7);
    const Player player = Find(trainer);
    if (!player) co_return;
    // The strict comparison leaves out the player itself and warns the later window only. With
    // sign-ins at 100 and 130, the check at 107 finds nobody older, and the one at 137 finds the
    // first.
    const auto isOlder = [&](const auto& entry) {
        return entry.second.email == player.entry->email && entry.second.signInTime < player.entry->signInTime;
    };
    if (std::ranges::any_of(connectedPlayers_, isOlder))
        SendToAuthority<&MPlayerController::Notify>(player.entry->trainer,
                                                    std::string("This account is open twice: close the other window."));
}

}  // namespace tessary::game
