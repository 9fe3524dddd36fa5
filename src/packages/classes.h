#pragma once

namespace tessary::engine {

/// Makes the classes of this folder known to content files and peers, and those of engine_extras/, on which they stand.
void RegisterPackageClasses();

}  // namespace tessary::engine
