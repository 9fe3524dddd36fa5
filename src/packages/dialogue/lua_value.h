#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <variant>

#include "foundation/errors.h"

/// The values and functions that are passed between C++ and Lua.
namespace tessary::engine {

/// Contains Lua's error message for a chunk that does not compile, fails or exceeds its limits.
TESSARY_EXCEPTION(LuaException, Exception);

using LuaValue = std::variant<std::monostate, bool, int64_t, double, std::string>;
using LuaArguments = std::span<const LuaValue>;
/// A C++ function for Lua. An exception becomes a Lua error with the same text.
using LuaFunction = std::function<LuaValue(LuaArguments)>;

/// Converts a whole number to an integer, so that 4 / 2 is shown as "2". Returns other values unchanged.
LuaValue Canonical(LuaValue value);
/// Whether Lua treats the value as true. Only nil and false are not.
bool IsTrue(const LuaValue& value);
/// Converts a value to text. Booleans give "True" and "False", and nil gives an empty text.
std::string LuaText(const LuaValue& value);
/// Converts a number, or a text that contains one. Anything else gives 0.
double LuaNumber(const LuaValue& value);

// For registered functions. The first argument has the index 0. They throw if it is missing or has the wrong type.
std::string TextArgument(LuaArguments arguments, size_t index);
double NumberArgument(LuaArguments arguments, size_t index);

}  // namespace tessary::engine
