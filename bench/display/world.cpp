/*
 * Times frames drawn by the engine and, for one scene, by plain OpenGL calls with the same
 * triangles. Studio opens the offscreen window and has to come before the bare GL calls, which
 * need its context. Crowd gives both crowd benchmarks the same positions, so their times can be
 * compared. Frames drawn ahead of the timed loop keep first-use work out of the result, and
 * glFinish makes a frame wait for its own drawing instead of leaving it to the next.
 */
#include <random>

#include "bench/support.h"
#include "display/gl_objects.h"
#include "display/window.h"
#include "display/world/shape_meshes.h"
#include "engine_extras/looks/renderer.h"
#include "foundation/platform.h"
#include "game/classes.h"
#include "game/world/grass.h"
#include "local/exhibits/stage.h"

// Without a graphics card the driver's threads do the work, so the CPU time is that of the whole process.
namespace {

using namespace tessary;
using namespace tessary::engine;

// 1000 shapes in 20 kinds make 50 of each. DrawCrowdBare cuts the positions into 20 equal runs, so
// shapeCount must stay a multiple of kindCount, or some shapes would be left out there.
constexpr int shapeCount = 1000, kindCount = 20, bladeCount = 100'000;

struct Studio {
    Studio() {
        game::RegisterGameClasses();
        if (!window.Open({.isOffscreen = true})) std::exit(1);
    }
    void Frame() {
        engine.RunFrame(1.0 / 60);
        window.Draw();
        glFinish();
    }
    void Measure(benchmark::State& state) {
        for (int i = 0; i < 3; ++i) Frame();
        AllocationCounter allocations(state);
        for (auto _ : state) Frame();
    }

    // Must stay above window: members are initialised in order of declaration, and window is taken
    // from this engine.
    Engine engine{{.content = Platform::Current().contentPath}};
    Window& window = engine.Get<Window>();
};

/// All lie in view of a camera 3 m above the origin; every shape is small enough for its coarsest mesh.
struct Crowd {
    Crowd() {
        // The fixed seed makes a second Crowd equal to the first.
        std::mt19937 random(1);
        std::uniform_real_distribution<float> across(-0.6f, 0.6f), ahead(22, 60);
        // The distance is drawn first because the sideways range grows with it: x reaches 13.2 at
        // z = 22 and 36 at z = 60.
        const auto anywhere = [&](float y) {
            const float z = ahead(random);
            return Vector3(across(random) * z, y, z);
        };
        for (int i = 0; i < shapeCount; ++i) shapes.push_back(anywhere(0.5f));
        for (int i = 0; i < bladeCount; ++i) blades.push_back(anywhere(0));
    }
    // Kinds beyond the end of the list start again at its beginning: with 6 shapes, index 27 would
    // be kind 7 and so shape 1. The list must not be empty.
    static const Shape& ShapeOf(int index) { return AllShapes()[index % kindCount % AllShapes().size()]; }
    static constexpr float Size = 0.6f;

