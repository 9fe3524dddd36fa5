#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "engine/component.h"
#include "foundation/vectors.h"

/// The follow camera: a rig moves the main camera behind the target that was activated last.
namespace tessary::engine {

/// Describes how the camera frames a target, in metres and degrees.
struct CameraView {
    static const ClassInfo& Class();

    float distance = 6.6f, height = 2.5f;  ///< the camera's distance behind the target and height above it
    float aimAhead = 3,
          aimHeight = 1.55f;  ///< the point at which the camera looks, in front of the target and above its feet
    float fieldOfView = 44;
    // Used while the rig recentres, to show a fight from the side: how far the centre of the view is from the target,
    // along the heading bias, and the angle between the camera and that direction.
    float lead = 0, turn = 0;
};

class CameraTarget : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    CameraView view;
    /// How far a recentring rig must show the scene along its heading bias. From there on the view widens; a shorter
    /// distance fits into it. Enabling the target sets it to 0.
    float span = 0;

private:
    ListPlace listPlace_;
};

/// Provides the input that turns the camera rigs of an engine: engine.Get<CameraAxes>(). The provider is called once a
/// frame for "Mouse X" and "Mouse Y", and returns degrees to the right and upwards. Without one, the player drags with
/// the right mouse button, or over the land with the left one or a finger, and a walking target tows the camera.
struct CameraAxes {
    explicit CameraAxes(Engine&) {}
    std::function<float(std::string_view axis)> provider;
};

/// Moves the main camera. While the rig is disabled, other code may move the camera; afterwards the camera glides back
/// from where it was left.
class CameraRig : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnLateUpdate() override;

    bool isRecentring = false;  ///< whether the camera turns towards the heading bias
    float headingBias = 0;      ///< in degrees about y, from the world's forward axis
    float heading = 0;          ///< the direction of the camera, in the same form; after a jump, that of the target
    float lift = 0;             ///< degrees above the normal height of the view; after a jump, 0

private:
    std::optional<Vector2> ReadDrag();
    void Turn(const CameraView& view, const Vector3& way, float seconds);
    Vector3 AboveGround(Vector3 eye, const Vector3& target) const;

    const CameraTarget* followed_ = nullptr;  ///< only for comparison, because it may have been destroyed
    Vector3 lastTarget_{0, 0, 0};
    Vector2 lastPointer_{0, 0};
    float speed_ = 1;  ///< grows from 0 to 1 while the camera sets off to another view
};

}  // namespace tessary::engine
