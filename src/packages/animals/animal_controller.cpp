#include "packages/animals/animal_controller.h"

#include "engine/describe.h"

namespace tessary::engine {

const ClassInfo& AnimalController::Class() {
    static const ClassInfo info = Describe<AnimalController, Component>("OrvelEngine.AnimalController")
                                      .Property<&AnimalController::Grounded, &AnimalController::SetGrounded>("Grounded")
                                      .Stored();
    return info;
}

}  // namespace tessary::engine
