#pragma once

#include <string_view>

#include "engine/object.h"

namespace tessary::engine {

/// Reports the exception that is being handled to the console, with the object and the name of the code that threw.
void ReportFailure(const Object& object, std::string_view what);

/// Runs one callback of an object. If the callback throws, reports the exception and returns false.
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
