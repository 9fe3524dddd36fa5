#pragma once

#include <array>
#include <set>
#include <string>
#include <vector>

#include "display/world/frame.h"
#include "display/world/shaders.h"

namespace tessary::engine {

class Engine;
class Figure;
class Renderer;
class SpritePainter;
class Transform;
struct Material;
struct Shape;

/// Draws the visible renderers in their poses, and the clouds. It chooses the level of detail by size on screen, and
/// draws all instances of a mesh in one call. It reads these material values: the colour "_BaseColor" or else "color",
/// the shader "water", and the floats "glow" (emitted light, much stronger with "_EMISSION") and "sway" (movement in
/// the wind, per metre of height). A toon material also has the colours "_1st_ShadeColor" and "_2nd_ShadeColor" away
/// from the light, "_HighColor" and "_Outline_Color". The main texture offset moves a pattern of leaves.
class ShapePainter {
public:
    ShapePainter();

    /// Selects and uploads the shapes of this frame. Adds the shadows under figures to the sprites.
    void Collect(Engine& engine, const FrameView& view, SpritePainter& sprites);
    void DrawShadows(Shaders& shaders) const;
    void Draw(Shaders& shaders) const;

    /// Returns how solid a figure is, from 0 to 1. A figure that is attached to another one dissolves with it, like the
    /// apples of a tree. Returns 1 without a figure.
    static float PresenceOf(const Figure* figure, const FrameView& view);

private:
    enum Pass { Shadowed, Plain, Yielding, Water, Cloud, Outline, Caster, PassCount };
    struct Instance {
        glm::mat3x4 rows;  ///< rotation and position
        Vector3 halfSize;
        float edgeRadius;
        Vector3 color;
        float glow;
        float feet, gradient, sway;
        float presence;
        float leafDrift;
        std::array<Vector3, 4> shades;  ///< relative to the colour
    };
    struct Mesh {
        GLint firstVertex = 0;
        size_t firstIndex = 0;
        GLsizei indexCount = 0;
        std::array<std::vector<Instance>, PassCount> instances;
        std::array<GLuint, PassCount> firstInstance{};
    };
    /// The data shared by the renderers under one parent.
    struct Body {
        const Transform* root = nullptr;
        const Figure* figure = nullptr;
        glm::mat4 toWorld{1};
        float scale = 1, feet = 0;
        float presence = 1;  ///< the share of its pixels that are drawn
    };

    static Body BodyOf(const Transform* root, const FrameView& view, SpritePainter& sprites);
    static Body PlacedBody(const Transform& root);
    static float PresenceOf(const Body& body, const Figure& figure, const FrameView& view);
    /// On the ground, to the middle of the body or to the nearest part that is low enough to hide a trainer.
    static float DistanceFromEye(const Body& body, const Vector3& eye);
    static Instance Place(const Shape& shape, const glm::mat4& toWorld);
    static void Paint(Instance& instance, const Material& material);
    void Add(const Renderer& renderer, const Body& body, const FrameView& view);
    void AddClouds(const FrameView& view);
    const Shape* FindShape(const Renderer& renderer);
    std::vector<Instance>& ListOf(const Shape& shape, int detail, Pass pass);
    void Upload();
    void DrawPass(Shaders& shaders, Pass pass) const;

    std::vector<Mesh> meshes_;  ///< grouped by shape, with all levels of detail of each
    std::vector<Instance> uploaded_;
    std::set<std::string> unknownShapes_;
    GLuint vertexArray_ = 0, instanceBuffer_ = 0;
};

}  // namespace tessary::engine
