/*
 * Keeps one process-wide list of arguments, read from /proc at first use. SetArguments assigns
 * into that same vector, so a reference that Arguments returned earlier shows the new content,
 * while references to its elements become invalid.
 */
#include "foundation/command_line.h"

#include <algorithm>
#include <fstream>

namespace tessary {
namespace {

std::vector<std::string> ReadProcessArguments() {
    std::vector<std::string> arguments;
    std::ifstream file("/proc/self/cmdline", std::ios::binary);
    // Each argument ends with a zero octet, so an empty argument between two others is kept as an
    // empty string.
    for (std::string argument; std::getline(file, argument, '\0');) arguments.push_back(argument);
    return arguments;
}

std::vector<std::string>& Stored() {
    // Never destroyed, because it is read at exit too.
    static auto& arguments = *new std::vector<std::string>(ReadProcessArguments());
    return arguments;
}

}  // namespace

const std::vector<std::string>& CommandLine::Arguments() { return Stored(); }

void CommandLine::SetArguments(std::vector<std::string> arguments) { Stored() = std::move(arguments); }

std::optional<std::string> CommandLine::FindValue(std::string_view option) {
    const std::vector<std::string>& arguments = Arguments();
    const auto found = std::find(arguments.begin(), arguments.end(), option);
    if (found == arguments.end() || found + 1 == arguments.end()) return std::nullopt;
    return found[1];
}

}  // namespace tessary
