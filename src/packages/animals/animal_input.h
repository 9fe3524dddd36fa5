#pragma once

#include <optional>

#include "engine/component.h"
#include "engine_extras/key.h"
#include "foundation/vectors.h"

namespace tessary::engine {

/// Lets the player steer the animal on this object with W A S D, the arrow keys or a stick, relative to the main
/// camera. The animal stands still while the player types or talks, and while this component is disabled.
class AnimalInput : public Component {
public:
    static const ClassInfo& Class();
    void OnUpdate() override;
    void OnDisabled() override;

    /// Returns the direction of the key D, in the world.
    Vector3 Right() const;

    Vector2 stick{0, 0};      ///< the input of an on-screen stick: to the right, and away from the camera
    Key modeKey = Key::None;  ///< plays the mode, unless it is playing already
    int32_t mode = 0;
    std::optional<float> heading;  ///< degrees about y; replaces the camera's heading while the camera looks elsewhere

private:
    bool IsBusy() const;
    Vector2 ReadAxis() const;
    void Steer(const Vector2& axis);
};

}  // namespace tessary::engine
