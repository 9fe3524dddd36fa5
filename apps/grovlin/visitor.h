#pragma once

#include <chrono>

#include "engine_extras/looks/camera.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/text_label.h"
#include "game/find.h"
#include "tests/engine_extras/hands.h"

namespace tessary::game {

/// Plays the scene Client as a person would: he reads labels and places, and works keys and pointer. He calls nothing
/// of the game. Each step runs frames until it is done, and throws when what he waits for does not come.
class Visitor {
public:
    Visitor(engine::Engine& engine, std::function<void()> runFrame)
        : engine_(engine), runFrame_(runFrame), hands_(engine, std::move(runFrame)) {}

    /// From now on he has a finger and no keys.
    void UseTouch() { engine_.Get<engine::Input>().hasTouch = true; }

    /// Told at each moment that is worth a picture.
    std::function<void(std::string_view name)> onScene = [](std::string_view) {};

    // The first hour of a new player.

    /// Without an address, as the one whom the device remembers.
    void SignIn(std::string_view email = {}) {
        if (!email.empty()) Fill("Sign In/Email/emailInput", email);
        onScene("signin");
        Press("Sign In/connectButton");
        WaitForPlay();
        onScene("arrival");
    }
    void WaitForPlay() {
        WaitForServers("the companion", [&] { return Sees("mobileCanvas") || Sees("errorDialog"); });
        if (Sees("errorDialog")) throw Exception("The sign-in has failed: " + Read("errorDialog/Text"));
    }
    void AskForTheQuest() {
        TalkTo("Guide");
        onScene("guide");
        Press("Dialogue/Response 1");
        Press("Dialogue/Response 1");
        WaitToRead("NotificationManager/QuestNotif/Text_Title", "New Quest");
        Rest(0.5);
        onScene("quest");
    }
    void BuyAnApple() {
        WalkTo({445, 468.6f});
        TalkTo("Shopkeeper");
        onScene("shop");
        Press("Dialogue/Response 1");
        WaitToRead("NotificationManager/ItemNotif/Text_Value", "1 Apple");
        Press("Dialogue/Response 1");
        Rest(0.5);
        onScene("bought");
    }
    void Feed() {
        Press("mobileCanvas/Feed");
        Rest(1);
        onScene("feed");
    }
    /// From the shop through the gate, until the companion has reached level 2.
    void WinAFight() {
        for (const Vector2 point : {Vector2(447, 472), {464, 465.5f}, {480, 465}, {492, 463}}) WalkTo(point);
        Press("mobileCanvas/Tackle");
        WaitToRead("Foe/Name", "Mossback");
        Rest(3);
        WaitFor("a hit", [&] { return bool(engine_.scenes.FindByName("Damage")); });
        onScene("battle");
        WaitFor("the next level", [&] { return Sees("levelUpPanel"); });
        Rest(0.5);
        onScene("level");
    }
    /// From the meadow to the tree beyond it.
    void FetchTheApple() {
        WalkTo({508, 471});
        WalkTo({517.5f, 477.5f}, 1.5f);
        WaitFor("the button Take", [&] { return Sees("mobileCanvas/takeItemButton"); });
        onScene("apple");
        Press("mobileCanvas/takeItemButton");
        WaitToRead("NotificationManager/ItemNotif/Text_Value", "1 Apple");
    }
    /// Tells what is in it first: "Apple 2"; nothing for an empty one.
    std::string LookIntoTheBag() {
        const std::string details = "InventoryManager/Panel/Details/";
        Press("mobileCanvas/Bag");
        onScene("bag");
        const std::string first =
            Sees(details + "Text") ? Read(details + "Text") + " " + Read(details + "Item/BottomText") : "";
        Press("InventoryManager/Panel/Close");
        return first;
    }

    // Eyes and hands. Paths are those below the canvas.

