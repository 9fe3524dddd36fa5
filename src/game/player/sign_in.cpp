/*
 * Signs a player in where the service has authority. PlayerLogin checks the request and starts
 * SignIn, which waits for an access token and then the account's attributes; Welcome then enters
 * the player and sends his record to the trainer's holder. While this runs, signIns_ keeps an
 * entry for the trainer's entity, which blocks a second attempt and carries the means to cancel;
 * connectedPlayers_ holds those who have been entered.
 */
#include "foundation/log/printable.h"
#include "game/find.h"
#include "game/player/companion_rules.h"
#include "game/player/gvl_serializer.h"
#include "game/player/identity_service.h"
#include "game/player/item_database.h"
#include "game/player/player_handler.h"
#include "game/player/service_commands.h"
#include "game/player/trainer.h"

namespace tessary::game {
namespace {

constexpr int32_t firstCoins = 10;

}  // namespace

void PlayerHandler::PlayerLogin(engine::Ref<engine::SceneObject> trainer, const std::string& email,
                                const std::string& password) {
    // The sync may sit on a descendant or an ancestor of the object received, so the trainer is
    // then taken from the sync's own object.
    const auto sync = FindAround<TessarySync>(trainer);
    if (!HasAuthority() || !identity_ || !sync) return;
    ConnectedPlayer player{
        .email = ToValidUtf8(email), .trainer = sync->GetObject().Get<MPlayerController>(), .sync = sync};
    // Refusing a second sign-in would throw out the player whom the first one is about to let in.
    if (!player.trainer || signIns_.contains(sync->EntityID())) return;
    EngineConsole::Log("[server] starting login: " + ToPrintable(player.email));
    (void)SignIn(std::move(player), password, signIns_[sync->EntityID()].get_token());
}

// The arguments are taken by value, because the caller's references may be gone once the coroutine
// suspends.
Task<> PlayerHandler::SignIn(ConnectedPlayer player, std::string password, std::stop_token cancellation) {
    co_await OwnedBy(GetTaskOwner());
    // Read before the waits, because the sync may be gone afterwards while the key is still needed
    // for the entry's removal.
    const Entity entity = player.sync->EntityID();
    const auto isAwaited = [&] { return !cancellation.stop_requested(); };
    try {
        const std::string accessToken = co_await identity_->DoLogin(player.email, password, cancellation);
        if (isAwaited()) player.attributes = co_await identity_->GetUserAttributes(accessToken, cancellation);
        // The trainer can disappear during the waits, so the reference is tested again.
        if (isAwaited() && player.trainer) {
            const auto userName = player.attributes.find("custom:username");
            if (userName == player.attributes.end()) throw Exception("The account has no user name.");
            player.userName = userName->second;
            player.signInTime = GetEngine().clock.Time();
            Welcome(entity, player);
        }
    } catch (const Exception& error) {
        EngineConsole::Log("[server] login exception: " + AwsException::ForLog(error));
        // An error is logged in any case, but the player hears of it only if the sign-in has not
        // been cancelled.
        if (isAwaited()) TellHolder<&MPlayerController::LoginError>(player.trainer, error.Message());
    }
    // Removed after success and failure alike, so a failed player can try again.
    if (isAwaited()) signIns_.erase(entity);
}

/// Enters the trainer, and tells him all that his record holds.
void PlayerHandler::Welcome(Entity entity, const ConnectedPlayer& player) {
    // Both refusals come before a record is created or anything is sent. A trainer who signs in
    // again after succeeding is stopped by the second.
    if (!playerInfo.HasRoomFor(player.email)) throw Exception("This world has no room for another player.");
    if (!connectedPlayers_.emplace(entity, player).second) throw Exception("This trainer is signed in already.");
    PlayerRecord& record = playerInfo.FindOrAdd(player.email);
    EngineConsole::Log("[server] login done: " + ToPrintable(player.userName));
    const Vector3 start = record.Position().value_or(getPlayerSpawnPoint(record));

    // The test is for an entry, not for an amount. Coins are added before the loop so that they
    // are sent with the other items.
    if (!record.HasItem(coinItemId)) record.AddItem(coinItemId, firstCoins);
    for (const PlayerRecord::Entry& item : record.Entries(PlayerRecord::Items))
        TellHolder<&MPlayerController::TakeItemSuccess>(player.trainer, std::string(item.key), std::string(),
                                                        PlayerRecord::AmountOf(item), false);
    for (const auto& [key, value] : record.Entries(PlayerRecord::Quests)) {
        if (!value) throw FormatException(Format("The quest entry \"{0}\" has no value.", ToPrintable(key)));
        TellHolder<&MPlayerController::SetQuestVariable>(player.trainer, std::string(key), std::string(*value));
    }
    const auto address = player.attributes.find("address");
    // Sent after the items and quests; the commands arrive in order, so the client has those when
    // it learns of its success.
    TellHolder<&MPlayerController::LoginSuccess>(player.trainer, GvlSerializer::serialize(start), player.userName,
                                                 address == player.attributes.end() ? "0x0" : address->second);

    // Both play on with the one record, but neither screen learns what the other spends.
    for (const auto& [otherEntity, other] : connectedPlayers_)
        if (otherEntity != entity && other.email == player.email)
            return void(TellHolder<&MPlayerController::Notify>(
                player.trainer, std::string("This account is open twice: close the other window.")));
}

}  // namespace tessary::game
