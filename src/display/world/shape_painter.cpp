/*
 * Turns the active renderers into instances of shared meshes and draws them with one call per mesh
 * and pass. The constructor puts all shapes, at all levels of detail, into one vertex and one
 * index buffer. Each frame, Collect must run first: it poses the bodies, sorts what can be seen or
 * can cast a visible shadow into lists per mesh and pass, and uploads them as one buffer.
 * DrawShadows and Draw then only read the ranges that Upload has noted.
 */
#include "display/world/shape_painter.h"

#include <glm/ext/matrix_transform.hpp>

#include "display/gl_objects.h"
#include "display/world/shape_meshes.h"
#include "display/world/sprite_painter.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/looks/figure.h"
#include "engine_extras/looks/renderer.h"

namespace tessary::engine {
namespace {

constexpr float farthestShape = 250;  ///< so that a camera far below the land does not see its trees in the sky
constexpr float leastPixels = 3.5f, leastOutlined = 0.09f, leastCaster = 0.06f;
constexpr float headBelowEye = 1;  ///< the head of a trainer whom the camera follows

int DetailFor(float pixels) { return pixels > 130 ? 0 : pixels > 70 ? 1 : pixels > 36 ? 2 : 3; }

glm::mat4 Placed(const Vector3& position, const Quaternion& rotation, const Vector3& scale) {
    return glm::scale(glm::translate(glm::mat4(1), position) * glm::mat4_cast(rotation), scale);
}

template <class Value>
Value ValueOr(const std::map<std::string, Value>& values, const std::string& name, Value otherwise) {
    const auto found = values.find(name);
    return found == values.end() ? otherwise : found->second;
}

}  // namespace

ShapePainter::ShapePainter() {
    ShapeMesh all;
    for (const Shape& shape : AllShapes()) {
        for (int detail = 0; detail < Shape::DetailCount; ++detail) {
            const ShapeMesh mesh = shape.Make(detail);
            // The offsets are taken before the mesh is appended. Its indices still count from its
            // own first vertex, and the draw call adds firstVertex to them.
            meshes_.push_back({static_cast<GLint>(all.vertices.size()), all.indices.size(),
                               static_cast<GLsizei>(mesh.indices.size())});
            all.vertices.insert(all.vertices.end(), mesh.vertices.begin(), mesh.vertices.end());
            all.indices.insert(all.indices.end(), mesh.indices.begin(), mesh.indices.end());
        }
    }
    vertexArray_ = MakeVertexArray();
    MakeGlBuffer(GL_ELEMENT_ARRAY_BUFFER, std::span(all.indices).size_bytes(), all.indices.data());
    MakeGlBuffer(GL_ARRAY_BUFFER, std::span(all.vertices).size_bytes(), all.vertices.data());
    SetAttributes(0, {3, 3, 3, 2}, false);
    instanceBuffer_ = MakeGlBuffer(GL_ARRAY_BUFFER, 0, nullptr);
    // The sizes follow the order of the fields of Instance, 37 floats in all, so both must change
    // together. The twelve attributes take the locations 4 to 15, the last that OpenGL guarantees.
    SetAttributes(4, {4, 4, 4, 3, 1, 4, 3, 2, 3, 3, 3, 3}, true);
}

void ShapePainter::Collect(Engine& engine, const FrameView& view, SpritePainter& sprites) {
    for (Mesh& mesh : meshes_)
        for (std::vector<Instance>& instances : mesh.instances) instances.clear();
    Body body;
    engine.Get<ActiveList<Renderer>>().Walk([&](const Renderer& renderer) {
        // The parts of a body wake together, so they mostly follow each other.
        const Transform* const root = renderer.GetTransform().Parent().OrNull();
        // A body whose parts do not follow each other is computed again, and AddGroundDisc ignores
        // the repeated disc.
        if (root != body.root) body = BodyOf(root, view, sprites);
        Add(renderer, body, view);
    });
    AddClouds(view);
    Upload();
}

ShapePainter::Body ShapePainter::BodyOf(const Transform* root, const FrameView& view, SpritePainter& sprites) {
    if (!root) return {};
    Body body = PlacedBody(*root);
    // Taken before the pose is applied, so that the disc stays at the height of the root while it
    // follows the figure sideways.
    const Vector3 feet(body.toWorld[3]);
    Figure* const figure = root->GetObject().Get<Figure>().OrNull();
    if (!figure || !figure->IsEnabled()) return body;

    figure->Advance();
    const Figure::Offset offset = figure->OffsetOf(Figure::WholeBody);
    body.toWorld *= Placed(offset.shift, FromEulerAngles(offset.turn), {1, 1, 1});
    body.figure = figure;
    body.presence = PresenceOf(body, *figure, view);
    const float radius = figure->groundRadius * body.scale * body.presence;
    if (radius > 0 && view.seen.TouchesBall(feet, radius) && glm::distance(feet, view.eye) < farthestShape / 2)
        sprites.AddGroundDisc(*root, {body.toWorld[3].x, feet.y, body.toWorld[3].z}, radius);
    return body;
}

ShapePainter::Body ShapePainter::PlacedBody(const Transform& root) {
    const glm::mat4 toWorld = root.LocalToWorld();
    return {.root = &root,
            .toWorld = toWorld,
            .scale = std::max({glm::length(toWorld[0]), glm::length(toWorld[1]), glm::length(toWorld[2])}),
            .feet = toWorld[3].y};
}

float ShapePainter::PresenceOf(const Figure* figure, const FrameView& view) {
    return figure ? PresenceOf(PlacedBody(figure->GetTransform()), *figure, view) : 1;
}

// A figure that does not yield asks the next figure above it, and so on until one yields or none
// is left, which counts as solid.
float ShapePainter::PresenceOf(const Body& body, const Figure& figure, const FrameView& view) {
    if (figure.yieldsToCamera) {
        constexpr float fadingDistance = 0.8f;  // from the end of the foreground to the first solid figure
        // Gives 0 up to the end of the foreground, 0.5 at 0.4 beyond it and 1 from 0.8 on.
        return glm::smoothstep(0.0f, fadingDistance, DistanceFromEye(body, view.eye) - view.foreground);
    }
    const Transform* const parent = body.root->Parent().OrNull();
    return PresenceOf(parent ? parent->GetObject().Get<Figure>(Where::Parents).OrNull() : nullptr, view);
}

float ShapePainter::DistanceFromEye(const Body& body, const Vector3& eye) {
    float least = std::hypot(body.toWorld[3].x - eye.x, body.toWorld[3].z - eye.z);
    for (size_t i = 0; i < body.root->ChildCount(); ++i) {
        const Transform& part = body.root->Child(i);
        const Vector3 apart = Vector3(body.toWorld * Vector4(part.LocalPosition(), 1)) - eye;
        const Vector3 reach = part.LocalScale() * body.scale / 2.0f;
        // Only a part that reaches more than 1 below the eye counts. With its centre 0.5 above the
        // eye, a half height of 1 ends too high, but one of 2 reaches down to -1.5.
        if (apart.y - reach.y < -headBelowEye)
            least = std::min(least, std::hypot(apart.x, apart.z) - std::max(reach.x, reach.z));
    }
    return least;
}

void ShapePainter::Add(const Renderer& renderer, const Body& body, const FrameView& view) {
    const Transform& part = renderer.GetTransform();
    const Figure::Offset offset = body.figure ? body.figure->OffsetOf(part.Name()) : Figure::Offset();
    const Vector3 position = part.LocalPosition() + offset.shift, centre(body.toWorld * Vector4(position, 1));
    const float radius = glm::length(part.LocalScale()) * body.scale / 2, distance = glm::distance(centre, view.eye);
    // For example, a radius of 0.5 at a distance of 20 with 1000 focal pixels gives 50 pixels, so
    // detail 2, or detail 1 with an outline, which counts as 85.
    const float pixels = 2 * radius * view.focalPixels / std::max(distance, 0.1f);
    if (!(distance < farthestShape && pixels >= leastPixels)) return;
    // A shape out of view may still cast a shadow into it, so it is dropped only if both tests
    // fail.
    const bool isSeen = view.seen.TouchesBall(centre, radius), isShadowed = view.IsShadowed(centre, radius);
    if (!isSeen && !isShadowed) return;
    const Ref<Material> material = renderer.ShownMaterial(0);
    const Shape* const shape = material ? FindShape(renderer) : nullptr;
    if (!shape) return;

    const Quaternion rotation = FromEulerAngles(offset.turn) * part.LocalRotation();
    Instance instance = Place(*shape, body.toWorld * Placed(position, rotation, part.LocalScale()));
    instance.feet = body.root ? body.feet : centre.y - radius;
    instance.presence = body.presence;
    Paint(instance, *material);
    const bool hasOutline = body.figure && body.figure->hasOutline;
    const int detail = DetailFor(hasOutline ? 1.7f * pixels : pixels);  // an outline shows every corner
    if (material->shader == "water") return ListOf(*shape, detail, Water).push_back(instance);

    // Dissolving goes before shadow: a body with a presence of 0.5 is in Yielding even inside the
    // shadow box, and one with 0 is in none of these lists.
    const Pass pass = body.presence < 1 ? Yielding : isShadowed ? Shadowed : Plain;
    if (isSeen && body.presence > 0) ListOf(*shape, detail, pass).push_back(instance);
    if (shape->isFace) return;
    if (isSeen && hasOutline && pass != Yielding && radius > leastOutlined * body.scale)
        ListOf(*shape, detail, Outline).push_back(instance);
    if (hasOutline && body.presence == 0) return;  // an invisible trainer; trees keep their shadows
    if (isShadowed && radius > leastCaster) ListOf(*shape, radius > 0.5f ? 2 : 3, Caster).push_back(instance);
}

// Splits the matrix into unit axes and half sizes, because the vertices need the size apart from
// the edge radius. An axis of length 2 becomes a unit axis with a half size of 1. The lower bound
// avoids a division by zero for a flat shape.
ShapePainter::Instance ShapePainter::Place(const Shape& shape, const glm::mat4& toWorld) {
    Instance instance{.gradient = shape.isFace ? 0 : 0.13f};
    glm::mat4x3 placement(toWorld);
    for (int axis = 0; axis < 3; ++axis) {
        const float size = std::max(glm::length(placement[axis]), 1e-4f);
        placement[axis] /= size;
        instance.halfSize[axis] = size / 2;
    }
    instance.rows = glm::transpose(placement);
    instance.edgeRadius = shape.roundness * std::min({instance.halfSize.x, instance.halfSize.y, instance.halfSize.z});
    return instance;
}

void ShapePainter::Paint(Instance& instance, const Material& material) {
    constexpr const char* shades[] = {"_1st_ShadeColor", "_2nd_ShadeColor", "_HighColor", "_Outline_Color"};
    const Color color = ValueOr(material.colors, "_BaseColor", ValueOr(material.colors, "color", Color{1, 1, 1, 1}));
    const bool isOn = std::ranges::find(material.keywords, "_EMISSION") != material.keywords.end();
    instance.color = Squared(color);
    // Stored as differences, so a material without a shade colour falls back to its own colour and
    // gets zeros.
    for (size_t i = 0; i < instance.shades.size(); ++i)
        instance.shades[i] = Squared(ValueOr(material.colors, shades[i], color)) - instance.color;
    instance.glow = ValueOr(material.floats, "glow", 0.0f) + (isOn ? 1.5f : 0);
    instance.sway = ValueOr(material.floats, "sway", 0.0f);
    instance.leafDrift = material.mainTextureOffset.x;
}

/// They circle around the eye, so that they are always as far away as the sky.
void ShapePainter::AddClouds(const FrameView& view) {
    // The shaders' time restarts after 24000 seconds, which is ten whole rounds, so the clouds do
    // not jump then.
    constexpr float count = 17, secondsPerRound = 2400;
    const std::pair<Vector3, Vector3> balls[] = {{{0, 0, 0}, {24, 6.5f, 11}},   {{10, -0.8f, 1}, {16, 4.6f, 8}},
                                                 {{-10, -1, 1}, {15, 4.2f, 8}}, {{2, 3, 0}, {11, 8, 8}},
                                                 {{-4.5f, 2, -1}, {9, 6, 7}},   {{7.5f, 1.4f, -1}, {8, 4.6f, 6}}};
    const Shape& sphere = AllShapes().front();
    for (float i = 0; i < count; ++i) {
        // The fractions scatter the clouds without random numbers, the same in each frame. For i =
        // 1, a is 0.618 and b 0.055, which gives a size of 1.06.
        const float a = glm::fract(i * 0.618034f), b = glm::fract(i * 0.754878f + 0.3f), size = 1 + 1.1f * b;
        const Quaternion turn = FromEulerAngles({0, 360 * ((i + 0.6f * b) / count + view.time / secondsPerRound), 0});
        const glm::mat4 cloud = Placed(view.eye + turn * Vector3(0, 44 + 56 * a, 300), turn, Vector3(size));
        if (!view.seen.TouchesBall(Vector3(cloud[3]), 20 * size)) continue;
        for (const auto& [place, scale] : balls) {
            Instance instance =
                Place(sphere, cloud * Placed(place * Vector3(a < 0.5f ? 1 : -1, 1, 1), noRotation, scale));
            instance.color = {1.08f, 1.02f, 0.98f};
            instance.feet = view.eye.y;
            instance.gradient = 0.06f;
            ListOf(sphere, 1, Cloud).push_back(instance);
        }
    }
}

const Shape* ShapePainter::FindShape(const Renderer& renderer) {
    const auto found = std::ranges::find(AllShapes(), renderer.mesh, &Shape::name);
    if (found != AllShapes().end()) return &*found;
    // The set remembers the name, so each unknown name is reported once and not in each frame.
    if (unknownShapes_.insert(renderer.mesh).second)
        EngineConsole::Warning(Format("There is no mesh \"{0}\", so {1} is not drawn", renderer.mesh, renderer.Name()));
    return nullptr;
}

std::vector<ShapePainter::Instance>& ShapePainter::ListOf(const Shape& shape, int detail, Pass pass) {
    // The constructor adds the levels of detail shape by shape, so detail 3 of the shape at index
    // 2 is mesh 11. The shape must be an element of AllShapes and not a copy, because its address
    // gives its index.
    return meshes_[(&shape - AllShapes().data()) * Shape::DetailCount + detail].instances[pass];
}

void ShapePainter::Upload() {
    uploaded_.clear();
    for (Mesh& mesh : meshes_) {
        for (int pass = 0; pass < PassCount; ++pass) {
            // Noted before the list is appended: lists of 3, 0 and 2 instances start at 0, 3 and
            // 3.
            mesh.firstInstance[pass] = static_cast<GLuint>(uploaded_.size());
            uploaded_.insert(uploaded_.end(), mesh.instances[pass].begin(), mesh.instances[pass].end());
        }
    }
    Stream<Instance>(GL_ARRAY_BUFFER, instanceBuffer_, uploaded_);
}

void ShapePainter::DrawShadows(Shaders& shaders) const { DrawPass(shaders, Caster); }

void ShapePainter::Draw(Shaders& shaders) const {
    for (const Pass pass : {Shadowed, Plain, Yielding, Water, Cloud}) DrawPass(shaders, pass);
    glCullFace(GL_FRONT);  // an outline is the back of a slightly larger shape
    DrawPass(shaders, Outline);
    // Must be restored, because ResetGlState enables culling but does not choose the side.
    glCullFace(GL_BACK);
}

void ShapePainter::DrawPass(Shaders& shaders, Pass pass) const {
    // In the order of Pass, which indexes it.
    constexpr std::string_view variants[PassCount] = {"SHADOWED", "PLAIN",   "YIELDING", "WATER",
                                                      "CLOUD",    "OUTLINE", "CASTER"};
    if (!shaders.Use("shape", variants[pass])) return;
    glBindVertexArray(vertexArray_);
    for (const Mesh& mesh : meshes_) {
        if (mesh.instances[pass].empty()) continue;
        // The index offset is in bytes. The last argument shifts the instance attributes to this
        // list's part of the buffer, so the vertex array stays as it is.
        glDrawElementsInstancedBaseVertexBaseInstance(
            GL_TRIANGLES, mesh.indexCount, GL_UNSIGNED_INT, reinterpret_cast<void*>(mesh.firstIndex * sizeof(uint32_t)),
            static_cast<GLsizei>(mesh.instances[pass].size()), mesh.firstVertex, mesh.firstInstance[pass]);
    }
}

}  // namespace tessary::engine
