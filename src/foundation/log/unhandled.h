#pragma once

#include <string_view>

#include "foundation/errors.h"

/// Logs exceptions that have no caller left to handle them.
namespace tessary {

/// Logs the error with the source's name. Thread-safe, and never throws.
void LogUnhandled(std::string_view source, const Exception& error) noexcept;

/// Calls a function and logs its exceptions.
template <class Call>
void GuardedCall(std::string_view source, Call&& call) noexcept {
    try {
        call();
    } catch (...) {
        LogUnhandled(source, *CurrentException());
    }
}

}  // namespace tessary