    engine::SceneObject& At(std::string_view path) const {
        if (const auto found = ChildAt(engine_.scenes.FindByName("Canvas"), path)) return *found;
        throw Exception(Format("The screen has no \"{0}\".", path));
    }
    bool Sees(std::string_view path) const { return At(path).IsActive(); }
    /// Empty for what is hidden.
    std::string Read(std::string_view path) const { return Sees(path) ? At(path).Get<engine::TextLabel>()->text : ""; }
    Vector2 PlaceOf(std::string_view name) const {
        // The plate on the screen is called "Trainer" too, but comes later.
        const Vector3 place = engine_.scenes.FindByName(name)->GetTransform().Position();
        return {place.x, place.z};
    }

    /// By its key, where he has keys and it has one.
    void Press(std::string_view path) {
        const engine::Ref<engine::Control> control = At(path).Get<engine::Control>();
        WaitFor(path, [&] { return control->IsUsable(); });
        control->key == engine::Key::None || HasFinger() ? hands_.Click(At(path)) : hands_.Press(control->key);
    }
    void Fill(std::string_view path, std::string_view text) {
        Press(path);
        hands_.Type(text);
    }
    void TalkTo(std::string_view name) {
        WalkTo(PlaceOf(name), 2.5f);
        Press("mobileCanvas/Talk");
        WaitToRead("Dialogue/Speech/Speaker", name);
        Rest(1.6);
    }
    void WalkTo(const Vector2& goal, float gap = 1) {
        const engine::ScreenBox stick =
            engine_.Get<engine::Screen>().BoxOf(*At("mobileCanvas/Stick").Get<engine::Rectangle>());
        if (HasFinger()) hands_.PointAt(stick.middle), hands_.Hold(true);
        WaitFor(Format("the end of the way to {0}", goal), [&] {
            const Vector2 way = goal - PlaceOf("Trainer");
            const Vector3 right = engine::Camera::Main(engine_)->Right();
            const Vector2 seen(way.x * right.x + way.y * right.z, way.x * right.z - way.y * right.x);
            const bool hasArrived = glm::length(way) < gap;
            Steer(hasArrived ? Vector2(0) : glm::normalize(seen), stick);
            return hasArrived;
        });
        if (HasFinger()) hands_.Hold(false);
    }

    void Rest(double seconds) {
        for (const double end = Now() + seconds; Now() < end;) runFrame_();
    }
    void WaitFor(std::string_view what, const std::function<bool()>& hasCome) {
        for (const double end = Now() + 20; !hasCome(); runFrame_())
            if (Now() > end)
                throw TimeoutException(Format("At {0} he waits in vain for {1}.", PlaceOf("Trainer"), what));
    }
    /// By the clock on the wall, for the game's may run much faster than other programs answer.
    void WaitForServers(std::string_view what, const std::function<bool()>& hasCome) {
        for (const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1); !hasCome(); runFrame_())
            if (std::chrono::steady_clock::now() > end)
                throw TimeoutException(Format("He waits in vain for {0}.", what));
    }
    void WaitToRead(std::string_view path, std::string_view text) {
        WaitFor(Format("\"{0}\" at {1}", text, path), [&] { return Read(path) == text; });
    }

private:
    double Now() const { return engine_.clock.UnscaledTime(); }
    bool HasFinger() const { return engine_.Get<engine::Input>().hasTouch; }

    void Steer(const Vector2& axis, const engine::ScreenBox& stick) const {
        engine::Input& input = engine_.Get<engine::Input>();
        if (HasFinger()) return input.ReportPointer(stick.middle + axis * stick.size / 2.0f);
        constexpr float eighth = 0.38f;  // each of the eight directions serves those around it
        input.keys.Report(engine::Key::D, axis.x > eighth);
        input.keys.Report(engine::Key::A, axis.x < -eighth);
        input.keys.Report(engine::Key::W, axis.y > eighth);
        input.keys.Report(engine::Key::S, axis.y < -eighth);
    }

    engine::Engine& engine_;
    std::function<void()> runFrame_;
    engine::Hands hands_;
};

}  // namespace tessary::game
