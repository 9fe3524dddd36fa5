#pragma once

namespace tessary::engine {

/// Registers the classes of this folder for content files and peers, along with those of engine_extras/ that they need.
void RegisterPackageClasses();

}  // namespace tessary::engine
