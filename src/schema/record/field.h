#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <string_view>
#include <tuple>
#include <type_traits>

#include "foundation/net/entity.h"
#include "foundation/vectors.h"
#include "wire/octets.h"

/// Describes the fields of records. A field list is declared once, as data:
///     constexpr auto stats = Fields(Field<int32_t>("level"), Ranged("stance", -5, 10), Field<Entity>("target"));
/// Every operation on a record (serialising, merging, mapping references, printing, packing) is a loop over that list.
namespace tessary {

/// The types of values that a field can have. Texts and byte arrays are views into the record, valid until it changes.
using FieldTypes = std::tuple<bool, uint8_t, int8_t, int16_t, uint16_t, char16_t, int32_t, uint32_t, int64_t, uint64_t,
                              float, double, Vector2, Vector3, Quaternion, Color, std::string_view, Octets, Entity>;
/// The index of a type in FieldTypes.
enum class FieldKind : uint8_t {};

template <class T, size_t I = 0>
consteval FieldKind KindOf() {
    static_assert(I < std::tuple_size_v<FieldTypes>, "records have no fields of this type");
    if constexpr (std::is_same_v<T, std::tuple_element_t<I, FieldTypes>>) {
        return FieldKind{I};
    } else {
        return KindOf<T, I + 1>();
    }
}

/// Calls visit(std::type_identity<T>) for the type T of this kind.
template <class Visit>
void WithFieldType(FieldKind kind, Visit&& visit) {
    const auto visitMatch = [&]<size_t... I>(std::index_sequence<I...>) {
        ((kind == FieldKind{I} && (visit(std::type_identity<std::tuple_element_t<I, FieldTypes>>()), true)) || ...);
    };
    visitMatch(std::make_index_sequence<std::tuple_size_v<FieldTypes>>());
}

/// Texts and byte arrays vary in length; all other values have a fixed size.
constexpr bool IsText(FieldKind kind) { return kind == KindOf<std::string_view>() || kind == KindOf<Octets>(); }

/// Returns how many numbers of up to 32 bits a value consists of, or 0 for other values. Fields of such numbers differ
/// only in the figures of their FieldSpec.
template <class T>
consteval uint8_t CountNumbers() {
    if constexpr (std::is_same_v<T, Vector2> || std::is_same_v<T, Vector3> || std::is_same_v<T, Color>)
        return sizeof(T) / sizeof(float);
    else
        return std::is_arithmetic_v<T> && sizeof(T) <= 4;
}

struct FieldSpec {
    std::string_view name;
    FieldKind kind;
    uint16_t size;            ///< octets in the packed record
    uint16_t position = 0;    ///< offset of the value in the packed record
    uint8_t numberCount = 0;  ///< the result of CountNumbers
    /// A number is limited to [min, max], then sent as value - offset in this number of bits. Except for int32_t, it is
    /// treated as the unsigned number with the same bits.
    uint8_t bits = 0;
    int64_t min = 0, max = 0, offset = 0;
};

template <class T>
consteval FieldSpec Field(std::string_view name) {
    FieldSpec field{name, KindOf<T>(), std::is_same_v<T, char16_t> ? 4 : sizeof(T)};
    field.numberCount = CountNumbers<T>();
    if constexpr (CountNumbers<T>() > 0) {
        field.bits = std::is_same_v<T, bool> ? 1 : 8 * sizeof(T) / CountNumbers<T>();
        if constexpr (std::is_same_v<T, int32_t>) field.min = field.offset = std::numeric_limits<T>::min();
        field.max = field.min + (int64_t{1} << field.bits) - 1;
    }
    return field;
}

/// An integer that is limited to [min, max]. It uses the fewest bits for that range, unless a number of bits is given.
template <class T = int32_t>
consteval FieldSpec Ranged(std::string_view name, int64_t min, int64_t max, int bits = 0) {
    FieldSpec field = Field<T>(name);
    field.min = field.offset = min;
    field.max = max;
    field.bits = static_cast<uint8_t>(bits ? bits : std::bit_width(static_cast<uint64_t>(max - min)));
    return field;
}

/// An integer from 0 to the maximum for this number of bits. Writing any other value throws.
consteval FieldSpec Bits(std::string_view name, int bits) {
    FieldSpec field = Field<int32_t>(name);
    field.offset = 0;
    field.bits = static_cast<uint8_t>(bits);
    return field;
}

template <class... Specs>
consteval std::array<FieldSpec, sizeof...(Specs)> Fields(Specs... specs) {
    std::array<FieldSpec, sizeof...(Specs)> fields{specs...};
    uint16_t position = 0;
    for (FieldSpec& field : fields) {
        field.position = position;
        position += field.size;
    }
    return fields;
}

}  // namespace tessary
