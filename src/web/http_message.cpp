/*
 * Keeps headers in the order they were added and finds them by name regardless of case, from the
 * back, so that the last of several equal names counts.
 */
#include "web/http_message.h"

#include <strings.h>

#include <algorithm>

namespace tessary {
namespace {

auto HasName(std::string_view name) {
    return [name](const HttpHeaders::Header& header) {
        // Without the comparison of sizes, "Content" would match "Content-Type", as only the first
        // name.size() characters are compared.
        return header.first.size() == name.size() && ::strncasecmp(header.first.data(), name.data(), name.size()) == 0;
    };
}

}  // namespace

void HttpHeaders::Set(std::string name, std::string value) {
    const auto found = std::find_if(headers_.rbegin(), headers_.rend(), HasName(name));
    if (found == headers_.rend()) {
        headers_.emplace_back(std::move(name), std::move(value));
    } else {
        // Only the value changes; the header keeps its place and the spelling of its name.
        found->second = std::move(value);
    }
}

void HttpHeaders::Set(const HttpHeaders& others) {
    for (const auto& [name, value] : others) Set(name, value);
}

std::string_view HttpHeaders::Get(std::string_view name) const {
    const auto found = std::find_if(headers_.rbegin(), headers_.rend(), HasName(name));
    return found == headers_.rend() ? std::string_view() : found->second;
}

}  // namespace tessary
