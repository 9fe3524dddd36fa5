#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tessary {

/// A semantic version, such as "1.2.3-beta.1+exp.sha". Missing numbers are 0, so "1" is 1.0.0.
struct SemVersion {
    bool IsInitialized = false;  ///< it was parsed
    int32_t Major = 0, Minor = 0, Patch = 0;
    std::string Prerelease, Build;

    /// Ignores what follows the version. Fails with an ArgumentException.
    static SemVersion Parse(std::string_view text);
    static std::optional<SemVersion> TryParse(std::string_view text);
};

}  // namespace tessary
