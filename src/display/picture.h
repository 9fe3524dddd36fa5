#pragma once

#include <filesystem>
#include <vector>

#include "foundation/vectors.h"

namespace tessary::engine {

/// A screenshot of a window. It is empty if there is no graphics driver.
struct Picture {
    /// Returns a pixel, counted from the lower left corner like the pointer's position.
    const Color32& At(int x, int y) const { return pixels.at(static_cast<size_t>(y) * width + x); }
    /// Saves the picture as PNG, and creates missing folders. Throws if that fails or the picture is empty.
    void Save(const std::filesystem::path& file) const;

    int width = 0, height = 0;
    std::vector<Color32> pixels;
};

}  // namespace tessary::engine
