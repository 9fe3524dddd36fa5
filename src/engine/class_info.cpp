/*
 * Holds the global registry of classes and the checks behind access by reflection. Member and
 * Method call functions that take untyped pointers, so CheckAccess and CheckCall first compare the
 * object's class and the exact types, and throw if they differ. Searches for members and methods
 * begin in one class and continue in its bases. FindClass and FindRecordClass find only what
 * RegisterClasses has entered before.
 */
#include "engine/class_info.h"

#include <algorithm>
#include <map>
#include <typeindex>

#include "foundation/errors.h"
#include "foundation/text.h"

namespace tessary::engine {
namespace {

/// Filled by RegisterClasses only; the descriptions themselves live as long as the process.
struct Registry {
    // The transparent comparison lets FindClass search with a string_view without building a
    // string.
    std::map<std::string, const ClassInfo*, std::less<>> byName;
    std::map<std::type_index, const ClassInfo*> byType;

    static Registry& Instance() {
        static Registry registry;
        return registry;
    }
};

std::string TypeNames(std::span<const Argument> arguments) {
    std::vector<std::string_view> names;
    for (const Argument& argument : arguments) names.push_back(argument.type->fullName());
    return Join(names, ", ");
}

}  // namespace

std::string_view detail::FullNameOf(const ClassInfo& info) { return info.fullName; }

// Get, Set and Address pass the function pointer they need as isPossible, so a null one, such as
// set for a read-only member, ends here instead of being called. The result drops const because
// all three share this check; Get's function takes the object as const again.
void* Member::CheckAccess(const Object& object, const ValueType& valueType, bool isPossible) const {
    if (!object.GetClass().IsA(owner())) {
        throw InvalidCastException(Format("{0} has no member {1}.{2}", object, owner().fullName, name));
    }
    // Types are compared by the address of their description, so nothing is converted: an int32_t
    // does not fit a float member.
    if (&valueType != type) {
        throw InvalidCastException(
            Format("{0}.{1} is a {2}, not a {3}", owner().fullName, name, type->fullName(), valueType.fullName()));
    }
    if (!isPossible) {
        throw NotSupportedException(Format("{0}.{1} cannot be accessed in this way", owner().fullName, name));
    }
    return const_cast<Object*>(&object);
}

bool Method::Takes(std::span<const Argument> arguments) const {
    // Also false if the numbers differ, so an empty list fits only a method without parameters.
    return std::ranges::equal(arguments, parameters, {}, &Argument::type, &Parameter::type);
}

void Method::CheckCall(const Object& object, std::span<const Argument> arguments, const ValueType& resultType) const {
    if (!object.GetClass().IsA(owner())) {
        throw InvalidCastException(Format("{0} has no method {1}.{2}", object, owner().fullName, name));
    }
    if (!Takes(arguments)) {
        throw ArgumentException(
            Format("{0}.{1} cannot be called with ({2})", owner().fullName, name, TypeNames(arguments)));
    }
    // A caller may ask for void whatever the method returns; Call then passes a null result
    // pointer.
    if (&resultType != &valueType<void> && &resultType != result) {
        throw InvalidCastException(Format("{0}.{1} returns a {2}, not a {3}", owner().fullName, name,
                                          result->fullName(), resultType.fullName()));
    }
}

// "OrvelEngine.Asset" has its dot at index 11, so the result starts at 12 and is "Asset". Without
// a dot, rfind returns npos, and npos + 1 wraps to 0, which gives the whole name.
std::string_view ClassInfo::ShortName() const { return std::string_view(fullName).substr(fullName.rfind('.') + 1); }

// A class also counts as itself. Descriptions are compared by address, so each class must have
// exactly one.
bool ClassInfo::IsA(const ClassInfo& other) const {
    for (const ClassInfo* info = this; info; info = info->base)
        if (info == &other) return true;
    return false;
}

const Member* ClassInfo::FindMember(std::string_view memberName) const {
    // A member hides one of the same name in a base. Former names are not searched here.
    const auto found = std::ranges::find(members, memberName, &Member::name);
    if (found != members.end()) return &*found;
    return base ? base->FindMember(memberName) : nullptr;
}

const Method* ClassInfo::FindMethodByKey(const char* key) const {
    // Compares the pointers, not any text: the key is the address of methodKey for that method.
    const auto found = std::ranges::find(methods, key, &Method::key);
    if (found != methods.end()) return &*found;
    return base ? base->FindMethodByKey(key) : nullptr;
}

void RegisterClasses(std::initializer_list<const ClassInfo*> classes) {
    Registry& registry = Registry::Instance();
    for (const ClassInfo* info : classes) {
        const auto [entry, isNew] = registry.byName.emplace(info->fullName, info);
        // Registering the same description again does nothing. If a different one has the name,
        // this throws, and the classes earlier in the list stay registered.
        if (!isNew && entry->second != info) throw InvalidOperationException("Two classes are named " + info->fullName);
        registry.byType.emplace(*info->type, info);
    }
}

const ClassInfo& FindRecordClass(const std::type_info& type) {
    const auto& byType = Registry::Instance().byType;
    const auto found = byType.find(type);
    if (found != byType.end()) return *found->second;
    throw InvalidOperationException(Format("{0} is not registered", TypeName(type)));
}

const ClassInfo* FindClass(std::string_view fullName) {
    const auto& byName = Registry::Instance().byName;
    const auto found = byName.find(fullName);
    return found == byName.end() ? nullptr : found->second;
}

}  // namespace tessary::engine
