/*
 * Conversions between the variant that carries values to and from Lua and plain C++ types. They
 * come in two strengths: LuaText and LuaNumber fall back to an empty text or 0, while the argument
 * functions throw and count arguments from 1 in the message.
 */
#include "packages/dialogue/lua_value.h"

#include <cmath>

namespace tessary::engine {
namespace {

std::optional<double> AsLuaNumber(const LuaValue& value) {
    if (const auto* const whole = std::get_if<int64_t>(&value)) return static_cast<double>(*whole);
    if (const auto* const number = std::get_if<double>(&value)) return *number;
    if (const auto* const text = std::get_if<std::string>(&value)) return ParseDouble(*text);
    return std::nullopt;
}

}  // namespace

LuaValue Canonical(LuaValue value) {
    const double* const number = std::get_if<double>(&value);
    // NaN fails the first comparison. The strict limit keeps out infinity and values for which the
    // cast would be undefined. So 2.0 becomes the integer 2, while 2.5 and 1e300 stay doubles.
    if (number && std::trunc(*number) == *number && std::abs(*number) < 0x1p63) return static_cast<int64_t>(*number);
    return value;
}

bool IsTrue(const LuaValue& value) {
    const bool* const flag = std::get_if<bool>(&value);
    return flag ? *flag : !std::holds_alternative<std::monostate>(value);
}

std::string LuaText(const LuaValue& value) {
    const auto text = []<class T>(const T& held) {
        if constexpr (std::same_as<T, std::monostate>) {
            return std::string();
        } else {
            return ToText(held);
        }
    };
    return std::visit(text, value);
}

double LuaNumber(const LuaValue& value) { return AsLuaNumber(value).value_or(0); }

std::string TextArgument(LuaArguments arguments, size_t index) {
    if (index >= arguments.size() || std::holds_alternative<std::monostate>(arguments[index]))
        throw ArgumentException(Format("Argument {0} must be a string", index + 1));
    return LuaText(arguments[index]);
}

double NumberArgument(LuaArguments arguments, size_t index) {
    // A text that holds a number passes too. Nil and booleans end in the exception, as a missing
    // argument does.
    const std::optional<double> number = index < arguments.size() ? AsLuaNumber(arguments[index]) : std::nullopt;
    if (!number) throw ArgumentException(Format("Argument {0} must be a number", index + 1));
    return *number;
}

}  // namespace tessary::engine
