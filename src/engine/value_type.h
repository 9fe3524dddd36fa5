#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/asset.h"
#include "engine/content_exception.h"
#include "foundation/json.h"
#include "foundation/vectors.h"

/// Defines the types that described members and parameters can have: their names, how their values are written in
/// content files, and how they are copied with an object. Numbers, strings, enumerations, vectors, rotations, colours
/// and records with DescribeJson use the format of foundation/json.h. These types are also supported:
///   Ref<T>              the path of an object in the same file, "Pen/Lamb", or the path of an asset; null for none.
///                       The object's first T is meant, unless a class follows: "Pen/Lamb:Walker". A template is
///                       written {"asset": "creatures/Lamb"}.
///   records with Class  a JSON object with the described members
///   std::unique_ptr<T>  the same; "class" may name a class that derives from T
///   lists, optionals and string-keyed maps of all these
namespace tessary::engine {

struct ClassInfo;
class ContentReader;
class ObjectMap;

/// Describes one type. &valueType<T> identifies the type T. Types that cannot be created or copied have only a name,
/// and can still be passed as arguments.
struct ValueType {
    std::string_view (*fullName)();  ///< "System.Int32": part of signatures, keys and log lines
    void* (*create)();
    void (*release)(void* value);
    void (*load)(void* value, const Json& json, const ContentReader& reader);
    void (*copy)(void* to, const void* from, const ObjectMap& copies);
    // Only for a Ref. Assigning an object of another class gives none.
    Object* (*getTarget)(const void* ref);
    void (*setTarget)(void* ref, Object* target);
};

// clang-format off
/// The full names of types that are not described classes. Specialise it for your own types.
template <class T> inline constexpr std::string_view fullTypeName = TypeName<T>();
template <> inline constexpr std::string_view fullTypeName<void> = "System.Void";
template <> inline constexpr std::string_view fullTypeName<bool> = "System.Boolean";
template <> inline constexpr std::string_view fullTypeName<int8_t> = "System.SByte";
template <> inline constexpr std::string_view fullTypeName<uint8_t> = "System.Byte";
template <> inline constexpr std::string_view fullTypeName<int16_t> = "System.Int16";
template <> inline constexpr std::string_view fullTypeName<uint16_t> = "System.UInt16";
template <> inline constexpr std::string_view fullTypeName<char16_t> = "System.Char";
template <> inline constexpr std::string_view fullTypeName<int32_t> = "System.Int32";
template <> inline constexpr std::string_view fullTypeName<uint32_t> = "System.UInt32";
template <> inline constexpr std::string_view fullTypeName<int64_t> = "System.Int64";
template <> inline constexpr std::string_view fullTypeName<uint64_t> = "System.UInt64";
template <> inline constexpr std::string_view fullTypeName<float> = "System.Single";
template <> inline constexpr std::string_view fullTypeName<double> = "System.Double";
template <> inline constexpr std::string_view fullTypeName<std::string> = "System.String";
template <> inline constexpr std::string_view fullTypeName<std::vector<uint8_t>> = "System.Byte[]";
template <> inline constexpr std::string_view fullTypeName<Vector2> = "OrvelEngine.Vector2";
template <> inline constexpr std::string_view fullTypeName<Vector3> = "OrvelEngine.Vector3";
template <> inline constexpr std::string_view fullTypeName<Vector4> = "OrvelEngine.Vector4";
template <> inline constexpr std::string_view fullTypeName<Quaternion> = "OrvelEngine.Quaternion";
template <> inline constexpr std::string_view fullTypeName<Color> = "OrvelEngine.Color";
// clang-format on

/// Finds the description of a class or record, by default with T::Class(); see describe.h. Specialise it for records of
/// libraries that do not use the engine.
template <class T>
struct DescriptionOf;
template <class T>
concept DescribesItself = requires {
    T::Class();
};
template <DescribesItself T>
struct DescriptionOf<T> {
    static const ClassInfo& Get() { return T::Class(); }
};
template <class T>
concept Described = requires {
    DescriptionOf<T>::Get();
};

/// A type that loads itself from JSON, such as StoredEvent.
template <class T>
concept StoresItself = requires(T& value, const Json& json, const ContentReader& reader, const ObjectMap& copies) {
    value.Load(json, reader);
    value.CopyFrom(value, copies);
};

/// The interface through which a value that is being loaded uses its file. Errors are thrown as ContentExceptions.
class ContentReader {
public:
    virtual ~ContentReader() = default;

