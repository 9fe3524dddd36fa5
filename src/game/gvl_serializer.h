#pragma once

#include <string>
#include <string_view>

#include "foundation/vectors.h"

namespace tessary::game {

/// Converts a position to and from the string that is sent to a trainer at sign-in: "420,1.98,465".
struct GvlSerializer {
    static std::string serialize(const Vector3& position);
    /// Throws a FormatException unless the text begins with three finite numbers.
    static Vector3 deserializeVector3(std::string_view text);
};

}  // namespace tessary::game
