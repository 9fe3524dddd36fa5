/*
 * Cuts the pieces of a version off the front of one string view, from left to right, so the order
 * of the steps is the order of the text. Parse only turns a failed TryParse into an exception.
 */
#include "foundation/version.h"

#include <algorithm>

#include "foundation/errors.h"
#include "foundation/text.h"

namespace tessary {
namespace {

/// Removes the start of the text, up to one of the end characters, and returns it.
std::string_view TakeUntil(std::string_view& text, auto isEnd) {
    const size_t length = std::find_if(text.begin(), text.end(), isEnd) - text.begin();
    const std::string_view taken = text.substr(0, length);
    text.remove_prefix(length);
    return taken;
}

bool TakeSeparator(std::string_view& text, char separator) {
    if (!text.starts_with(separator)) return false;
    text.remove_prefix(1);
    return true;
}

}  // namespace

std::optional<SemVersion> SemVersion::TryParse(std::string_view text) {
    SemVersion version{.IsInitialized = true};
    // A missing dot ends the loop and leaves the later numbers at 0: "1.2-rc+x" gives 1, 2, 0,
    // then "rc" and "x".
    for (int32_t* number : {&version.Major, &version.Minor, &version.Patch}) {
        if (number != &version.Major && !TakeSeparator(text, '.')) break;
        const auto parsed = ParseInteger<int32_t>(TakeUntil(text, [](char c) { return c < '0' || c > '9'; }));
        if (!parsed) return std::nullopt;
        *number = *parsed;
    }
    // Only a plus sign ends this part, so further hyphens stay in it. The build then takes all
    // that is left.
    if (TakeSeparator(text, '-')) version.Prerelease = TakeUntil(text, [](char c) { return c == '+'; });
    if (TakeSeparator(text, '+')) version.Build = text;
    return version;
}

SemVersion SemVersion::Parse(std::string_view text) {
    if (auto version = TryParse(text)) return *std::move(version);
    throw ArgumentException(Format("{0} is not valid Semantic Version", text));
}

}  // namespace tessary
