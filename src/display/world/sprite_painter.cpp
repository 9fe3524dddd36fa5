/*
 * Gathers the sprites of one frame, sorts them and draws them with a single instanced call. Discs
 * arrive through AddGroundDisc before Draw, which adds the lamps and particles itself and empties
 * the lists at the end. Draw belongs after the solid scene, because it blends over what is already
 * there, and its caller turns off depth writes first.
 */
#include "display/world/sprite_painter.h"

#include "display/gl_objects.h"
#include "display/world/shape_painter.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/looks/figure.h"
#include "engine_extras/looks/light.h"
#include "engine_extras/looks/particle_system.h"

namespace tessary::engine {
namespace {

// Both share one field with the values of ParticleShape, so no particle shape may use 4.
constexpr float glowShape = static_cast<float>(ParticleShape::Glow), groundDiscShape = 4;
constexpr float farthestSprite = 200;

}  // namespace

SpritePainter::SpritePainter() {
    vertexArray_ = MakeVertexArray();
    buffer_ = MakeGlBuffer(GL_ARRAY_BUFFER, 0, nullptr);
    SetAttributes(0, {4, 4, 2}, true);
}

void SpritePainter::AddGroundDisc(const Transform& body, const Vector3& place, float radius) {
    if (std::ranges::find(grounded_, &body) != grounded_.end()) return;
    grounded_.push_back(&body);
    sprites_.push_back({place + Vector3(0, 0.04f, 0), radius, {0.09f, 0.13f, 0.2f, 0.4f}, groundDiscShape});
}

void SpritePainter::AddLamps(Engine& engine, const FrameView& view) {
    engine.Get<ActiveList<Light>>().Walk([&](const Light& light) {
        if (light.type != LightType::Point) return;
        const Color& c = light.color;
        const Vector3 place = light.GetTransform().Position();
        const float strength = std::min(light.intensity, 1.0f) * ShapePainter::PresenceOf(light.figure.OrNull(), view);
        sprites_.push_back({place, 1.5f, {c.r, c.g, c.b, 0.6f * strength}, glowShape});
        sprites_.push_back({place, 0.5f, {1, 0.92f, 0.74f, 0.75f * strength}, glowShape});
    });
}

void SpritePainter::AddParticles(Engine& engine) {
    engine.Get<ActiveList<ParticleSystem>>().Walk([&](const ParticleSystem& system) {
        for (const Particle& particle : system.Particles()) {
            // Starts at 16 percent of the full size at age 0, is almost full at 0.15 and shrinks
            // to 60 percent at age 1.
            const float swollen =
                glm::smoothstep(-0.05f, 0.15f, particle.age) * (1 - 0.4f * particle.age * particle.age);
            Color color = system.color;
            color.a *= 1 - glm::smoothstep(0.7f, 1.0f, particle.age);
            sprites_.push_back({particle.position, system.size * particle.size * swollen, color,
                                static_cast<float>(system.shape), particle.turn});
        }
    });
}

void SpritePainter::Draw(Engine& engine, const FrameView& view, Shaders& shaders) {
    AddLamps(engine, view);
    AddParticles(engine);
    const auto distance = [&](const Sprite& sprite) { return glm::distance(sprite.place, view.eye); };
    std::erase_if(sprites_, [&](const Sprite& sprite) {
        return !(distance(sprite) < farthestSprite && view.seen.TouchesBall(sprite.place, 1.5f * sprite.radius));
    });
    // Descending order puts the discs first, below everything else, then far sprites before near
    // ones. At equal distance the larger is drawn first, so the small core of a lamp lies over its
    // wide glow.
    std::ranges::sort(sprites_, std::greater(), [&](const Sprite& sprite) {
        return std::tuple(sprite.shape == groundDiscShape, distance(sprite), sprite.radius);
    });
    if (!sprites_.empty() && shaders.Use("sprite")) {
        glBindVertexArray(vertexArray_);
        Stream<Sprite>(GL_ARRAY_BUFFER, buffer_, sprites_);
        glEnable(GL_BLEND);
        glBlendEquation(GL_FUNC_ADD);
        // Expects colours already multiplied by their alpha.
        glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        glDrawArraysInstanced(GL_TRIANGLE_STRIP, 0, 4, static_cast<GLsizei>(sprites_.size()));
        glDisable(GL_BLEND);
    }
    sprites_.clear();
    // Cleared with the sprites, or the same bodies would get no disc in the next frame.
    grounded_.clear();
}

}  // namespace tessary::engine
