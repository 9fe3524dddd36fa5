#include "engine/guarded_call.h"

#include "foundation/errors.h"
#include "foundation/text.h"

namespace engine {

void ReportFailure(const Object& object, std::string_view what) {
    const std::string text = tessary::Format("{0} of {1} failed: {2}", what, object, *tessary::CurrentException());
    tessary::EngineConsole::Write({tessary::ConsoleEntryType::Error, text, object.AsLogContext()});
}

}  // namespace engine
