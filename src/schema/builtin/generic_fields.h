#pragma once

#include "schema/record/record_type.h"

/// A pool of single-value components, for synced members that have no component of their own. A member takes a free
/// slot in the family of its value type: "GenericFieldInt0", "GenericFieldInt1" and so on.
namespace tessary::builtin {

struct GenericFamily {
    std::string_view name;
    size_t slots;
    std::array<FieldSpec, 1> fields;
};

inline constexpr auto genericFamilies = std::to_array<GenericFamily>({
    {"Int", 10, Fields(Field<int32_t>("number"))},         {"UInt", 10, Fields(Field<uint32_t>("number"))},
    {"Bool", 10, Fields(Field<bool>("number"))},           {"Float", 10, Fields(Field<float>("number"))},
    {"Double", 10, Fields(Field<double>("number"))},       {"Vector", 4, Fields(Field<Vector3>("value"))},
    {"2dVector", 4, Fields(Field<Vector2>("value"))},      {"String", 5, Fields(Field<std::string_view>("name"))},
    {"Quaternion", 1, Fields(Field<Quaternion>("value"))}, {"Entity", 10, Fields(Field<Entity>("value"))},
    {"Bytes", 1, Fields(Field<Octets>("bytes"))},          {"Byte", 10, Fields(Field<uint8_t>("number"))},
    {"SByte", 10, Fields(Field<int8_t>("number"))},        {"Short", 10, Fields(Field<int16_t>("number"))},
    {"UShort", 10, Fields(Field<uint16_t>("number"))},     {"Char", 10, Fields(Field<char16_t>("number"))},
    {"Long", 4, Fields(Field<int64_t>("number"))},         {"ULong", 4, Fields(Field<uint64_t>("number"))},
    {"Color", 2, Fields(Field<Color>("value"))},
});

inline constexpr size_t genericFieldCount = [] {
    size_t count = 0;
    for (const GenericFamily& family : genericFamilies) count += family.slots;
    return count;
}();

/// The names of all slots, one after the other. The component types refer to them.
struct GenericFieldName {
    std::array<char, 24> text{};
    size_t length = 0;
    constexpr void Append(std::string_view part) {
        for (const char c : part) text[length++] = c;
    }
};
inline constexpr auto genericFieldNames = [] {
    std::array<GenericFieldName, genericFieldCount> names;
    auto name = names.begin();
    for (const GenericFamily& family : genericFamilies)
        for (size_t slot = 0; slot < family.slots; ++slot, ++name) {
            name->Append("GenericField");
            name->Append(family.name);
            name->Append(std::string_view("0123456789").substr(slot, 1));
        }
    return names;
}();

/// The components with the type ids 18 to 152.
inline constexpr auto genericFields = [] {
    std::array<ComponentType, genericFieldCount> types;
    size_t i = 0;
    for (const GenericFamily& family : genericFamilies)
        for (size_t slot = 0; slot < family.slots; ++slot, ++i)
            types[i] = {
                {genericFieldNames[i].text.data(), genericFieldNames[i].length}, family.fields, {.frames = true}};
    return types;
}();

}  // namespace tessary::builtin
