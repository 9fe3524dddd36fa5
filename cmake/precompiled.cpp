// Even a target that only precompiles headers needs a source file. See folders.cmake.
