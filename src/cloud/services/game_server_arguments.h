#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "foundation/command_line.h"

namespace tessary {

/// The command-line options with which the hosting platform starts a dedicated game server. If an option is given
/// twice, the first value is used.
struct CommandLineArguments {
    explicit CommandLineArguments(const std::vector<std::string>& args = CommandLine::Arguments());

    /// Every argument that begins with a dash. Its value is the next argument, unless that begins with a dash too.
    std::map<std::string, std::optional<std::string>> Args;
    uint16_t GamePort = 0, ApiPort = 0;  ///< 0 if missing or not a port
    std::optional<std::string> AuthToken, PlayApiEndpoint, Region, StateFile, Id, Tag;
    std::optional<std::map<std::string, std::string>> KV;
};

}  // namespace tessary
