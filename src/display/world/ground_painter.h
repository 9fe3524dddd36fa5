#pragma once

#include <vector>

#include "display/world/frame.h"
#include "display/world/shaders.h"

namespace tessary::engine {

class Terrain;

/// Draws a terrain up to the horizon as instances of one small grid, which get larger with distance; the shader lifts
/// their vertices onto the hills. Paths and dark ground are in a texture, so they keep their shape on a coarse grid.
class GroundPainter {
public:
    GroundPainter();

    /// Passes the heights and the paint of a terrain, or of none, to all shaders. Uploads them only if the terrain has
    /// changed.
    void Bind(const Terrain* terrain);
    void Draw(const Terrain& terrain, const FrameView& view, Shaders& shaders);

private:
    void UploadHills(const Terrain* terrain) const;
    void UploadPaint(const Terrain* terrain) const;
    void AddPatches(const Terrain& terrain, const FrameView& view, const Vector2& corner, float size);

    std::vector<Vector3> shadowed_, plain_;  ///< the patches: x and z of the corner, and the size
    int64_t terrainId_ = -1;
    GLsizei indexCount_ = 0;
    GLuint vertexArray_ = 0, patchBuffer_ = 0, hillBuffer_ = 0, paint_ = 0;
};

}  // namespace tessary::engine
