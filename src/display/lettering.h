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
    /// Loads the font. If the file cannot be read, logs an error and uses a plain font.
    explicit Lettering(const std::filesystem::path& fontFile);

    /// Creates the glyphs again if the size of a unit has changed. Call it before a frame of ImGui.
    void Prepare(ImFontAtlas& atlas, float pixelsPerUnit);
    /// The width in pixels of the text as a single line.
    float WidthOf(const Brush& brush, const TextLabel& label, float scale) const;
    void Write(const Brush& brush, const TextLabel& label, const PixelBox& box, float scale, bool showsCaret);

private:
    /// The font sizes with their own glyphs. Other sizes are scaled from the next larger one.
    static constexpr std::array Sizes{16.0f, 20.0f, 28.0f, 44.0f};
    static constexpr float LineHeight = 1.25f;

    struct Pen;
    Pen PenOf(const Brush& brush, float size) const;
    /// Wraps a text into lines_. If they do not all fit, the last one ends in an ellipsis.
    void Break(const Pen& pen, std::string_view text, const Vector2& room);
    void WriteField(const Pen& pen, const TextLabel& label, const PixelBox& box, bool showsCaret) const;

    std::string font_;
    float pixelsPerUnit_ = 0;
    std::array<ImFont*, Sizes.size()> fonts_{};
    std::vector<std::string_view> lines_;
    std::string lastLine_;
};

}  // namespace tessary::engine
