#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

/// Hashes, message authentication codes, hexadecimal digits and Base64 encoding. Binary data is passed in strings.
namespace tessary {

/// Returns 40 lower-case hexadecimal digits, or an empty text for an empty text.
std::string SHA1Hash(std::string_view text);
/// Returns the hash, which has 32 octets.
std::string Sha256(std::string_view text);
/// Returns the message authentication code, which has 32 octets.
std::string HmacSha256(std::string_view key, std::string_view message);
/// Compares two strings in a time that does not depend on where they differ, so that an attacker cannot guess a code
/// byte by byte.
bool EqualsInConstantTime(std::string_view a, std::string_view b);

/// Returns two lower-case hexadecimal digits for each octet.
std::string ToHex(std::string_view octets);
std::string ToBase64(std::string_view octets);
inline std::string ToBase64(std::span<const uint8_t> octets) {
    return ToBase64(std::string_view(reinterpret_cast<const char*>(octets.data()), octets.size()));
}
/// Decodes Base64, and ignores blanks and line breaks. Throws a FormatException if the text is invalid.
std::string FromBase64(std::string_view text);

/// Encodes Base64 for URLs and tokens: with "-" and "_" instead of "+" and "/", and without padding.
std::string ToBase64Url(std::string_view octets);
std::string FromBase64Url(std::string_view text);

}  // namespace tessary
