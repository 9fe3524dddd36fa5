#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/asset.h"
#include "engine_extras/key.h"
#include "foundation/vectors.h"

/// Input holds the state of the keyboard, the mouse and typed text: engine.Get<Input>(). A window or a test reports
/// input events. They take effect in the next frame, and the state stays constant for that whole frame, including its
/// fixed steps.
namespace tessary::engine {

class Engine;

/// The state of a button in one frame.
struct ButtonState {
    bool isHeld = false, wentDown = false, wentUp = false;

    /// Combines the buttons of one name. A button that is held all the time hides what the others do.
    void Add(const ButtonState& other);
};

/// Holds the state of one kind of button: keys, mouse buttons 0 to 2, or named buttons. A button that was never
/// reported is not held.
template <class Button>
class Buttons {
public:
    /// Reports whether a button is held. Repeated reports, such as those of a repeating key, have no effect.
    void Report(const Button& button, bool isHeld);

    bool IsHeld(const Button& button) const;
    /// Whether the button was pressed since the last frame. After a short tap, WentDown and WentUp are both true, and
    /// the button is not held.
    bool WentDown(const Button& button) const;
    bool WentUp(const Button& button) const;
    bool IsAnyHeld() const;
    bool DidAnyGoDown() const;

private:
    friend class Input;
    struct States {
        ButtonState now, next;
    };
    ButtonState Now(const Button& button) const;
    void BeginFrame();

    std::map<Button, States> states_;
};

/// Text that the player has typed, or a key that was pressed or repeats.
struct Stroke {
    Key key = Key::None;
    std::string text;
};

/// Ties the names of buttons to keys and mouse buttons. Input uses the asset "settings/input", if the project has one:
///
///     {"class": "OrvelEngine.InputSettings", "keys": {"Jump": ["Space", "W"]}, "mouse": {"Jump": [2], "Fire": [0]}}
class InputSettings final : public Asset {
public:
    static const ClassInfo& Class();

    std::map<std::string, std::vector<Key>> keys;
    std::map<std::string, std::vector<int32_t>> mouse;
};

class Input {
public:
    /// The pointer's position until it is first reported, and again when the window has lost the focus.
    static constexpr Vector2 Nowhere{-1, -1};

    explicit Input(Engine& engine);
    Input(const Input&) = delete;

    void ReportPointer(const Vector2& position) { nextPointer_ = position; }
    void ReportWheel(int32_t steps) { nextWheel_ += steps; }
    /// Reports a key of a keyboard. Call it again each time the key repeats. Text fields ignore keys that are reported
    /// only to `keys`.
    void ReportKey(Key key, bool isHeld);
    void ReportTyped(std::string_view text) { nextStrokes_.push_back({.text = std::string(text)}); }

    Buttons<Key> keys;
    Buttons<int32_t> mouse;
    /// A named button is held while one of its keys or mouse buttons is, or while the game reports it.
    Buttons<std::string> named;
    Ref<InputSettings> settings;  ///< can be changed or exchanged at any time
    Vector2 pointer = Nowhere;
    int32_t wheel = 0;             ///< steps away from the player, in this frame
    std::vector<Stroke> strokes;   ///< in this frame, in their order
    Vector2 windowSize{960, 540};  ///< in pixels, like the pointer's position, which counts from the lower left corner
    bool hasTouch = false;         ///< whether a finger has ever touched the window

private:
    void BeginFrame();
    template <class Button>
    void AddToNamed(const std::map<std::string, std::vector<Button>>& names, const Buttons<Button>& buttons);

    std::optional<Vector2> nextPointer_;
    int32_t nextWheel_ = 0;
    std::vector<Stroke> nextStrokes_;
};

}  // namespace tessary::engine
