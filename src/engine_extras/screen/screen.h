#pragma once

#include <span>
#include <vector>

#include "engine/object.h"
#include "foundation/vectors.h"

namespace tessary::engine {

class Control;
class Input;
class SceneObject;
class Slider;
struct Image;
struct Rectangle;
struct Rows;
struct TextLabel;

/// A box in the window, in pixels from the lower left corner, like the pointer's position.
struct ScreenBox {
    Vector2 Low() const { return middle - size / 2.0f; }
    Vector2 High() const { return middle + size / 2.0f; }
    bool Contains(const Vector2& point) const;

    Vector2 middle{0, 0}, size{0, 0};
    Vector2 scale{1, 1};  ///< pixels for each unit inside the box
};

/// An active Rectangle with the enabled UI components of its object. It is valid until objects are created or
/// destroyed.
struct ScreenElement {
    SceneObject* object = nullptr;
    ScreenBox box;
    float alpha = 1;
    bool takesInput = true;

    Image* image = nullptr;
    Slider* slider = nullptr;
    TextLabel* label = nullptr;
    Control* control = nullptr;
    Rows* rows = nullptr;
    bool wantsPointer = false;  ///< whether it has a control or a PointerTarget
};

/// Lays out the UI rectangles of an engine in its window: engine.Get<Screen>(). Rectangles are measured in units, and
/// the window is at least 960 x 540 units. The local scale of a transform scales its rectangle and all descendants
/// about the centre. Children are drawn over their parents, later siblings over earlier ones, and newer scenes over
/// older ones.
class Screen {
public:
    static constexpr Vector2 LeastUnits{960, 540};

    explicit Screen(Engine& engine);

    float PixelsPerUnit() const;
    /// Returns the box of a rectangle. For an inactive one, returns where it would be.
    ScreenBox BoxOf(const Rectangle& rectangle);
    /// Moves a rectangle so that its middle is at a point of the window.
    void MoveTo(Rectangle& rectangle, const Vector2& point);

    /// Returns all visible elements, the topmost last. The result is valid until the next call.
    std::span<const ScreenElement> LayOut();

private:
    ScreenBox WindowBox() const;
    ScreenBox BoxAround(const Rectangle& rectangle);
    void Add(SceneObject& object, const ScreenElement& around);

    Engine& engine_;
    Input& input_;
    std::vector<SceneObject*> roots_;
    std::vector<ScreenElement> elements_;
};

}  // namespace tessary::engine
