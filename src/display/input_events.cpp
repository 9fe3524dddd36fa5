/*
 * Turns SDL events into keys, typed text, wheel steps, pointer positions and button states for
 * Input. Report chooses a handler by the event's type; mouse and finger positions meet in
 * ReportPointer, which converts a share of the window into Input's coordinates. Two pieces of
 * state link events: held_ keeps the Key chosen for a press until its release, and finger_ the
 * finger that acts as the pointer. Losing the focus ends a drag but leaves held_ as it is.
 */
#include "display/input_events.h"

#include <SDL2/SDL_events.h>

#include "engine_extras/input.h"

namespace tessary::engine {
namespace {

/// Returns None for a sign or an accented letter in the position of a letter that the layout has elsewhere: on a Dvorak
/// keyboard, the comma is in the position of W. Letters of other alphabets are read by their position.
Key KeyOf(const SDL_Keysym& symbol) {
    if (symbol.sym >= SDLK_a && symbol.sym <= SDLK_z)
        return static_cast<Key>(static_cast<int32_t>(Key::A) + symbol.sym - SDLK_a);
    const bool isWestern = symbol.sym < 0x100, isInPlaceOfLetter = symbol.scancode <= SDL_SCANCODE_Z;
    // SDL returns scancode 0 if the layout has no such letter; the key is then read by its
    // position.
    if (isWestern && isInPlaceOfLetter && SDL_GetScancodeFromKey(SDLK_a + (symbol.scancode - SDL_SCANCODE_A)))
        return Key::None;
    return static_cast<Key>(symbol.scancode);
}

bool LosesFocus(const SDL_Event& event) {
    return event.type == SDL_WINDOWEVENT && event.window.event == SDL_WINDOWEVENT_FOCUS_LOST;
}

}  // namespace

void InputEvents::Report(const SDL_Event& event, const Vector2& sizeInPoints) {
    switch (event.type) {
        case SDL_KEYDOWN:
        case SDL_KEYUP:
            return ReportKey(event.key);
        case SDL_TEXTINPUT:
            return input_.ReportTyped(event.text.text);
        case SDL_MOUSEWHEEL:
            return input_.ReportWheel(event.wheel.y);
        case SDL_MOUSEMOTION:
            return ReportPointer(Vector2(event.motion.x, event.motion.y) / sizeInPoints);
        case SDL_MOUSEBUTTONDOWN:
        case SDL_MOUSEBUTTONUP: {
            constexpr uint8_t buttons[] = {SDL_BUTTON_LEFT, SDL_BUTTON_RIGHT, SDL_BUTTON_MIDDLE};
            // The pointer moves first, so that the button changes at the place of the click.
            ReportPointer(Vector2(event.button.x, event.button.y) / sizeInPoints);
            for (int32_t i = 0; i < 3; ++i)
                if (event.button.button == buttons[i]) input_.mouse.Report(i, event.type == SDL_MOUSEBUTTONDOWN);
            return;
        }
        case SDL_FINGERDOWN:
        case SDL_FINGERMOTION:
        case SDL_FINGERUP:
            return ReportFinger(event);
        case SDL_WINDOWEVENT:
            if (LosesFocus(event)) EndDrag();
    }
}

bool InputEvents::MovesFocus(const SDL_Event& event) {
    if (LosesFocus(event)) return true;
    // Releases and the repeats of a held key do not count.
    if (event.type != SDL_KEYDOWN || event.key.repeat) return false;
    const SDL_Keycode key = event.key.keysym.sym;
    return key == SDLK_TAB || key == SDLK_RETURN || key == SDLK_KP_ENTER || key == SDLK_ESCAPE;
}

void InputEvents::ReportKey(const SDL_KeyboardEvent& event) {
    const int32_t place = event.keysym.scancode;
    if (place <= 0 || place >= keyCount) return;
    // Repeats find the Key already chosen, and the release reports that same Key even if the
    // layout has changed since the press.
    if (held_[place] == Key::None) held_[place] = KeyOf(event.keysym);
    if (held_[place] == Key::None) return;
    input_.ReportKey(held_[place], event.type == SDL_KEYDOWN);
    if (event.type == SDL_KEYUP) held_[place] = Key::None;
}

void InputEvents::ReportFinger(const SDL_Event& event) {
    input_.hasTouch = true;
    if (!finger_ && event.type == SDL_FINGERDOWN) finger_ = event.tfinger.fingerId;
    // An empty finger_ differs from any id, so after EndDrag the motion and lifting of a finger
    // that is still down are ignored until a new touch.
    if (finger_ != event.tfinger.fingerId) return;
    ReportPointer({event.tfinger.x, event.tfinger.y});
    input_.mouse.Report(0, event.type != SDL_FINGERUP);
    // Only now, because the check above needs finger_ to let the release through.
    if (event.type == SDL_FINGERUP) finger_.reset();
}

/// Releases the buttons, because another window may receive their release. While the pointer is nowhere, that is no
/// click.
void InputEvents::EndDrag() {
    finger_.reset();
    input_.ReportPointer(Input::Nowhere);
    for (int32_t i = 0; i < 3; ++i) input_.mouse.Report(i, false);
}

void InputEvents::ReportPointer(const Vector2& share) {
    // Input counts y from the lower edge: a share of 0.25 from the top of a window 800 high
    // becomes 600.
    input_.ReportPointer(Vector2(share.x, 1 - share.y) * input_.windowSize);
}

}  // namespace tessary::engine
