#pragma once

#include <concepts>
#include <functional>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/errors.h"

namespace tessary {

/// A command line that makes no sense. The program says the message and ends with 2.
TESSARY_EXCEPTION(UsageException, Exception);

/// The frame of every main function: it reads the options, starts the process up and turns errors into exit codes.
///     int main() {
///         uint16_t port = 32001;
///         Program program("Serves a world.");
///         program.Option("--port N", "where it listens", port);
///         return program.Run([&] { return Serve(port); });
///     }
/// Every program also takes --help and the options of the system, which those whom they concern read themselves.
class Program {
public:
    explicit Program(std::string about);
    ~Program();

    /// Takes a value over; false for one that is not allowed.
    using Reader = std::function<bool(const std::string& value)>;
    /// The form is "--name VALUE", or "--name" for a switch, or without dashes an argument that must be given.
    Program& Option(std::string_view form, std::string help, Reader read);

    // These store into a variable, which must live until Run. What it holds now is the default, and --help says so.
    Program& Option(std::string_view form, std::string help, bool& isGiven);
    Program& Option(std::string_view form, std::string help, std::string& text);
    Program& Option(std::string_view form, std::string help, double& number);  ///< finite and not negative
    template <std::integral T>
    Program& Option(std::string_view form, std::string help, T& number, std::type_identity_t<T> min = 0,
                    std::type_identity_t<T> max = std::numeric_limits<T>::max()) {
        return Option(form, WithDefault(std::move(help), ToText(number)), [&number, min, max](const std::string& text) {
            const std::optional<T> value = ParseInteger<T>(text);
            if (!value || *value < min || *value > max) return false;
            number = *value;
            return true;
        });
    }

    /// For programs that ask IsStopping in their loop: Ctrl+C, a closed terminal and SIGTERM no longer kill them.
    Program& CatchStopSignals();
    static bool IsStopping();

    /// Gives the exit code: that of the body; 0 after --help; 2 for a wrong command line; 1 when the body throws.
    /// Before the body the preferences are reset and the log is set up. Whoever makes an engine goes on from there with
    /// the start of the toolkit, which loads the runtime settings.
    int Run(const std::function<int()>& body) const;

private:
    struct Entry;
    static std::string WithDefault(std::string help, std::string_view value);
    std::string Help(std::string_view name) const;
    void ReadArguments(const std::vector<std::string>& arguments) const;

    std::string about_;
    std::vector<Entry> options_;
};

}  // namespace tessary
