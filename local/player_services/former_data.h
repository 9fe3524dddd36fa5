#pragma once

#include <filesystem>
#include <string>

namespace tessary::local {

class Database;

/// Copies the accounts and the newest row of each world from the files of earlier versions, which stay as they are. An
/// IOException names a damaged one.
void TakeOverFormerData(const std::filesystem::path& folder, const std::string& userPoolId, Database& database);

}  // namespace tessary::local
