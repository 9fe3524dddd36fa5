#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tessary {

/// Passwords and tokens among the preferences: encrypted, and bound to the name of their key. The cipher's key is a
/// random one, in a file that only the user may read. Like all preferences they last once Prefs::Save has run, and go
/// with Prefs::DeleteKey. Main thread only.
struct CredentialStore {
    /// Fails with an IOException when the cipher's key cannot be kept.
    static void SetString(const std::string& key, std::string_view secret);
    /// None also for a value that was changed, moved to another key or written on another device.
    static std::optional<std::string> GetString(const std::string& key);
};

}  // namespace tessary
