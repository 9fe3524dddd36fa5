/*
 * Checks, prints and parses the address data of a server endpoint. SplitUri takes a host text
 * apart for both GetHostAndPort and IsValidDomain, while TryParse finds its values by the labels
 * that ToString prints. Parsing reports failure through an empty optional and validation through a
 * flag with a message. The local addresses are read from the system anew at each call, so a change
 * of network shows up at the next check.
 */
#include "foundation/net/endpoint.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>

#include <algorithm>
#include <cctype>
#include <memory>

#include "foundation/text.h"

namespace tessary {
namespace {

struct Uri {
    std::string scheme;
    std::string host;  ///< an IPv6 address keeps its brackets
    std::string path;  ///< including anything after it
};

// Takes a std::string because inet_pton needs a terminated text. Brackets must be removed first,
// as they aren't part of the address.
bool IsIPv6(const std::string& text) {
    in6_addr address;
    return inet_pton(AF_INET6, text.c_str(), &address) == 1;
}

/// Splits "[scheme://]host[:port][/path]" and converts it to lower case, without validation.
Uri SplitUri(std::string_view text) {
    Uri uri{"http", "", ""};
    if (const size_t end = text.find("://"); end != std::string_view::npos) {
        uri.scheme = ToLower(text.substr(0, end));
        text.remove_prefix(end + 3);
    }
    // Without a path, the search finds nothing and the minimum makes the path empty.
    const size_t pathStart = std::min(text.find_first_of("/?#"), text.size());
    // The path keeps its case, unlike the scheme and the host.
    uri.path = text.substr(pathStart);
    text = text.substr(0, pathStart);
    // Tested before looking for a port, since the colons of a bare address would be mistaken for
    // one: "::1" becomes "[::1]".
    if (const std::string whole = ToLower(text); IsIPv6(whole)) {
        uri.host = '[' + whole + ']';
    } else {
        // In "[::1]:80" the search starts at the closing bracket, so it finds the colon at 5 and
        // the host is "[::1]". If the bracket is never closed, the whole text is the host. The
        // port itself is dropped.
        const size_t port = text.find(':', text.starts_with('[') ? std::min(text.find(']'), text.size()) : 0);
        uri.host = ToLower(text.substr(0, port));
    }
    return uri;
}

bool IsHostName(std::string_view host) {
    if (host.starts_with('[')) return host.ends_with(']') && IsIPv6(std::string(host.substr(1, host.size() - 2)));
    const auto isAllowed = [](unsigned char c) {
        // Bytes from 0x80 belong to UTF-8 sequences, so names with non-ASCII letters pass.
        return std::isalnum(c) || c >= 0x80 || c == '-' || c == '_' || c == '.';
    };
    return !host.empty() && !host.starts_with('.') && host.find("..") == std::string_view::npos &&
           std::all_of(host.begin(), host.end(), isAllowed);
}

/// Returns the text between the name and the next comma.
std::optional<std::string_view> FindParameter(std::string_view text, std::string_view name) {
    // The search is case-sensitive, which keeps "roomId:" from matching inside "uniqueRoomId:". In
    // "host: a, port: 80", the name "port:" yields "80".
    const size_t at = text.find(name);
    if (at == std::string_view::npos) return std::nullopt;
    text.remove_prefix(at + name.size());
    return Trim(text.substr(0, text.find(',')));
}

template <class T>
bool Read(std::string_view text, T& value) {
    const std::optional<T> parsed = ParseInteger<T>(text);
    // The target keeps its old value if the text is no valid integer.
    if (parsed) value = *parsed;
    return parsed.has_value();
}
bool Read(std::string_view text, std::string& value) {
    value = text;
    return true;
}

template <class T>
bool ReadParameter(std::string_view text, std::string_view name, T& value) {
    // A missing parameter and an unreadable one look the same to the caller.
    const auto found = FindParameter(text, name);
    return found && Read(*found, value);
}

}  // namespace

std::pair<bool, std::string> EndpointData::Validate(bool ignoreIpAddressValidation) const {
    const auto fail = [this](std::string_view problem) {
        // The message includes the data as printed by ToString, which leaves out authToken.
        return std::pair(false, Format("EndpointData {0}.\n[{1}]", problem, *this));
    };
    if (host.empty()) return fail("is missing its 'host'");
    if (port == 0) return fail("has 'port' set to 0");
    if (schemaId.empty()) return fail("is missing its 'schemaId'");
    // Only endpoints in the local region may do without a token.
    if (authToken.empty() && region != LocalRegion) return fail("is missing its 'authToken'");
    if (!ignoreIpAddressValidation && !IsValidIpAddress(host))
        return {false, "The host is not a valid IP address or the IP address is not a local IP address."};
    return {true, ""};
}

std::string EndpointData::ToString() const {
    // TryParse searches for these labels, so they must change together. It doesn't depend on their
    // order, and its result has no authToken from the text.
    return Format("host: {0}, port: {1}, region: {2}, roomId: {3}, worldId: {4}, uniqueRoomId: {5}, schemaId: {6}",
                  host, port, region, roomId, worldId, uniqueRoomId, schemaId);
}

std::string EndpointData::GetHostAndPort() const {
    const Uri uri = SplitUri(host);
    return Format("{0}://{1}:{2}{3}", uri.scheme, uri.host, port,
                  uri.path.starts_with('/') ? uri.path : '/' + uri.path);
}

std::string EndpointData::WorldIdString() const { return worldId == 0 ? "" : ToText(worldId); }

std::optional<EndpointData> EndpointData::TryParse(std::string_view text) {
    EndpointData data;
    // All seven parameters are required. The first failure ends the chain, and the partly filled
    // data is discarded.
    const bool isComplete =
        ReadParameter(text, "host:", data.host) && ReadParameter(text, "port:", data.port) &&
        ReadParameter(text, "region:", data.region) && ReadParameter(text, "roomId:", data.roomId) &&
        ReadParameter(text, "worldId:", data.worldId) && ReadParameter(text, "schemaId:", data.schemaId) &&
        ReadParameter(text, "uniqueRoomId:", data.uniqueRoomId);
    return isComplete ? std::optional(std::move(data)) : std::nullopt;
}

std::optional<EndpointData::HostAndPort> EndpointData::TryGetHostAndPort(std::string_view text) {
    const std::vector<std::string_view> parts = Split(text, ':');
    if (parts.size() < 2) return std::nullopt;
    HostAndPort result{std::string(parts[0])};
    if (!Read(parts[1], result.port) || (parts.size() == 3 && !Read(parts[2], result.roomId))) return std::nullopt;
    return result;
}

bool EndpointData::IsValidDomain(std::string_view text) {
    const size_t scheme = text.find("://");
    // Without a scheme the whole text must be a host, so "example.com:80" is refused for its
    // colon, while a bare IPv6 address passes.
    if (scheme == std::string_view::npos) return IsHostName(text) || IsIPv6(std::string(text));
    const auto isAllowed = [](unsigned char c) { return std::isalnum(c) || c == '+' || c == '-' || c == '.'; };
    return scheme > 0 && std::isalpha(static_cast<unsigned char>(text[0])) &&
           std::all_of(text.begin(), text.begin() + scheme, isAllowed) && IsHostName(SplitUri(text).host);
}

bool EndpointData::IsValidIpAddress(std::string_view text) {
    // The text must equal one of this machine's own IPv4 addresses exactly. A well-formed address
    // of another machine, an IPv6 address or a name such as "localhost" gives false.
    const std::vector<std::string> local = GetAllLocalIPAddresses();
    return std::find(local.begin(), local.end(), text) != local.end();
}

std::vector<std::string> EndpointData::GetAllLocalIPAddresses() {
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) return {};
    // Frees the system's list on every way out, including an exception while an address is added.
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(first, &freeifaddrs);
    std::vector<std::string> addresses;
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        // An interface may have no address at all, so the null test must come before the family is
        // read. Interfaces that are down are skipped.
        if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET || !(entry->ifa_flags & IFF_UP)) continue;
        char text[INET_ADDRSTRLEN];
        const auto* address = reinterpret_cast<const sockaddr_in*>(entry->ifa_addr);
        if (inet_ntop(AF_INET, &address->sin_addr, text, sizeof text)) addresses.emplace_back(text);
    }
    return addresses;
}

}  // namespace tessary
