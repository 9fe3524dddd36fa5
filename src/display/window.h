#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "display/picture.h"
#include "display/quality.h"
#include "foundation/event.h"

struct SDL_Window;

namespace tessary::engine {

class Engine;

struct WindowSettings {
    std::string title = "Grovlin";
    /// On a large screen the window is half as wide as the screen, unless the driver draws without a graphics card.
    int width = 960, height = 540;
    std::optional<int>
        offset;  ///< distance to the right of and below the screen's upper left corner; by default the system chooses
    /// Needs no screen, and draws only in Draw and TakePicture, so that frames without a picture are fast.
    bool isOffscreen = false;
    std::filesystem::path shaders;  ///< by default "shaders" in the platform's content folder
};

/// The game window shows the view of the main camera, and reports keyboard, mouse, touch and text input to Input. If
/// there is an EventSystem, text is reported only while a text field has the focus. Closing the window ends the game.
/// The engine owns it:
///
///     engine.Get<Window>().Open({.title = "Meadow"});
class Window {
public:
    explicit Window(Engine& engine);
    ~Window();

    /// Opens the window. Call it once. If there is no screen or no graphics driver, logs an error and returns false,
    /// and the game can continue without a window.
    bool Open(const WindowSettings& settings = {});
    /// Whether the window is open. False after it has been lost.
    bool IsOpen() const { return isOpen_; }

    /// Draws the world in its present state, and the UI on top.
    void Draw();
    Picture TakePicture();
    /// Makes the window's OpenGL context current, as it is within onDrawScreen. If the window has been lost, no context
    /// is current, and calls to OpenGL do nothing.
    void MakeCurrent();

    /// Raised after the world is drawn, for drawing on top of it. The world's framebuffer and viewport, of size
    /// Input::windowSize, are bound. Handlers may leave OpenGL in any state. Create a service that holds OpenGL objects
    /// with Engine::Get after the window, so that it is destroyed before the window.
    Event<> onDrawScreen;
    Quality quality;  ///< reduced automatically if drawing on a screen is too slow

private:
    struct Parts;

    void BeginFrame();
    void EndFrame();
    void Lose(std::string_view why);

    Engine& engine_;
    std::unique_ptr<Parts> parts_;
    bool isOpen_ = false;
};

}  // namespace tessary::engine
