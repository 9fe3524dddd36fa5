#pragma once

#include <string>

namespace tessary::engine {

/// Shows an http or https address in the system's browser. Any other is refused, for the opener would run files too.
/// False when nothing was started, which the console is told.
bool OpenURL(const std::string& url);

}  // namespace tessary::engine
