#pragma once

#include <filesystem>
#include <string>

namespace tessary::engine {
class Engine;
}

namespace tessary::game {

/// The game server's endpoints and secrets for the services behind the player service. It deliberately has no text form
/// and no class description, so that it cannot end up in a log line or a scene file.
struct DeploymentSettings {
    /// "deployment.json" in the user's data folder.
    static std::filesystem::path DefaultPath();
    /// From a JSON object with members of these names. Throws, and names the file, when that is missing, lacks a
    /// secret, or names an endpoint that is neither encrypted nor "localhost".
    static DeploymentSettings Load(const std::filesystem::path& file);

    std::string appClientId, APP_CLIENT_SECRET;  ///< for the identity service
    std::string accessKeyId, CRED_SECRET;        ///< for the table
    std::string identityEndpoint = "https://cognito-idp.us-east-1.amazonaws.com";
    std::string tableEndpoint = "https://dynamodb.us-east-1.amazonaws.com";
};

/// The configuration that a game server's main program passes to the player service before the first frame. Get it with
/// engine.Get<Deployment>().
struct Deployment {
    explicit Deployment(engine::Engine&) {}

    DeploymentSettings settings;
    bool logsStats = false;              ///< also write the lines that come each second for each companion
    bool hasLastSnapshotFailed = false;  ///< set by the player service when the game ends
};

}  // namespace tessary::game
