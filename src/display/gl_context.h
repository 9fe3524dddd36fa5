#pragma once

#include "display/window.h"

namespace tessary::engine {

/// Owns a system window and its OpenGL 4.3 context. The windows of a process are either all on screen or all offscreen.
class GlContext {
public:
    /// Creates window and context. Throws the system's error message if there is no screen or no suitable driver.
    explicit GlContext(const WindowSettings& settings);

    /// Returns false if the window or its context has been destroyed.
    bool MakeCurrent();
    void MakeNoneCurrent();
    void Present();

    bool IsVisible() const;  ///< false while the window is minimised or on another desktop
    Vector2 SizeInPixels() const;
    Vector2 SizeInPoints() const;

private:
    struct Video {
        explicit Video(bool isOffscreen);
        ~Video();
    };

    Video video_;
    std::unique_ptr<SDL_Window, void (*)(SDL_Window*)> window_;
    std::unique_ptr<void, void (*)(void*)> context_;
    uint32_t windowId_ = 0;
};

}  // namespace tessary::engine
