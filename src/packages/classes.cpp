#include "packages/classes.h"

#include "engine/class_info.h"
#include "engine_extras/classes.h"
#include "packages/animals/animal_controller.h"

namespace tessary::engine {

void RegisterPackageClasses() {
    RegisterExtraClasses();
    RegisterClasses({&AnimalController::Class()});
}

}  // namespace tessary::engine
