/*
 * Builds the class info of Probe once, on first use.
 */
#include "tests/engine/engine_fixture.h"

namespace engine {

const ClassInfo& Probe::Class() {
    static const ClassInfo info = Describe<Probe, Component>("Test.Probe");
    return info;
}

}  // namespace engine
