#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "engine_extras/key.h"

namespace tessary {

namespace engine {
class Clock;
class Engine;
class Input;
}  // namespace engine

/// Key and button input for code that runs in fixed network steps. However frames and steps interleave, each press is
/// "down" in exactly one step, and each release is "up" in exactly one later step. The bridge owns it, and updates it
/// unless disconnected.
///
/// A button is tracked from its first query on. Querying an unknown key or mouse button throws an
/// ArgumentOutOfRangeException.
class FixedUpdateInput {
public:
    enum class ButtonStatus : int32_t { None, Down, Pressed, Up };

    explicit FixedUpdateInput(engine::Engine& engine);

    bool GetKey(engine::Key key) { return KeyState(key).IsPressed(); }
    bool GetKeyDown(engine::Key key) { return KeyState(key).IsDown(); }
    bool GetKeyUp(engine::Key key) { return KeyState(key).IsUp(); }
    // These take the name of the key, which is not case-sensitive.
    bool GetKey(std::string_view name) { return GetKey(KeyNamed(name)); }
    bool GetKeyDown(std::string_view name) { return GetKeyDown(KeyNamed(name)); }
    bool GetKeyUp(std::string_view name) { return GetKeyUp(KeyNamed(name)); }
    bool GetMouseButton(int32_t button) { return MouseState(button).IsPressed(); }
    bool GetMouseButtonDown(int32_t button) { return MouseState(button).IsDown(); }
    bool GetMouseButtonUp(int32_t button) { return MouseState(button).IsUp(); }
    bool GetButton(std::string_view buttonName) { return NamedState(buttonName).IsPressed(); }
    bool GetButtonDown(std::string_view buttonName) { return NamedState(buttonName).IsDown(); }
    bool GetButtonUp(std::string_view buttonName) { return NamedState(buttonName).IsUp(); }

    // For the bridge. Unless forced, Update acts once per frame, and FixedUpdate once per fixed step of the engine.

    void Update(bool force = false);
    void FixedUpdate(bool force = false);

private:
    /// The state of one button. Update counts its events, and each FixedUpdate consumes one of them.
    class ButtonState {
    public:
        void Update(bool isHeld, bool wentDown, int64_t frame);
        void FixedUpdate();
        bool IsDown() const { return status_ == ButtonStatus::Down; }
        bool IsPressed() const { return IsDown() || status_ == ButtonStatus::Pressed; }
        bool IsUp() const { return status_ == ButtonStatus::Up; }

    private:
        ButtonStatus status_ = ButtonStatus::None;
        bool wasHeld_ = false;
        int64_t lastUpdateFrame_ = -1;
        int32_t downs_ = 0, ups_ = 0;
    };
    template <class Button>
    using States = std::map<Button, ButtonState, std::less<>>;

    static engine::Key KeyNamed(std::string_view name);
    const ButtonState& KeyState(engine::Key key);
    const ButtonState& MouseState(int32_t button);
    const ButtonState& NamedState(std::string_view name);
    template <class Button, class Source, class Name>
    const ButtonState& Watch(States<Button>& states, const Source& source, const Name& name);
    template <class Source, class Entry>
    void Sample(const Source& source, Entry& entry) const;

    const engine::Clock& clock_;
    const engine::Input& input_;
    States<engine::Key> keyStates_;
    States<int32_t> mouseStates_;
    States<std::string> buttonStates_;
    double lastUpdateTime_ = 0, lastFixedUpdateTime_ = 0;
};

}  // namespace tessary