    struct Wanted {
        std::string_view typeName;
        bool isAsset;
        bool (*fits)(Object& object);
    };
    /// Returns the object, component or asset that the JSON value names. Returns null only if it was destroyed during
    /// the loading.
    virtual Object* Find(const Json& json, const Wanted& wanted) const = 0;
};

/// Maps the objects of a copied tree to their copies. It is complete before the first lookup.
class ObjectMap {
public:
    explicit ObjectMap(std::vector<std::pair<const Object*, Object*>> copies);
    /// Returns null for an object outside the tree.
    Object* Find(const Object* original) const;

private:
    std::vector<std::pair<const Object*, Object*>> copies_;
};

/// Loads one stored member by its name or a former name. Throws if there is none, or if the value has the wrong type.
void LoadMember(void* target, const ClassInfo& info, std::string_view name, const Json& json,
                const ContentReader& reader);
/// Loads all members of the JSON object except "class".
void LoadMembers(void* target, const ClassInfo& info, const Json& json, const ContentReader& reader);
void CopyMembers(void* to, const void* from, const ClassInfo& info, const ObjectMap& copies);
/// Returns the class that "class" names, or the base if that is missing.
const ClassInfo& FindRecordClass(const ClassInfo& base, const Json& json);
const ClassInfo& FindRecordClass(const std::type_info& type);
void* CreateRecord(const ClassInfo& info);

namespace detail {

std::string_view FullNameOf(const ClassInfo& info);

/// The types that ReadJson reads directly, without lists, optionals and maps.
template <class T>
concept HasJsonForm = std::is_arithmetic_v<T> || std::is_enum_v<T> || std::same_as<T, std::string> ||
    std::same_as<T, Vector2> || std::same_as<T, Vector3> || std::same_as<T, Quaternion> || std::same_as<T, Color> ||
    requires(T& value, JsonRecord& record) {
    value.DescribeJson(record);
};

template <class T>
inline constexpr bool isRef = false;
template <class T>
inline constexpr bool isRef<Ref<T>> = true;
template <class T>
inline constexpr bool isOwned = false;
template <class T>
inline constexpr bool isOwned<std::unique_ptr<T>> = true;

template <class T>
bool Is(Object& object) {
    if constexpr (std::same_as<T, Object>) {
        return true;
    } else {
        return dynamic_cast<T*>(&object) != nullptr;
    }
}

template <class T>
void Load(T& value, const Json& json, const ContentReader& reader) {
    const bool isNone = GetToken(json) == JsonToken::Null;
    if constexpr (StoresItself<T>) {
        value.Load(json, reader);
    } else if constexpr (isRef<T>) {
        using Target = std::remove_reference_t<decltype(*value)>;
        const ContentReader::Wanted wanted{TypeName<Target>(), std::derived_from<Target, Asset>, &Is<Target>};
        value = isNone ? nullptr : dynamic_cast<Target*>(reader.Find(json, wanted));
    } else if constexpr (isOwned<T>) {
        value.reset();
        if (isNone) return;
        using Record = typename T::element_type;
        const ClassInfo& info = FindRecordClass(DescriptionOf<Record>::Get(), json);
        value.reset(static_cast<Record*>(CreateRecord(info)));
        LoadMembers(value.get(), info, json, reader);
    } else if constexpr (Described<T>) {
        LoadMembers(&value, DescriptionOf<T>::Get(), json, reader);
    } else if constexpr (JsonOptional<T>) {
        if (isNone) {
            value.reset();
        } else {
            Load(value.emplace(), json, reader);
        }
    } else if constexpr (JsonMap<T>) {
        value.clear();
        ForEachMember(json, [&](const std::string& name, const Json& member) { Load(value[name], member, reader); });
    } else if constexpr (JsonList<T> && !std::same_as<T, std::string>) {
        value.clear();
        ForEachElement(json, [&](const Json& element) {
            typename T::value_type loaded{};
            Load(loaded, element, reader);
            value.push_back(std::move(loaded));
        });
    } else if constexpr (std::same_as<T, char16_t>) {
        uint16_t code = 0;
        ReadJson(json, code);
        value = code;
    } else if constexpr (HasJsonForm<T>) {
        ReadJson(json, value);
    } else {
        throw ContentException(Format("A {0} cannot be stored in a content file", TypeName<T>()));
    }
}

/// Whether a type can be assigned. std::is_copy_assignable is also true for lists whose items cannot.
template <class T>
constexpr bool IsAssignable() {
    if constexpr (JsonMap<T>) {
        return IsAssignable<typename T::mapped_type>();
    } else if constexpr (JsonList<T>) {
        return IsAssignable<typename T::value_type>();
    } else {
        return std::is_copy_assignable_v<T>;
    }
}

/// Whether an assignment copies the value completely.
template <class T>
constexpr bool IsPlain() {
    if constexpr (JsonMap<T>) {
        return IsPlain<typename T::mapped_type>();
    } else if constexpr (JsonOptional<T> || JsonList<T>) {
        return IsPlain<typename T::value_type>();
    } else {
        return !StoresItself<T> && !isRef<T> && !isOwned<T> && !Described<T>;
    }
}

template <class T>
void Copy(T& to, const T& from, const ObjectMap& copies) {
    if constexpr (IsPlain<T>()) {
        to = from;
    } else if constexpr (StoresItself<T>) {
        to.CopyFrom(from, copies);
    } else if constexpr (isRef<T>) {
        auto* const original = from.OrNull();
        Object* const copy = original ? copies.Find(dynamic_cast<const Object*>(original)) : nullptr;
        if constexpr (std::convertible_to<decltype(original), const Object*>) {
            to = copy ? static_cast<decltype(original)>(copy) : original;  // a copy has the class of its original
        } else {
            to = copy ? dynamic_cast<decltype(original)>(copy) : original;
        }
    } else if constexpr (isOwned<T>) {
        to.reset();
        if (!from) return;
        const ClassInfo& info = FindRecordClass(typeid(*from));
        to.reset(static_cast<typename T::element_type*>(CreateRecord(info)));
        CopyMembers(to.get(), from.get(), info, copies);
    } else if constexpr (Described<T>) {
        CopyMembers(&to, &from, DescriptionOf<T>::Get(), copies);
    } else if constexpr (JsonOptional<T>) {
        if (from) {
            Copy(to.emplace(), *from, copies);
        } else {
            to.reset();
        }
    } else if constexpr (JsonMap<T>) {
        to.clear();
        for (const auto& [key, value] : from) Copy(to[key], value, copies);
    } else {
        to.clear();
        for (const auto& element : from) Copy(to.emplace_back(), element, copies);
    }
}

template <class T>
std::string_view FullName() {
    if constexpr (isRef<T>) {
        return FullName<std::remove_reference_t<decltype(*std::declval<T>())>>();
    } else if constexpr (Described<T>) {
        return FullNameOf(DescriptionOf<T>::Get());
    } else {
        return fullTypeName<T>;
    }
}

template <class T>
constexpr ValueType DescribeValue() {
    ValueType type{.fullName = &FullName<T>};
    if constexpr (std::is_default_constructible_v<T> && !std::derived_from<T, Object> &&
                  (IsAssignable<T>() || !IsPlain<T>())) {
        type.create = [] { return static_cast<void*>(new T()); };
        type.release = [](void* value) { delete static_cast<T*>(value); };
        type.load = [](void* value, const Json& json, const ContentReader& reader) {
            Load(*static_cast<T*>(value), json, reader);
        };
        type.copy = [](void* to, const void* from, const ObjectMap& copies) {
            Copy(*static_cast<T*>(to), *static_cast<const T*>(from), copies);
        };
    }
    if constexpr (isRef<T>) {
        using Target = std::remove_reference_t<decltype(*std::declval<T>())>;
        type.getTarget = [](const void* ref) {
            return const_cast<Object*>(dynamic_cast<const Object*>(static_cast<const T*>(ref)->OrNull()));
        };
        type.setTarget = [](void* ref, Object* target) { *static_cast<T*>(ref) = dynamic_cast<Target*>(target); };
    }
    return type;
}

}  // namespace detail

template <class T>
inline constexpr ValueType valueType = detail::DescribeValue<T>();

}  // namespace tessary::engine
