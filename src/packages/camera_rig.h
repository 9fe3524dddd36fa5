#pragma once

#include <functional>
#include <string_view>

#include "engine/component.h"
#include "foundation/vectors.h"

/// The follow camera: a rig moves the main camera behind the target that was activated last.
namespace tessary::engine {

/// Describes how the camera frames a target, in metres and degrees.
struct CameraView {
    static const ClassInfo& Class();

    float distance = 6.6f, height = 2.5f;   ///< of the camera, behind and above the target
    float aimAhead = 3, aimHeight = 1.55f;  ///< of the point at which it looks
    float fieldOfView = 44;
    // While the rig recentres: how far along the heading bias the middle of the picture lies, and how far the camera is
    // turned from that direction. A fight is seen from the side so.
    float lead = 0, turn = 0;
};

class CameraTarget : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    CameraView view;

private:
    ListPlace placeOnStage_;
};

/// What turns the rigs of an engine: engine.Get<CameraAxes>(). It is asked for "Mouse X" and "Mouse Y" once a frame and
/// answers in degrees to the right and upwards. Without a provider one drags with the right mouse button.
struct CameraAxes {
    explicit CameraAxes(Engine&) {}
    std::function<float(std::string_view axis)> provider;
};

/// Moves the main camera. While the rig is disabled, other code may move the camera; afterwards the camera glides back
/// from where it was left.
class CameraRig : public Component {
public:
    static const ClassInfo& Class();
    void OnLateUpdate() override;

    bool isRecentring = false;  ///< turns towards the heading bias by itself
    float headingBias = 0;      ///< degrees about y, from the world's forward axis
    float heading = 0;          ///< where the camera looks, likewise; after a jump as the target does
    float lift = 0;             ///< degrees above the view's own height

private:
    Vector2 ReadAxes();
    void Turn(const CameraView& view, float seconds);
    float LeastHeight(const Vector3& eye, const Vector3& target) const;

    const CameraTarget* followed_ = nullptr;  ///< only to compare: it may be gone
    Vector3 lastTarget_{0, 0, 0};
    Vector2 lastPointer_{0, 0};
    float aimDistance_ = 10;
};

}  // namespace tessary::engine
