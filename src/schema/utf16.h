#pragma once

#include <string>
#include <string_view>

namespace tessary {

/// The text must be valid UTF-8.
std::u16string ToUtf16(std::string_view text);

}  // namespace tessary
