#include "packages/classes.h"

#include "engine/class_info.h"
#include "engine_extras/classes.h"
#include "packages/animals/animal_controller.h"
#include "packages/camera_rig.h"

namespace tessary::engine {

void RegisterPackageClasses() {
    RegisterExtraClasses();
    RegisterClasses({&CameraRig::Class(), &CameraTarget::Class()});
    RegisterClasses({&AnimalController::Class()});
}

}  // namespace tessary::engine
