#pragma once

#include <span>
#include <vector>

#include "display/lettering.h"
#include "engine_extras/screen/screen.h"
#include "foundation/event.h"

struct ImGuiContext;

namespace tessary::engine {

class Camera;
class Engine;
class Window;

/// Draws the UI elements of the Screen over the world, with the world-space labels beneath them. Dear ImGui is used
/// only for drawing, not for controls or input. The window creates its painter when it opens.
class ScreenPainter {
public:
    explicit ScreenPainter(Engine& engine);
    ScreenPainter(const ScreenPainter&) = delete;
    ~ScreenPainter();

private:
    /// A label without a rectangle, which is placed in the world.
    struct WorldLabel {
        const TextLabel* label;
        const TextLabel* name;  ///< the label of the parent, if it has one
        float distance, scale;
        ScreenBox text;
    };

    void Paint();
    void PaintWorldLabels(ImDrawList& list, std::span<const ScreenElement> elements);
    /// Adds the label to the list if the camera can see it.
    void AddWorldLabel(const TextLabel& label, const Camera& camera, const Brush& brush);
    /// Removes a label that would be painted across an earlier one or be cut off by an element of the screen, and a
    /// level without its name. Expects the nearest label first, by its distance less its priority.
    void RemoveCoveredLabels(std::span<const ScreenElement> elements);
    void PaintElement(ImDrawList& list, const ScreenElement& element, bool isMarked);
    PixelBox ToPixels(const ScreenBox& box) const;

    Engine& engine_;
    Window& window_;
    Lettering lettering_;
    ImGuiContext* context_;
    Vector2 windowSize_{0, 0};  ///< that of the last picture
    std::vector<WorldLabel> worldLabels_;
    Subscription onDraw_;
};

}  // namespace tessary::engine
