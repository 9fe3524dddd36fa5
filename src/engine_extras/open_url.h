#pragma once

#include <string>

namespace tessary::engine {

/// Opens an http or https URL in the system's browser. Other URLs are refused, because the opener would also run files.
/// If nothing was started, reports that to the console and returns false.
bool OpenURL(const std::string& url);

}  // namespace tessary::engine
