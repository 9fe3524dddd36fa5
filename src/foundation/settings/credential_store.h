#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tessary {

/// Stores passwords and tokens in the preferences, encrypted and bound to the name of their preference key. The
/// encryption key is random, and is kept in a file that only the user can read. Like other preferences, the values are
/// persisted by Prefs::Save and removed by Prefs::DeleteKey. Main thread only.
struct CredentialStore {
    /// Stores a secret. Throws an IOException if the encryption key cannot be saved.
    static void SetString(const std::string& key, std::string_view secret);
    /// Returns a secret. Returns none if the value was changed, moved to another key or written on another device, or
    /// if the encryption key cannot be read.
    static std::optional<std::string> GetString(const std::string& key);
};

}  // namespace tessary
