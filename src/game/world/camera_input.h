#pragma once

#include <string>

#include "engine/component.h"
#include "foundation/vectors.h"

namespace tessary::game {

/// Turns the camera rigs of its engine by `delta` instead of the mouse, once it has started. When it is destroyed, the
/// mouse turns them again, unless another mapper has taken over.
class CameraInputMapper : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnStart() override;
    void OnDestroyed() override;

    float GetInputAxis(std::string_view axisName) const;
    /// Sets the degrees for each frame until the next call.
    void CameraInput(const Vector2& value) { delta = value; }

    std::string TouchXInputMapTo = "Mouse X", TouchYInputMapTo = "Mouse Y";
    Vector2 delta{0, 0};
};

}  // namespace tessary::game
