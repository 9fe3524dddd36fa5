#include "foundation/log/printable.h"
#include "foundation/numbers.h"
#include "game/creatures/drops.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/items/grovlin_item.h"
#include "game/items/item_database.h"
#include "game/service/player_handler.h"
#include "game/service_commands.h"
#include "game/trainer/trainer.h"

namespace tessary::game {
namespace {

constexpr ptrdiff_t maxDropsOfAccount = 10, maxDropsInWorld = 100;
constexpr size_t maxNameLength = 28;  ///< because clients choose the name, and long replies delay those to others

/// Whether the item's id is valid. An entry with an invalid id would make each later sign-in of the player fail.
bool MayBeStored(const std::string& itemId) {
    if (PlayerRecord::IsItemId(itemId)) return true;
    EngineConsole::Warning(Format("[server] refusing an item with the id \"{0}\"", ToPrintable(itemId)));
    return false;
}

/// Returns a place in the air in front of the trainer, but not behind an obstacle.
Vector3 PlaceOfDrop(const engine::SceneObject& trainer, const Vector3& feet) {
    return FreePlaceNear(trainer, feet, trainer.GetTransform().Forward() * 1.5f) + Vector3(0, 1, 0);
}

}  // namespace

/// Changes the record, and the trainer's inventory with it.
void PlayerHandler::Give(const Player& player, std::string_view itemId, std::string_view itemName, int32_t change,
                         bool showsNotice) {
    Send(*player.entry, [trainer = player.entry->trainer, id = std::string(itemId), name = std::string(itemName),
                         added = player.record->AddItem(itemId, change), showsNotice] {
        SendToAuthority<&MPlayerController::TakeItemSuccess>(trainer, id, name, added, showsNotice);
    });
}

bool PlayerHandler::HasRoomForItem(const Player& player, std::string_view itemId, int32_t change,
                                   int32_t changeOfCoins) {
    const auto trade = [&](PlayerRecord& record) {
        record.AddItem(itemId, change);
        if (changeOfCoins != 0) record.AddItem(coinItemId, changeOfCoins);
    };
    return HasRoom(player, itemId, "There is no room for this.", trade);
}

void PlayerHandler::PickItem(engine::Ref<TessarySync> playerSync, engine::Ref<TessarySync> itemSync) {
    // Only the game server's items count, because a client could create any item for itself.
    if (!HasAuthority() || !itemSync || !itemSync->HasStateAuthority()) return;
    const auto item = itemSync->GetObject().Get<GrovlinItem>();
    if (!item || item->taken || !MayBeStored(item->itemId)) return;
    const Player player = Find(playerSync);
    if (!player || !HasRoomForItem(player, item->itemId, item->amount)) return;
    item->taken = true;
    EngineConsole::Log("[server] taking item: " + item->itemName);
    EngineConsole::Log(
        Format("[server] sending item to player: {0} | {1} | {2}", item->itemId, item->itemName, item->amount));
    Give(player, item->itemId, item->itemName, item->amount, item->uiAlert);
    item->OnPickUp(playerSync);
    item->Destroy();
}

void PlayerHandler::DropItem(engine::Ref<TessarySync> playerSync, const std::string& itemId) {
    const Player player = Find(playerSync);
    if (!player) return;
    const std::optional<Vector3> position = player.record->Position();
    if (!position)
        throw InvalidOperationException(
            Format("{0} has no stored place to drop an item at.", ToPrintable(player.entry->email)));
    const bool isFood = itemId == appleItemId;
    const auto companion = PartOf<GrovlinController>(player.entry->companion);
    if (isFood && (!companion || companion->IsDead())) return;
    const bool isStored = PlayerRecord::IsItemId(itemId) && player.record->HasItem(itemId);
    // A client may send the command again before it knows that its last apple is gone.
    if (isFood && isStored && player.record->AmountOf(itemId) < 1) return;
    if (isStored && !HasRoomForItem(player, itemId, -1)) return;  // a debt of coins is longer than "0"
    const Vector3 place = PlaceOfDrop(playerSync->GetObject(), *position);
    engine::SceneObject& drop = engine::Instantiate(isFood ? foodTemplate : gemTemplate, {place, engine::noRotation});
    if (isFood) {
        engine::Destroy(drop, secondsOfDrop);
        std::erase(player.entry->trainer->food, nullptr);
        player.entry->trainer->food.emplace_back(drop);
    }
    AddDrop(player.entry->email, drop);
    if (isStored) Give(player, itemId, "", -1, false);
    if (isFood) companion->EatFood();
}

/// Adds a drop. If there are then too many for the account or for the world, removes the oldest one.
void PlayerHandler::AddDrop(const std::string& email, engine::SceneObject& object) {
    drops_.push_back({email, object});
    std::erase_if(drops_, [](const Drop& drop) { return !drop.object; });
    const bool hasTooMany = std::ranges::count(drops_, email, &Drop::email) > maxDropsOfAccount;
    if (!hasTooMany && std::ssize(drops_) <= maxDropsInWorld) return;
    const auto oldest = hasTooMany ? std::ranges::find(drops_, email, &Drop::email) : drops_.begin();
    const engine::Ref<engine::SceneObject> removed = oldest->object;
    drops_.erase(oldest);
    removed->SetActive(false);  // because it exists until the end of the frame, and a burst of drops would collide
    engine::Destroy(removed);
}

void PlayerHandler::BuyItem(engine::Ref<TessarySync> playerSync, const std::string& itemId, const std::string& itemName,
                            int32_t spentCoins, int32_t amount) {
    if (!HasAuthority()) return;
    const std::string id = ToValidUtf8(itemId);
    EngineConsole::Log("[server] buying item: " + ToPrintable(id));
    const Player player = Find(playerSync);
    if (!player || !player.record->HasItem(coinItemId)) return;
    const int32_t changeOfCoins = SaturateSubtract(0, spentCoins);
    if (!MayBeStored(id) || !HasRoomForItem(player, id, amount, changeOfCoins)) return;
    Give(player, id, ToValidUtf8(std::string_view(itemName).substr(0, maxNameLength)), amount, amount > 0);
    Give(player, coinItemId, "", changeOfCoins, false);
}

}  // namespace tessary::game
