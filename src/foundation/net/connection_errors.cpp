/*
 * Builds the messages of the timeout and denial exceptions, which add the elapsed limit or the
 * close reason to the caller's text before the base class puts the inner error's message in front.
 */
#include "foundation/net/connection_errors.h"

#include <cstdio>

namespace tessary {
namespace {

/// Formats a time as [-][d:]h:mm:ss[.f], without trailing zeros in the fraction.
std::string ShortText(TimeSpan span) {
    const bool isNegative = span.count() < 0;
    // Negating as unsigned also works for the smallest 64-bit value, whose positive counterpart
    // doesn't fit the signed type.
    const uint64_t ticks = isNegative ? 0 - static_cast<uint64_t>(span.count()) : static_cast<uint64_t>(span.count());
    const uint64_t seconds = ticks / 10'000'000;
    std::string out = isNegative ? "-" : "";
    if (const uint64_t days = seconds / 86400) out += ToText(days) + ':';
    char buffer[32];
    std::snprintf(buffer, sizeof buffer, "%d:%02d:%02d.%07d", int(seconds / 3600 % 24), int(seconds / 60 % 60),
                  int(seconds % 60), int(ticks % 10'000'000));
    out += buffer;
    // The point stops the removal of zeros, so 60 seconds go from "0:01:00.0000000" to "0:01:00."
    // and then lose the point. 1.5 seconds give "0:00:01.5".
    out.erase(out.find_last_not_of('0') + 1);
    if (out.back() == '.') out.pop_back();
    return out;
}

}  // namespace

ConnectionTimeoutException::ConnectionTimeoutException(TimeSpan after, const std::string& message,
                                                       const ExceptionRef& inner)
    : ConnectionException(message + ", Timeout: " + ShortText(after), inner), after_(after) {}

ConnectionDeniedException::ConnectionDeniedException(ConnectionCloseReason reason, const std::string& message,
                                                     const ExceptionRef& inner)
    : ConnectionException((message.empty() && !inner ? "" : message + ", ") + "DenyReason: " + ToText(reason), inner),
      reason_(reason) {}

}  // namespace tessary
