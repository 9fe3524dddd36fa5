#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

namespace tessary::local {

/// The services behind the player service on a game server: the table of the player records, the accounts, and the
/// request that creates an account. They answer as the AWS services do, on one port of this machine, and store
/// everything in one folder. Requests are handled one after the other on the network thread, so the main thread may
/// wait for an answer.
class PlayerServices {
public:
    static constexpr uint16_t DefaultPort = 64004;

    /// Throws an IOException if the port or the folder is in use, or a file cannot be read. Port 0 lets the system
    /// choose.
    explicit PlayerServices(const std::filesystem::path& folder, uint16_t port = 0);
    ~PlayerServices();

    uint16_t Port() const;
    /// Returns the file for DeploymentSettings::Load or the game server's option --deployment.
    std::filesystem::path DeploymentFile() const { return folder_ / "deployment.json"; }
    /// Returns the URL for the trainer's accountCreationEndpoint.
    std::string AccountEndpoint() const;

private:
    class Core;
    const std::filesystem::path folder_;
    std::unique_ptr<Core> core_;
};

}  // namespace tessary::local
