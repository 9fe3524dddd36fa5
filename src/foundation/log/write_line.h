#pragma once

#include <cstdio>
#include <string_view>

namespace tessary {

/// Writes the text and a line end to standard output or standard error, at once, for the process may be killed at any
/// time. Lines of several threads never mix, even where both streams lead to one terminal.
void WriteLine(std::FILE* file, std::string_view text);

}  // namespace tessary
