#pragma once

#include <filesystem>
#include <string>

namespace tessary::engine {
class Engine;
}

namespace tessary::game {

/// Where the game server finds the services behind the player service, and its secrets for them. On purpose it has no
/// text form and no description, so that neither a log line nor a scene file can hold it.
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

/// What the main program of a game server tells the player service before the first frame: engine.Get<Deployment>().
struct Deployment {
    explicit Deployment(engine::Engine&) {}

    DeploymentSettings settings;
    bool logsStats = false;              ///< also write the lines that come each second for each companion
    bool hasLastSnapshotFailed = false;  ///< set by the player service when the game ends
};

}  // namespace tessary::game
