#pragma once

#include "display/gl_objects.h"
#include "display/window.h"
#include "display/world/gl_device.h"
#include "display/world/ground_painter.h"
#include "display/world/shape_painter.h"
#include "display/world/sprite_painter.h"

namespace tessary::engine {

class Camera;
class Light;

/// Draws the view of the main camera: it computes the light for the time of day, renders the shadow map, and calls the
/// painters in order. A window owns it, and the context of that window must be current during every call.
class WorldPainter {
public:
    WorldPainter(Engine& engine, const std::filesystem::path& shaders);

    /// Draws the world and leaves the target bound. Without a camera, the target becomes dark blue.
    void Draw(Framebuffer& target, const glm::ivec2& size, const Quality& quality);

    GlDevice device;

private:
    FrameView SetUpFrame(const Camera& camera, float height, bool hasShadows);
    void SetCamera(const Camera& camera);
    void SetDaylight();
    void SetLamps(const Vector3& focus);
    void SetShadowBox(const Vector3& focus);
    void DrawShadows(bool hasGrass);
    void DrawScene(const FrameView& view, const Terrain* terrain, bool hasGrass);
    void SmoothEdges(const glm::ivec2& size);

    Engine& engine_;
    Shaders shaders_;
    ShapePainter shapes_;
    GroundPainter ground_;
    SpritePainter sprites_;
    FrameValues values_{};
    std::vector<std::pair<float, const Light*>> lamps_;  ///< with their distances; used only within SetLamps
    Framebuffer multisampled_{4};
    /// The second one also has the shadows of the grass, and is only for the ground: blades would shade themselves.
    std::array<GLuint, 2> shadowMaps_{};
    GLuint valueBuffer_ = 0, shadowTarget_ = 0, unfiltered_ = 0, noVertices_ = 0;
};

}  // namespace tessary::engine
