/*
 * Wraps OpenSSL's digests and Base-64 coder for strings that hold raw octets. Each function sizes
 * its output string first and lets the library write into it. SHA1Hash returns hexadecimal digits,
 * whereas Sha256 and HmacSha256 return raw octets. The URL forms only translate the alphabet and
 * the padding around ToBase64 and FromBase64.
 */
#include "foundation/hash.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/sha.h>

#include <algorithm>
#include <limits>
#include <utility>

#include "foundation/errors.h"

namespace tessary {
namespace {

const unsigned char* Octets(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }
unsigned char* Octets(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

/// Returns the length as the signed 32-bit number that the library expects.
int Length(std::string_view octets) {
    // Half the range leaves room for the encoder's result, which is a third longer: 1073741823
    // octets become 1431655764 digits, which still fits an int.
    if (octets.size() > std::numeric_limits<int>::max() / 2) throw OverflowException("The input is too long.");
    return static_cast<int>(octets.size());
}

}  // namespace

std::string SHA1Hash(std::string_view text) {
    // Empty input gives an empty result instead of a digest; Sha256 makes no such exception.
    if (text.empty()) return {};
    std::string digest(SHA_DIGEST_LENGTH, '\0');
    SHA1(Octets(text), text.size(), Octets(digest));
    return ToHex(digest);
}

std::string Sha256(std::string_view text) {
    std::string digest(SHA256_DIGEST_LENGTH, '\0');
    SHA256(Octets(text), text.size(), Octets(digest));
    return digest;
}

std::string HmacSha256(std::string_view key, std::string_view message) {
    std::string code(SHA256_DIGEST_LENGTH, '\0');
    if (!HMAC(EVP_sha256(), key.data(), Length(key), Octets(message), message.size(), Octets(code), nullptr))
        throw InvalidOperationException("HMAC-SHA256 is not available.");
    return code;
}

bool EqualsInConstantTime(std::string_view a, std::string_view b) {
    // The sizes must match first, because the comparison reads a.size() octets from both.
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

std::string ToHex(std::string_view octets) {
    std::string digits;
    for (const char octet : octets) {
        // The mask drops the sign bits that the shift copies in where char is signed: 0xAF is -81,
        // shifted -6, masked 10, so "a".
        digits += "0123456789abcdef"[octet >> 4 & 15];
        digits += "0123456789abcdef"[octet & 15];
    }
    return digits;
}

std::string ToBase64(std::string_view octets) {
    // Every started group of 3 octets takes 4 digits: 5 octets need 8, plus 1 for the terminator,
    // which the resize cuts off.
    std::string text((octets.size() + 2) / 3 * 4 + 1, '\0');  // the library appends a zero octet
    text.resize(static_cast<size_t>(EVP_EncodeBlock(Octets(text), Octets(octets), Length(octets))));
    return text;
}

std::string FromBase64(std::string_view text) {
    std::string digits(text);
    std::erase_if(digits, [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; });
    // The library accepts padding anywhere and decodes it as zeros.
    const size_t padding = digits.ends_with("==") ? 2 : digits.ends_with('=') ? 1 : 0;
    std::string octets(digits.size() / 4 * 3, '\0');
    // An equals sign before the final padding is rejected. Without any, find returns the largest
    // size_t and the test passes.
    if (digits.find('=') < digits.size() - padding || digits.size() % 4 != 0 ||
        EVP_DecodeBlock(Octets(octets), Octets(std::as_const(digits)), Length(digits)) != Length(octets))
        throw FormatException("The input is not a valid Base-64 string.");
    // Padding was decoded as zero octets: "TQ==" gives 3 octets, of which 2 are removed, leaving
    // "M".
    octets.erase(octets.size() - padding);
    return octets;
}

std::string ToBase64Url(std::string_view octets) {
    std::string text = ToBase64(octets);
    std::replace(text.begin(), text.end(), '+', '-');
    std::replace(text.begin(), text.end(), '/', '_');
    // For an empty text the search returns npos, and adding 1 wraps to 0, so nothing is erased.
    text.erase(text.find_last_not_of('=') + 1);
    return text;
}

std::string FromBase64Url(std::string_view text) {
    std::string digits(text);
    std::replace(digits.begin(), digits.end(), '-', '+');
    std::replace(digits.begin(), digits.end(), '_', '/');
    // Restores the padding: 6 digits get 2 signs, 8 get none. 5 digits would get 3, which
    // FromBase64 rejects.
    digits.append((4 - digits.size() % 4) % 4, '=');
    return FromBase64(digits);
}

}  // namespace tessary
