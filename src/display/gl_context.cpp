#include "display/gl_context.h"

#include <SDL2/SDL.h>
#include <dlfcn.h>
#include <epoxy/gl.h>
#include <link.h>
#include <malloc.h>

#include "foundation/errors.h"

namespace tessary::engine {
namespace {

template <class Result>
Result OrSdlError(Result result) {
    if (!result) throw InvalidOperationException(SDL_GetError());
    return result;
}

SDL_Window* MakeSdlWindow(const WindowSettings& settings) {
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 4);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    for (const SDL_GLattr channel : {SDL_GL_RED_SIZE, SDL_GL_GREEN_SIZE, SDL_GL_BLUE_SIZE})
        SDL_GL_SetAttribute(channel, 8);
    const int place = settings.offset.value_or(SDL_WINDOWPOS_UNDEFINED);
    return SDL_CreateWindow(settings.title.c_str(), place, place, settings.width, settings.height,
                            SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN | SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI);
}

/// Makes the window half as wide as a large screen, where it would otherwise be tiny, but not too high for a very wide
/// one. Without a graphics card, drawing would be too slow.
void FitToScreen(SDL_Window* window, const WindowSettings& settings) {
    SDL_Rect screen{};
    SDL_GetDisplayBounds(SDL_GetWindowDisplayIndex(window), &screen);
    const int width = std::min(screen.w / 2, screen.h * 4 / 3);
    const std::string_view renderer = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
    if (width <= settings.width || renderer.find("llvmpipe") != renderer.npos) return;
    SDL_SetWindowSize(window, width, width * settings.height / settings.width);
    if (!settings.offset) SDL_SetWindowPosition(window, SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED);
}

/// Keeps the driver in memory. Otherwise it is unloaded with the last window, leaks memory, and is slow to load again.
void KeepDriverLoaded() {
    std::vector<std::string> libraries;
    const auto note = [](dl_phdr_info* library, size_t, void* list) {
        static_cast<std::vector<std::string>*>(list)->emplace_back(library->dlpi_name);
        return 0;
    };
    dl_iterate_phdr(note, &libraries);
    for (const std::string& library : libraries)
        if (library.ends_with("_dri.so")) dlopen(library.c_str(), RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}

/// By default Xlib ends the process at any error, such as the one for a missing driver. With a handler, the call that
/// caused it fails instead. The function is looked up because Xlib's header defines names that we use too.
void SurviveXErrors() {
    using Handler = int (*)(void* display, void* error);
    if (const auto setHandler = reinterpret_cast<Handler (*)(Handler)>(dlsym(RTLD_DEFAULT, "XSetErrorHandler")))
        setHandler([](void*, void*) { return 0; });
}

}  // namespace

GlContext::Video::Video(bool isOffscreen) {
    // The software driver allocates and frees large blocks in every frame, which takes up to 40 ms if the system
    // provides them.
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 512 << 20);
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");  // or the click that focuses the window would press no button
    // By default, the library would switch off KDE's desktop effects and keep the screen from being locked.
    SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
    SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
    // By default, the library would fall back to an invisible window if there is no screen.
    const char* const screens = SDL_getenv("WAYLAND_DISPLAY") ? "x11,wayland" : "x11";
    SDL_SetHintWithPriority(SDL_HINT_VIDEODRIVER, isOffscreen ? "offscreen" : screens,
                            isOffscreen ? SDL_HINT_OVERRIDE : SDL_HINT_NORMAL);
    const bool isStarted = SDL_InitSubSystem(SDL_INIT_VIDEO) == 0;
    SDL_ResetHint(SDL_HINT_VIDEODRIVER);
    OrSdlError(isStarted);
    SurviveXErrors();
}

GlContext::Video::~Video() { SDL_QuitSubSystem(SDL_INIT_VIDEO); }

GlContext::GlContext(const WindowSettings& settings)
    : video_(settings.isOffscreen),
      window_(OrSdlError(MakeSdlWindow(settings)), SDL_DestroyWindow),
      context_(OrSdlError(SDL_GL_CreateContext(window_.get())), SDL_GL_DeleteContext),
      windowId_(SDL_GetWindowID(window_.get())) {
    KeepDriverLoaded();
    if (!settings.isOffscreen) FitToScreen(window_.get(), settings);
    SDL_ShowWindow(window_.get());
    SDL_GL_SetSwapInterval(1);
}

bool GlContext::MakeCurrent() {
    if (!SDL_GetWindowFromID(windowId_)) std::ignore = window_.release();  // other code has destroyed it
    return window_ && SDL_GL_MakeCurrent(window_.get(), context_.get()) == 0;
}

void GlContext::MakeNoneCurrent() { SDL_GL_MakeCurrent(nullptr, nullptr); }

void GlContext::Present() { SDL_GL_SwapWindow(window_.get()); }

bool GlContext::IsVisible() const {
    // A maximised window that is then minimised is only called hidden.
    return !(SDL_GetWindowFlags(window_.get()) & (SDL_WINDOW_MINIMIZED | SDL_WINDOW_HIDDEN));
}

Vector2 GlContext::SizeInPixels() const {
    glm::ivec2 size(1, 1);
    SDL_GL_GetDrawableSize(window_.get(), &size.x, &size.y);
    return glm::max(size, 1);
}

Vector2 GlContext::SizeInPoints() const {
    glm::ivec2 size(1, 1);
    SDL_GetWindowSize(window_.get(), &size.x, &size.y);
    return glm::max(size, 1);
}

}  // namespace tessary::engine
