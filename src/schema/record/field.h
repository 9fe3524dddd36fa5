#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <string_view>
#include <tuple>
#include <type_traits>

#include "foundation/entity.h"
#include "foundation/vectors.h"
#include "wire/octet_streams.h"

/// Describes the fields of records. A field list is written once, as data:
///     constexpr auto creatureStats = Fields(Field<int32_t>("level"), Ranged("stance", -5, 10),
///     Field<Entity>("target"));
/// and everything that happens to a record (wire, merge, references, text, packed form) is a loop over it.
namespace tessary {

/// The kinds of values, in the order of FieldTypes.
enum class FieldKind : uint8_t {
    Bool,
    Byte,
    SByte,
    Short,
    UShort,
    Char,
    Int,
    UInt,
    Long,
    ULong,
    Float,
    Double,
    Vector2,
    Vector3,
    Quaternion,
    Color,
    Text,
    Bytes,
    Entity
};
/// What C++ code reads and writes. Texts and byte arrays are views into the record, valid until the record changes.
using FieldTypes = std::tuple<bool, uint8_t, int8_t, int16_t, uint16_t, char16_t, int32_t, uint32_t, int64_t, uint64_t,
                              float, double, Vector2, Vector3, Quaternion, Color, std::string_view, Octets, Entity>;

template <class T, size_t I = 0>
consteval FieldKind KindOf() {
    static_assert(I < std::tuple_size_v<FieldTypes>, "records have no fields of this type");
    if constexpr (std::is_same_v<T, std::tuple_element_t<I, FieldTypes>>) {
        return static_cast<FieldKind>(I);
    } else {
        return KindOf<T, I + 1>();
    }
}

/// Octets that a value takes in a packed record.
template <class T>
constexpr uint16_t PackedSize = sizeof(T);
template <>
inline constexpr uint16_t PackedSize<char16_t> = 4;

struct FieldSpec {
    std::string_view name;
    FieldKind kind;
    uint16_t size;          ///< octets in the packed record
    uint16_t position = 0;  ///< where the value begins in the packed record
    /// 32-bit integers are held within [min, max] when written, and go out as value - offset in so many bits.
    uint8_t bits = 0;
    int64_t min = 0, max = 0, offset = 0;
};

template <class T>
consteval FieldSpec Field(std::string_view name) {
    FieldSpec field{name, KindOf<T>(), PackedSize<T>};
    if constexpr (std::is_same_v<T, int32_t> || std::is_same_v<T, uint32_t>) {
        field.bits = 32;
        field.min = field.offset = std::numeric_limits<T>::min();
        field.max = std::numeric_limits<T>::max();
    }
    return field;
}

/// An integer that is held within [min, max] and takes no more bits than that range needs.
template <class T = int32_t>
consteval FieldSpec Ranged(std::string_view name, int64_t min, int64_t max) {
    FieldSpec field = Field<T>(name);
    field.min = field.offset = min;
    field.max = max;
    field.bits = static_cast<uint8_t>(std::bit_width(static_cast<uint64_t>(max - min)));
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
