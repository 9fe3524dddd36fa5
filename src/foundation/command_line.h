#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tessary {

/// Gives access to the command-line arguments of the process, starting with the program name. The value of an option is
/// the argument that follows it.
class CommandLine {
public:
    static const std::vector<std::string>& Arguments();
    /// Replaces the arguments, for tests and for hosts that build their own. Call it on the main thread, before other
    /// threads read them.
    static void SetArguments(std::vector<std::string> arguments);

    /// Returns the value of the option's first occurrence, or none if the option is missing or is the last argument.
    static std::optional<std::string> FindValue(std::string_view option);

    /// Calls visit(argument, next) for every argument in order, including values. `next` is null for the last one.
    template <class Visit>
    static void ForEach(Visit&& visit) {
        const std::vector<std::string>& arguments = Arguments();
        for (size_t i = 0; i < arguments.size(); ++i)
            visit(arguments[i], i + 1 < arguments.size() ? &arguments[i + 1] : nullptr);
    }
};

}  // namespace tessary
