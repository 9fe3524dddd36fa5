/*
 * Draws text as textured rectangles from an ImGui font atlas that holds one typeface at several
 * sizes. Prepare fills fonts_ and must run before text is measured or written. PenOf then picks
 * the glyphs for a size, and the resulting Pen measures, cuts and writes text. Write lets Break
 * split a label into lines_, then places and draws them in turn; a label with a caret goes to
 * WriteField instead, as a single line. The views in lines_ point into the label's text or
 * lastLine_, so they are good only during that Write.
 */
#include "display/lettering.h"

#include <backends/imgui_impl_opengl3.h>
#include <imgui.h>
#include <imgui_internal.h>

#include <algorithm>
#include <numbers>

#include "engine_extras/screen/text_label.h"
#include "foundation/files.h"

namespace tessary::engine {
namespace {

// From version 1.92, ImGui creates the glyphs of a font and its texture when they are needed, for any number of sizes.
#if IMGUI_VERSION_NUM >= 19200
using Glyphs = ImFontBaked;
Glyphs& GlyphsOf(ImFont& font) { return *font.GetFontBaked(font.LegacySize); }
float HeightOf(const Glyphs& glyphs) { return glyphs.Size; }
constexpr float baseLineError = 0;
void UpdateTexture(const ImFontAtlas&) {}
#else
using Glyphs = const ImFont;
Glyphs& GlyphsOf(const ImFont& font) { return font; }
float HeightOf(Glyphs& glyphs) { return glyphs.FontSize; }
constexpr float baseLineError = 1;  // the atlas puts the base line one pixel too low
void UpdateTexture(const ImFontAtlas& atlas) {
    if (!atlas.TexID) return;  // the first frame creates it
    ImGui_ImplOpenGL3_DestroyFontsTexture();
    ImGui_ImplOpenGL3_CreateFontsTexture();
}
#endif

}  // namespace

/// One font at one size.
struct Lettering::Pen {
    /// Removes the first character from a non-empty text and returns its glyph.
    const ImFontGlyph& TakeGlyph(std::string_view& text) const {
        unsigned code = 0;
        // Takes at least one byte, because the loops over a text end only if it shrinks, and no
        // more than the text has left.
        text.remove_prefix(std::clamp<size_t>(ImTextCharFromUtf8(&code, text.begin(), text.end()), 1, text.size()));
        return *glyphs.FindGlyph(static_cast<ImWchar>(code));
    }

    float WidthOf(std::string_view text) const {
        float width = 0;
        while (!text.empty()) width += TakeGlyph(text).AdvanceX * scale;
        return width;
    }

    /// Returns the part of the text that fits into a line: whole words unless the first is too long, and at least one
    /// character.
    std::string_view FirstLine(std::string_view text, float room) const {
        size_t wordsEnd = 0;
        float width = 0;
        for (std::string_view rest = text; !rest.empty();) {
            const size_t place = text.size() - rest.size();
            // A break at the very start gives an empty line. Break still advances, since it
            // removes the line break itself.
            if (rest[0] == '\n') return text.substr(0, place);
            if (rest[0] == ' ') wordsEnd = place;
            width += TakeGlyph(rest).AdvanceX * scale;
            // In "go home now", wordsEnd is 2 and then 7; if "now" is too wide, the line is "go
            // home". A first word that is too long is cut before the character that crosses the
            // edge.
            if (width > room && place > 0) return text.substr(0, wordsEnd > 0 ? wordsEnd : place);
        }
        return text;
    }

    void Write(std::string_view text, Vector2 place, const Color& color) const {
        const uint32_t packed = brush.Pack(color);
        place.y -= baseLineError * scale;
        while (!text.empty()) {
            const ImFontGlyph& glyph = TakeGlyph(text);
            if (glyph.Visible) {
                // The six indices and four vertices of one rectangle. The reservation must match
                // what PrimRectUV writes.
                brush.list.PrimReserve(6, 4);
                brush.list.PrimRectUV({place.x + glyph.X0 * scale, place.y + glyph.Y0 * scale},
                                      {place.x + glyph.X1 * scale, place.y + glyph.Y1 * scale}, {glyph.U0, glyph.V0},
                                      {glyph.U1, glyph.V1}, packed);
            }
            place.x += glyph.AdvanceX * scale;
        }
    }

