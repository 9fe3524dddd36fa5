#pragma once

#include <string>
#include <string_view>

namespace tessary {

/// Returns the text as valid UTF-8, with "?" in place of each control character. Pass a peer's text through it before
/// logging it, so that the peer can neither forge a line nor send commands to the terminal.
std::string ToPrintable(std::string_view text);

}  // namespace tessary
