/*
 * Paints the UI and the labels of the world with Dear ImGui when the window raises onDrawScreen.
 * Paint lays out the screen once and uses the result twice: first to drop world labels that an
 * element would cut off, then to paint the elements over the labels that are left. The labels pass
 * through a list that is filled, sorted by distance, thinned out and painted from far to near.
 * Positions have y pointing up until ToPixels converts them to ImGui's pixels.
 */
#include "display/screen_painter.h"

#include <backends/imgui_impl_opengl3.h>
#include <imgui.h>

#include <algorithm>
#include <ranges>

#include "display/window.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/input.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/palette.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/screen.h"
#include "engine_extras/screen/sprite.h"
#include "engine_extras/screen/text_label.h"

namespace tessary::engine {
namespace {

constexpr std::string_view screenFont = "/usr/share/fonts/truetype/quicksand/Quicksand-Bold.ttf";
/// Metres from the camera. A label in the world starts to shrink at the first distance, and fades until the second. A
/// level is therefore readable at the range of an order: 30 m from a trainer who is 7 m from the camera.
constexpr float labelsShrinkAt = 12, labelsEndAt = 42;
// In units of the screen, which AddWorldLabel multiplies by the label's scale to get pixels.
constexpr float widestLabel = 180, labelGap = 12;

/// The look of a box in pixels: that of its Image, changed by the state of its control.
struct BoxLook {
    // The edge colour is used for the outline and also for the lip, a copy of the box that shows
    // below it.
    Color color, edge;
    float radius = 0, edgeWidth = 0, lip = 0;
    bool hasRing = false;
};

// Later rules override earlier ones: a toggle that is on replaces the image's colours but keeps
// its radius, and a marked text field gets a thicker edge instead of the ring. The sizes are
// scaled last, so the constants above that step are in unscaled units.
BoxLook LookOf(const ScreenElement& element, bool isMarked, float scale) {
    BoxLook look{.hasRing = isMarked};
    if (const Image* const image = element.image)
        look = {image->color, image->edge, image->radius, image->edgeWidth, image->lip, isMarked};

    if (const auto* const toggle = dynamic_cast<const Toggle*>(element.control); toggle && toggle->IsOn())
        look = {palette::honey, palette::ink, look.radius, 3, 0, isMarked};
    if (isMarked && dynamic_cast<const TextField*>(element.control))
        look = {look.color, palette::night, look.radius, 4, look.lip, false};
    // A button that is only cooling down keeps its colour under its slider.
    if (element.control && !element.control->isInteractable && !element.object->Get<Slider>(Where::Children))
        look.color = palette::stone;

    look.radius *= scale;
    look.edgeWidth *= scale;
    look.lip = std::round(look.lip * scale);
    return look;
}

// Compares twice the distance of the centres with the sum of the sizes, on both axes. Boxes that
// only touch do not overlap: with widths of 10 and 20 and centres 15 apart, 30 is not less than
// 30.
bool Overlap(const ScreenBox& one, const ScreenBox& other) {
    return glm::all(glm::lessThan(glm::abs(one.middle - other.middle) * 2.0f, one.size + other.size));
}

void PaintBox(const Brush& brush, const PixelBox& box, const BoxLook& look, float scale) {
    if (look.hasRing) {
        // A dark line in a light one, so that it is visible on a panel and on the land at night.
        const PixelBox whole{box.low, box.Lowered(look.lip).high};
        brush.Stroke(whole.Grown(6 * scale), look.radius + 6 * scale, 3 * scale, palette::cream);
        // Strokes lie inside their box, so at scale 1 the light line covers 3 to 6 pixels outside
        // the control, and this one reaches from 4 pixels outside to 1 inside. It must come second
        // to leave 2 light pixels, and before the box, which covers its inner end.
        brush.Stroke(whole.Grown(4 * scale), look.radius + 4 * scale, 5 * scale, palette::night);
    }
    if (look.lip > 0) brush.Fill(box.Lowered(look.lip), look.radius, look.edge);
    // The fill ends under the middle of the edge line, so that its own smoothed border does not
    // show outside the edge.
    brush.Fill(box.Grown(-look.edgeWidth / 2), look.radius - look.edgeWidth / 2, look.color);
    brush.Stroke(box, look.radius, look.edgeWidth, look.edge);
}

void PaintSlider(const Brush& brush, const PixelBox& box, float radius, const Slider& slider) {
    if (slider.Value() == 0) return;
    // Rounded up, so that the bar of a living creature is never empty.
    const float end = std::ceil(box.low.x + box.Size().x * slider.Value());
    // The whole bar is painted and clipped, instead of painting a narrower box, so that its left
    // end keeps the same rounding at every value. The extra pixel leaves room for the smoothed
    // edge. A box 100 pixels wide from x = 10 with a value of 0.004 is clipped at 11.
    brush.list.PushClipRect({box.low.x - 1, box.low.y - 1}, {end, box.high.y + 1}, true);
    brush.Fill(box, radius, slider.color);
    brush.list.PopClipRect();
}

// Returning when all rows are shown also avoids a division by zero for an empty list. With a
// height of 200, 20 rows, 5 of them shown and the first being 10, the thumb starts at 100 and is
// 50 high.
void PaintScrollBar(const Brush& brush, const PixelBox& box, const Rows& rows, float scale) {
    if (rows.shownRows == rows.allRows) return;
    const float rowHeight = box.Size().y / rows.allRows;
    const Vector2 top(box.high.x + 4 * scale, box.low.y), size(4 * scale, box.Size().y);
    const Vector2 thumb = top + Vector2(0, rows.firstRow * rowHeight);
    brush.Fill({top, top + size}, size.x, palette::sand);
    brush.Fill({thumb, thumb + Vector2(size.x, rows.shownRows * rowHeight)}, size.x, palette::bark);
}

}  // namespace

ScreenPainter::ScreenPainter(Engine& engine)
    : engine_(engine), window_(engine.Get<Window>()), lettering_(screenFont), context_(ImGui::CreateContext()) {
    // CreateContext makes a new context current only if there was none before.
    ImGui::SetCurrentContext(context_);
    // Keeps ImGui from writing its settings file.
    ImGui::GetIO().IniFilename = nullptr;
    ImGui::GetStyle().AntiAliasedLinesUseTex = false;  // textured lines have only integer widths
    if (!ImGui_ImplOpenGL3_Init("#version 330 core")) {
        EngineConsole::Error("The screen cannot be drawn with this graphics driver; the game goes on without it");
        return;
    }
    // Subscribed only once the backend works, so onDraw_ also tells the destructor whether there
    // is a backend to shut down.
    onDraw_ = window_.onDrawScreen.Subscribe([this] { Paint(); });
}

// The backend deletes OpenGL objects and reads the ImGui context, so both contexts must be
// current, and the ImGui context is destroyed last.
ScreenPainter::~ScreenPainter() {
    ImGui::SetCurrentContext(context_);
    window_.MakeCurrent();
    if (onDraw_) ImGui_ImplOpenGL3_Shutdown();
    ImGui::DestroyContext(context_);
}

void ScreenPainter::Paint() {
    Screen& screen = engine_.Get<Screen>();
    // Written as a negation so that NaN is refused too.
    if (!(screen.PixelsPerUnit() > 0)) return;
    const Vector2 lastSize = std::exchange(windowSize_, engine_.Get<Input>().windowSize);

    ImGui::SetCurrentContext(context_);
    ImGuiIO& io = ImGui::GetIO();
    io.DisplaySize = {windowSize_.x, windowSize_.y};
    // New glyphs take up to 20 ms, so the old ones are scaled while the player resizes the window.
    if (lastSize == windowSize_ || lastSize == Vector2(0)) lettering_.Prepare(*io.Fonts, screen.PixelsPerUnit());
    ImGui_ImplOpenGL3_NewFrame();
    ImGui::NewFrame();

    ImDrawList& list = *ImGui::GetBackgroundDrawList();
    // World labels go into the same draw list before the elements, which puts them underneath.
    const std::span<const ScreenElement> elements = screen.LayOut();
    PaintWorldLabels(list, elements);
    const Ref<EventSystem> events = EventSystem::Current(engine_);
    for (const ScreenElement& element : elements)
        if (element.alpha > 0)
            PaintElement(list, element, element.control && events && events->IsMarked(*element.control));

    ImGui::Render();
    ImGui_ImplOpenGL3_RenderDrawData(ImGui::GetDrawData());
}

// The upper edge in pixels comes from High, because y is flipped: in a window 600 high, a box from
// y = 90 to 130 starts at 470. The size is rounded separately from the position, so that boxes of
// equal size stay equal wherever they are.
PixelBox ScreenPainter::ToPixels(const ScreenBox& box) const {
    const Vector2 low = glm::round(Vector2(box.Low().x, windowSize_.y - box.High().y));
    return {low, low + glm::round(box.size)};
}

void ScreenPainter::PaintElement(ImDrawList& list, const ScreenElement& element, bool isMarked) {
    const Brush brush{list, element.alpha};
    const PixelBox box = ToPixels(element.box);
    // The smaller scale keeps corners and letters undistorted if the axes are scaled differently.
    const float scale = std::min(element.box.scale.x, element.box.scale.y);
    const BoxLook look = LookOf(element, isMarked, scale);
    PaintBox(brush, box, look, scale);
    if (element.slider) PaintSlider(brush, box, look.radius, *element.slider);
    if (element.image && element.image->sprite) brush.Draw(*element.image->sprite, box);
    if (element.rows) PaintScrollBar(brush, box, *element.rows, scale);
    // The caret is visible for the first 0.7 s of each second.
    const bool showsCaret = std::fmod(engine_.clock.UnscaledTime(), 1.0) < 0.7;
    if (element.label) lettering_.Write(brush, *element.label, box, scale, showsCaret);
}

void ScreenPainter::PaintWorldLabels(ImDrawList& list, std::span<const ScreenElement> elements) {
    const Ref<Camera> camera = Camera::Main(engine_);
    if (!camera) return;
    worldLabels_.clear();
    engine_.Get<ActiveList<TextLabel>>().Walk([&](const TextLabel& label) {
        // Labels with a Rectangle are left to the elements of the screen.
        if (!label.text.empty() && !label.GetObject().Get<Rectangle>()) AddWorldLabel(label, *camera, {list});
    });
    // A level has its name's distance, so with equal priorities the second key decides: a name
    // without a name of its own has a null pointer there and comes before its level.
    std::ranges::sort(worldLabels_, {}, [](const WorldLabel& each) {
        return std::pair(each.distance - each.label->priority, each.name);
    });
    RemoveCoveredLabels(elements);
    for (const auto& [label, name, distance, scale, text] : worldLabels_ | std::views::reverse) {
        // Opaque up to 38 m, half transparent at 40 m and gone at 42 m.
        const Brush brush{list, std::min(1.0f, (labelsEndAt - distance) / 4)};
        const Vector2 room(widestLabel * scale, 1.5f * label->size * scale);
        lettering_.Write(brush, *label, ToPixels({text.middle, room}), scale, false);
    }
}

void ScreenPainter::AddWorldLabel(const TextLabel& label, const Camera& camera, const Brush& brush) {
    const Vector3 place = camera.WorldToScreen(label.GetTransform().Position());
    if (!(place.z > camera.nearClip && place.z < labelsEndAt)) return;
    // Full size up to 12 m, then shrinking with distance to 0.8 at 15 m, where it stays so that
    // the text remains legible.
    const float scale = engine_.Get<Screen>().PixelsPerUnit() * std::clamp(labelsShrinkAt / place.z, 0.8f, 1.0f);
    // The gap is added to the box and not to the text, so two labels that just fit side by side
    // have 12 units between their texts.
    const float width = std::min(lettering_.WidthOf(brush, label, scale), widestLabel * scale) + labelGap * scale;
    const float height = (0.75f * label.size + labelGap / 2) * scale;
    const Ref<Transform> parent = label.GetTransform().Parent();
    const TextLabel* name = parent ? parent->GetObject().Get<TextLabel>().OrNull() : nullptr;
    if (name && name->text.empty()) name = nullptr;
    // Taking the parent's distance makes a level sort and fade together with its name, even if it
    // is slightly nearer or farther.
    worldLabels_.push_back({&label,
                            name,
                            name ? camera.WorldToScreen(parent->Position()).z : place.z,
                            scale,
                            {Vector2(place) + label.offset * scale, {width, height}}});
}

// Compacts the list in place: the labels before end are kept, and end never passes the label being
// read, so nothing is overwritten before it has been examined.
void ScreenPainter::RemoveCoveredLabels(std::span<const ScreenElement> elements) {
    auto end = worldLabels_.begin();
    for (const WorldLabel& each : worldLabels_) {
        const std::span nearer(worldLabels_.begin(), end);
        // Looks only among the labels already kept, which is why a name must be sorted before its
        // level. If the name was dropped, its level goes too.
        const bool hasLostName = each.name && std::ranges::count(nearer, each.name, &WorldLabel::label) == 0;
        const auto covers = [&](const WorldLabel& other) { return Overlap(other.text, each.text); };
        // Only an image that is more than half opaque hides a label: an element alpha of 0.8 with
        // a colour alpha of 0.6 gives 0.48 and does not.
        const auto cuts = [&](const ScreenElement& element) {
            return element.image && element.alpha * element.image->color.a > 0.5f && Overlap(element.box, each.text);
        };
        if (!hasLostName && std::ranges::none_of(nearer, covers) && std::ranges::none_of(elements, cuts)) *end++ = each;
    }
    worldLabels_.erase(end, worldLabels_.end());
}

}  // namespace tessary::engine
