#pragma once

#include <string>
#include <string_view>

namespace tessary {

/// Turns any text into an identifier. Invalid characters are replaced by their UTF-16 code between underscores, so
/// "a-b" becomes "a_45_b".
struct NameMangler {
    /// Keeps ASCII letters, digits and "_".
    static std::string MangleSchemaIdentifier(std::string_view text);
    /// Also keeps the letters of all languages, but no digit at the start.
    static std::string MangleIdentifier(std::string_view text);
};

}  // namespace tessary
