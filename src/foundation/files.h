#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

/// Reads and replaces whole files, for data that must survive a crash or a full disk. Failures throw IOException.
namespace tessary {

std::string ReadFile(const std::filesystem::path& path);
/// Returns none if there is no such file. A file that cannot be read is a failure.
std::optional<std::string> ReadFileIfExists(const std::filesystem::path& path);

/// Replaces the file atomically: the previous content stays until the new content is on the disk. Only the owner may
/// read the new file. With keepBackup, the previous content is kept beside it with the extension ".bak".
void ReplaceFile(const std::filesystem::path& path, std::string_view content, bool keepBackup = false);

}  // namespace tessary
