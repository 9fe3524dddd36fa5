#pragma once

#include <vector>

#include "display/world/frame.h"
#include "display/world/shaders.h"

namespace tessary::engine {

class Engine;
class Transform;

/// Draws the transparent sprites: the soft discs under bodies, particles, and the glow of lamps. They are drawn last,
/// from back to front.
class SpritePainter {
public:
    SpritePainter();

    /// Adds the soft disc under a body to the next Draw. Repeated calls for the same body have no effect.
    void AddGroundDisc(const Transform& body, const Vector3& place, float radius);
    void Draw(Engine& engine, const FrameView& view, Shaders& shaders);

private:
    struct Sprite {
        Vector3 place;
        float radius;
        Color color;
        float shape, turn;
    };
    void AddLamps(Engine& engine, const FrameView& view);
    void AddParticles(Engine& engine);

    std::vector<Sprite> sprites_;
    std::vector<const Transform*> grounded_;
    GLuint vertexArray_ = 0, buffer_ = 0;
};

}  // namespace tessary::engine
