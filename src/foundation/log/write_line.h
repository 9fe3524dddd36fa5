#pragma once

#include <cstdio>
#include <string_view>

namespace tessary {

/// Writes the text and a newline to standard output or standard error. It flushes at once, because the process may be
/// killed at any time. Lines from different threads never interleave, even if both streams go to the same terminal.
void WriteLine(std::FILE* file, std::string_view text);

}  // namespace tessary
