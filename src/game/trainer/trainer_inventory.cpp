/*
 * Turns objects near the trainer into pick-up requests and keeps the item list that the counters
 * and conditions read. PickItem only asks a service and withdraws the object from itemsSet; the
 * list grows in TakeItemSuccess. Between the two, OfferIfRefused waits, and if the object still
 * exists, it shows coins again and refills the triggers. RefreshUI derives the button from
 * itemsSet and the battle flag, so it has to run after either changes.
 */
#include "engine_extras/looks/renderer.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/log/console.h"
#include "foundation/log/printable.h"
#include "foundation/numbers.h"
#include "game/items/grovlin_item.h"
#include "game/items/item_database.h"
#include "game/screen/notifications.h"
#include "game/trainer/dialogue_sync.h"
#include "game/trainer/requests.h"
#include "game/trainer/trainer.h"
#include "packages/animals/runtime_set.h"
#include "packages/dialogue/dialogue.h"

namespace tessary::game {

using engine::Ref;

namespace {

constexpr float farFromCoins = 3;  // metres, more than the trainer's reach

/// Returns a text such as "-1,280".
std::string WithThousands(int32_t number) {
    std::string text = ToText(number);
    // The comparison gives 1 for a negative number, which steps over the minus sign. Without it,
    // "-280" would become "-,280".
    const size_t firstDigit = number < 0;
    // Works from the right, so an inserted comma never shifts a position still to come. "1234567"
    // gets commas at 4 and then at 1, which gives "1,234,567"; "-1280" gets one at 2 and stops
    // there.
    for (size_t at = text.size(); at > firstDigit + 3;) text.insert(at -= 3, ",");
    return text;
}

bool IsTakenByButton(const Ref<engine::SceneObject>& object) {
    const Ref<GrovlinItem> item = PartOf<GrovlinItem>(object);
    return item && item->itemId != coinItemId;
}

template <class T>
void EnableAll(const engine::SceneObject& object, bool isEnabled) {
    for (const Ref<T>& component : object.GetAll<T>(engine::Where::Children)) component->SetEnabled(isEnabled);
}

// Switches the parts and leaves the object itself active. The collider goes along with the visible
// parts, so hidden coins can't be touched again.
void ShowCoins(const engine::SceneObject& coins, bool isShown) {
    EnableAll<engine::Renderer>(coins, isShown);
    EnableAll<engine::TextLabel>(coins, isShown);
    EnableAll<engine::Collider>(coins, isShown);
}

}  // namespace

// The alert and the refresh of the dialogue run on whichever copy gets this call, but the list and
// the counters change only for the own trainer.
void MPlayerController::TakeItemSuccess(const std::string& itemId, const std::string& itemName, int32_t amount,
                                        bool uiAlert) {
    if (uiAlert) {
        if (const auto notices = FindOne<NotificationManager>(GetEngine()))
            notices->ShowNotification("item", "New item", Format("{0} {1}", amount, itemName), 5);
        PlaySound(GetObject(), "SFX/new-item");
    }
    if (IsOwn()) {
        EngineConsole::Log("item successfully taken: " + ToPrintable(itemId));
        auto entry = std::ranges::find(inventory, itemId, &InventoryItem::itemId);
        // insert returns a valid position even if the vector had to grow, so entry can be used
        // below in both cases. Each id keeps a single entry.
        if (entry == inventory.end()) entry = inventory.insert(entry, {itemId, itemName});
        entry->amount = SaturateAdd(entry->amount, amount);
        ShowCounters();
    }
    // Comes after the change of the list, so that conditions which ask for items see the new
    // amount.
    if (const auto story = FindOne<GvlDialogueSync>(GetEngine())) story->ExecuteConditions();
    GetEngine().Get<engine::Dialogue>().RefreshTracker();
}

void MPlayerController::ShowCounters() const {
    SetText(coinsText, WithThousands(GetCoins()));
    SetText(gemsText, ToText(ItemCount(gemItemId)));
}

bool MPlayerController::HasItem(const std::string& itemId, double amount) const {
    const auto entry = std::ranges::find(inventory, itemId, &InventoryItem::itemId);
    return entry != inventory.end() && amount <= entry->amount;
}

int32_t MPlayerController::ItemCount(std::string_view itemId) const {
    const auto entry = std::ranges::find(inventory, itemId, &InventoryItem::itemId);
    return entry == inventory.end() ? 0 : entry->amount;
}

int32_t MPlayerController::GetCoins() const { return ItemCount(coinItemId); }

void MPlayerController::WatchItemsNearby() {
    if (!itemsSet) return;
    Listen(itemsSet->onAdded, [this](const ObjectRef&) { RefreshUI(); });
    Listen(itemsSet->onEmptied, [this] { RefreshUI(); });
}

void MPlayerController::RefreshUI() {
    EngineConsole::Log("calling refresh UI");
    Show(takeItemButton, !isBattle_ && itemsSet && std::ranges::any_of(itemsSet->All(), IsTakenByButton));
}

// Coins count here too, unlike for the button: the first object with a GrovlinItem is taken.
void MPlayerController::PickItem() {
    if (!itemsSet) return;
    const auto first =
        std::ranges::find_if(itemsSet->All(), [](auto& each) { return bool(PartOf<GrovlinItem>(each)); });
    PickItem(first == itemsSet->All().end() ? nullptr : *first);
}

// Takes the reference by value, because the argument may be an element of itemsSet, and that
// element is removed below.
void MPlayerController::PickItem(ObjectRef object) {
    const Ref<GrovlinItem> item = PartOf<GrovlinItem>(object);
    EngineConsole::Log("trying to pick item: " + (item ? item->ToString() : ""));
    const Ref<TessarySync> sync = Sync();
    if (!sync || !sync->HasInputAuthority() || !item || !item->active || item->taken) return;
    const Ref<TessarySync> itemSync = object->Get<TessarySync>();
    if (itemSync && HasLeftTheNetwork(*itemSync)) return;  // another player has just taken it

    if (item->itemId == coinItemId) {
        OnLocalCoinPickup.Raise();
        ShowCoins(*object, false);
    }
    AskService<&PlayerHandler::PickItem>(GetEngine(), sync, itemSync);
    // The object has to leave the set before RefreshUI, or the button would still be shown for it.
    if (itemsSet) itemsSet->Remove(object);
    RefreshUI();
    StartSequence(OfferIfRefused(object));
}

/// Offers the item again if it still exists after a second. Coins are taken by touching them, so they stay hidden until
/// the trainer has stepped away. Otherwise, they would be refused every second.
engine::Routine MPlayerController::OfferIfRefused(ObjectRef object) {
    // Settled before the first wait, as the object may be gone afterwards.
    const bool isCoins = !IsTakenByButton(object);
    const auto isTouched = [&] {
        return isCoins && object &&
               glm::distance(object->GetTransform().Position(), GetTransform().Position()) < farFromCoins;
    };
    // Items taken by button wait exactly one second. Coins wait on in steps of a second while the
    // trainer is near: at 2 metres the loop goes on, at 3 it ends. It also ends once the object is
    // gone.
    do co_await engine::Seconds(1);
    while (isTouched());
    if (!object) co_return;
    // Coins get their colliders back before the triggers are refilled, so that the refill can find
    // them.
    if (isCoins) ShowCoins(*object, true);
    for (const auto& reach : GetObject().GetAll<engine::RuntimeSetTrigger>(engine::Where::Children)) reach->Refill();
}

void MPlayerController::DropItem(const std::string& itemId) {
    // Only asks for the drop; the entry in the list keeps its amount here.
    if (HasItem(itemId, 1)) AskService<&PlayerHandler::DropItem>(GetEngine(), Sync(), itemId);
}

}  // namespace tessary::game
