#include "foundation/log/unhandled.h"

#include "foundation/log/console.h"
#include "foundation/log/log.h"

namespace tessary {

void LogUnhandled(std::string_view source, const Exception& error) noexcept {
    try {
        Log::GetLogger(std::string(source))
            .Error(Error::UnobservedError, "Unhandled exception", {{"exception", error}});
    } catch (...) {
        // Creating a logger throws if a log option on the command line has no value.
        try {
            EngineConsole::Error(Format("{0}: Unhandled exception: {1}", source, error));
        } catch (...) {
        }
    }
}

}  // namespace tessary
