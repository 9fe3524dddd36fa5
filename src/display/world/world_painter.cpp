#include "display/world/world_painter.h"

#include <glm/ext/matrix_clip_space.hpp>
#include <glm/ext/matrix_transform.hpp>

#include "display/world/daylight.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/light.h"
#include "engine_extras/looks/terrain.h"

namespace tessary::engine {
namespace {

constexpr int shadowTexels = 1024;
constexpr float shadowWidth = 34, shadowDepth = 100;
constexpr float focusDistance = 15;   ///< the distance from the camera to the centre of the area with shadows and lamps
constexpr double windPeriod = 24000;  ///< seconds after which the shaders' time restarts, before it loses precision

/// Resets the OpenGL state that the UI of the last frame may have changed.
void ResetGlState() {
    for (const GLenum feature : {GL_BLEND, GL_SCISSOR_TEST, GL_STENCIL_TEST}) glDisable(feature);
    for (const GLenum feature : {GL_DEPTH_TEST, GL_CULL_FACE}) glEnable(feature);
    glDepthFunc(GL_LEQUAL);
    glDepthMask(GL_TRUE);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    glClearColor(0.184f, 0.227f, 0.4f, 1);
}

}  // namespace

WorldPainter::WorldPainter(Engine& engine, const std::filesystem::path& shaders) : engine_(engine), shaders_(shaders) {
    valueBuffer_ = MakeGlBuffer(GL_UNIFORM_BUFFER, 0, nullptr);
    noVertices_ = MakeVertexArray();
    for (GLuint& map : shadowMaps_) {
        map = MakeTexture();
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_DEPTH_COMPONENT16, shadowTexels, shadowTexels);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
    }
    glGenFramebuffers(1, &shadowTarget_);
    glBindFramebuffer(GL_FRAMEBUFFER, shadowTarget_);
    glDrawBuffer(GL_NONE);
    unfiltered_ = MakeTexture();
}

void WorldPainter::Draw(Framebuffer& target, const glm::ivec2& size, const Quality& quality) {
    ResetGlState();
    target.Bind(size);
    const Ref<Camera> camera = Camera::Main(engine_);
    if (!camera) return glClear(GL_COLOR_BUFFER_BIT);

    const FrameView view = SetUpFrame(*camera, static_cast<float>(size.y), quality.hasShadows);
    const Terrain* const terrain = engine_.Get<ActiveList<Terrain>>().First();
    ground_.Bind(terrain);
    shapes_.Collect(engine_, view, sprites_);
    if (quality.hasGrass) device.RunKernels(shaders_);
    if (quality.hasShadows) DrawShadows(quality.hasGrass && quality.hasMultisampling);

    (quality.hasMultisampling ? multisampled_ : target).Bind(size);
    DrawScene(view, terrain, quality.hasGrass);
    if (!quality.hasMultisampling) return SmoothEdges(size);
    multisampled_.CopyTo(target.Id());
}

FrameView WorldPainter::SetUpFrame(const Camera& camera, float height, bool hasShadows) {
    const Transform& eye = camera.GetTransform();
    const Vector3 focus = eye.Position() + eye.Forward() * focusDistance;
    SetCamera(camera);
    SetDaylight();
    SetLamps(focus);
    SetShadowBox(hasShadows ? focus : focus + 1e4f);  // everything outside of the box is sunlit
    values_.time = static_cast<float>(std::fmod(engine_.clock.Time(), windPeriod));
    Stream<FrameValues>(GL_UNIFORM_BUFFER, valueBuffer_, {&values_, 1});
    glBindBufferBase(GL_UNIFORM_BUFFER, 0, valueBuffer_);

    FrameView view{eye.Position(), camera.Projection()[1][1] * height / 2, values_.time, camera.foreground,
                   ViewVolume(values_.worldToClip)};
    if (hasShadows) view.shadowed.emplace(values_.worldToShadow);
    return view;
}

void WorldPainter::SetCamera(const Camera& camera) {
    const glm::mat4 projection = camera.Projection(), worldToCamera = camera.WorldToCamera();
    const glm::mat4 turn{glm::mat3(worldToCamera)};
    values_.worldToClip = projection * worldToCamera;
    values_.clipToWorld = glm::inverse(projection * turn);
    values_.eye = {camera.GetTransform().Position(), 1};
    values_.eyeRight = glm::transpose(turn)[0];
    values_.eyeUp = glm::transpose(turn)[1];
}

void WorldPainter::SetDaylight() {
    const Light* sun = nullptr;
    engine_.Get<ActiveList<Light>>().Walk([&](const Light& light) {
        if (!sun && light.type == LightType::Directional) sun = &light;
    });
    const float hour = sun ? sun->Hour() : 12;
    const Quaternion turn = sun ? sun->GetTransform().Rotation() : FromEulerAngles({90, 0, 0});
    const Vector3 strength =
        sun ? Squared(sun->color) * std::max(sun->intensity, std::min(2 * sun->intensity, 1.0f)) : Vector3(1);
    const SunPlace place = SunPlace::At(hour, turn * Vector3(0, 0, -1), turn * Vector3(1, 0, 0));
    const Daylight day = Daylight::At(hour);
    values_.towardsLight = {place.light, 0};
    values_.towardsDisc = {place.disc, place.isMoon};
    values_.sunLight = {day.sun * strength, 0};
    values_.skyLight = {day.sky, 0};
    values_.groundLight = {day.ground, 0};
    values_.horizon = {day.horizon, 0};
    values_.zenith = {day.zenith, 0};
    values_.glow = {day.glow, 0};
    values_.fogPerMetre = day.fogPerMetre;
    values_.stars = day.stars;
}

