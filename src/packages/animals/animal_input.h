#pragma once

#include "engine/component.h"
#include "engine_extras/key.h"
#include "foundation/vectors.h"

namespace tessary::engine {

/// Lets the player steer the animal on its object, as the main camera sees it: by W A S D, the arrows or a stick. It
/// stands while he types or talks, and when this is switched off.
class AnimalInput : public Component {
public:
    static const ClassInfo& Class();
    void OnUpdate() override;
    void OnDisabled() override;

    Vector2 stick{0, 0};      ///< of a control on the screen: to the right, and away from the camera
    Key modeKey = Key::None;  ///< plays the mode, unless one is playing
    int32_t mode = 0;

private:
    bool IsBusy() const;
    Vector2 ReadAxis() const;
    void Steer(const Vector2& axis);
};

}  // namespace tessary::engine
