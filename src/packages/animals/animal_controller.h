#pragma once

#include "engine/component.h"

namespace tessary::engine {

/// What moves a creature or a trainer over the ground. On copies of other peers it is switched off and only holds what
/// arrives.
class AnimalController : public Component {
public:
    static const ClassInfo& Class();

    /// Not the animator's parameter of the same name: the two travel apart.
    bool Grounded() const { return isGrounded_; }
    void SetGrounded(bool isGrounded) { isGrounded_ = isGrounded; }

private:
    bool isGrounded_ = false;
};

}  // namespace tessary::engine
