#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tessary {

/// A semantic version, such as "1.2.3-beta.1+exp.sha". Missing numbers are 0, so "1" is 1.0.0.
struct SemVersion {
    bool IsInitialized = false;  ///< whether it was parsed
    int32_t Major = 0, Minor = 0, Patch = 0;
    std::string Prerelease, Build;

    /// Parses a version, and ignores any text after it. Throws an ArgumentException if there is none.
    static SemVersion Parse(std::string_view text);
    static std::optional<SemVersion> TryParse(std::string_view text);
};

}  // namespace tessary
