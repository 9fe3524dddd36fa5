#pragma once

#include <functional>
#include <string>
#include <vector>

#include "foundation/text.h"
#include "local/harness/foes.h"
#include "local/harness/hands.h"

namespace tessary::game {

/// The names and amounts of a player's items, in the order of the bag.
struct Bag {
    struct Item {
        std::string name;
        int32_t amount;
        std::string ToString() const { return Format("{0} {1}", name, amount); }
    };
    std::vector<Item> items;

    int32_t AmountOf(std::string_view name) const;  ///< 0 if the bag has none
    std::string ToString() const { return Join(items, ", "); }
};

/// A scripted player for the scene Client. Like a person, it reads labels and positions and uses the keys and the
/// pointer; it does not call the game's code. Each step runs frames until it is done, and throws `TimeoutException` if
/// something that it waits for does not happen.
class ScriptedPlayer {
public:
    static constexpr Vector2 Meadow = foes[0].place;

    ScriptedPlayer(engine::Engine& engine, std::function<void()> runFrame);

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
    /// Goes to the guide and follows the conversation to its end.
    void VisitTheGuide();
    /// Asks the shopkeeper for news, and buys apples.
    void VisitTheShop();
    void BuyAnApple();
    /// Speeds the sun up until it is dark, to keep the story short. This is the only step that a player cannot take.
    void HurryToTheNight();
    void Feed();
    /// Orders attacks until a fight begins, or the companion falls. The next wild creature may be some seconds away.
    void Attack();
    /// Fights until the companion has reached level 2. That takes more than one fight if another trainer's companion
    /// strikes the last blow.
    void WinAFight();
    void WaitForTheCompanionsReturn();
    /// Fights with the orders that fit the foe. Returns whether the companion has won.
    bool Fight(const Foe& foe);
    /// Returns "some coins", "nothing", or what the screen says, such as "1 Apple".
    std::string PickUpTheDrop();
    /// Walks from the meadow to the tree beyond it, and takes the apple there.
    void FetchTheApple();
    /// Slides into the tree beside the guide until an apple falls, and takes it.
    void TakeAnAppleFromTheTree();
    /// Call this on the road. Returns whether the chest had something in it.
    bool OpenTheChest();
    Bag LookIntoTheBag();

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
    /// Gives this answer, and then always the first, until the conversation ends.
    void TalkThrough(std::string_view name, int answer = 1);
    /// Follows the paths on the ground.
    void FollowTheRoadTo(const Vector2& goal);
    /// Turns the camera by dragging with the right button.
    void LookTowards(const Vector2& place);
    /// Does the same once the object exists.
    void LookAt(std::string_view name);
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
