#pragma once

#include "engine/component.h"
#include "engine_extras/looks/view_volume.h"

namespace tessary::engine {

/// A perspective camera that looks along the forward axis of its transform. The world is right-handed: a camera that
/// looks towards +x has +z on its right. Screen points are in pixels from the lower left corner of Input::windowSize,
/// and their z is the distance in front of the camera.
class Camera : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    /// Returns the first active camera, which the window shows, or none.
    static Ref<Camera> Main(Engine& engine);

    Vector3 Right() const;  ///< the direction that points to the right on the screen
    void LookAt(const Vector3& point);

    glm::mat4 WorldToCamera() const;
    glm::mat4 Projection() const { return ProjectionUpTo(farClip); }
    /// Returns the part of the view up to a distance. Keep the result for repeated tests.
    ViewVolume VolumeUpTo(float distance) const { return ViewVolume(ProjectionUpTo(distance) * WorldToCamera()); }

    Vector3 ScreenToWorld(const Vector3& point) const;
    /// Projects a point to the screen. If z is not positive, the point is behind the camera, and x and y are
    /// meaningless.
    Vector3 WorldToScreen(const Vector3& point) const;

    float fieldOfView = 44;  ///< vertical, in degrees
    float nearClip = 0.15f, farClip = 700;
    /// A little less than the distance to a trainer whom the camera follows.
    static constexpr float NormalForeground = 5;
    /// The distance over ground up to which yielding figures are dissolved.
    float foreground = NormalForeground;

private:
    glm::mat4 ProjectionUpTo(float distance) const;
    float FocalPixels() const;
    Vector2 WindowSize() const;

    ListPlace listPlace_;
};

}  // namespace tessary::engine
