#pragma once

#include <algorithm>

#include "schema/builtin/commands.h"
#include "schema/builtin/components.h"
#include "schema/builtin/generic_fields.h"
#include "schema/record/record.h"

/// The built-in record types, and how code finds types and fields by name while it is compiled:
///     constexpr auto tag = FindField<std::string_view>("Tag", "tag");
///     record.Set(tag, "lamb", frame);
/// An unknown name or a wrong value type does not compile. To find the types of a game, pass its table, too.
namespace tessary {

/// Gives the rows of a table successive ids.
template <class Type, size_t Size>
consteval std::array<Type, Size> Numbered(std::array<Type, Size> types, uint32_t firstId) {
    for (Type& type : types) {
        if (type.fields.size() > 32) throw "masks have 32 bits";
        if (type.blockSize > RecordBlock::Capacity) throw "raise RecordBlock::Capacity";
        type.id = firstId++;
    }
    return types;
}

template <class Type, size_t... Sizes>
consteval auto Joined(const std::array<Type, Sizes>&... tables) {
    std::array<Type, (Sizes + ...)> types;
    auto end = types.begin();
    ((end = std::ranges::copy(tables, end).out), ...);
    return types;
}

namespace builtin {
/// The row number is the type id.
inline constexpr auto componentTypes = Numbered(Joined(components, genericFields), 0);
inline constexpr auto commandTypes = Numbered(commands, 0);
}  // namespace builtin

namespace detail {
template <class Type>
consteval const Type& FindType(std::span<const Type> types, std::string_view name) {
    for (const Type& type : types)
        if (type.name == name) return type;
    throw "no record type has this name";
}
template <class T>
consteval FieldRef<T> FindFieldRef(const RecordType& type, std::string_view name) {
    for (uint32_t i = 0; i < type.fields.size(); ++i)
        if (type.fields[i].name == name && type.fields[i].kind == KindOf<T>()) return {&type, i};
    throw "the record type has no such field, or it holds another type of value";
}
}  // namespace detail

consteval const ComponentType& FindComponent(std::string_view name,
                                             std::span<const ComponentType> types = builtin::componentTypes) {
    return detail::FindType(types, name);
}
consteval const CommandType& FindCommand(std::string_view name,
                                         std::span<const CommandType> types = builtin::commandTypes) {
    return detail::FindType(types, name);
}

template <class T>
consteval FieldRef<T> FindField(std::string_view component, std::string_view field,
                                std::span<const ComponentType> types = builtin::componentTypes) {
    return detail::FindFieldRef<T>(FindComponent(component, types), field);
}
template <class T>
consteval FieldRef<T> FindArgument(std::string_view command, std::string_view argument,
                                   std::span<const CommandType> types = builtin::commandTypes) {
    return detail::FindFieldRef<T>(FindCommand(command, types), argument);
}

}  // namespace tessary
