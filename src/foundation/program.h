#pragma once

#include <concepts>
#include <functional>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/errors.h"

namespace tessary {

/// Thrown for an invalid command line. The program prints the message and exits with code 2.
TESSARY_EXCEPTION(UsageException, Exception);

/// The skeleton of every main function. It parses the options, initialises the process and turns exceptions into exit
/// codes.
///     int main() {
///         uint16_t port = 32001;
///         Program program("Serves a world.");
///         program.Option("--port N", "where it listens", port);
///         return program.Run([&] { return Serve(port); });
///     }
/// Every program also accepts --help and the system-wide options, which the subsystems concerned read for themselves.
class Program {
public:
    explicit Program(std::string about);
    ~Program();

    /// Stores the value of an option. Returns false if the value is invalid.
    using Reader = std::function<bool(const std::string& value)>;
    /// Declares an option. The form is "--name VALUE", "--name" for a switch, or a name without dashes for a required
    /// argument.
    Program& Option(std::string_view form, std::string help, Reader read);

    // These store the value in a variable, which must exist until Run. Its present value is the default, and --help
    // shows it.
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

    /// Lets Ctrl+C, SIGTERM, a closed terminal and a closed output pipe set IsStopping instead of killing the process.
    /// The program must check IsStopping in its loop.
    Program& CatchStopSignals();
    static bool IsStopping();

    /// Returns the exit code: the body's result, 0 after --help, 2 for an invalid command line, or 1 if the body
    /// throws. It resets the preferences and sets up the log before it calls the body. A program that creates an engine
    /// then starts the toolkit, which loads the runtime settings.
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
