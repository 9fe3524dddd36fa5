#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

/// Hashes, message authentication codes and Base64 encoding. Binary data is passed in strings.
namespace tessary {

/// 40 lower-case hexadecimal digits; nothing for an empty text.
std::string SHA1Hash(std::string_view text);
/// The 32 octets of the code that proves knowledge of the key.
std::string HmacSha256(std::string_view key, std::string_view message);
/// Takes the same time wherever the strings differ, so that an attacker cannot guess a code byte by byte.
bool EqualsInConstantTime(std::string_view a, std::string_view b);

std::string ToBase64(std::string_view octets);
inline std::string ToBase64(std::span<const uint8_t> octets) {
    return ToBase64(std::string_view(reinterpret_cast<const char*>(octets.data()), octets.size()));
}
/// Blanks and line ends do not count. Fails with a FormatException.
std::string FromBase64(std::string_view text);

/// The form for addresses and tokens: "-" and "_" in place of "+" and "/", and no padding.
std::string ToBase64Url(std::string_view octets);
std::string FromBase64Url(std::string_view text);

}  // namespace tessary
