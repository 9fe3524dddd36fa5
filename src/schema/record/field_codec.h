/*
 * Sends and receives one field value through a table of stream functions. WithFieldType turns the
 * run-time kind into a type, CodecOf picks the row with the same index, and that row calls the
 * stream. 32-bit integers go through Range, which applies the limits, bits and offset of the
 * FieldSpec; the other kinds use Plain, which ignores them. Writer and reader share a row, so
 * extra arguments such as the quaternion bits cannot differ between them.
 */
#pragma once

#include <algorithm>

#include "schema/record/record.h"
#include "wire/field_streams.h"

/// How each kind of value travels: one row gives writer and reader. Only the sources of the records include this.
namespace tessary {
namespace codec {

/// A pair of stream functions that take the same extra arguments.
template <auto WriteValue, auto ReadValue, auto... Arguments>
struct Plain {
    template <class T>
    static void Write(OutProtocolBitStream& out, const FieldSpec&, const T& value) {
        (out.*WriteValue)(value, Arguments...);
    }
    static auto Read(InProtocolBitStream& in, const FieldSpec&) { return (in.*ReadValue)(Arguments...); }
};

/// An integer, held within the field's range when written and taken as it comes when read.
template <auto WriteValue, auto ReadValue>
struct Range {
    template <class T>
    static void Write(OutProtocolBitStream& out, const FieldSpec& field, T value) {
        // Clamping in 64 bits keeps a large uint32_t from turning negative. For a field declared
        // as Ranged("stance", -5, 10), the value 12 becomes 10 and is passed on with 4 bits and
        // offset -5. A field from Bits has the full int32_t range as its limits, so its value
        // passes unchanged.
        const auto clamped = static_cast<T>(std::clamp<int64_t>(value, field.min, field.max));
        (out.*WriteValue)(clamped, field.bits, static_cast<T>(field.offset));
    }
    static auto Read(InProtocolBitStream& in, const FieldSpec& field) {
        return (in.*ReadValue)(field.bits, static_cast<int32_t>(field.offset));
    }
};

using Out = OutProtocolBitStream;
using In = InProtocolBitStream;
inline constexpr FloatMeta uncompressed = FloatMeta::NoCompression();
inline constexpr int32_t quaternionBits = 32;

/// In the order of FieldTypes.
using FieldCodecs = std::tuple<                                         //
    Plain<&Out::WriteBool, &In::ReadBool>,                              //
    Plain<&Out::WriteByte, &In::ReadByte>,                              //
    Plain<&Out::WriteSByte, &In::ReadSByte>,                            //
    Plain<&Out::WriteShort, &In::ReadShort>,                            //
    Plain<&Out::WriteUShort, &In::ReadUShort>,                          //
    Plain<&Out::WriteChar, &In::ReadChar>,                              //
    Range<&Out::WriteIntegerRange, &In::ReadIntegerRange>,              //
    Range<&Out::WriteUIntegerRange, &In::ReadUIntegerRange>,            //
    Plain<&Out::WriteLong, &In::ReadLong>,                              //
    Plain<&Out::WriteULong, &In::ReadULong>,                            //
    Plain<&Out::WriteFloat, &In::ReadFloat, uncompressed>,              //
    Plain<&Out::WriteDouble, &In::ReadDouble>,                          //
    Plain<&Out::WriteVector2, &In::ReadVector2, uncompressed>,          //
    Plain<&Out::WriteVector3, &In::ReadVector3, uncompressed>,          //
    Plain<&Out::WriteQuaternion, &In::ReadQuaternion, quaternionBits>,  //
    Plain<&Out::WriteColor, &In::ReadColor, uncompressed>,              //
    Plain<&Out::WriteShortString, &In::ReadShortString>,                //
    Plain<&Out::WriteBytesList, &In::ReadBytesList>,                    //
    Plain<&Out::WriteEntity, &In::ReadEntity>>;
// This compares only the lengths. A missing row fails to compile, but rows in the wrong order can
// pass.
static_assert(std::tuple_size_v<FieldCodecs> == std::tuple_size_v<FieldTypes>);

template <class T>
using CodecOf = std::tuple_element_t<static_cast<size_t>(KindOf<T>()), FieldCodecs>;

}  // namespace codec

inline void Record::WriteField(OutProtocolBitStream& stream, const FieldSpec& field) const {
    WithFieldType(field.kind,
                  [&]<class T>(std::type_identity<T>) { codec::CodecOf<T>::Write(stream, field, Load<T>(field)); });
}

inline void Record::ReadField(InProtocolBitStream& stream, const FieldSpec& field) {
    // Naming T converts the reader's result to the field's type before it is stored.
    WithFieldType(field.kind,
                  [&]<class T>(std::type_identity<T>) { Store<T>(field, codec::CodecOf<T>::Read(stream, field)); });
}

}  // namespace tessary
