#pragma once

#include <functional>
#include <string>

#include "local/harness/hands.h"

namespace tessary::game {

/// A scripted player for the scene Client. Like a person, it reads labels and positions and uses the keys and the
/// pointer; it does not call the game's code. Each step runs frames until it is done, and throws `TimeoutException` if
/// something that it waits for does not happen.
class Visitor {
public:
    static constexpr Vector2 Meadow{492, 463};  ///< where the first wild creature is within reach

    Visitor(engine::Engine& engine, std::function<void()> runFrame);

    /// Switches from the keys to touch input.
    void UseTouch();

    /// Called at each moment that should be saved as a picture.
    std::function<void(std::string_view name)> onScene = [](std::string_view) {};
    std::string email = "mira@example.com";  ///< the address with which the story signs in
    float aside = 0;  ///< metres to stop beside the goal of `FollowTheRoadTo`, since other players go there too

    // The first hour of a new player.

    /// Without an address, it signs in to the account that the device remembers.
    void SignIn(std::string_view address = {});
    void WaitForPlay();
    /// Whether the sign-in has ended with a message.
    bool IsRefused() const;
    void WaitForANewGameServer();
    void AskForTheQuest();
    void HearThePraise();
    void BuyAnApple();
    /// Speeds the sun up until it is dark, to keep the story short. This is the only step that a player cannot take.
    void HurryToTheNight();
    void Feed();
    /// Orders attacks until a fight begins; the next wild creature may be some seconds away.
    void Attack();
    /// Fights until the companion has reached level 2. That takes more than one fight if another trainer's companion
    /// strikes the last blow.
    void WinAFight();
    void WaitForTheCompanionsReturn();
    /// Returns "some coins", "an apple" or "nothing".
    std::string PickUpTheDrop();
    /// Walks from the meadow to the tree beyond it, and takes the apple there.
    void FetchTheApple();
    /// Call this on the road. Returns whether the chest had something in it.
    bool OpenTheChest();
    /// Returns the contents of the bag, such as "Apple 2, Gem 1".
    std::string LookIntoTheBag();

    // Reading the screen and the world. Paths are relative to the canvas.

    engine::SceneObject& At(std::string_view path) const;
    bool Sees(std::string_view path) const;
    /// Returns an empty string if the label is hidden.
    std::string Read(std::string_view path) const;
    Vector2 PlaceOf(std::string_view name) const;
    static Vector2 PlaceOf(const engine::SceneObject& object);
    /// Returns the companion's health, from 0 to 1.
    float Health() const;
    bool SeesAHit() const;
    bool SeesLanterns() const;
    bool SeesAMarkOver(std::string_view name) const;

    // Input.

    /// Waits until the control is usable and presses its key. Clicks it if it has no key, or with touch input.
    void Press(std::string_view path);
    void Fill(std::string_view path, std::string_view text);
    void TalkTo(std::string_view name);
    /// The road runs along x, from the arrival through the gate to the dark hollow.
    void FollowTheRoadTo(const Vector2& goal);
    /// Turns the camera by dragging with the right button.
    void LookTowards(const Vector2& place);
    void WalkTo(const Vector2& goal, float gap = 1);

    // Waiting. `what` names the awaited thing in the message of a timeout.

    void Rest(double seconds);
    void WaitFor(std::string_view what, const std::function<bool()>& hasCome, double seconds = 20);
    /// Times out after a minute of real time, because the game's clock may run much faster than other programs answer.
    void WaitForServers(std::string_view what, const std::function<bool()>& hasCome);
    void WaitToRead(std::string_view path, std::string_view text);

private:
    double Now() const;
    bool HasFinger() const;
    void Steer(const Vector2& axis, const engine::ScreenBox& stick) const;

    engine::Engine& engine_;
    std::function<void()> runFrame_;
    engine::Hands hands_;
};

}  // namespace tessary::game
