#pragma once

#include <any>
#include <array>
#include <span>
#include <typeinfo>

#include "engine/value_type.h"

/// Reflection data for classes. Each class describes itself once (see describe.h). Content files, template copies,
/// synced members and commands that are called by name all use that description.
namespace tessary::engine {

/// Holds the attributes that higher layers attach to a class, member or method. A mark is a value of any type, and is
/// looked up by its type.
class Marks {
public:
    void Add(std::any mark) { marks_.push_back(std::move(mark)); }
    template <class T>
    const T* Find() const {
        for (const std::any& mark : marks_)
            if (const T* found = std::any_cast<T>(&mark)) return found;
        return nullptr;
    }

private:
    std::vector<std::any> marks_;
};

/// A field or a property of a class. Access checks the object's class and the exact type of the value.
struct Member {
    std::string name;
    std::vector<std::string> formerNames;  ///< content files may still use them
    const ValueType* type = nullptr;
    const ClassInfo& (*owner)() = nullptr;
    bool isPublic = true;
    bool isStored = true;  ///< content files may set it, and Instantiate copies it
    Marks marks;

    void* (*address)(void* object) = nullptr;  ///< null for a property
    void (*get)(const void* object, void* value) = nullptr;
    void (*set)(void* object, const void* value) = nullptr;  ///< null if the member is read-only
    void (*load)(void* object, const Json& json, const ContentReader& reader) = nullptr;
    void (*copy)(void* to, const void* from, const ObjectMap& copies) = nullptr;

    template <class T>
    T Get(const Object& object) const {
        T value{};
        get(CheckAccess(object, valueType<T>, get), &value);
        return value;
    }
    template <class T>
    void Set(Object& object, const T& value) const {
        set(CheckAccess(object, valueType<T>, set), &value);
    }
    /// Returns the field itself, for callers that access it in every frame.
    template <class T>
    T& Address(Object& object) const {
        return *static_cast<T*>(address(CheckAccess(object, valueType<T>, address)));
    }

private:
    void* CheckAccess(const Object& object, const ValueType& valueType, bool isPossible) const;
};

/// An argument for a method. It refers to the value, so use it for one call only. The types must match exactly: a text
/// is a std::string, an object a Ref.
struct Argument {
    const ValueType* type;
    const void* value;

    template <class T>
    Argument(const T& argument) : type(&valueType<T>), value(&argument) {  // NOLINT: callers pass the value itself
        static_assert(!std::is_array_v<T> && !std::is_pointer_v<T>, "pass text as a std::string");
        static_assert(!std::derived_from<T, Object>, "pass an object as a Ref");
    }
    Argument(const ValueType& type, const void* value) : type(&type), value(value) {}
};

/// A variable whose address identifies one C++ method, regardless of the method's name and signature.
template <auto method>
inline char methodKey;

struct Method {
    struct Parameter {
        std::string name;
        const ValueType* type;
    };

    std::string name;
    std::vector<Parameter> parameters;
    const ValueType* result = nullptr;  ///< &valueType<void> if the method returns nothing
    const ClassInfo& (*owner)() = nullptr;
    bool isPublic = true;
    bool isStatic = false;
    Marks marks;

    const char* key = nullptr;  ///< &methodKey<&Door::Open>
    void (*call)(void* object, const Argument* arguments, void* result) = nullptr;

    /// Calls the method. Throws if the object's class, the number of arguments or an exact type does not match.
    template <class Result = void>
    Result Call(Object& object, std::span<const Argument> arguments) const {
        CheckCall(object, arguments, valueType<Result>);
        if constexpr (std::is_void_v<Result>) {
            call(&object, arguments.data(), nullptr);
        } else {
            Result value{};
            call(&object, arguments.data(), &value);
            return value;
        }
    }
    template <class Result = void>
    Result Call(Object& object, std::initializer_list<Argument> arguments = {}) const {
        return Call<Result>(object, std::span(arguments.begin(), arguments.size()));
    }
    bool Takes(std::span<const Argument> arguments) const;

private:
    void CheckCall(const Object& object, std::span<const Argument> arguments, const ValueType& resultType) const;
};

/// The steps of a frame in which components are called.
enum class ComponentStep : uint8_t { FixedUpdate, Update, LateUpdate };

/// Describes one class. Members and methods are listed in the order in which they were described.
struct ClassInfo {
    std::string fullName;  ///< "Tessary.Toolkit.TessarySync": a key, in content files and on the wire
    const ClassInfo* base = nullptr;
    const std::type_info* type = nullptr;
    std::vector<Member> members;
    std::vector<Method> methods;
    Marks marks;

    // Rules for components.
    int32_t executionOrder = 0;  ///< classes with a lower number get their callbacks first
    bool isOnePerObject = false;
    std::vector<const ClassInfo& (*)()> requirements;  ///< the components that must be on the same object
    bool hasStart = false;                             ///< it overrides OnStart
    /// Whether it overrides the callback of each ComponentStep. The others are never called.
    std::array<bool, 3> steps{};

    std::shared_ptr<Object> (*createObject)() = nullptr;  ///< null for records and abstract classes
    void* (*createRecord)() = nullptr;                    ///< null for objects and abstract records
    void (*beforeStoring)(void* target) = nullptr;        ///< its OnBeforeSerialize, if it has one
    void (*afterLoading)(void* target) = nullptr;         ///< likewise OnAfterDeserialize

    std::string_view ShortName() const;  ///< the part after the last dot
    bool IsA(const ClassInfo& other) const;

    // Return the first match in this class, then in its bases, public or not, or null if there is none.
    const Member* FindMember(std::string_view memberName) const;
    const Method* FindMethod(std::string_view methodName) const {
        return FindMethod(methodName, [](const Method&) { return true; });
    }
    const Method* FindMethod(std::string_view methodName, std::span<const Argument> arguments) const {
        return FindMethod(methodName, [&](const Method& method) { return method.Takes(arguments); });
    }
    template <std::predicate<const Method&> Fits>
    const Method* FindMethod(std::string_view methodName, Fits fits) const;
    /// Finds the description of a C++ method, as in FindMethod<&Door::Open>(), in this class or its bases. Returns null
    /// if the method is not described.
    template <auto method>
    const Method* FindMethod() const {
        return FindMethodByKey(&methodKey<method>);
    }
    const Method* FindMethodByKey(const char* key) const;
};

template <std::predicate<const Method&> Fits>
const Method* ClassInfo::FindMethod(std::string_view methodName, Fits fits) const {
    for (const ClassInfo* info = this; info; info = info->base)
        for (const Method& method : info->methods)
            if (method.name == methodName && fits(method)) return &method;
    return nullptr;
}

/// Returns the description of T. Throws if T only inherits one.
template <Described T>
const ClassInfo& ClassOf() {
    const ClassInfo& info = DescriptionOf<T>::Get();
    if (*info.type == typeid(T)) return info;
    throw InvalidOperationException(Format("{0} has no Class() of its own", TypeName<T>()));
}

/// Creates a record of a class that is known only by its description.
template <Described Base>
std::unique_ptr<Base> MakeRecord(const ClassInfo& info) {
    if (info.IsA(DescriptionOf<Base>::Get())) return std::unique_ptr<Base>(static_cast<Base*>(CreateRecord(info)));
    throw InvalidCastException(Format("A {0} is not a {1}", info.fullName, TypeName<Base>()));
}

/// Registers classes under their full names, for content files and peers. The registration is global and permanent.
void RegisterClasses(std::initializer_list<const ClassInfo*> classes);
const ClassInfo* FindClass(std::string_view fullName);

}  // namespace tessary::engine
