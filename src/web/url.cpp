/*
 * Parses URLs and handles percent-encoding and query strings, all without shared state. Url::Parse
 * checks the scheme, cuts the rest into authority and target, and leaves host and port to
 * ReadAuthority, whose verdict decides the result. Encoding and decoding work on single octets and
 * know nothing of character sets.
 */
#include "web/url.h"

#include <algorithm>
#include <charconv>

#include "foundation/text.h"

namespace tessary {
namespace {

bool IsUnreserved(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '.' ||
           c == '_' || c == '~';
}

/// Parses host and port from the authority. Keeps the port if the authority has none.
bool ReadAuthority(Url& url) {
    std::string_view host = url.authority;
    // In "[::1]" the last colon belongs to the address, which the closing bracket shows; in
    // "[::1]:8080" it precedes the port.
    if (const size_t colon = host.rfind(':'); colon != host.npos && !host.ends_with(']')) {
        // An unreadable port becomes 0, which the final check rejects.
        url.port = ParseInteger<uint16_t>(host.substr(colon + 1)).value_or(0);
        host = host.substr(0, colon);
    }
    const bool isBracketed = host.starts_with('[') && host.ends_with(']');
    url.host = isBracketed ? host.substr(1, host.size() - 2) : host;
    // Also rejects "@", and so user names.
    const auto isAllowed = [&](char c) { return IsUnreserved(c) || (isBracketed && c == ':'); };
    return url.port != 0 && !url.host.empty() && std::ranges::all_of(url.host, isAllowed);
}

}  // namespace

std::optional<Url> Url::Parse(std::string_view text) {
    const size_t schemeEnd = text.find("://");
    if (schemeEnd == text.npos || std::ranges::any_of(text, [](uint8_t c) { return c <= ' ' || c == 0x7F; })) return {};
    const std::string scheme = ToLower(text.substr(0, schemeEnd));
    Url url;
    url.isSecure = scheme == "https" || scheme == "wss";
    if (!url.isSecure && scheme != "http" && scheme != "ws") return {};
    url.port = url.isSecure ? 443 : 80;

    text.remove_prefix(schemeEnd + 3);
    text = text.substr(0, text.find('#'));
    url.authority = text.substr(0, text.find_first_of("/?"));
    url.target = text.substr(url.authority.size());
    if (!url.target.starts_with('/')) url.target.insert(url.target.begin(), '/');
    return ReadAuthority(url) ? std::optional(url) : std::nullopt;
}

std::string EscapeUriData(std::string_view text) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string escaped;
    for (const char c : text) {
        if (IsUnreserved(c)) {
            escaped += c;
        } else {
            // The octet 0xC3 becomes "%C3". The cast matters where char is signed: a negative c
            // would give a negative index.
            escaped += {'%', digits[static_cast<uint8_t>(c) >> 4], digits[c & 15]};
        }
    }
    return escaped;
}

std::string UnescapeUriData(std::string_view text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        uint8_t octet = 0;
        // Both digits must be read, so "%4G" stays. "%2541" becomes "%41" and is not decoded
        // again, because i moves past the escape.
        const bool isEscape = text[i] == '%' && i + 2 < text.size() &&
                              std::from_chars(&text[i + 1], &text[i + 2] + 1, octet, 16).ptr == &text[i + 2] + 1;
        plain += isEscape ? static_cast<char>(octet) : text[i];
        if (isEscape) i += 2;
    }
    return plain;
}

std::string ToQuery(const QueryPairs& pairs) {
    std::string query;
    // Names are written as they are, so they must not need encoding.
    for (const auto& [name, value] : pairs)
        query.append(query.empty() ? "?" : "&").append(name).append("=").append(EscapeUriData(value));
    return query;
}

std::string_view PathOf(std::string_view target) { return target.substr(0, target.find('?')); }

std::string QueryValue(std::string_view target, std::string_view name) {
    const size_t mark = target.find('?');
    if (mark == target.npos) return {};
    // The "=" must follow directly, so "a" does not match "ab=1". Names are compared without
    // decoding.
    for (const std::string_view pair : Split(target.substr(mark + 1), '&'))
        if (pair.starts_with(name) && pair.substr(name.size()).starts_with('='))
            return UnescapeUriData(pair.substr(name.size() + 1));
    return {};
}

}  // namespace tessary
