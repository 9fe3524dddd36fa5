// uses: engine
// Prints in which order the engine calls the components of a small scene.
#include "engine_trace.h"
#include "foundation/platform.h"

#include <iostream>

int main() { std::cout << trace::Run(tessary::Platform::Current().contentPath); }
