/*
 * Raises the error behind PreloadedSingleton::Instance() when no instance is registered; as an
 * ordinary function it keeps the message and its includes out of the template header, and it never
 * returns to its caller.
 */
#include "foundation/settings/preloaded_singleton.h"

#include "foundation/errors.h"
#include "foundation/settings/documentation_links.h"

namespace tessary {

void FailMissingSingleton(std::string_view typeName) {
    throw ArgumentNullException(
        "Instance",
        Format("{0} is a PreloadedSingleton: its asset must be listed among the assets that the engine preloads with "
               "the player. Check the list and recompile the project; when that does not help, reimport all assets. "
               "See {1}/support/known-issues-and-troubleshooting or ask the community.",
               typeName, DocumentationLinks::DocsHost));
}

}  // namespace tessary
