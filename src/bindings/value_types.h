#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/class_info.h"
#include "foundation/enums.h"
#include "schema/record/record_type.h"

/// The table of the 19 types that a synced member or command argument can have, and the checks that members and methods
/// must pass before they are bound.
namespace tessary {

TESSARY_ENUM(SchemaType, int32_t, Unknown = 0, Int = 1, Int64 = 2, Bool = 3, Float = 4, String = 5, Vector2 = 6,
             Vector3 = 7, Quaternion = 8, Entity = 9, Bytes = 10, Color = 11, UInt = 12, UInt64 = 13, Float64 = 14,
             Int8 = 15, UInt8 = 16, Int16 = 17, UInt16 = 18, Char = 19)

/// The kinds of networked input fields.
TESSARY_ENUM(InputFieldType, int32_t, Axis2D = 0, Button = 1, Axis = 2, String = 3, Axis3D = 4, Rotation = 5,
             Integer = 6)

/// Whether a method can be a command, or the first reason why it cannot. Class descriptions do not list accessors and
/// operators as methods, so SpecialName does not occur.
TESSARY_ENUM(BindingState, int32_t, Valid = 0, UnsuppotedType = 1, Incompatible = 2, Obsolete = 3, SpecialName = 4)

/// The references that are sent as entity ids: Ref<SceneObject>, Ref<Transform>, Ref<Rectangle> and Ref<TessarySync>.
enum class ReferenceKind : uint8_t { None, SceneObject, Transform, Rectangle, Sync };

/// The type of a member for a record field of type T. Records return texts and byte arrays as views.
template <class T>
using MemberValue = std::conditional_t<std::same_as<T, std::string_view>, std::string,
                                       std::conditional_t<std::same_as<T, Octets>, std::vector<uint8_t>, T>>;

template <class T>
void AssignField(MemberValue<T>& value, const T& field) {
    if constexpr (std::same_as<T, Octets>) {
        value.assign(field.begin(), field.end());
    } else {
        value = field;
    }
}

/// One row of the table.
struct TypeData {
    SchemaType schemaType;
    FieldKind kind;
    const engine::ValueType* valueType;  ///< Entity also represents the references
    std::string_view niceName;
    std::string_view family;  ///< the generic records that are used for members without a script
    int32_t fieldSize;        ///< the size in bytes of a field in an interop record
    int32_t defaultBits;      ///< the bits of one component
    int32_t bitsMultiplier;
    double defaultPrecision;

    /// Returns the generic records of the type. Their number limits how many such members one object can sync by name.
    std::span<const ComponentType> GenericRecords() const;
};

struct TypeUtils {
    static constexpr std::string_view SyncClassName = "Tessary.Toolkit.TessarySync";

    /// Returns null for a type whose values cannot be sent.
    static const TypeData* Find(const engine::ValueType* type);
    static const TypeData* Find(SchemaType type);
    static const TypeData& Of(FieldKind kind);
    static bool IsTypeSupported(const engine::ValueType* type) { return Find(type) != nullptr; }
    static SchemaType GetSchemaType(const engine::ValueType* type);
    static ReferenceKind GetReferenceKind(const engine::ValueType* type);
    /// Whether the type is an unsigned integer or a character.
    static bool IsUnsigned(const engine::ValueType* type);

    /// Returns the size of a field in bytes. Throws for Unknown.
    static int32_t GetFieldOffsetForSchemaType(SchemaType type);
    /// Returns null if no schema type has this name.
    static const engine::ValueType* GetValueTypeForSchemaType(std::string_view name);
    /// Returns the kind of input with this schema type, or Axis2D if there is none.
    static InputFieldType GetInputTypeForSchemaType(std::string_view name);
    static SchemaType GetSchemaTypeForInputType(InputFieldType type);

    /// Returns a name such as "float" or "Vector3", or "unknown" for null.
    static std::string_view GetNiceTypeString(const engine::ValueType* type);
    /// Returns a name such as "PlayerHandler.BuyItem".
    static std::string CommandName(const engine::ClassInfo& type, std::string_view methodName);
    /// Like CommandName, with the class that declares the method.
    static std::string NamespacedMethodName(const engine::Method& method);
    /// Returns all 32 binary digits.
    static std::string GetStringifiedBitMask(int32_t mask);
    /// Returns a text such as "(System.StringSystem.Int32)", which distinguishes overloads. With prettify, the names
    /// are separated by ", ".
    static std::string ObjectTypesAsString(std::span<const engine::ValueType* const> types, bool prettify);
    static std::string ObjectTypesAsString(std::span<const engine::Argument> arguments, bool prettify);
    static std::string ObjectTypesAsString(const engine::Method& method, bool prettify);

    static bool IsNonBindableType(const engine::ClassInfo& type);
    /// Whether the member is public, readable, writable and not obsolete, and has a type that can be sent.
    static bool IsValidBinding(const engine::Member& member);
    /// Whether the method is public, not static and in the state Valid.
    static bool IsValidBinding(const engine::Method& method);
    static BindingState GetBindingState(const engine::Method& method);

    /// Flags.
    enum class MethodCompatibility : int32_t {
        None = 0,
        Reflected = 1,
        Baked = 2,
        Full = -1,
        FullWithoutReflected = Full & ~Reflected
    };
    /// Returns whether the method can be a command, and how it is called.
    static MethodCompatibility GetMethodCompatibility(const engine::Method& method, std::string_view componentName);

    static bool IsBindingSupportingCallbacks(const engine::ValueType* memberType);
    static bool CallbackHasValidSignature(const engine::Method& method, const engine::ValueType* memberType);
    /// Checks that the two parameters seem to be (old value, new value). Returns a warning, or an empty text.
    static std::string CheckCallbackParameterOrder(const engine::Method& method);
};

}  // namespace tessary
