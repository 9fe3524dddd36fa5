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

    /// A token for a fresh random user.
    static std::string ForLocalDevelopment(ConnectionType connectionType, std::string_view secret);
    /// A token for this user, signed with the secret of the development settings.
    static std::string ForLocalDevelopment(std::string_view playUserId, ConnectionType connectionType);
    static std::string Custom(std::string_view playUserId, ConnectionType connectionType, std::string_view secret);
    /// What the token says, or nothing unless it was signed with this secret for a local server.
    static std::optional<AuthToken> Verify(std::string_view token, std::string_view secret);
};

}  // namespace tessary
