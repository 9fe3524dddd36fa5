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
    /// Returns the path of "deployment.json" in the user's data folder.
    static std::filesystem::path DefaultPath();
    /// Reads a JSON object with members of these names. Throws an exception that names the file if the file or a secret
    /// is missing, if an endpoint is neither encrypted nor on "localhost", or if the table would refuse the partition.
    static DeploymentSettings Load(const std::filesystem::path& file);

    std::string appClientId, APP_CLIENT_SECRET;  ///< for the identity service
    std::string accessKeyId, CRED_SECRET;        ///< for the table
    std::string identityEndpoint = "https://cognito-idp.us-east-1.amazonaws.com";
    std::string tableEndpoint = "https://dynamodb.us-east-1.amazonaws.com";
    std::string tablePartition = "players";  ///< the world's rows in the table, which several worlds can share
};

/// The configuration that a game server's main program passes to the player service before the first frame. Get it with
/// engine.Get<Deployment>().
struct Deployment {
    explicit Deployment(engine::Engine&) {}

    DeploymentSettings settings;
    bool logsStats = false;              ///< whether to also log the lines that occur every second for each companion
    bool hasLastSnapshotFailed = false;  ///< set by the player service when the game ends
};

}  // namespace tessary::game
