#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "foundation/net/ids.h"

namespace tessary {

/// The signed token with which a client authenticates to a replication server on the developer's machine. Client and
/// server read the same secret from their settings.
struct AuthToken {
    std::string playUserId;
    ConnectionType connectionType = ConnectionType::Client;

    /// Creates a token for a new random user.
    static std::string ForLocalDevelopment(ConnectionType connectionType, std::string_view secret);
    /// Creates a token for this user, signed with the secret in the development settings.
    static std::string ForLocalDevelopment(std::string_view playUserId, ConnectionType connectionType);
    static std::string Custom(std::string_view playUserId, ConnectionType connectionType, std::string_view secret);
    /// Returns the content of a token, or none unless it was signed with this secret for a local server.
    static std::optional<AuthToken> Verify(std::string_view token, std::string_view secret);
};

}  // namespace tessary
