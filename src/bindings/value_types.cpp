/*
 * Maps the types of synced members, command parameters and input fields to schema types, and
 * decides which members and methods may be bound. Lookups by member type or schema type search one
 * constant table, while lookups by kind index it directly. A reference to an engine object has no
 * row of its own: it is first classified by its target type and then shares the Entity row. The
 * checks on methods and callbacks build on these lookups, and they answer with a state or a text
 * instead of throwing. Nothing here changes at run time, so the functions can be called in any
 * order.
 */
#include "bindings/value_types.h"

#include <algorithm>
#include <bitset>

#include "bindings/generic_command_args.h"
#include "bindings/marks.h"
#include "engine/scene_object.h"
#include "engine_extras/screen/rectangle.h"
#include "schema/builtin/components.h"
#include "schema/builtin/generic_fields.h"
#include "schema/definition.h"

namespace tessary {
namespace {

using engine::Method;
using engine::ValueType;
using engine::valueType;

// Derives both the kind and the member type from T, so the two cannot disagree within a row. The
// member type goes through MemberValue because a record field and the member it mirrors can have
// different C++ types.
template <class T>
constexpr TypeData TypeRow(SchemaType type, std::string_view niceName, std::string_view family, int32_t fieldSize,
                           int32_t bits, int32_t multiplier = 1, double precision = 0) {
    return {type, KindOf<T>(), &valueType<MemberValue<T>>, niceName, family, fieldSize, bits, multiplier, precision};
}

/// In the order of FieldKind.
constexpr auto typeDataList = std::to_array<TypeData>({
    TypeRow<bool>(SchemaType::Bool, "bool", "Bool", 1, 1),
    TypeRow<uint8_t>(SchemaType::UInt8, "byte", "Byte", 1, 8),
    TypeRow<int8_t>(SchemaType::Int8, "sbyte", "SByte", 1, 8),
    TypeRow<int16_t>(SchemaType::Int16, "short", "Short", 2, 16),
    TypeRow<uint16_t>(SchemaType::UInt16, "ushort", "UShort", 2, 16),
    TypeRow<char16_t>(SchemaType::Char, "char", "Char", 4, 16),
    TypeRow<int32_t>(SchemaType::Int, "int", "Int", 4, 32),
    TypeRow<uint32_t>(SchemaType::UInt, "uint", "UInt", 4, 32),
    TypeRow<int64_t>(SchemaType::Int64, "long", "Long", 8, 64),
    TypeRow<uint64_t>(SchemaType::UInt64, "ulong", "ULong", 8, 64),
    TypeRow<float>(SchemaType::Float, "float", "Float", 4, 32, 1, 0.001),
    TypeRow<double>(SchemaType::Float64, "double", "Double", 8, 64, 1, 0.001),
    TypeRow<Vector2>(SchemaType::Vector2, "Vector2", "2dVector", 8, 32, 2, 0.001),
    TypeRow<Vector3>(SchemaType::Vector3, "Vector3", "Vector", 12, 32, 3, 0.001),
    TypeRow<Quaternion>(SchemaType::Quaternion, "Quaternion", "Quaternion", 16, 32, 3),
    TypeRow<Color>(SchemaType::Color, "Color", "Color", 16, 32, 4),
    TypeRow<std::string_view>(SchemaType::String, "string", "String", 16, 6),
    TypeRow<Octets>(SchemaType::Bytes, "Byte[]", "Bytes", 16, 8 * GenericNetworkCommandArgs::MAX_BYTE_ARRAY_LENGTH),
    TypeRow<Entity>(SchemaType::Entity, "Entity", "Entity", 4, 20),
});
static_assert(typeDataList.size() == std::tuple_size_v<FieldTypes>);
// With less_equal as the comparison, two equal neighbours also count as unsorted, so this demands
// strictly rising kinds and rejects a duplicated row. Of relies on the order when it uses a kind
// as an index.
static_assert(std::ranges::is_sorted(typeDataList, std::less_equal(), &TypeData::kind));

/// In the order of InputFieldType.
constexpr std::array inputSchemaTypes{SchemaType::Vector2, SchemaType::Bool,    SchemaType::Float,
                                      SchemaType::String,  SchemaType::Vector3, SchemaType::Quaternion,
                                      SchemaType::Int};

template <class Range, class TypeOf>
std::string JoinTypeNames(const Range& range, TypeOf typeOf, bool prettify) {
    std::string text = "(";
    for (const auto& element : range) {
        // The opening bracket is already in the text, so a size above 1 means that an element came
        // before. Types A and B give "(A, B)" if prettified and "(AB)" otherwise; an empty range
        // gives "()".
        if (prettify && text.size() > 1) text += ", ";
        text += std::invoke(typeOf, element)->fullName();
    }
    return text += ')';
}

bool IsMethodCompatible(const Method& method) {
    return method.result == &valueType<void> &&
           std::ranges::all_of(method.parameters, TypeUtils::IsTypeSupported, &Method::Parameter::type);
}

/// Whether it is a base class of the engine, whose methods are never commands.
bool IsObscuredType(const engine::ClassInfo& type) { return engine::Component::Class().IsA(type); }

SchemaType SchemaTypeNamed(std::string_view name) { return ParseEnum<SchemaType>(name).value_or(SchemaType::Unknown); }

/// Whether a name begins with one of these words. The first letter may be a capital.
bool BeginsWithOneOf(std::string name, std::initializer_list<std::string_view> words) {
    // Only the first letter is lowered: "NewValue" matches "new", but "NEWVALUE" becomes
    // "nEWVALUE" and does not. An empty name is left empty and matches no word.
    name.replace(0, 1, ToLower(name.substr(0, 1)));
    return std::ranges::any_of(words, [&](std::string_view word) { return name.starts_with(word); });
}

}  // namespace

std::span<const ComponentType> TypeData::GenericRecords() const {
    // The generic records follow the ordinary components in componentTypes, one family after
    // another in the order of genericFamilies. If the first family has 3 slots, the second starts
    // at components.size() + 3. Reordering either list alone would return the records of another
    // family.
    size_t first = builtin::components.size();
    for (const builtin::GenericFamily& candidate : builtin::genericFamilies) {
        if (candidate.name == family) return std::span(builtin::componentTypes).subspan(first, candidate.slots);
        first += candidate.slots;
    }
    return {};
}

const TypeData* TypeUtils::Find(const ValueType* type) {
    const auto found = std::ranges::find(typeDataList, type, &TypeData::valueType);
    if (found != typeDataList.end()) return &*found;
    // For a reference, the returned row describes Entity, so its valueType is not the type that
    // was asked for. Callers that need the exact type must compare the two, as GetNiceTypeString
    // does.
    return GetReferenceKind(type) == ReferenceKind::None ? nullptr : &Of(KindOf<Entity>());
}

const TypeData* TypeUtils::Find(SchemaType type) {
    const auto found = std::ranges::find(typeDataList, type, &TypeData::schemaType);
    return found == typeDataList.end() ? nullptr : &*found;
}

// There is no range check, so the kind must be one that has a row.
const TypeData& TypeUtils::Of(FieldKind kind) { return typeDataList[static_cast<size_t>(kind)]; }

SchemaType TypeUtils::GetSchemaType(const ValueType* type) {
    const TypeData* data = Find(type);
    return data ? data->schemaType : SchemaType::Unknown;
}

ReferenceKind TypeUtils::GetReferenceKind(const ValueType* type) {
    using engine::Ref;
    // Only reference types have getTarget. A reference to a class that is not recognised below
    // also gives None, and Find then returns null for it.
    if (!type || !type->getTarget) return ReferenceKind::None;
    if (type == &valueType<Ref<engine::SceneObject>>) return ReferenceKind::SceneObject;
    if (type == &valueType<Ref<engine::Transform>>) return ReferenceKind::Transform;
    if (type == &valueType<Ref<engine::Rectangle>>) return ReferenceKind::Rectangle;
    return type->fullName() == SyncClassName ? ReferenceKind::Sync : ReferenceKind::None;
}

bool TypeUtils::IsUnsigned(const ValueType* type) {
    using enum SchemaType;
    const SchemaType found = GetSchemaType(type);
    return found == UInt8 || found == UInt16 || found == UInt || found == UInt64 || found == Char;
}

// Returns the size of the field in bytes, for example 12 for a Vector3. Unlike the other lookups,
// it throws for a type without a row, including Unknown.
int32_t TypeUtils::GetFieldOffsetForSchemaType(SchemaType type) {
    if (const TypeData* data = Find(type)) return data->fieldSize;
    throw Exception(Format("Unexpected field type : {0}", type));
}

const ValueType* TypeUtils::GetValueTypeForSchemaType(std::string_view name) {
    const TypeData* data = Find(SchemaTypeNamed(name));
    return data ? data->valueType : nullptr;
}

InputFieldType TypeUtils::GetInputTypeForSchemaType(std::string_view name) {
    const auto found = std::ranges::find(inputSchemaTypes, SchemaTypeNamed(name));
    // A schema type without an input counterpart, such as Entity, and an unknown name both fall
    // back to Axis2D.
    if (found == inputSchemaTypes.end()) return InputFieldType::Axis2D;
    return static_cast<InputFieldType>(found - inputSchemaTypes.begin());
}

SchemaType TypeUtils::GetSchemaTypeForInputType(InputFieldType type) {
    // The cast turns a negative value into a huge index, so the single comparison below covers
    // both ends.
    const auto index = static_cast<size_t>(type);
    return index < inputSchemaTypes.size() ? inputSchemaTypes[index] : SchemaType::Unknown;
}

std::string_view TypeUtils::GetNiceTypeString(const ValueType* type) {
    if (!type) return "unknown";
    if (type == &valueType<void>) return "void";
    if (const TypeData* data = Find(type); data && data->valueType == type) return data->niceName;
    const std::string_view fullName = type->fullName();
    // Without a dot, rfind returns npos, and adding 1 wraps it to 0, which keeps the whole name.
    return fullName.substr(fullName.rfind('.') + 1);
}

// Parameter types are not part of the name, so overloads of a method share it.
std::string TypeUtils::CommandName(const engine::ClassInfo& type, std::string_view methodName) {
    return Format("{0}.{1}", type.fullName, methodName);
}

std::string TypeUtils::NamespacedMethodName(const Method& method) { return CommandName(method.owner(), method.name); }

std::string TypeUtils::GetStringifiedBitMask(int32_t mask) {
    // The highest bit comes first, always with 32 digits: a mask of 5 gives 29 zeros and then
    // "101".
    return std::bitset<32>(static_cast<uint32_t>(mask)).to_string();
}

std::string TypeUtils::ObjectTypesAsString(std::span<const ValueType* const> types, bool prettify) {
    return JoinTypeNames(types, std::identity(), prettify);
}

std::string TypeUtils::ObjectTypesAsString(std::span<const engine::Argument> arguments, bool prettify) {
    return JoinTypeNames(arguments, &engine::Argument::type, prettify);
}

std::string TypeUtils::ObjectTypesAsString(const Method& method, bool prettify) {
    return JoinTypeNames(method.parameters, &Method::Parameter::type, prettify);
}

bool TypeUtils::IsNonBindableType(const engine::ClassInfo& type) {
    // The search climbs the base classes, so a mark on a base also excludes everything derived
    // from it.
    return type.marks.Find<NonBindableAttribute>() || (type.base && IsNonBindableType(*type.base));
}

bool TypeUtils::IsValidBinding(const engine::Member& member) {
    // Both accessors are required because a binding reads the member to send it and sets it on a
    // remote copy.
    return member.isPublic && member.get && member.set && IsTypeSupported(member.type) &&
           !member.marks.Find<ObsoleteAttribute>();
}

bool TypeUtils::IsValidBinding(const Method& method) {
    // GetBindingState does not look at access or static, so Valid alone is not enough to bind a
    // method.
    return method.isPublic && !method.isStatic && GetBindingState(method) == BindingState::Valid;
}

BindingState TypeUtils::GetBindingState(const Method& method) {
    // The order of the checks decides which reason is reported: a method that is both incompatible
    // and obsolete gives Incompatible.
    if (IsObscuredType(method.owner())) return BindingState::UnsuppotedType;
    if (!IsMethodCompatible(method)) return BindingState::Incompatible;
    return method.marks.Find<ObsoleteAttribute>() ? BindingState::Obsolete : BindingState::Valid;
}

TypeUtils::MethodCompatibility TypeUtils::GetMethodCompatibility(const Method& method, std::string_view componentName) {
    if (!IsMethodCompatible(method)) return MethodCompatibility::None;
    // Parameters are counted by schema type, so references to scene objects or transforms use up
    // the entity limit too.
    const size_t entities = std::ranges::count(method.parameters, SchemaType::Entity,
                                               [](const auto& parameter) { return GetSchemaType(parameter.type); });
    // The extra 1 counts towards the limit: names of 40 and 22 characters make 63 and still fit,
    // while 40 and 23 do not.
    const bool isReflected =
        componentName.size() + method.name.size() + 1 <= 63 && entities <= GenericNetworkCommandArgs::MAX_ENTITY_REFS;
    return isReflected ? MethodCompatibility::Full : MethodCompatibility::FullWithoutReflected;
}

// Only a member of type Entity itself is refused. References to engine objects pass, although they
// are sent as entities.
bool TypeUtils::IsBindingSupportingCallbacks(const ValueType* memberType) { return memberType != &valueType<Entity>; }

// Types must match exactly, without conversions, because ValueBinding::CallBack passes both values
// with the member's own type.
bool TypeUtils::CallbackHasValidSignature(const Method& method, const ValueType* memberType) {
    return method.parameters.size() == 2 && method.parameters[0].type == memberType &&
           method.parameters[1].type == memberType;
}

std::string TypeUtils::CheckCallbackParameterOrder(const Method& method) {
    // Both parameters are accessed unchecked, so the method must have at least two, which
    // CallbackHasValidSignature ensures. The first one takes precedence: for (newValue, oldValue)
    // only newValue is reported, and (oldValue, newValue) gives an empty text.
    const bool isFirst = BeginsWithOneOf(method.parameters[0].name, {"new", "fresh", "next", "curr"});
    if (!isFirst && !BeginsWithOneOf(method.parameters[1].name, {"old", "last", "prev", "orig", "recent"})) return {};
    const Method::Parameter& flagged = method.parameters[isFirst ? 0 : 1];
    return Format(
        "A part of the {0} parameter ({1}) of the '{2}' method indicates a possible ordering problem. Please ensure "
        "the following parameter order: 'public void MyCallback({3} oldValue, {3} newValue)'. This error can be "
        "suppressed by setting the OnValueSyncedAttribute.SuppressParamOrderError flag.",
        isFirst ? "first" : "second", flagged.name, method.name, GetNiceTypeString(flagged.type));
}

}  // namespace tessary
