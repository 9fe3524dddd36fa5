#include "display/window.h"

#include <SDL2/SDL_events.h>

#include "display/gl_context.h"
#include "display/gl_objects.h"
#include "display/input_events.h"
#include "display/screen_painter.h"
#include "engine/engine.h"
#include "engine_extras/input.h"
#include "foundation/log/unhandled.h"

namespace tessary::engine {

struct Window::Parts {
    Parts(Engine& engine, const WindowSettings& settings)
        : isOffscreen(settings.isOffscreen), context(settings), events(engine.Get<Input>()) {}

    bool isOffscreen;
    GlContext context;
    InputEvents events;
    Framebuffer picture{0};
};

Window::Window(Engine& engine) : engine_(engine) {}

Window::~Window() { MakeCurrent(); }

bool Window::Open(const WindowSettings& settings) {
    if (parts_) throw InvalidOperationException("The window has been opened before.");
    try {
        parts_ = std::make_unique<Parts>(engine_, settings);
    } catch (const InvalidOperationException& failure) {
        EngineConsole::Error(Format("No window can be opened ({0}); it takes {1}a graphics driver with OpenGL 4.3",
                                    failure.Message(), settings.isOffscreen ? "" : "a screen and "));
        return false;
    }
    Input& input = engine_.Get<Input>();
    input.windowSize = parts_->context.SizeInPixels();

    FrameLoop loop = engine_.GetFrameLoop();
    FindStep(FindStep(loop, FrameSteps::FrameStart)->steps, FrameSteps::Input)->run = [this] { BeginFrame(); };
    FindStep(FindStep(loop, FrameSteps::FrameEnd)->steps, FrameSteps::Drawing)->run = [this] { EndFrame(); };
    engine_.SetFrameLoop(std::move(loop));
    engine_.Get<ScreenPainter>();
    return isOpen_ = true;
}

void Window::MakeCurrent() {
    if (isOpen_ && !parts_->context.MakeCurrent()) Lose(SDL_GetError());
}

void Window::Lose(std::string_view why) {
    if (std::exchange(isOpen_, false))
        EngineConsole::Error(Format("The window is lost ({0}); the game goes on without it", why));
}

void Window::BeginFrame() {
    MakeCurrent();
    for (SDL_Event event; isOpen_ && SDL_PollEvent(&event);) {
        if (event.type == SDL_QUIT) engine_.Quit();
        if (event.type == SDL_RENDER_DEVICE_RESET) Lose("the graphics device was reset");
        parts_->events.Report(event, parts_->context.SizeInPoints());
    }
    if (isOpen_) engine_.Get<Input>().windowSize = parts_->context.SizeInPixels();
}

void Window::EndFrame() {
    if (parts_->isOffscreen) return;
    Draw();
    if (!isOpen_) return;
    parts_->picture.CopyTo(0);
    parts_->context.Present();
}

void Window::Draw() {
    MakeCurrent();
    if (!isOpen_) return;
    parts_->picture.Bind(engine_.Get<Input>().windowSize);
    glClearColor(0.59f, 0.78f, 0.4f, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    GuardedCall("onDrawScreen", [this] { onDrawScreen.Raise(); });
}

Picture Window::TakePicture() {
    Draw();
    if (!isOpen_) return {};
    const glm::ivec2 size = engine_.Get<Input>().windowSize;
    Picture picture{size.x, size.y, std::vector<Color32>(size.x * size.y)};
    parts_->picture.Bind(size);
    glReadPixels(0, 0, size.x, size.y, GL_RGBA, GL_UNSIGNED_BYTE, picture.pixels.data());
    for (Color32& pixel : picture.pixels) pixel.a = 255;
    return picture;
}

}  // namespace tessary::engine
