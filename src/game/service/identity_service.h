#pragma once

#include <map>
#include <string>

#include "game/service/aws_client.h"

namespace tessary::game {

/// Authenticates players with the identity service. The player service owns it. Its error messages are meant for the
/// player. A stop token cancels a call that is still waiting for a connection.
class IdentityService {
public:
    using Attributes = std::map<std::string, std::string>;

    IdentityService(AwsClient& client, const DeploymentSettings& settings);

    /// Checks the password, and returns an access token.
    Task<std::string> DoLogin(const std::string& email, const std::string& password, std::stop_token cancellation);
    Task<Attributes> GetUserAttributes(const std::string& accessToken, std::stop_token cancellation);

    /// Returns the hash that proves to the service that a request comes from the game server.
    static std::string CreateSecretHash(std::string_view userName, std::string_view appClientId,
                                        std::string_view appClientSecret);

private:
    AwsClient& client_;
    const AwsService service_;
    const std::string appClientId_, appClientSecret_;
};

}  // namespace tessary::game
