#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "engine_extras/key.h"
#include "foundation/vectors.h"

struct SDL_KeyboardEvent;
union SDL_Event;

namespace tessary::engine {

class Input;

/// Translates window events into reports to Input. The first finger on a touch screen acts as the pointer and its left
/// button; other fingers are ignored until it lifts.
class InputEvents {
public:
    explicit InputEvents(Input& input) : input_(input) {}

    /// Reports an event. The system measures the window in points, which may be larger than pixels.
    void Report(const SDL_Event& event, const Vector2& sizeInPoints);
    /// Whether the events that follow may belong to another control or window. Report them in the next frame.
    static bool MovesFocus(const SDL_Event& event);

private:
    void ReportKey(const SDL_KeyboardEvent& event);
    void ReportFinger(const SDL_Event& event);
    void EndDrag();
    /// Reports the pointer's position, as a share of the window from its upper left corner.
    void ReportPointer(const Vector2& share);

    Input& input_;
    std::array<Key, keyCount> held_{};  ///< by position, because the layout may change while a key is held
    std::optional<int64_t> finger_;
};

}  // namespace tessary::engine
