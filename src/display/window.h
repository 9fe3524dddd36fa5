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
    int width = 960, height = 540;
    std::optional<int> offset;  ///< from the screen's upper left corner, right and down; by default the system chooses
    /// Needs no screen, and draws only when Draw or TakePicture ask for it, so that frames without a picture are fast.
    bool isOffscreen = false;
    std::filesystem::path shaders;  ///< by default "shaders" in the platform's content folder
};

/// The game window shows the view of the main camera, and reports keyboard, mouse, touch and text input to Input.
/// Closing it ends the game. The engine owns it:
///
///     engine.Get<Window>().Open({.title = "Meadow"});
class Window {
public:
    explicit Window(Engine& engine);
    ~Window();

    /// Once. False when there is no screen or no graphics driver; the console is told, and the game can go on unseen.
    bool Open(const WindowSettings& settings = {});
    /// False again once the window is lost.
    bool IsOpen() const { return isOpen_; }

    /// Draws the world as it is now, and the screen over it.
    void Draw();
    Picture TakePicture();
    /// Makes the window's OpenGL context the current one, as it is within onDrawScreen. After a lost window
    /// none is, so that calls to OpenGL do nothing.
    void MakeCurrent();

    /// Raised after the world is drawn, for drawing on top of it. The world's framebuffer and viewport, of size
    /// Input::windowSize, are bound. Handlers may leave OpenGL in any state. Create a service that holds OpenGL objects
    /// with Engine::Get after the window, so that it is destroyed before the window.
    Event<> onDrawScreen;
    Quality quality;  ///< on a screen it drops by itself when drawing is too slow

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
