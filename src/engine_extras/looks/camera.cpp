/*
 * Turns the transform of a camera into matrices and converts points between the window and the
 * world. Enabled cameras stand in a list of the engine, whose first entry is the main one. Both
 * conversions use one focal length in pixels, derived from the window height and the vertical
 * field of view, so they agree with each other and with the projection.
 */
#include "engine_extras/looks/camera.h"

#include <glm/ext/matrix_clip_space.hpp>
#include <glm/ext/matrix_transform.hpp>

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/input.h"

namespace tessary::engine {

const ClassInfo& Camera::Class() {
    static const ClassInfo info = Describe<Camera, Component>("OrvelEngine.Camera")
                                      .Field<&Camera::fieldOfView>("fieldOfView")
                                      .Field<&Camera::nearClip>("nearClip")
                                      .Field<&Camera::farClip>("farClip");
    return info;
}

void Camera::OnEnabled() { GetEngine().Get<ActiveList<Camera>>().Add(*this, listPlace_); }

void Camera::OnDisabled() { GetEngine().Get<ActiveList<Camera>>().Remove(listPlace_); }

Ref<Camera> Camera::Main(Engine& engine) { return engine.Get<ActiveList<Camera>>().First(); }

Vector3 Camera::Right() const { return GetTransform().Rotation() * Vector3(-1, 0, 0); }

void Camera::LookAt(const Vector3& point) {
    const Vector3 way = point - GetTransform().Position();
    // A positive pitch looks down: a point 1 below and 1 ahead gives 45 degrees.
    const float down = std::atan2(-way.y, std::hypot(way.x, way.z));
    GetTransform().SetEulerAngles(glm::degrees(Vector3(down, std::atan2(way.x, way.z), 0)));
}

glm::mat4 Camera::WorldToCamera() const {
    const Quaternion halfTurn(0, 0, 1, 0);  // the graphics library looks along -z
    // Points are first moved, then turned by the inverse rotation, which is the conjugate for a
    // unit quaternion.
    return glm::translate(glm::mat4_cast(glm::conjugate(GetTransform().Rotation() * halfTurn)),
                          -GetTransform().Position());
}

glm::mat4 Camera::ProjectionUpTo(float distance) const {
    const Vector2 size = WindowSize();
    return glm::perspective(glm::radians(fieldOfView), size.x / size.y, nearClip, distance);
}

Vector3 Camera::ScreenToWorld(const Vector3& point) const {
    // At 90 degrees and a height of 1000 the focal length is 500, so a pixel 250 right of the
    // centre at depth 2 lies 1 to the right.
    const Vector2 across = (Vector2(point) - WindowSize() / 2.0f) * point.z / FocalPixels();
    return GetTransform().Position() + GetTransform().Rotation() * Vector3(-across.x, across.y, point.z);
}

Vector3 Camera::WorldToScreen(const Vector3& point) const {
    const Vector3 seen(WorldToCamera() * Vector4(point, 1));
    // The lower limit avoids a division by zero for points in the plane of the camera.
    return {WindowSize() / 2.0f + Vector2(seen) * FocalPixels() / std::max(-seen.z, 1e-6f), -seen.z};
}

float Camera::FocalPixels() const { return WindowSize().y / 2 / std::tan(glm::radians(fieldOfView) / 2); }

// At least 1 each way, so that an empty window causes no division by zero.
Vector2 Camera::WindowSize() const { return glm::max(GetEngine().Get<Input>().windowSize, 1.0f); }

}  // namespace tessary::engine
