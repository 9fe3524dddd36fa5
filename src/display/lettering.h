#pragma once

#include <array>
#include <filesystem>
#include <string>
#include <vector>

#include "display/screen_shapes.h"

struct ImFont;
struct ImFontAtlas;

namespace tessary::engine {

struct TextLabel;

/// Holds the UI font, and wraps, aligns and draws the text of labels. ScreenPainter owns it.
class Lettering {
public:
    /// When the file cannot be read, the console is told and a plain font takes its place.
    explicit Lettering(const std::filesystem::path& fontFile);

    /// Makes the glyphs anew when the unit has changed, and tells whether it did.
    bool Prepare(ImFontAtlas& atlas, float pixelsPerUnit);
    /// The width in pixels of the text as a single line.
    float WidthOf(const Brush& brush, const TextLabel& label, float scale) const;
    void Write(const Brush& brush, const TextLabel& label, const PixelBox& box, float scale, bool showsCaret);

private:
    /// The sizes of type that have glyphs of their own; any other is scaled from the next larger.
    static constexpr std::array Sizes{16.0f, 20.0f, 28.0f, 44.0f};
    static constexpr float LineHeight = 1.25f;

    struct Pen;
    Pen PenOf(const Brush& brush, float size) const;
    /// Fills lines_. When not all have room, the last ends in dots.
    void Break(const Pen& pen, std::string_view text, const Vector2& room);
    void WriteField(const Pen& pen, const TextLabel& label, const PixelBox& box, bool showsCaret) const;

    std::string font_;
    float pixelsPerUnit_ = 0;
    std::array<ImFont*, Sizes.size()> fonts_{};
    std::vector<std::string_view> lines_;
    std::string lastLine_;
};

}  // namespace tessary::engine