    void WriteOutline(std::string_view text, const Vector2& place, Color color) const {
        const int copies = size > 30 ? 24 : 12;
        const float overlapping = copies / 3.0f;  // so many copies overlap, which would make a fading outline too dark
        if (!(color.a > 0)) return;
        // Solves 1 - (1 - x)^n = opacity for the x of one copy, with n copies overlapping. For an
        // opacity of 0.5 and 12 copies, n is 4 and x about 0.16: four such layers together cover
        // half.
        color.a = (1 - std::pow(1 - std::min(1.0f, color.a * brush.alpha), 1 / overlapping)) / brush.alpha;
        for (int i = 0; i < copies; ++i) {
            const float angle = 2 * std::numbers::pi_v<float> * i / copies;
            Write(text, place + Vector2(std::cos(angle), std::sin(angle)) * (size / 7), color);
        }
    }

    const Brush& brush;
    Glyphs& glyphs;
    float size;  ///< in pixels
    float height = size * LineHeight;
    // Must stay below size and height, from which it is computed. At one pixel per unit, size 18
    // uses the glyphs for 20: their height is 25, the line's is 22.5, so the scale is 0.9.
    float scale = height / HeightOf(glyphs);
};

Lettering::Lettering(const std::filesystem::path& fontFile) {
    try {
        font_ = ReadFile(fontFile);
        // The explicit length is needed because the signature contains zero bytes. The exception
        // goes to the handler below, like a failure to read.
        if (!font_.starts_with(std::string_view("\0\1\0\0", 4))) throw IOException("it is not a TrueType font");
    } catch (const IOException& failure) {
        // An empty font_ is what tells Prepare to use ImGui's own font.
        font_.clear();
        EngineConsole::Error(
            Format("The font {0} cannot be read ({1}); using a fallback font", fontFile.string(), failure.Message()));
    }
}

void Lettering::Prepare(ImFontAtlas& atlas, float pixelsPerUnit) {
    pixelsPerUnit =
        std::clamp(pixelsPerUnit, 0.25f, 4.0f);  // beyond that, the texture would be too large for some drivers
    // pixelsPerUnit_ starts at 0, below the clamped range, so the first call builds the atlas
    // whatever the scale.
    if (std::exchange(pixelsPerUnit_, pixelsPerUnit) == pixelsPerUnit) return;

    // Pairs of first and last character, ended by 0. Static, because the atlas keeps the pointer
    // and reads the ranges later.
    static constexpr ImWchar latinAndPunctuation[] = {0x20, 0x17F, 0x2010, 0x2026, 0x20AC, 0x20AC, 0};
    // This destroys the old fonts, so each pointer in fonts_ must be replaced below.
    atlas.Clear();
    for (size_t i = 0; i < Sizes.size(); ++i) {
        ImFontConfig config;
        config.SizePixels = Sizes[i] * LineHeight * pixelsPerUnit;
        config.OversampleH = config.SizePixels < 60 ? 3 : 1;
        // The atlas frees data that it owns. The bytes of font_ belong to this object, which needs
        // them again for the next rebuild.
        config.FontDataOwnedByAtlas = font_.empty();
        fonts_[i] = font_.empty() ? atlas.AddFontDefault(&config)
                                  : atlas.AddFontFromMemoryTTF(font_.data(), static_cast<int>(font_.size()),
                                                               config.SizePixels, &config, latinAndPunctuation);
    }
    UpdateTexture(atlas);
}

Lettering::Pen Lettering::PenOf(const Brush& brush, float size) const {
    size_t index = 0;
    while (index + 1 < Sizes.size() && Sizes[index] * pixelsPerUnit_ < size * 0.99f) ++index;
    return {brush, GlyphsOf(*fonts_[index]), size};
}

void Lettering::Break(const Pen& pen, std::string_view text, const Vector2& room) {
    constexpr std::string_view ellipsis = "...";
    lines_.clear();
    std::string_view rest = text;
    do {
        // Remembers where the current line starts, so that it can be cut again for the ellipsis.
        text = rest;
        rest.remove_prefix(lines_.emplace_back(pen.FirstLine(text, room.x)).size());
        if (rest.starts_with(' ') || rest.starts_with('\n')) rest.remove_prefix(1);
    } while (!rest.empty() && (lines_.size() + 1) * pen.height <= room.y + 1);
    if (rest.empty()) return;
    // lastLine_ owns this text because, unlike the other lines, it is not a part of the label.
    lastLine_ = pen.FirstLine(text, room.x - pen.WidthOf(ellipsis));
    lines_.back() = lastLine_ += ellipsis;
}

float Lettering::WidthOf(const Brush& brush, const TextLabel& label, float scale) const {
    return PenOf(brush, label.size * scale).WidthOf(label.text);
}

void Lettering::Write(const Brush& brush, const TextLabel& label, const PixelBox& box, float scale, bool showsCaret) {
    float size = label.size * scale;
    if (!(size >= 1) || (label.text.empty() && !label.caret)) return;
    if (label.caret) return WriteField(PenOf(brush, size), label, box, showsCaret);
    // Too low for two lines: at size 20, this holds for boxes lower than 49 pixels.
    if (box.Size().y + 1 < 2 * size * LineHeight) {
        // A single line that is too long becomes slightly smaller before it is cut.
        const float fitting = 0.98f * size * box.Size().x / PenOf(brush, size).WidthOf(label.text);
        // At size 30 and scale 1, a text 200 wide in a box of 180 shrinks to 26.46. In a box of
        // 100 it stops at 24, which is 80%, and Break cuts the rest.
        size = std::min(size, std::max({fitting, 0.8f * size, Sizes.front() * scale}));
    }
    const Pen pen = PenOf(brush, size);

    Break(pen, label.text, box.Size());
    const TextAlignment alignment = label.alignment;
    const float across = alignment == TextAlignment::Middle ? 0.5f : alignment == TextAlignment::Right ? 1 : 0;
    const float down = alignment == TextAlignment::Top ? 0 : 0.5f;
    for (size_t i = 0; i < lines_.size(); ++i) {
        const Vector2 spare = box.Size() - Vector2(pen.WidthOf(lines_[i]), lines_.size() * pen.height);
        const Vector2 place = box.low + spare * Vector2(across, down) + Vector2(0, i * pen.height);
        // Whole pixels keep the glyphs from being blurred between two of them.
        const Vector2 sharp = glm::floor(place);
        pen.WriteOutline(lines_[i], sharp, label.outline);
        pen.Write(lines_[i], sharp, label.color);
    }
}

void Lettering::WriteField(const Pen& pen, const TextLabel& label, const PixelBox& box, bool showsCaret) const {
    const float caretWidth = std::ceil(pen.size / 10);
    // The caret is an offset in bytes; one beyond the end counts as the end.
    const float caret = pen.WidthOf(std::string_view(label.text).substr(0, *label.caret));
    // Shifts the text left just enough to show the caret. In a box 100 wide, a caret at 130 that
    // is 2 wide hides 32 pixels and ends at the right edge.
    const float hidden = std::max(0.0f, caret + caretWidth - box.Size().x);
    const Vector2 place = glm::floor(box.low + Vector2(-hidden, (box.Size().y - pen.height) / 2));

    pen.brush.list.PushClipRect({box.low.x, place.y}, {box.high.x, place.y + pen.height}, true);
    pen.Write(label.text, place, label.color);
    pen.brush.list.PopClipRect();
    // Drawn after the clipping ends, because rounding up may move the caret slightly past the
    // edge.
    const Vector2 top = glm::ceil(place + Vector2(caret, pen.height / 10));
    if (showsCaret) pen.brush.Fill({top, top + Vector2(caretWidth, pen.size)}, caretWidth / 2, label.color);
}

}  // namespace tessary::engine
