/*
 * Writes a caught exception to the console as an error that names the object and callback.
 */
#include "engine/guarded_call.h"

#include "foundation/errors.h"
#include "foundation/text.h"

namespace tessary::engine {

void ReportFailure(const Object& object, std::string_view what) {
    // Needs an exception in flight, so call it within a catch block.
    const std::string text = Format("{0} of {1} failed: {2}", what, object, *CurrentException());
    EngineConsole::Write({ConsoleEntryType::Error, text, object.AsLogContext()});
}

}  // namespace tessary::engine
