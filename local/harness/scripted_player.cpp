/*
 * Plays the game by reading the screen and the world and by sending keys, pointer moves and
 * touches. The story steps are built from Press, WalkTo, TalkTo and Read, and these rest on
 * WaitFor, which runs frames until a condition holds or time runs out. Conditions may act as well
 * as look: walking, attacking and whole fights happen inside the function that WaitFor tests. Time
 * is the engine's unscaled clock, except in WaitForServers, which counts real time. Places on the
 * ground are pairs of world x and z.
 */
#include "local/harness/scripted_player.h"

#include <chrono>

#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/terrain.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/numbers.h"
#include "game/find.h"
#include "game/world/sun_controller.h"
#include "packages/animals/animal_input.h"

namespace tessary::game {
namespace {

/// Returns the corners of the shortest way along the paths on the ground.
std::vector<Vector2> WayAlongPaths(const engine::Terrain& land, const Vector2& from, const Vector2& to) {
    // One point of a path. The search runs backwards from the goal, so next leads towards the goal
    // and stays null at the last corner.
    struct Corner {
        Vector2 place;
        size_t path;
        float left = INFINITY;  ///< metres to the last corner
        const Corner* next = nullptr;
    };
    // This must not grow once the search begins: the next pointers and the neighbour test both
    // depend on the elements staying in place.
    std::vector<Corner> corners;
    for (size_t path = 0; path < land.paths.size(); ++path)
        for (size_t i = 0; i + 1 < land.paths[path].size(); i += 2)
            corners.push_back({{land.paths[path][i], land.paths[path][i + 1]}, path});
    // Needs at least one corner on the land, because the callers dereference the result.
    const auto nearestTo = [&](const Vector2& place) {
        return std::ranges::min_element(corners, {}, [&](auto& it) { return glm::distance(it.place, place); });
    };
    // Neighbours on one path are linked. Separate paths have no common corner in the data, so
    // corners closer than the junction's width also count as linked, and a route can change paths
    // there.
    const auto areLinked = [](const Corner& one, const Corner& other) {
        constexpr float widthOfJunction = 3.5f;
        return (one.path == other.path && std::abs(&one - &other) == 1) ||
               glm::distance(one.place, other.place) < widthOfJunction;
    };
    // Distances spread from here until a full pass changes nothing. For corners at 0, 10 and 20
    // metres on one path and a goal at the last, the first pass gives the middle one 10 and the
    // second gives the first one 20.
    nearestTo(to)->left = 0;
    for (bool hasChanged = true; std::exchange(hasChanged, false);)
        for (Corner& corner : corners)
            for (const Corner& next : corners) {
                const float left = next.left + glm::distance(corner.place, next.place);
                // Only a strict gain counts, which makes the loop end and keeps a corner from
                // following itself. A corner not yet reached is infinitely far and cannot improve
                // another.
                if (left >= corner.left || !areLinked(corner, next)) continue;
                corner.left = left;
                corner.next = &next;
                hasChanged = true;
            }

    std::vector<Vector2> way{from};
    // If no link joins this corner to the goal's, its next is null and the way goes straight from
    // it to the goal.
    for (const Corner* corner = &*nearestTo(from); corner; corner = corner->next) way.push_back(corner->place);
    way.push_back(to);
    // Do not go back to a corner that is behind.
    const auto leadsBack = [&](size_t i) {
        // From 4, with corners at 0 and 10 on a line, the direct 6 metres are less than the longer
        // leg of 10, so the corner at 0 is dropped. Only the two ends of the way are trimmed like
        // this.
        return glm::distance(way[i - 1], way[i + 1]) <
               std::max(glm::distance(way[i - 1], way[i]), glm::distance(way[i], way[i + 1]));
    };
    while (way.size() > 2 && leadsBack(1)) way.erase(way.begin() + 1);
    while (way.size() > 2 && leadsBack(way.size() - 2)) way.erase(way.end() - 2);
    // The start and the goal served only for trimming; the caller walks to the goal itself.
    return {way.begin() + 1, way.end() - 1};
}

}  // namespace

int32_t Bag::AmountOf(std::string_view name) const {
    const auto item = std::ranges::find(items, name, &Item::name);
    return item == items.end() ? 0 : item->amount;
}

// The function must not be empty, since the waits call it directly. The members are initialized in
// the order of their declaration, so runFrame_ takes its copy before hands_ takes the original.
ScriptedPlayer::ScriptedPlayer(engine::Engine& engine, std::function<void()> runFrame)
    : engine_(engine), runFrame_(runFrame), hands_(engine, std::move(runFrame)) {}

void ScriptedPlayer::UseTouch() { engine_.Get<engine::Input>().hasTouch = true; }

void ScriptedPlayer::SignIn(std::string_view address) {
    if (!address.empty()) Fill("Sign In/Email/emailInput", address);
    runFrame_();  // the first frame positions the sun
    onScene("signin");
    Press("Sign In/connectButton");
    WaitForPlay();
}

void ScriptedPlayer::WaitForPlay() {
    // A refusal also ends the wait, so that a failed sign-in reports the dialog's text instead of
    // a timeout.
    WaitForServers("the companion", [&] { return Sees("mobileCanvas") || IsRefused(); });
    if (IsRefused()) throw Exception("The sign-in failed: " + Read("errorDialog/Text"));
}

/// While a sign-in runs, the same dialog shows what it is waiting for.
bool ScriptedPlayer::IsRefused() const {
    return Sees("errorDialog") && At("Sign In/connectButton").Get<engine::Control>()->IsUsable();
}

void ScriptedPlayer::WaitForANewGameServer() {
    // The old session's canvas must vanish first, or WaitForPlay would accept it at once.
    WaitFor("the game server to stop", [&] { return !Sees("mobileCanvas"); });
    WaitForPlay();
    Rest(1);
    onScene("again");
}

void ScriptedPlayer::AskForTheQuest() {
    TalkTo("Guide");
    onScene("guide");
    Press("Dialogue/Response 1");
    Press("Dialogue/Response 1");
    WaitToRead("NotificationManager/QuestNotif/Text_Title", "New Quest");
    Rest(0.5);
    onScene("quest");
}

void ScriptedPlayer::VisitTheGuide() {
    FollowTheRoadTo({427, 465});
    TalkThrough("Guide");
}

void ScriptedPlayer::VisitTheShop() {
    FollowTheRoadTo({447, 471});
    TalkThrough("Shopkeeper", 2);
    // Buys at most three. If the label holds no number, the empty result compares as less than 5
    // and the loop stops.
    for (int apples = 0; apples < 3 && ParseInteger<int32_t>(Read("Trainer/coinsText")) >= 5; ++apples) BuyAnApple();
}

void ScriptedPlayer::BuyAnApple() {
    FollowTheRoadTo({447, 471});
    TalkTo("Shopkeeper");
    onScene("shop");
    Press("Dialogue/Response 1");
    WaitToRead("NotificationManager/ItemNotif/Text_Value", "1 Apple");
    Press("Dialogue/Response 1");
    Rest(0.5);
    onScene("bought");
}

void ScriptedPlayer::HurryToTheNight() {
    SunController& sun = *FindOne<SunController>(engine_);
    const float usualSpeed = std::exchange(sun.speed, 0.25f);
    WaitFor(
        "the lanterns", [&] { return SeesLanterns(); }, 60);
    // The sun keeps its higher speed for these seconds too, and gets its usual one back
    // afterwards.
    Rest(4.5);
    sun.speed = usualSpeed;
}

void ScriptedPlayer::Feed() {
    Press("mobileCanvas/Feed");
    Rest(1);
    onScene("feed");
}

// Each test of the condition is one attempt: order a tackle, then give it a second. It also ends
// when the companion has no health, so the caller must check Health. If a foe is already shown, it
// returns without an order.
void ScriptedPlayer::Attack() {
    WaitFor(
        "a fight",
        [&] {
            if (Sees("Foe") || Health() == 0) return true;
            if (Sees("mobileCanvas")) Press("mobileCanvas/Tackle");
            Rest(1);
            return false;
        },
        60);
}

// One test of the condition is one whole fight. The limit of 180 seconds is compared only between
// fights, so it never cuts one short.
void ScriptedPlayer::WinAFight() {
    WaitFor(
        "the next level",
        [&] {
            FollowTheRoadTo(Meadow);
            Rest(1);
            Attack();
            Rest(3);
            Press("mobileCanvas/Seed Shot");
            // The foe may be gone before the shot is seen, so its absence ends the wait too.
            WaitFor("the shot", [&] { return engine_.scenes.FindByName("Kernel") || !Sees("Foe"); });
            onScene("battle");
            WaitFor("the end of the fight", [&] { return !Sees("Foe"); });
            Rest(2);
            // A fallen companion comes back first; then it is fed a new apple, so that the next
            // round can start.
            if (Health() == 0) {
                WaitForTheCompanionsReturn();
                BuyAnApple();
                Feed();
                Rest(4);
            }
            return Read("Companion/companionLevelText") != "1";
        },
        180);
    onScene("level");
}

void ScriptedPlayer::WaitForTheCompanionsReturn() {
    // The fade has to be seen before its end can be awaited; otherwise the moment before it would
    // look like the moment after.
    WaitFor("the screen to fade", [&] { return Sees("Fade"); });
    WaitFor("the companion's return", [&] { return !Sees("Fade") && Health() > 0; });
}

// Each round takes one action, by priority: avoid the foe's dangerous move, feed below half health
// while apples are left, or else use a move. The loop ends when the foe is no longer shown or the
// companion falls, and the health tells which it was.
bool ScriptedPlayer::Fight(const Foe& foe) {
    const auto seesDanger = [&] {
        return std::ranges::any_of(std::array{"Notif", "Notif2"}, [&](std::string_view banner) {
            const std::string move = Read(Format("BattleNotificationsManager/{0}/Title", banner));
            // A hidden banner reads as empty and must not count as a move.
            return !move.empty() && move == foe.danger;
        });
    };
    Attack();
    for (int apples = foe.apples; Sees("Foe") && Health() > 0; Rest(0.5)) {
        if (seesDanger()) {
            onScene("danger");
            Press("mobileCanvas/Come");
            WaitFor("the end of the danger", [&] { return !seesDanger(); });
            // Does nothing while the foe is still shown; if calling the companion back has ended
            // the fight, this begins one again.
            Attack();
        } else if (Health() < 0.5f && apples > 0) {
            --apples;
            Feed();
            Rest(4);
            Attack();
        } else {
            // Spark is preferred to Seed Shot. The check comes before Press because Press would
            // wait for a button that is not ready, and danger would go unnoticed meanwhile. If
            // neither is ready, the round only rests.
            for (const std::string_view button : {"mobileCanvas/Spark", "mobileCanvas/Seed Shot"})
                if (At(button).Get<engine::Control>()->IsUsable()) {
                    Press(button);
                    break;
                }
        }
    }
    Rest(2);
    return Health() > 0;
}

// Looks for coins before items and takes just one drop, the first within 28 metres of where the
// trainer stood at the start.
std::string ScriptedPlayer::PickUpTheDrop() {
    Rest(4);
    const Vector2 here = PlaceOf("Trainer");
    for (const bool isCoins : {true, false})
        for (const engine::Ref<engine::SceneObject>& drop : engine_.scenes.FindByTag(isCoins ? "Coin" : "Item")) {
            const Vector2 place = PlaceOf(*drop);
            if (glm::distance(place, here) > 28) continue;
            WalkTo(place, 2.5f);
            onScene("drop");
            // The reference turns null once the drop is taken, which can happen during the first
            // approach. Otherwise its place is read again for the second.
            if (drop) WalkTo(PlaceOf(*drop), 0.8f);  // on a slope it slides
            WaitFor("the drop to be taken", [&] {
                // Another item may be in reach, and is taken first.
                if (!isCoins && Sees("mobileCanvas/takeItemButton")) Press("mobileCanvas/takeItemButton");
                return !drop;
            });
            Rest(0.5);
            const std::string item = Read("NotificationManager/ItemNotif/Text_Value");
            // Coins do not use the item's text. An item whose notification is already hidden is
            // reported as "something".
            return isCoins ? "some coins" : item.empty() ? "something" : item;
        }
    return "nothing";
}

void ScriptedPlayer::FetchTheApple() {
    WalkTo({508, 471});
    WalkTo({517.5f, 477.5f}, 1.5f);
    WaitFor("the Take button", [&] { return Sees("mobileCanvas/takeItemButton"); });
    onScene("apple");
    Press("mobileCanvas/takeItemButton");
    WaitToRead("NotificationManager/ItemNotif/Text_Value", "1 Apple");
}

void ScriptedPlayer::TakeAnAppleFromTheTree() {
    const Vector2 tree = PlaceOf("FruitTree");
    FollowTheRoadTo(tree - Vector2(0, 4));
    // Each attempt walks back to the trunk, slides and waits two seconds for an apple within
    // reach.
    WaitFor(
        "an apple to fall",
        [&] {
            WalkTo(tree, 1);
            HasFinger() ? Press("mobileCanvas/Stick/Slide") : hands_.Press(engine::Key::Space);
            Rest(2);
            return Sees("mobileCanvas/takeItemButton");
        },
        90);
    onScene("tree");
    Press("mobileCanvas/takeItemButton");
    WaitToRead("NotificationManager/ItemNotif/Text_Value", "1 Apple");
}

bool ScriptedPlayer::OpenTheChest() {
    FollowTheRoadTo({456, 468});
    WalkTo(PlaceOf("Chest"), 2.5f);
    Press("mobileCanvas/Open");
    onScene("chest");
    // An empty chest shows no overlay. This is decided right after the press, without a wait.
    if (!Sees("ChestController/NewItemOverlay")) return false;
    Press("ChestController/NewItemOverlay/Claim");
    WaitToRead("NotificationManager/ItemNotif/Text_Value", "1 Apple");
    return true;
}

Bag ScriptedPlayer::LookIntoTheBag() {
    const std::string details = "InventoryManager/Panel/Details/";
    const auto slot = [](size_t i) { return Format("InventoryManager/Panel/Items/Grid/Slot {0}", i); };
    Press("mobileCanvas/Bag");
    onScene("bag");
    Bag bag;
    // The number of items read so far is also the number of the next slot, from 0 up to the first
    // hidden one. Pressing a slot fills the details panel, from which its name and amount are
    // read.
    while (Sees(slot(bag.items.size()))) {
        Press(slot(bag.items.size()));
        // An amount that is not a number becomes 0.
        bag.items.push_back(
            {Read(details + "Text"), ParseInteger<int32_t>(Read(details + "Item/BottomText")).value_or(0)});
    }
    Press("InventoryManager/Panel/Close");
    return bag;
}

// A path that does not exist throws, so a misspelled one is not mistaken for a hidden element in
// Sees or Read.
engine::SceneObject& ScriptedPlayer::At(std::string_view path) const {
    if (const auto found = ChildAt(engine_.scenes.FindByName("Canvas"), path)) return *found;
    throw Exception(Format("The screen has no \"{0}\".", path));
}

bool ScriptedPlayer::Sees(std::string_view path) const { return At(path).IsActive(); }

std::string ScriptedPlayer::Read(std::string_view path) const {
    return Sees(path) ? At(path).Get<engine::TextLabel>()->text : "";
}

// The plate on the screen is also named "Trainer", but the search finds the trainer first.
Vector2 ScriptedPlayer::PlaceOf(std::string_view name) const { return PlaceOf(*engine_.scenes.FindByName(name)); }

Vector2 ScriptedPlayer::PlaceOf(const engine::SceneObject& object) {
    const Vector3 place = object.GetTransform().Position();
    // The height is dropped, so distances are measured on the map and the second coordinate is the
    // world's z.
    return {place.x, place.z};
}

float ScriptedPlayer::Health() const { return At("Companion/Health").Get<engine::Slider>()->Value(); }

bool ScriptedPlayer::SeesAHit() const { return bool(engine_.scenes.FindByName("Damage")); }

bool ScriptedPlayer::SeesLanterns() const {
    return ChildAt(engine_.scenes.FindByName("Land"), "Nightlights")->IsActive();
}

bool ScriptedPlayer::SeesAMarkOver(std::string_view name) const {
    const auto mark = ChildAt(engine_.scenes.FindByName(name), "mark");
    return mark && mark->IsActive();
}

void ScriptedPlayer::Press(std::string_view path) {
    const engine::Ref<engine::Control> control = At(path).Get<engine::Control>();
    // Buttons can be disabled or not yet shown when a step reaches them, so each press first
    // allows the usual 20 seconds.
    WaitFor(path, [&] { return control->IsUsable(); });
    if (control->key == engine::Key::None || HasFinger())
        hands_.Click(At(path));
    else
        hands_.Press(control->key);
}

void ScriptedPlayer::Fill(std::string_view path, std::string_view text) {
    Press(path);
    hands_.Type(text);
}

void ScriptedPlayer::TalkTo(std::string_view name) {
    WalkTo(PlaceOf(name), 2.5f);
    Press("mobileCanvas/Talk");
    // Checks that the intended person answers, and not another one in reach.
    WaitToRead("Dialogue/Speech/Speaker", name);
    Rest(1.6);
}

void ScriptedPlayer::TalkThrough(std::string_view name, int answer) {
    TalkTo(name);
    // With answer 2 this presses Response 2 once, and then Response 1 each second while the
    // dialogue is open.
    for (Press(Format("Dialogue/Response {0}", answer)); Sees("Dialogue"); Rest(1)) Press("Dialogue/Response 1");
}

void ScriptedPlayer::FollowTheRoadTo(const Vector2& goal) {
    for (const Vector2& point : WayAlongPaths(*FindOne<engine::Terrain>(engine_), PlaceOf("Trainer"), goal))
        WalkTo(point);
    // Only the stop is shifted, not the route: with aside at 2, the goal (427, 465) becomes (427,
    // 467).
    WalkTo(goal + Vector2(0, aside));
}

void ScriptedPlayer::LookAt(std::string_view name) {
    WaitFor(name, [&] { return bool(engine_.scenes.FindByName(name)); });
    LookTowards(PlaceOf(name));
}

void ScriptedPlayer::LookTowards(const Vector2& place) {
    engine::Input& input = engine_.Get<engine::Input>();
    const Vector2 way = place - PlaceOf("Trainer");
    const Vector3 ahead = engine::Camera::Main(engine_)->GetTransform().Forward();
    // Both headings are measured from the z axis, and their difference can exceed half a turn. The
    // remainder below shortens it: 270 degrees become -90, so the drag goes 360 pixels to the
    // right instead of 1080 to the left.
    const float turn = glm::degrees(std::atan2(way.x, way.y) - std::atan2(ahead.x, ahead.z));
    constexpr float pixelsPerDegree = 4;
    const Vector2 middle = Vector2(input.windowSize) / 2.0f;
    // The button is reported without a frame of its own, so the drag begins in the frame that puts
    // the pointer in the middle. The release reaches the game with the first frame of the rest.
    input.mouse.Report(1, true);
    hands_.PointAt(middle);
    hands_.PointAt(middle - Vector2(std::remainder(turn, 360.0f) * pixelsPerDegree, 0));
    input.mouse.Report(1, false);
    Rest(1);
}

void ScriptedPlayer::WalkTo(const Vector2& goal, float gap) {
    const engine::ScreenBox stick =
        engine_.Get<engine::Screen>().BoxOf(*At("mobileCanvas/Stick").Get<engine::Rectangle>());
    if (HasFinger()) {
        // A touch has to begin on the stick; the finger then stays down for the whole walk while
        // Steer moves it.
        hands_.PointAt(stick.middle);
        hands_.Hold(true);
    }
    const auto walking = engine_.scenes.FindByName("Trainer")->Get<engine::AnimalInput>();
    // The shortest distance to the goal so far. Only a gain of more than 0.1 metres counts as
    // progress and renews movedAt.
    float least = INFINITY;
    double movedAt = Now();
    WaitFor(Format("the trainer to reach {0}", goal), [&] {
        Vector2 way = goal - PlaceOf("Trainer");
        const bool hasArrived = glm::length(way) < gap;
        // After a second without progress the trainer walks sideways; after two, forgetting the
        // record renews movedAt, so it heads for the goal again. Stuck at second 10, it sidesteps
        // from 11 to 12 and then tries the direct way.
        if (Now() > movedAt + 2) least = INFINITY;
        if (glm::length(way) < least - 0.1f) {
            least = glm::length(way);
            movedAt = Now();
        }
        if (Now() > movedAt + 1) way = {way.y, -way.x};  // around whatever is in the way
        const Vector3 right = walking->Right();
        // Turns the direction on the map into one relative to the view, since keys and stick steer
        // by that. If right is (1, 0, 0), a way of (0, -1) becomes (0, 1), which is straight
        // ahead.
        const Vector2 seen(way.x * right.x + way.y * right.z, way.x * right.z - way.y * right.x);
        // On arrival the zero axis releases the keys or centres the stick, and nothing of zero
        // length is normalized.
        Steer(hasArrived ? Vector2(0) : glm::normalize(seen), stick);
        return hasArrived;
    });
    if (HasFinger()) hands_.Hold(false);
}

void ScriptedPlayer::Rest(double seconds) {
    for (const double end = Now() + seconds; Now() < end;) runFrame_();
}

// The condition is tested before the first frame, so one that already holds costs no time, and
// once more after the last frame before the timeout is thrown.
void ScriptedPlayer::WaitFor(std::string_view what, const std::function<bool()>& hasCome, double seconds) {
    for (const double end = Now() + seconds; !hasCome(); runFrame_())
        if (Now() > end)
            throw TimeoutException(
                Format("Timed out waiting for {0}; the trainer is at {1}.", what, PlaceOf("Trainer")));
}

void ScriptedPlayer::WaitForServers(std::string_view what, const std::function<bool()>& hasCome) {
    for (const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1); !hasCome(); runFrame_())
        if (std::chrono::steady_clock::now() > end) throw TimeoutException(Format("Timed out waiting for {0}.", what));
}

