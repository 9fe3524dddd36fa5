/*
 * Computes the boxes of rectangles in window pixels and flattens the object trees into a list of
 * elements. LayOut collects and orders the roots, and Add descends from each, passing on box,
 * alpha and input state. Parents precede their children, so later elements lie on top. BoxOf and
 * BoxAround climb from a single rectangle instead. Both ways must arrange a Rows before they place
 * its cells, because that writes the cells' positions. The returned span refers to elements_,
 * which the next LayOut refills.
 */
#include "engine_extras/screen/screen.h"

#include <ranges>

#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/input.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/text_label.h"

namespace tessary::engine {
namespace {

// The offset uses the parent's scale, the size also the rectangle's own. In an 800 by 600 box at
// the origin with scale 2, a centred 100 by 100 rectangle with offset (10, 0) has its middle at
// (420, 300) and measures 200 by 200.
ScreenBox BoxWithin(const ScreenBox& around, const Rectangle& rectangle) {
    const Vector2 scale = around.scale * Vector2(rectangle.GetTransform().LocalScale());
    return {around.Low() + rectangle.anchor * around.size + Vector2(rectangle.anchoredPosition) * around.scale,
            rectangle.size * scale, scale};
}

/// Calls visit(rectangle, row) for the active children with a Rectangle.
template <class Visit>
void ForEachCell(const Rows& rows, Visit visit) {
    int32_t cells = 0;
    rows.GetTransform().VisitChildren([&](const Transform& transform) {
        const SceneObject& child = transform.GetObject();
        if (const Ref<Rectangle> cell = child.Get<Rectangle>(); cell && child.IsActiveSelf())
            visit(*cell, cells++ / std::max(rows.columns, 1));
    });
}

// The first pass finds the tallest cell, which sets the height of every row, and the second places
// the cells.
void ArrangeRows(Rows& rows, float height) {
    float rowHeight = 0;
    rows.allRows = 0;
    ForEachCell(rows, [&](const Rectangle& cell, int32_t row) {
        rowHeight = std::max(rowHeight, cell.size.y);
        rows.allRows = row + 1;
    });
    const float step = rowHeight + rows.gap;
    rows.shownRows = 0;
    // One row is shown even if it is too tall, and the last needs no gap. With rows of 40, a gap
    // of 10 and a height of 140, rows end at 40, 90 and 140, so three fit.
    while (rows.shownRows < rows.allRows && (!rows.shownRows || rows.shownRows * step + rowHeight <= height + 0.5f))
        ++rows.shownRows;
    // Scrolling changes firstRow without a check and relies on this limit. Of 5 rows with 3 shown,
    // the first can be 0 to 2.
    rows.firstRow = std::clamp(rows.firstRow, 0, rows.allRows - rows.shownRows);

    float left = 0;
    int32_t lastRow = 0;
    ForEachCell(rows, [&](Rectangle& cell, int32_t row) {
        if (std::exchange(lastRow, row) != row) left = 0;
        cell.anchor = {0, 1};
        // Rows scrolled past get a positive y, which HasRoomFor uses to hide them. With firstRow
        // 1, a step of 50 and a height of 40, rows 0 to 2 lie at 30, -20 and -70.
        cell.anchoredPosition = {left + cell.size.x / 2, (rows.firstRow - row) * step - rowHeight / 2, 0};
        left += cell.size.x + rows.gap;
    });
}

bool HasRoomFor(const Rows& rows, const Rectangle& cell, float height) {
    const float down = -cell.anchoredPosition.y;
    return rows.shownRows == rows.allRows ||
           (down > 0 && down + cell.size.y / 2 <= std::max(height, cell.size.y) + 0.5f);
}

// Leaves the place unchanged if the type does not match.
template <class T>
bool TakeAs(Component& component, T*& place) {
    T* const match = dynamic_cast<T*>(&component);
    if (match) place = match;
    return match;
}

}  // namespace

// The upper and right edges are excluded, so adjacent boxes do not share a point.
bool ScreenBox::Contains(const Vector2& point) const {
    return Low().x <= point.x && point.x < High().x && Low().y <= point.y && point.y < High().y;
}

Screen::Screen(Engine& engine) : engine_(engine), input_(engine.Get<Input>()) {}

float Screen::PixelsPerUnit() const {
    const Vector2 ratio = input_.windowSize / LeastUnits;
    // The smaller ratio lets LeastUnits fit in both directions.
    return std::min(ratio.x, ratio.y);
}

ScreenBox Screen::WindowBox() const { return {input_.windowSize / 2.0f, input_.windowSize, Vector2(PixelsPerUnit())}; }

ScreenBox Screen::BoxAround(const Rectangle& rectangle) {
    const Ref<Transform> parent = rectangle.GetTransform().Parent();
    const Ref<Rectangle> above =
        parent ? parent->GetObject().Get<Rectangle>(Where::Parents, Inactive::Include) : nullptr;
    if (!above) return WindowBox();
    if (const Ref<Rows> rows = above->GetObject().Get<Rows>(); rows && rows->IsEnabled())
        ArrangeRows(*rows, above->size.y);
    return BoxOf(*above);
}

ScreenBox Screen::BoxOf(const Rectangle& rectangle) { return BoxWithin(BoxAround(rectangle), rectangle); }

void Screen::MoveTo(Rectangle& rectangle, const Vector2& point) {
    // Within an enabled Rows this also rewrites the position, and the next layout overrides the
    // move.
    const ScreenBox around = BoxAround(rectangle);
    if (around.scale.x == 0 || around.scale.y == 0) return;
    rectangle.anchoredPosition += Vector3((point - BoxWithin(around, rectangle).middle) / around.scale, 0);
}

std::span<const ScreenElement> Screen::LayOut() {
    roots_.clear();
    engine_.Get<ActiveList<Rectangle>>().Walk([&](const Rectangle& rectangle) {
        Transform* top = &rectangle.GetTransform();
        while (Transform* const parent = top->Parent().OrNull()) top = parent;
        if (std::ranges::find(roots_, &top->GetObject()) == roots_.end()) roots_.push_back(&top->GetObject());
    });
    // The list is in order of activation, which must not decide what lies on top.
    std::ranges::sort(roots_, {}, [](const SceneObject* root) {
        return std::pair(root->GetScene().Handle(), root->GetTransform().SiblingIndex());
    });
    elements_.clear();
    for (SceneObject* root : roots_) Add(*root, {.box = WindowBox()});
    return elements_;
}

void Screen::Add(SceneObject& object, const ScreenElement& around) {
    if (!object.IsActive()) return;
    ScreenElement element{&object, around.box, around.alpha, around.takesInput};
    Rectangle* rectangle = nullptr;
    CanvasGroup* group = nullptr;
    for (Component* component : object.Components() | std::views::drop(1)) {
        // The rectangle is taken before the check, so a disabled one still places its object.
        if (TakeAs(*component, rectangle) || !component->IsEnabled()) continue;
        if (TakeAs(*component, element.image) || TakeAs(*component, element.label)) continue;
        if (TakeAs(*component, element.slider) || TakeAs(*component, element.rows) || TakeAs(*component, group))
            continue;
        if (TakeAs(*component, element.control) || dynamic_cast<PointerTarget*>(component)) element.wantsPointer = true;
    }
    if (group) {
        element.alpha *= group->alpha > 0 ? std::min(group->alpha, 1.0f) : 0;
        // A group within one that ignores input cannot turn it on again.
        element.takesInput &= group->blocksInput;
    }
    if (rectangle) {
        // Hides the cell with all its children. The height is converted back to units, as cells
        // use them.
        if (around.rows && !HasRoomFor(*around.rows, *rectangle, around.box.size.y / around.box.scale.y)) return;
        element.box = BoxWithin(around.box, *rectangle);
        if (!(element.box.scale.x > 0 && element.box.scale.y > 0)) return;
        if (element.rows) ArrangeRows(*element.rows, rectangle->size.y);
        elements_.push_back(element);
    }
    // Passes the local element, because elements_ may reallocate while children are added. An
    // object without a rectangle hands on the box it received.
    object.GetTransform().VisitChildren([&](const Transform& child) { Add(child.GetObject(), element); });
}

}  // namespace tessary::engine
