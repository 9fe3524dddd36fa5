#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <variant>

#include "foundation/errors.h"

/// The values and functions that are passed between C++ and Lua.
namespace tessary::engine {

/// Carries Lua's error message for a chunk that does not compile, fails or never ends.
TESSARY_EXCEPTION(LuaException, Exception);

using LuaValue = std::variant<std::monostate, bool, int64_t, double, std::string>;
using LuaArguments = std::span<const LuaValue>;
/// What it throws becomes an error of Lua, with the same text.
using LuaFunction = std::function<LuaValue(LuaArguments)>;

/// A whole number as an integer, so that 4 / 2 reads "2"; all else as it is.
LuaValue Canonical(LuaValue value);
/// As in Lua: all but nil and false.
bool IsTrue(const LuaValue& value);
/// Flags are "True" and "False", nil is empty.
std::string LuaText(const LuaValue& value);
/// Of a number, or a text that is one; else 0.
double LuaNumber(const LuaValue& value);

/// For registered functions. They count from 0, and throw when the argument is missing or of no use.
std::string TextArgument(LuaArguments arguments, size_t index);
double NumberArgument(LuaArguments arguments, size_t index);

}  // namespace tessary::engine
