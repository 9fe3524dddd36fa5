#include "schema/record/record.h"

#include <algorithm>

#include "wire/field_streams.h"

namespace tessary {
namespace {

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

// clang-format off
/// In the order of FieldTypes.
using FieldCodecs = std::tuple<
    Plain<&Out::WriteBool, &In::ReadBool>,
    Plain<&Out::WriteByte, &In::ReadByte>,
    Plain<&Out::WriteSByte, &In::ReadSByte>,
    Plain<&Out::WriteShort, &In::ReadShort>,
    Plain<&Out::WriteUShort, &In::ReadUShort>,
    Plain<&Out::WriteChar, &In::ReadChar>,
    Range<&Out::WriteIntegerRange, &In::ReadIntegerRange>,
    Range<&Out::WriteUIntegerRange, &In::ReadUIntegerRange>,
    Plain<&Out::WriteLong, &In::ReadLong>,
    Plain<&Out::WriteULong, &In::ReadULong>,
    Plain<&Out::WriteFloat, &In::ReadFloat, uncompressed>,
    Plain<&Out::WriteDouble, &In::ReadDouble>,
    Plain<&Out::WriteVector2, &In::ReadVector2, uncompressed>,
    Plain<&Out::WriteVector3, &In::ReadVector3, uncompressed>,
    Plain<&Out::WriteQuaternion, &In::ReadQuaternion, quaternionBits>,
    Plain<&Out::WriteColor, &In::ReadColor, uncompressed>,
    Plain<&Out::WriteShortString, nullptr>,  // read into the record's own memory
    Plain<&Out::WriteBytesList, &In::ReadBytesList>,
    Plain<&Out::WriteEntity, &In::ReadEntity>>;
// clang-format on
static_assert(std::tuple_size_v<FieldCodecs> == std::tuple_size_v<FieldTypes>);

template <class T>
using CodecOf = std::tuple_element_t<static_cast<size_t>(KindOf<T>()), FieldCodecs>;

/// One UTF-16 code unit as UTF-8; half a pair becomes the replacement character.
void AppendCharacter(std::string& out, char16_t unit) {
    const uint32_t code = unit >= 0xD800 && unit < 0xE000 ? 0xFFFD : unit;
    if (code < 0x80) {
        out += static_cast<char>(code);
    } else if (code < 0x800) {
        out += static_cast<char>(0xC0 | code >> 6);
        out += static_cast<char>(0x80 | (code & 0x3F));
    } else {
        out += static_cast<char>(0xE0 | code >> 12);
        out += static_cast<char>(0x80 | (code >> 6 & 0x3F));
        out += static_cast<char>(0x80 | (code & 0x3F));
    }
}

}  // namespace

void Record::ResetValues(const RecordType& type) {
    type_ = &type;
    block_ = RecordBlock(type.blockSize);
    texts_.clear();
}

size_t Record::TextOffset(const FieldSpec& field) const {
    size_t offset = 0;
    for (const FieldSpec& earlier : type_->fields) {
        if (earlier.position >= field.position) break;
        if (IsText(earlier.kind)) offset += LoadPlain<uint64_t>(earlier);
    }
    return offset;
}

void Record::StoreText(const FieldSpec& field, std::string_view text) {
    texts_.replace(TextOffset(field), LoadPlain<uint64_t>(field), text);
    StorePlain(field, uint64_t{text.size()});
}

void Record::WriteField(OutProtocolBitStream& stream, const FieldSpec& field) const {
    WithFieldType(field.kind,
                  [&]<class T>(std::type_identity<T>) { CodecOf<T>::Write(stream, field, Load<T>(field)); });
}

void Record::ReadField(InProtocolBitStream& stream, const FieldSpec& field) {
    WithFieldType(field.kind, [&]<class T>(std::type_identity<T>) {
        if constexpr (std::is_same_v<T, std::string_view>) {
            const size_t start = texts_.size();
            stream.ReadShortString(texts_);
            StorePlain(field, uint64_t{texts_.size() - start});
        } else {
            Store<T>(field, CodecOf<T>::Read(stream, field));
        }
    });
}

void Record::CopyField(const Record& from, const FieldSpec& field) {
    if (IsText(field.kind)) {
        StoreText(field, from.Load<std::string_view>(field));
    } else {
        std::memcpy(block_.Data() + field.position, from.block_.Data() + field.position, field.size);
    }
}

void Record::AppendValue(std::string& out, const FieldSpec& field) const {
    WithFieldType(field.kind, [&]<class T>(std::type_identity<T>) {
        const T value = Load<T>(field);
        if constexpr (std::is_same_v<T, char16_t>) {
            AppendCharacter(out, value);
        } else if constexpr (std::is_same_v<T, Octets>) {
            out += Format("[{0} bytes]", value.size());
        } else {
            AppendText(out, value);
        }
    });
}

void Record::FailType(const RecordType& expected) const {
    throw InvalidCastException(Format("A record of the type {0} is none of the type {1}.", type_->name, expected.name));
}

void Record::FailField(size_t index) const {
    throw InvalidCastException(
        Format("Field {0} of {1} is missing or holds another type of value.", index, type_->name));
}

}  // namespace tessary
