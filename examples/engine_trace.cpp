/*
 * Prints what trace::Run returns for the platform's content folder; the scene and the recording
 * are in the header.
 */
#include "examples/engine_trace.h"

#include <iostream>

#include "foundation/platform.h"
#include "foundation/program.h"

int main() {
    return tessary::Program("Prints the order in which the engine calls the components of a small scene.").Run([] {
        std::cout << trace::Run(tessary::Platform::Current().contentPath);
        return 0;
    });
}