void WorldPainter::SetLamps(const Vector3& focus) {
    lamps_.clear();
    engine_.Get<ActiveList<Light>>().Walk([&](const Light& light) {
        const float distance = glm::distance(light.GetTransform().Position(), focus);
        if (light.type == LightType::Point && light.range > 0 && distance < 200) lamps_.emplace_back(distance, &light);
    });
    std::ranges::sort(lamps_);
    values_.lampLights = {};  // the shaders add up all eight
    const size_t count = std::min(lamps_.size(), FrameValues::MostLamps);
    const float firstLeftOut = count < lamps_.size() ? lamps_[count].first : 200;
    for (size_t i = 0; i < count; ++i) {
        const auto& [distance, lamp] = lamps_[i];
        const float kept =
            std::min((firstLeftOut - distance) / 5, 1.0f);  // a lamp fades out before another one replaces it
        values_.lampPlaces[i] = {lamp->GetTransform().Position(), 1 / (lamp->range * lamp->range)};
        values_.lampLights[i] = {Squared(lamp->color) * lamp->intensity * kept, 0};
    }
}

/// Places the box of the shadow map. It moves in whole texels, because otherwise the edges of shadows would flicker
/// while the camera moves. The grid starts at a point nearby, because a distant origin would shift it quickly when the
/// sun turns.
void WorldPainter::SetShadowBox(const Vector3& focus) {
    constexpr float texel = shadowWidth / shadowTexels, anchorSpacing = 16;
    const Vector3 anchor = glm::round(focus / anchorSpacing) * anchorSpacing;
    const glm::mat4 worldToLight = glm::lookAt(anchor, anchor - Vector3(values_.towardsLight), Vector3(0, 1, 0));
    const Vector3 middle = glm::floor(Vector3(worldToLight * Vector4(focus, 1)) / texel) * texel;
    const Vector3 half = Vector3(shadowWidth, shadowWidth, shadowDepth) / 2.0f;
    values_.worldToShadow = glm::ortho(-half.x, half.x, -half.y, half.y, -half.z, half.z) *
                            glm::translate(glm::mat4(1), -middle) * worldToLight;
}

void WorldPainter::DrawShadows(bool hasGrass) {
    glBindFramebuffer(GL_FRAMEBUFFER, shadowTarget_);
    glViewport(0, 0, shadowTexels, shadowTexels);
    glEnable(GL_POLYGON_OFFSET_FILL);
    glPolygonOffset(3, 12);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, shadowMaps_[0], 0);
    glClear(GL_DEPTH_BUFFER_BIT);
    shapes_.DrawShadows(shaders_);
    glCopyImageSubData(shadowMaps_[0], GL_TEXTURE_2D, 0, 0, 0, 0, shadowMaps_[1], GL_TEXTURE_2D, 0, 0, 0, 0,
                       shadowTexels, shadowTexels, 1);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, shadowMaps_[1], 0);
    glDisable(GL_CULL_FACE);
    if (hasGrass) device.DrawShadows(shaders_);
    glEnable(GL_CULL_FACE);
    glDisable(GL_POLYGON_OFFSET_FILL);
}

/// Draws the parts of the scene. A software driver begins to draw only when it is flushed. The ground comes first,
/// because it is prepared quickly and drawn slowly: the driver's threads draw it while this thread prepares the shapes.
void WorldPainter::DrawScene(const FrameView& view, const Terrain* terrain, bool hasGrass) {
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glBindTexture(GL_TEXTURE_2D, shadowMaps_[1]);
    if (terrain) ground_.Draw(*terrain, view, shaders_);
    glFlush();
    glBindTexture(GL_TEXTURE_2D, shadowMaps_[0]);
    shapes_.Draw(shaders_);
    glFlush();

    glDisable(GL_CULL_FACE);
    if (hasGrass) device.Draw(shaders_);
    glDepthMask(GL_FALSE);
    glBindVertexArray(noVertices_);
    if (shaders_.Use("sky", values_.stars > 0 ? "STARRY" : "PLAIN")) glDrawArrays(GL_TRIANGLES, 0, 3);
    sprites_.Draw(engine_, view, shaders_);
    glDisable(GL_DEPTH_TEST);
}

/// Draws the finished picture again, through the filter that smooths its edges.
void WorldPainter::SmoothEdges(const glm::ivec2& size) {
    glBindTexture(GL_TEXTURE_2D, unfiltered_);
    glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 0, 0, size.x, size.y, 0);
    glBindVertexArray(noVertices_);
    if (shaders_.Use("edges")) glDrawArrays(GL_TRIANGLES, 0, 3);
}

}  // namespace tessary::engine
