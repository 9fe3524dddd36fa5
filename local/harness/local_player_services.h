#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

#include "foundation/tasks/process.h"

namespace tessary::game {

/// Runs local/player_services, the stand-in for the table, the identity service and the account request, for the
/// lifetime of this object. It is meant for development and tests, and needs Node and the repository that contains the
/// content folder.
class LocalPlayerServices {
public:
    static constexpr uint16_t DefaultPort = 64004;
    /// The program prints this, followed by its port, when it is ready.
    static constexpr const char* Greeting = "serving the player services at http://localhost:";

    /// Returns the command line, for a caller that runs the program itself.
    static ProcessStart Command(const std::filesystem::path& dataFolder, uint16_t port);

    /// Starts the services and waits until they are ready. Port 0 lets the system choose. If the program ends, throws
    /// its last output.
    explicit LocalPlayerServices(std::filesystem::path dataFolder, uint16_t port = 0);
    ~LocalPlayerServices();

    uint16_t Port() const { return port_; }
    /// Returns the file for DeploymentSettings::Load or the game server's option --deployment.
    std::filesystem::path DeploymentFile() const { return dataFolder_ / "deployment.json"; }
    /// Returns the URL for the trainer's accountCreationEndpoint.
    std::string AccountEndpoint() const;

private:
    void Stop();

    std::filesystem::path dataFolder_;
    uint16_t port_ = 0;
    std::unique_ptr<ChildProcess> process_;
};

}  // namespace tessary::game
