#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tessary {

/// Stores passwords and tokens in the preferences, encrypted and bound to the name of their preference key. The
/// encryption key is random, and is kept in a file that only the user can read. Like other preferences, the values are
/// persisted by Prefs::Save and removed by Prefs::DeleteKey. Main thread only.
struct CredentialStore {
    /// Fails with an IOException when the cipher's key cannot be kept.
    static void SetString(const std::string& key, std::string_view secret);
    /// None also for a value that was changed, moved to another key or written on another device.
    static std::optional<std::string> GetString(const std::string& key);
};

}  // namespace tessary
