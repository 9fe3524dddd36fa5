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

    /// Takes the schemes "http", "https", "ws" and "wss", without user name, blanks or control characters.
    static std::optional<Url> Parse(std::string_view text);
};

/// Writes every octet but letters, digits and "-._~" as "%XX", so that the text is one piece of a path or query.
std::string EscapeUriData(std::string_view text);
/// The reverse. A percent sign without two digits stays.
std::string UnescapeUriData(std::string_view text);

using QueryPairs = std::vector<std::pair<std::string, std::string>>;
/// "?a=1&b=", with the values escaped.
std::string ToQuery(const QueryPairs& pairs);
/// What stands in front of the question mark.
std::string_view PathOf(std::string_view target);
/// The first value of that name behind the question mark, unescaped; empty when there is none.
std::string QueryValue(std::string_view target, std::string_view name);

}  // namespace tessary
