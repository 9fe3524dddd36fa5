#pragma once

#include <string_view>

#include "engine/object.h"

namespace tessary::engine {

/// Tells the console about the exception that is being handled: whose it is and what was running.
void ReportFailure(const Object& object, std::string_view what);

/// Makes one callback of an object. What it throws is reported, and the answer is then false.
template <auto callback, class T>
bool RunCallback(T& object, std::string_view name) {
    try {
        (object.*callback)();
        return true;
    } catch (...) {
        ReportFailure(object, name);
        return false;
    }
}

}  // namespace tessary::engine
