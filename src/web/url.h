#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// URL parsing, percent-encoding and query strings.
namespace tessary {

struct Url {
    bool isSecure = false;  ///< "https" or "wss"
    std::string host;       ///< a name or an address, without brackets
    uint16_t port = 0;
    std::string authority;  ///< host and port as they were written
    std::string target;     ///< path and query; it begins with a slash

    /// Parses a URL with the scheme "http", "https", "ws" or "wss". User names, blanks and control characters are not
    /// allowed.
    static std::optional<Url> Parse(std::string_view text);
};

/// Percent-encodes every octet except letters, digits and "-._~", so that the text can be a part of a path or query.
std::string EscapeUriData(std::string_view text);
/// Decodes percent-encoding. Keeps a percent sign that no two digits follow.
std::string UnescapeUriData(std::string_view text);

using QueryPairs = std::vector<std::pair<std::string, std::string>>;
/// Formats a query such as "?a=1&b=", with encoded values.
std::string ToQuery(const QueryPairs& pairs);
/// Returns the part before the question mark.
std::string_view PathOf(std::string_view target);
/// Returns the first value with this name in the query, decoded, or an empty text.
std::string QueryValue(std::string_view target, std::string_view name);

}  // namespace tessary
