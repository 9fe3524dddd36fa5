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
    /// Replaces the arguments, for tests and for hosts that build their own. Main thread, before others read them.
    static void SetArguments(std::vector<std::string> arguments);

    /// The value of the option's first occurrence; none when the option is absent or the last argument.
    static std::optional<std::string> FindValue(std::string_view option);

    /// Calls visit(argument, next) for every argument in order, values included; next is null behind the last one.
    template <class Visit>
    static void ForEach(Visit&& visit) {
        const std::vector<std::string>& arguments = Arguments();
        for (size_t i = 0; i < arguments.size(); ++i)
            visit(arguments[i], i + 1 < arguments.size() ? &arguments[i + 1] : nullptr);
    }
};

}  // namespace tessary
