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

/// Whether a method can be a command, or the first reason why not. Class descriptions list no accessors or operators
/// as methods, so none of their methods is a SpecialName.
TESSARY_ENUM(BindingState, int32_t, Valid = 0, UnsuppotedType = 1, Incompatible = 2, Obsolete = 3, SpecialName = 4)

/// The references that travel as the id of an entity: Ref<SceneObject>, Ref<Transform>, Ref<Rectangle> and
/// Ref<TessarySync>.
enum class ReferenceKind : uint8_t { None, SceneObject, Transform, Rectangle, Sync };

/// What a member holds when a record's field holds a T: records give views of texts and byte arrays.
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
    const engine::ValueType* valueType;  ///< Entity stands for the references too
    std::string_view niceName;
    std::string_view family;  ///< of the generic records in which members without a script travel
    int32_t fieldSize;        ///< in bytes, of a field in an interop record
    int32_t defaultBits;      ///< of one component
    int32_t bitsMultiplier;
    double defaultPrecision;

    /// The generic records of the type; one object can sync that many members of it by name.
    std::span<const ComponentType> GenericRecords() const;
};

struct TypeUtils {
    static constexpr std::string_view SyncClassName = "Tessary.Toolkit.TessarySync";

    /// Null for a type that cannot travel.
    static const TypeData* Find(const engine::ValueType* type);
    static const TypeData* Find(SchemaType type);
    static const TypeData& Of(FieldKind kind);
    static bool IsTypeSupported(const engine::ValueType* type) { return Find(type) != nullptr; }
    static SchemaType GetSchemaType(const engine::ValueType* type);
    static ReferenceKind GetReferenceKind(const engine::ValueType* type);
    /// The unsigned integers, and the character.
    static bool IsUnsigned(const engine::ValueType* type);

    /// The size of such a field in bytes. Fails for Unknown.
    static int32_t GetFieldOffsetForSchemaType(SchemaType type);
    /// Null when no schema type has that name.
    static const engine::ValueType* GetValueTypeForSchemaType(std::string_view name);
    /// Axis2D when no kind of input has that schema type.
    static InputFieldType GetInputTypeForSchemaType(std::string_view name);
    static SchemaType GetSchemaTypeForInputType(InputFieldType type);

    /// "float", "Vector3"; "unknown" for none.
    static std::string_view GetNiceTypeString(const engine::ValueType* type);
    /// "PlayerHandler.BuyItem"
    static std::string CommandName(const engine::ClassInfo& type, std::string_view methodName);
    /// The same with the class that declares the method.
    static std::string NamespacedMethodName(const engine::Method& method);
    /// All 32 binary digits.
    static std::string GetStringifiedBitMask(int32_t mask);
    /// "(System.StringSystem.Int32)", which tells overloads apart; prettified with ", " between the names.
    static std::string ObjectTypesAsString(std::span<const engine::ValueType* const> types, bool prettify);
    static std::string ObjectTypesAsString(std::span<const engine::Argument> arguments, bool prettify);
    static std::string ObjectTypesAsString(const engine::Method& method, bool prettify);

    static bool IsNonBindableType(const engine::ClassInfo& type);
    /// Public, readable, writable, not obsolete and of a type that can travel.
    static bool IsValidBinding(const engine::Member& member);
    /// Public, not static, and in the state Valid.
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
    /// Whether the method can be a command, and on which path.
    static MethodCompatibility GetMethodCompatibility(const engine::Method& method, std::string_view componentName);

    static bool IsBindingSupportingCallbacks(const engine::ValueType* memberType);
    static bool CallbackHasValidSignature(const engine::Method& method, const engine::ValueType* memberType);
    /// What suggests that the two parameters are not (old value, new value); empty when nothing does.
    static std::string CheckCallbackParameterOrder(const engine::Method& method);
};

}  // namespace tessary
