/*
 * Opens the window and connects it to the engine's frame loop. BeginFrame passes SDL's events to
 * Input and records the window's size; EndFrame draws into an off-screen framebuffer, times that
 * for the QualityKeeper, and copies the result to the window. The OpenGL context can be lost at
 * several points, so methods call MakeCurrent first and check isOpen_ before using OpenGL. After a
 * loss the frame steps still run, but draw nothing.
 */
#include "display/window.h"

#include <SDL2/SDL_events.h>
#include <SDL2/SDL_keyboard.h>

#include "display/gl_context.h"
#include "display/gl_objects.h"
#include "display/input_events.h"
#include "display/screen_painter.h"
#include "display/world/world_painter.h"
#include "engine/engine.h"
#include "engine_extras/input.h"
#include "engine_extras/screen/event_system.h"
#include "foundation/log/unhandled.h"
#include "foundation/platform.h"

namespace tessary::engine {
namespace {

/// Takes text only while a text field has the focus, because an input method would swallow the keys of the game.
void SwitchTextInput(Engine& engine) {
    const Ref<EventSystem> events = EventSystem::Current(engine);
    const bool isWanted = !events || events->IsTyping(), isOn = SDL_IsTextInputActive();
    if (isWanted && !isOn) SDL_StartTextInput();
    // Stopping drops the text that is still waiting, which may belong to the next text field.
    if (!isWanted && isOn && !SDL_HasEvent(SDL_TEXTINPUT)) SDL_StopTextInput();
}

}  // namespace

// The order of the members matters: the context is created before the objects that need OpenGL,
// and is destroyed after them.
struct Window::Parts {
    Parts(Engine& engine, const WindowSettings& settings)
        : isOffscreen(settings.isOffscreen),
          context(settings),
          events(engine.Get<Input>()),
          world(engine, settings.shaders.empty() ? Platform::Current().contentPath / "shaders" : settings.shaders) {}

    bool isOffscreen;
    GlContext context;
    InputEvents events;
    Framebuffer picture{0};
    WorldPainter world;
    PictureTimer timer;
    QualityKeeper qualityKeeper;
};

Window::Window(Engine& engine) : engine_(engine) {}

// The parts are destroyed after this body, and their OpenGL objects need the context to be
// current.
Window::~Window() { MakeCurrent(); }

bool Window::Open(const WindowSettings& settings) {
    // This also refuses to reopen a lost window, whose parts still exist. After a failed attempt
    // there are none, so Open may be tried again.
    if (parts_) throw InvalidOperationException("The window has already been opened.");
    try {
        parts_ = std::make_unique<Parts>(engine_, settings);
    } catch (const InvalidOperationException& failure) {
        // The hint about software drawing is given only if it could help: when the context was
        // what failed and the variable is not set yet.
        const bool lacksOnlyContext = failure.Message().find("Could not create GL context") != std::string::npos;
        EngineConsole::Error(
            Format("No window can be opened ({0}); the game needs {1}a graphics driver with OpenGL 4.3{2}",
                   failure.Message(), settings.isOffscreen ? "" : "a screen and ",
                   lacksOnlyContext && !std::getenv("LIBGL_ALWAYS_SOFTWARE")
                       ? "; LIBGL_ALWAYS_SOFTWARE=1 lets it draw without the graphics card"
                       : ""));
        return false;
    }
    engine_.Get<Input>().windowSize = parts_->context.SizeInPixels();
    engine_.Get<Graphics>().device = &parts_->world.device;

    FrameLoop loop = engine_.GetFrameLoop();
    // The steps are changed in a local copy of the loop, which takes effect with SetFrameLoop.
    FindStep(FindStep(loop, FrameSteps::FrameStart)->steps, FrameSteps::Input)->run = [this] { BeginFrame(); };
    FindStep(FindStep(loop, FrameSteps::FrameEnd)->steps, FrameSteps::Drawing)->run = [this] { EndFrame(); };
    engine_.SetFrameLoop(std::move(loop));
    // The painter subscribes to onDrawScreen in its constructor. That must not call MakeCurrent,
    // which releases the context as long as isOpen_ is false.
    engine_.Get<ScreenPainter>();
    return isOpen_ = true;
}

// The second condition is tested after the first on purpose: if Lose has just cleared isOpen_, the
// context is released in the same call. Before Open neither applies.
void Window::MakeCurrent() {
    if (isOpen_ && !parts_->context.MakeCurrent()) Lose(SDL_GetError());
    if (!isOpen_ && parts_) parts_->context.MakeNoneCurrent();
}

// Keeps parts_, because BeginFrame and EndFrame go on reading it.
void Window::Lose(std::string_view why) {
    isOpen_ = false;
    parts_->world.device.Abandon();
    EngineConsole::Error(Format("The window is lost ({0}); the game goes on without it", why));
}

void Window::BeginFrame() {
    MakeCurrent();
    SwitchTextInput(engine_);
    for (SDL_Event event; isOpen_ && SDL_PollEvent(&event);) {
        if (event.type == SDL_QUIT) engine_.Quit();
        if (event.type == SDL_RENDER_DEVICE_RESET) Lose("the graphics device was reset");
        parts_->events.Report(event, parts_->context.SizeInPoints());
        // The remaining events wait in SDL's queue until the next frame, when SwitchTextInput has
        // adapted to the new focus.
        if (InputEvents::MovesFocus(event)) break;
    }
    if (!isOpen_) return;
    // Draw and TakePicture use this stored size, so a picture keeps one size even if the window is
    // resized during the frame.
    engine_.Get<Input>().windowSize = parts_->context.SizeInPixels();
    parts_->world.device.BeginFrame();
}

void Window::EndFrame() {
    if (parts_->isOffscreen) return;
    MakeCurrent();
    if (!isOpen_ || !parts_->context.IsVisible()) return;
    parts_->timer.Start();
    Draw();
    // Draw may have lost the window, and its time would then mean nothing.
    if (!isOpen_) return;
    parts_->qualityKeeper.NotePicture(parts_->timer.Stop(), quality);
    // The rest is not counted, because it may wait for the screen, and for a long time if the window is covered.
    parts_->picture.CopyTo(0);
    parts_->context.Present();
}

void Window::Draw() {
    MakeCurrent();
    if (!isOpen_) return;
    parts_->world.Draw(parts_->picture, engine_.Get<Input>().windowSize, quality);
    GuardedCall("onDrawScreen", [this] { onDrawScreen.Raise(); });
}

Picture Window::TakePicture() {
    Draw();
    if (!isOpen_) return {};
    const glm::ivec2 size = engine_.Get<Input>().windowSize;
    Picture picture{size.x, size.y, std::vector<Color32>(size.x * size.y)};
    // Bound again because handlers of onDrawScreen may have left another framebuffer bound.
    parts_->picture.Bind(size);
    // OpenGL returns the bottom row first, which is the order that Picture expects. With four
    // bytes per pixel, rows need no padding at the default alignment.
    glReadPixels(0, 0, size.x, size.y, GL_RGBA, GL_UNSIGNED_BYTE, picture.pixels.data());
    // Blending can leave any alpha in the framebuffer, which would make parts of a saved picture
    // transparent.
    for (Color32& pixel : picture.pixels) pixel.a = 255;
    return picture;
}

}  // namespace tessary::engine
