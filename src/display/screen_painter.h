#pragma once

#include <vector>

#include "display/lettering.h"
#include "foundation/event.h"

struct ImGuiContext;

namespace tessary::engine {

class Engine;
class Window;
struct ScreenBox;
struct ScreenElement;

/// Draws the elements of the Screen over the world, and below them the labels that hang in the world. Dear ImGui
/// serves as the canvas and knows nothing of controls or input. The window makes its painter when it opens.
class ScreenPainter {
public:
    explicit ScreenPainter(Engine& engine);
    ScreenPainter(const ScreenPainter&) = delete;
    ~ScreenPainter();

private:
    struct HangingLabel {
        const TextLabel* label;
        Vector3 place;  ///< in the window, and the distance
    };

    void Paint();
    void PaintHangingLabels(ImDrawList& list);
    void PaintElement(ImDrawList& list, const ScreenElement& element, bool isMarked);
    PixelBox ToPixels(const ScreenBox& box) const;

    Engine& engine_;
    Window& window_;
    Lettering lettering_;
    ImGuiContext* context_;
    Vector2 windowSize_{0, 0};
    std::vector<HangingLabel> hanging_;
    Subscription onDraw_;
};

}  // namespace tessary::engine
