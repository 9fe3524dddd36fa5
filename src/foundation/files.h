#pragma once

#include <filesystem>
#include <string>
#include <string_view>

/// Reads and replaces whole files, for data that must survive a crash or a full disk. Failures throw IOException.
namespace tessary {

std::string ReadFile(const std::filesystem::path& path);

/// Gives the file new content in one step: until everything is on the disk the previous file stays as it was. Only the
/// owner may read the new file. With keepBackup the previous content stays beside it under the name ".bak".
void ReplaceFile(const std::filesystem::path& path, std::string_view content, bool keepBackup = false);

}  // namespace tessary
