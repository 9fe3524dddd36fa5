#pragma once

#include <filesystem>
#include <string>

#include "foundation/json.h"

namespace tessary::local {

/// The secrets that the player services share with the game server, in the file "deployment.json".
struct Deployment {
    /// Reads the file, and stores the address of the services in it. The first time, creates it with new secrets.
    static Deployment Load(const std::filesystem::path& file, const std::string& address);

    std::string appClientId, APP_CLIENT_SECRET;  ///< for the accounts
    std::string accessKeyId, CRED_SECRET;        ///< for the table
    void DescribeJson(JsonRecord& json);
};

}  // namespace tessary::local
