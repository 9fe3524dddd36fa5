#pragma once

#include <string>
#include <string_view>

namespace tessary {

/// Turns any text into an identifier. What an identifier cannot contain becomes its UTF-16 code between underscores, so
/// "a-b" becomes "a_45_b".
struct NameMangler {
    /// Keeps ASCII letters, digits and "_".
    static std::string MangleSchemaIdentifier(std::string_view text);
    /// Keeps the letters of all languages too, and no digit at the start.
    static std::string MangleIdentifier(std::string_view text);
};

}  // namespace tessary
