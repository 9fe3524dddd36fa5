/*
 * Plays the game through its screen: it walks, presses controls and reads labels. Longer errands
 * are built from WalkTo, Press and WaitToRead, which rest on WaitFor, a loop that runs frames
 * until a condition holds and throws when its time is up. Whether the input has touch decides if a
 * finger or the mouse and keyboard do the work. Elements are named by their path below "Canvas",
 * and onScene announces moments worth observing.
 */
#include "local/harness/visitor.h"

#include <chrono>

#include "engine_extras/looks/camera.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/text_label.h"
#include "game/find.h"
#include "game/world/sun_controller.h"
#include "packages/animals/animal_input.h"

namespace tessary::game {

Visitor::Visitor(engine::Engine& engine, std::function<void()> runFrame)
    : engine_(engine), runFrame_(runFrame), hands_(engine, std::move(runFrame)) {}

void Visitor::UseTouch() { engine_.Get<engine::Input>().hasTouch = true; }

void Visitor::SignIn(std::string_view address) {
    // An empty address leaves the field as it is.
    if (!address.empty()) Fill("Sign In/Email/emailInput", address);
    runFrame_();  // the first frame positions the sun
    onScene("signin");
    Press("Sign In/connectButton");
    WaitForPlay();
}

void Visitor::WaitForPlay() {
    // A refusal ends the wait too, so a failed sign-in is reported with its own text and not as a
    // timeout.
    WaitForServers("the companion", [&] { return Sees("mobileCanvas") || IsRefused(); });
    if (IsRefused()) throw Exception("The sign-in failed: " + Read("errorDialog/Text"));
}

/// While a sign-in runs, the same dialog shows what it is waiting for.
bool Visitor::IsRefused() const {
    // The button is usable again once the attempt has ended, so a dialog at that moment is an
    // error and not progress.
    return Sees("errorDialog") && At("Sign In/connectButton").Get<engine::Control>()->IsUsable();
}

void Visitor::WaitForANewGameServer() {
    // Without this wait, WaitForPlay would return at once, because the screen of the old server is
    // still visible.
    WaitFor("the game server to stop", [&] { return !Sees("mobileCanvas"); });
    WaitForPlay();
    Rest(1);
    onScene("again");
}

void Visitor::AskForTheQuest() {
    TalkTo("Guide");
    onScene("guide");
    Press("Dialogue/Response 1");
    Press("Dialogue/Response 1");
    WaitToRead("NotificationManager/QuestNotif/Text_Title", "New Quest");
    Rest(0.5);
    onScene("quest");
}

void Visitor::HearThePraise() {
    WaitFor("the guide's mark", [&] { return SeesAMarkOver("Guide"); });
    TalkTo("Guide");
    Press("Dialogue/Response 1");
    Press("Dialogue/Response 1");
    // Otherwise a later wait for the next mark would be satisfied by this one.
    WaitFor("the guide's mark to go", [&] { return !SeesAMarkOver("Guide"); });
}

void Visitor::BuyAnApple() {
    FollowTheRoadTo({447, 471});
    TalkTo("Shopkeeper");
    onScene("shop");
    Press("Dialogue/Response 1");
    WaitToRead("NotificationManager/ItemNotif/Text_Value", "1 Apple");
    Press("Dialogue/Response 1");
    Rest(0.5);
    onScene("bought");
}

void Visitor::HurryToTheNight() {
    SunController& sun = *FindOne<SunController>(engine_);
    const float usualSpeed = std::exchange(sun.speed, 0.25f);
    WaitFor(
        "the lanterns", [&] { return SeesLanterns(); }, 60);
    // The sun still moves at the raised speed here, so the night goes on beyond the moment when
    // the lanterns light.
    Rest(4.5);
    sun.speed = usualSpeed;
}

void Visitor::Feed() {
    Press("mobileCanvas/Feed");
    Rest(1);
    onScene("feed");
}

void Visitor::Attack() {
    WaitFor(
        "a fight",
        [&] {
            // The condition also acts: each round without a foe uses Tackle, rests and tries
            // again. Nothing is pressed while the play screen is hidden.
            if (Sees("Foe")) return true;
            if (Sees("mobileCanvas")) Press("mobileCanvas/Tackle");
            Rest(1);
            return false;
        },
        60);
}

void Visitor::WinAFight() {
    WaitFor(
        "the next level",
        [&] {
            // Each round is a whole fight, and rounds repeat until the level is no longer "1". The
            // limit is checked between rounds, so one that began in time is played to its end.
            FollowTheRoadTo(Meadow);
            Rest(1);
            Attack();
            Rest(3);
            Press("mobileCanvas/Seed Shot");
            // The foe may be gone before the shot is seen, so that ends the wait as well.
            WaitFor("the shot", [&] { return engine_.scenes.FindByName("Kernel") || !Sees("Foe"); });
            onScene("battle");
            WaitFor("the end of the fight", [&] { return !Sees("Foe"); });
            Rest(2);
            // After a defeat the companion is fed before the next round, which takes the coins for
            // an apple.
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

void Visitor::WaitForTheCompanionsReturn() {
    // Call this only after a defeat, because it first waits for the fade and times out if none
    // comes.
    WaitFor("the screen to fade", [&] { return Sees("Fade"); });
    WaitFor("the companion's return", [&] { return !Sees("Fade") && Health() > 0; });
}

std::string Visitor::PickUpTheDrop() {
    Rest(4);
    for (const bool isCoins : {true, false})
        for (const engine::Ref<engine::SceneObject>& drop : engine_.scenes.FindByTag(isCoins ? "Coin" : "Item")) {
            const Vector2 place = PlaceOf(*drop);
            // Ignores drops far from the meadow, which do not come from a fight there.
            if (glm::distance(place, Meadow) > 20) continue;
            WalkTo(place, 2.5f);
            onScene("drop");
            WalkTo(place, 0.8f);
            // `drop` turns false when the object is gone. Coins are taken by walking up to them,
            // while an item needs the button, unless it has vanished on the way.
            if (!isCoins && drop) Press("mobileCanvas/takeItemButton");
            WaitFor("the drop to be taken", [&] { return !drop; });
            // Returns after the first drop, so the list is not used again once an object in it has
            // gone.
            return isCoins ? "some coins" : "an apple";
        }
    return "nothing";
}

void Visitor::FetchTheApple() {
    WalkTo({508, 471});
    WalkTo({517.5f, 477.5f}, 1.5f);
    // Press would wait as well, but the scene below should show the button.
    WaitFor("the Take button", [&] { return Sees("mobileCanvas/takeItemButton"); });
    onScene("apple");
    Press("mobileCanvas/takeItemButton");
    WaitToRead("NotificationManager/ItemNotif/Text_Value", "1 Apple");
}

bool Visitor::OpenTheChest() {
    FollowTheRoadTo({456, 468});
    WalkTo(PlaceOf("Chest"), 2.5f);
    Press("mobileCanvas/Open");
    onScene("chest");
    // No overlay means that there is nothing to claim; this is a normal result and not an error.
    if (!Sees("ChestController/NewItemOverlay")) return false;
    Press("ChestController/NewItemOverlay/Claim");
    WaitToRead("NotificationManager/ItemNotif/Text_Value", "1 Apple");
    return true;
}

std::string Visitor::LookIntoTheBag() {
    const std::string details = "InventoryManager/Panel/Details/";
    const auto slot = [](size_t i) { return Format("InventoryManager/Panel/Items/Grid/Slot {0}", i); };
    Press("mobileCanvas/Bag");
    onScene("bag");
    std::vector<std::string> items;
    // Goes through the slots from 0 to the first inactive one. The grid must have a slot after the
    // last item, because At throws for a missing one.
    while (Sees(slot(items.size()))) {
        Press(slot(items.size()));
        // The details show the slot pressed last, so they are read before the next press.
        items.push_back(Read(details + "Text") + " " + Read(details + "Item/BottomText"));
    }
    Press("InventoryManager/Panel/Close");
    return Join(items, ", ");
}

engine::SceneObject& Visitor::At(std::string_view path) const {
    if (const auto found = ChildAt(engine_.scenes.FindByName("Canvas"), path)) return *found;
    // A wrong path throws, so it cannot be mistaken for an element that is merely hidden.
    throw Exception(Format("The screen has no \"{0}\".", path));
}

bool Visitor::Sees(std::string_view path) const { return At(path).IsActive(); }

std::string Visitor::Read(std::string_view path) const {
    // A hidden label reads as empty, so old text in it cannot satisfy WaitToRead.
    return Sees(path) ? At(path).Get<engine::TextLabel>()->text : "";
}

// The plate on the screen is also named "Trainer", but the search finds the trainer first.
Vector2 Visitor::PlaceOf(std::string_view name) const { return PlaceOf(*engine_.scenes.FindByName(name)); }

Vector2 Visitor::PlaceOf(const engine::SceneObject& object) {
    const Vector3 place = object.GetTransform().Position();
    // Drops the height: the second coordinate of a place is the world's z.
    return {place.x, place.z};
}

float Visitor::Health() const { return At("Companion/Health").Get<engine::Slider>()->Value(); }

bool Visitor::SeesAHit() const { return bool(engine_.scenes.FindByName("Damage")); }

bool Visitor::SeesLanterns() const { return ChildAt(engine_.scenes.FindByName("Land"), "Nightlights")->IsActive(); }

bool Visitor::SeesAMarkOver(std::string_view name) const {
    return ChildAt(engine_.scenes.FindByName(name), "mark")->IsActive();
}

void Visitor::Press(std::string_view path) {
    const engine::Ref<engine::Control> control = At(path).Get<engine::Control>();
    WaitFor(path, [&] { return control->IsUsable(); });
    // With a finger, or for a control without a key, the control itself is clicked.
    if (control->key == engine::Key::None || HasFinger())
        hands_.Click(At(path));
    else
        hands_.Press(control->key);
}

void Visitor::Fill(std::string_view path, std::string_view text) {
    Press(path);
    hands_.Type(text);
}

void Visitor::TalkTo(std::string_view name) {
    WalkTo(PlaceOf(name), 2.5f);
    Press("mobileCanvas/Talk");
    // The object's name must equal the speaker's name on the screen.
    WaitToRead("Dialogue/Speech/Speaker", name);
    Rest(1.6);
}

void Visitor::FollowTheRoadTo(const Vector2& goal) {
    std::vector<Vector2> road{{430, 464}, {442, 468}, {454, 468.5f}, {464, 465.5f}, {480, 465}, {494, 470},
                              {508, 471}, {520, 467}, {533, 462},    {546, 461},    {558, 464}};
    const float start = PlaceOf("Trainer").x;
    // The points are listed by rising x, so they are reversed for the way back.
    if (goal.x < start) std::ranges::reverse(road);
    // Uses the points strictly between start and goal. From x = 450 to 480 these are 454 and 464;
    // 442 gives a negative product and 480 gives zero.
    for (const Vector2& point : road)
        if ((point.x - start) * (goal.x - point.x) > 0) WalkTo(point);
    // `aside` shifts the final stop and not the points along the road.
    WalkTo(goal + Vector2(0, aside));
}

void Visitor::LookTowards(const Vector2& place) {
    engine::Input& input = engine_.Get<engine::Input>();
    const Vector2 way = place - PlaceOf("Trainer");
    const Vector3 ahead = engine::Camera::Main(engine_)->GetTransform().Forward();
    const float turn = glm::degrees(std::atan2(way.x, way.y) - std::atan2(ahead.x, ahead.z));
    constexpr float pixelsPerDegree = 4;
    const Vector2 middle = Vector2(input.windowSize) / 2.0f;
    // The button stays down during both moves, so that the second one is a drag.
    input.mouse.Report(1, true);
    hands_.PointAt(middle);
    // The remainder lies between -180 and 180 degrees, which is the shorter way round. A turn of
    // 270 becomes -90, a drag of 360 pixels to the right.
    hands_.PointAt(middle - Vector2(std::remainder(turn, 360.0f) * pixelsPerDegree, 0));
    input.mouse.Report(1, false);
    Rest(1);
}

void Visitor::WalkTo(const Vector2& goal, float gap) {
    const engine::ScreenBox stick =
        engine_.Get<engine::Screen>().BoxOf(*At("mobileCanvas/Stick").Get<engine::Rectangle>());
    if (HasFinger()) {
        hands_.PointAt(stick.middle);
        hands_.Hold(true);
    }
    const auto walking = engine_.scenes.FindByName("Trainer")->Get<engine::AnimalInput>();
    WaitFor(Format("the trainer to reach {0}", goal), [&] {
        const Vector2 way = goal - PlaceOf("Trainer");
        const Vector3 right = walking->Right();
        // Turns the way on the ground into right and ahead as the player sees them. If Right() is
        // (1, 0, 0), the way (0, -3) becomes (0, 3), straight ahead.
        const Vector2 seen(way.x * right.x + way.y * right.z, way.x * right.z - way.y * right.x);
        const bool hasArrived = glm::length(way) < gap;
        // Steers to zero in the frame of arrival, so no key stays down after the wait. The
        // direction is worked out anew for each frame, which corrects drift.
        Steer(hasArrived ? Vector2(0) : glm::normalize(seen), stick);
        return hasArrived;
    });
    if (HasFinger()) hands_.Hold(false);
}

void Visitor::Rest(double seconds) {
    for (const double end = Now() + seconds; Now() < end;) runFrame_();
}

void Visitor::WaitFor(std::string_view what, const std::function<bool()>& hasCome, double seconds) {
    // The condition is checked before the first frame and before the limit, so one that already
    // holds costs no time.
    for (const double end = Now() + seconds; !hasCome(); runFrame_())
        if (Now() > end)
            throw TimeoutException(
                Format("Timed out waiting for {0}; the trainer is at {1}.", what, PlaceOf("Trainer")));
}

void Visitor::WaitForServers(std::string_view what, const std::function<bool()>& hasCome) {
    // Uses real time, because servers do not follow the engine's clock.
    for (const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1); !hasCome(); runFrame_())
        if (std::chrono::steady_clock::now() > end) throw TimeoutException(Format("Timed out waiting for {0}.", what));
}

void Visitor::WaitToRead(std::string_view path, std::string_view text) {
    WaitFor(Format("\"{0}\" at {1}", text, path), [&] { return Read(path) == text; });
}

double Visitor::Now() const { return engine_.clock.UnscaledTime(); }

bool Visitor::HasFinger() const { return engine_.Get<engine::Input>().hasTouch; }

void Visitor::Steer(const Vector2& axis, const engine::ScreenBox& stick) const {
    engine::Input& input = engine_.Get<engine::Input>();
    // An axis of length 1 puts the finger half the stick's size from its middle.
    if (HasFinger()) return input.ReportPointer(stick.middle + axis * stick.size / 2.0f);
    constexpr float eighth = 0.38f;  // sin(22.5 degrees): picks the nearest of the eight directions
    // Reports the four keys each time, so those no longer needed are released. The axis (0.6, 0.8)
    // presses D and W; (0.2, 0.98) presses W alone.
    input.keys.Report(engine::Key::D, axis.x > eighth);
    input.keys.Report(engine::Key::A, axis.x < -eighth);
    input.keys.Report(engine::Key::W, axis.y > eighth);
    input.keys.Report(engine::Key::S, axis.y < -eighth);
}

}  // namespace tessary::game
