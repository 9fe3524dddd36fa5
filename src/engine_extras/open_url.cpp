/*
 * Checks a lower-case copy of the address for a web prefix, then passes the original to xdg-open
 * as a single argument. A refusal and a failed start share one handler; true means only that the
 * process was started.
 */
#include "engine_extras/open_url.h"

#include "foundation/errors.h"
#include "foundation/log/console.h"
#include "foundation/tasks/process.h"

namespace tessary::engine {

bool OpenURL(const std::string& url) {
    try {
        const std::string lower = ToLower(url);
        if (!lower.starts_with("http://") && !lower.starts_with("https://"))
            throw InvalidOperationException("it is not a web address");
        const ChildProcess browser({.executable = "xdg-open", .arguments = {url}});
        return true;
    } catch (const Exception& failure) {
        EngineConsole::Error(Format("\"{0}\" cannot be opened: {1}", url, failure.Message()));
        return false;
    }
}

}  // namespace tessary::engine