void ScriptedPlayer::WaitToRead(std::string_view path, std::string_view text) {
    WaitFor(Format("\"{0}\" at {1}", text, path), [&] { return Read(path) == text; });
}

double ScriptedPlayer::Now() const { return engine_.clock.UnscaledTime(); }

bool ScriptedPlayer::HasFinger() const { return engine_.Get<engine::Input>().hasTouch; }

// Only reports input; the frame that WaitFor runs next delivers it. With touch, an axis of (1, 0)
// puts the finger on the stick's right edge.
void ScriptedPlayer::Steer(const Vector2& axis, const engine::ScreenBox& stick) const {
    engine::Input& input = engine_.Get<engine::Input>();
    if (HasFinger()) return input.ReportPointer(stick.middle + axis * stick.size / 2.0f);
    constexpr float eighth = 0.38f;  // sin(22.5 degrees): picks the nearest of the eight directions
    // Each key is reported on every call, pressed or not, so a change of direction releases the
    // old ones. An axis of (0.6, 0.8) holds D and W, while (0.2, 0.98) holds W alone.
    input.keys.Report(engine::Key::D, axis.x > eighth);
    input.keys.Report(engine::Key::A, axis.x < -eighth);
    input.keys.Report(engine::Key::W, axis.y > eighth);
    input.keys.Report(engine::Key::S, axis.y < -eighth);
}

}  // namespace tessary::game