    std::vector<Vector3> shapes, blades;
};

Camera& AddCamera(Engine& engine) {
    Camera& camera = engine.Create("Camera").Add<Camera>();
    camera.GetTransform().SetPosition({0, 3, 0});
    return camera;
}

/// With light, sky and culling, but without shadows and multisampling, for which the bare calls have no counterpart.
void DrawCrowd(benchmark::State& state) {
    Studio studio;
    studio.window.quality = {.hasMultisampling = false, .hasShadows = false};
    AddCamera(studio.engine);
    const Crowd crowd;
    for (int i = 0; i < shapeCount; ++i) {
        Renderer& renderer = studio.engine.Create("Shape").Add<Renderer>();
        renderer.GetTransform().SetPosition(crowd.shapes[i]);
        renderer.GetTransform().SetLocalScale(Vector3(Crowd::Size));
        renderer.mesh = Crowd::ShapeOf(i).name;
        // Since the choice depends on the kind, all 50 shapes of a kind share one material: i = 27
        // is kind 7 and coral, i = 35 is kind 15 and lilac.
        renderer.materials = {
            studio.engine.assets.Load<Material>(i % kindCount < 10 ? "looks/palette/coral" : "looks/palette/lilac")};
    }
    auto& grass = studio.engine.Create("Grass").Add<game::InstancedIndirectGrassRenderer>();
    grass.instanceMaterial = studio.engine.assets.Load<Material>("looks/palette/grass");
    grass.grassDensityMultiplier = 1;
    grass.drawDistance = 200;
    // Blades reach at most 36 to either side and lie between z = 22 and 60, within the limits
    // passed here. The loop that follows runs frames of no length until the grass is idle, so that
    // this preparation is not measured.
    grass.Queue({1, std::make_shared<std::vector<Vector3>>(crowd.blades), {-40, 0, 20, 40, 0, 60}});
    while (!grass.IsIdle()) studio.engine.RunFrame(0);
    studio.Measure(state);
}

// The locations are fixed in the source, so the callers can use plain numbers: uniform 0 is the
// matrix, attribute 0 the point and attribute 1 the place of the copy. Uniforms and attributes are
// numbered separately.
GLuint MakeBareProgram() {
    const char* const sources[] = {
        "#version 430\nlayout(location = 0) uniform mat4 m; layout(location = 0) in vec3 a; layout(location = 1) in "
        "vec3 b;"
        "void main() { gl_Position = m * vec4(a + b, 1); }",
        "#version 430\nout vec4 pixel; void main() { pixel = vec4(1); }"};
    const GLuint program = glCreateProgram();
    for (int i = 0; i < 2; ++i) {
        const GLuint shader = glCreateShader(i ? GL_FRAGMENT_SHADER : GL_VERTEX_SHADER);
        glShaderSource(shader, 1, &sources[i], nullptr);
        glCompileShader(shader);
        glAttachShader(program, shader);
    }
    glLinkProgram(program);
    return program;
}

// One instanced draw. The vertex array is made before the buffers, since it is what remembers the
// index buffer; drawing then takes no more than binding the array.
struct BareCall {
    BareCall(std::span<const Vector3> points, std::span<const uint32_t> indices, std::span<const Vector3> places)
        : array(MakeVertexArray()), indexCount(indices.size()), copies(places.size()) {
        MakeGlBuffer(GL_ELEMENT_ARRAY_BUFFER, indices.size_bytes(), indices.data());
        MakeGlBuffer(GL_ARRAY_BUFFER, points.size_bytes(), points.data());
        SetAttributes(0, {3}, false);
        MakeGlBuffer(GL_ARRAY_BUFFER, places.size_bytes(), places.data());
        SetAttributes(1, {3}, true);
    }
    GLuint array;
    GLsizei indexCount, copies;
};

/// The same triangles in one colour.
void DrawCrowdBare(benchmark::State& state) {
    Studio studio;
    const Camera& camera = AddCamera(studio.engine);
    const Crowd crowd;
    std::vector<BareCall> calls;
    for (int kind = 0; kind < kindCount; ++kind) {
        const Shape& shape = Crowd::ShapeOf(kind);
        const ShapeMesh mesh = shape.Make(Shape::DetailCount - 1);
        std::vector<Vector3> points;
        // Applies roundness and size here, as the bare shader only adds the place. With stretched
        // 0.8, rounded 0.5 and roundness 0.4, a coordinate becomes (0.8 + 0.2) * 0.3 = 0.3.
        for (const ShapeVertex& v : mesh.vertices)
            points.push_back((v.stretched + v.rounded * shape.roundness) * Crowd::Size / 2.0f);
        // Kind 3 takes the 50 positions from 150 on.
        calls.emplace_back(points, mesh.indices,
                           std::span(crowd.shapes).subspan(kind * shapeCount / kindCount, shapeCount / kindCount));
    }
    calls.emplace_back(
        std::vector<Vector3>{{-.1f, 0, 0}, {0, 0, 0}, {-.05f, .16f, 0}, {-.1f, .23f, 0}, {.1f, 0, 0}, {.05f, .28f, 0}},
        std::vector<uint32_t>{2, 1, 0, 3, 2, 0, 5, 4, 1}, crowd.blades);
    Framebuffer target(0);
    target.Bind({960, 540});
    glUseProgram(MakeBareProgram());
    const glm::mat4 worldToClip = camera.Projection() * camera.WorldToCamera();
    glUniformMatrix4fv(0, 1, GL_FALSE, &worldToClip[0][0]);
    glEnable(GL_DEPTH_TEST);
    const auto frame = [&] {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        for (const BareCall& call : calls) {
            // The grass was added last and must stay last. Its blades are flat and have to show
            // from both sides, while the shapes can do without their back faces.
            if (&call == &calls.back()) {
                glDisable(GL_CULL_FACE);
            } else {
                glEnable(GL_CULL_FACE);
            }
            glBindVertexArray(call.array);
            glDrawElementsInstanced(GL_TRIANGLES, call.indexCount, GL_UNSIGNED_INT, nullptr, call.copies);
        }
        glFinish();
    };
    frame();
    AllocationCounter allocations(state);
    for (auto _ : state) frame();
}

/// What a player sees first: with everything, and then without multisampling, shadows and grass, one after the other.
void DrawArrival(benchmark::State& state) {
    Studio studio;
    // Each step takes away one thing more: 0 keeps everything, 1 drops multisampling, 2 also
    // shadows, 3 also grass.
    studio.window.quality = {state.range(0) < 1, state.range(0) < 2, state.range(0) < 3};
    gallery::Stage stage(studio.engine);
    stage.Show(gallery::InTheLand("arrival", 12, {420, 465, 90}));
    studio.Measure(state);
}

void AsFrames(benchmark::internal::Benchmark* frames) {
    frames->Iterations(20)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(DrawCrowdBare)->Apply(AsFrames);
BENCHMARK(DrawCrowd)->Apply(AsFrames);
BENCHMARK(DrawArrival)->DenseRange(0, 3)->Apply(AsFrames);

}  // namespace
