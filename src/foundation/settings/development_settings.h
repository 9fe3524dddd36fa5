#pragma once

#include <filesystem>
#include <string>

#include "foundation/net/ids.h"
#include "foundation/platform.h"

namespace tessary {

class JsonRecord;

/// The settings that a game shares with the servers on a developer's machine. Both read them from the same file. The
/// secrets are never logged.
struct DevelopmentSettings {
    std::string LocalDevelopmentSecret;  ///< signs the tokens for a local replication server
    std::string LocalRoomSecret;         ///< the secret of the rooms that a game creates on such a server

    static std::filesystem::path DefaultPath() { return Platform::Current().contentPath / "settings/development.json"; }
    /// Loads the settings. Throws if the file or the LocalDevelopmentSecret is missing.
    static DevelopmentSettings Load(const std::filesystem::path& path = DefaultPath());

    void DescribeJson(JsonRecord& json);
};

/// Creates a client's token for a server on this machine, which uses the same secret.
std::string MakeLocalToken(ConnectionType type);

}  // namespace tessary
