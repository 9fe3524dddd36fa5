// A target needs a source file, also one that only precompiles headers (folders.cmake).
