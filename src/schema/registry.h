#pragma once

#include "schema/builtin/commands.h"
#include "schema/builtin/components.h"
#include "schema/builtin/generic_fields.h"
#include "schema/project/commands.h"
#include "schema/project/components.h"
#include "schema/record/record.h"

/// The compile-time registry of all record types. Code that reads or writes individual fields looks them up here by
/// name:
///     constexpr auto level = FindField<int32_t>("_1c748e0c82f5f4534988a68ab5798403_1099637715173578639", "level");
///     record.Set(level, 5, frame);
/// An unknown name or a wrong value type does not compile.
namespace tessary {

/// Concatenates tables and numbers their rows.
template <class Type, size_t... Sizes>
consteval auto Registered(const std::array<Type, Sizes>&... tables) {
    std::array<Type, (Sizes + ...)> types;
    uint32_t id = 0;
    const auto append = [&](const auto& table) {
        for (Type type : table) {
            if (type.fields.size() > 32) throw "masks have 32 bits";
            if (type.blockSize > RecordBlock::Capacity) throw "raise RecordBlock::Capacity";
            type.id = id;
            types[id++] = type;
        }
    };
    (append(tables), ...);
    return types;
}

/// The row number is the type id.
inline constexpr auto componentTypes = Registered(builtin::components, builtin::genericFields, project::components);

inline constexpr uint32_t firstCompanionCommand = 100;
/// The row number is the type id, up to the companion commands.
inline constexpr auto commandTypes = [] {
    auto types = Registered(builtin::commands, project::commands, project::companionCommands);
    const size_t first = types.size() - project::companionCommands.size();
    for (size_t i = first; i < types.size(); ++i)
        types[i].id = firstCompanionCommand + static_cast<uint32_t>(i - first);
    return types;
}();

namespace detail {
template <class Type, size_t Size>
consteval const Type& FindType(const std::array<Type, Size>& types, std::string_view name) {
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

consteval const ComponentType& FindComponent(std::string_view name) { return detail::FindType(componentTypes, name); }
consteval const CommandType& FindCommand(std::string_view name) { return detail::FindType(commandTypes, name); }

template <class T>
consteval FieldRef<T> FindField(std::string_view component, std::string_view field) {
    return detail::FindFieldRef<T>(FindComponent(component), field);
}
template <class T>
consteval FieldRef<T> FindArgument(std::string_view command, std::string_view argument) {
    return detail::FindFieldRef<T>(FindCommand(command), argument);
}

}  // namespace tessary
