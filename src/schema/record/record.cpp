/*
 * Keeps a record's values in two places that must agree: a block with the fixed-size values and
 * the text lengths, and one string with all texts in field order. No text offset is stored;
 * TextOffset adds up the lengths of earlier texts, so a change to a text must update both places.
 * WriteOtherField and ReadOtherField handle the kinds that the inlined number loops pass on.
 */
#include "schema/record/record.h"

#include "foundation/errors.h"
#include "wire/streams/field_streams.h"

namespace tessary {
namespace {

constexpr int32_t quaternionBits = 32;

/// Writes and reads values that do not consist of numbers of up to 32 bits. Texts are read into the record's own
/// memory.
struct OtherValue {
    using Out = OutProtocolBitStream;
    using In = InProtocolBitStream;

    static void Write(Out& out, int64_t value) { out.WriteLong(value); }
    static void Read(In& in, int64_t& value) { value = in.ReadLong(); }
    static void Write(Out& out, uint64_t value) { out.WriteULong(value); }
    static void Read(In& in, uint64_t& value) { value = in.ReadULong(); }
    static void Write(Out& out, double value) { out.WriteDouble(value); }
    static void Read(In& in, double& value) { value = in.ReadDouble(); }
    static void Write(Out& out, const Quaternion& value) { out.WriteQuaternion(value, quaternionBits); }
    static void Read(In& in, Quaternion& value) { value = in.ReadQuaternion(quaternionBits); }
    static void Write(Out& out, Entity value) { out.WriteEntity(value); }
    static void Read(In& in, Entity& value) { value = in.ReadEntity(); }
    static void Write(Out& out, std::string_view value) { out.WriteShortString(value); }
    static void Write(Out& out, Octets value) { out.WriteBytesList(value); }
};

/// Appends a UTF-16 code unit as UTF-8. Half of a surrogate pair becomes the replacement character.
void AppendCharacter(std::string& out, char16_t unit) {
    // A 16-bit unit needs at most three bytes: 0x20AC becomes E2 82 AC.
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
        // Relies on the fields being in order of position. After texts of 3 and 5 bytes, a third
        // one begins at 8.
        if (earlier.position >= field.position) break;
        if (IsText(earlier.kind)) offset += LoadPlain<uint64_t>(earlier);
    }
    return offset;
}

void Record::StoreText(const FieldSpec& field, std::string_view text) {
    // This needs the old length, so the new one is stored afterwards. If "abcde" holds "abc" and
    // "de", storing "x" in the first gives "xde", and the second then begins at 1 without further
    // work.
    texts_.replace(TextOffset(field), LoadPlain<uint64_t>(field), text);
    StorePlain(field, uint64_t{text.size()});
}

void Record::WriteOtherField(OutProtocolBitStream& stream, const FieldSpec& field) const {
    WithFieldType(field.kind, [&]<class T>(std::type_identity<T>) {
        // The lambda is compiled for every field type, and an int32_t would match several Write
        // overloads equally well, so numbers are excluded at compile time.
        if constexpr (CountNumbers<T>() == 0) OtherValue::Write(stream, Load<T>(field));
    });
}

void Record::ReadOtherField(InProtocolBitStream& stream, const FieldSpec& field) {
    WithFieldType(field.kind, [&]<class T>(std::type_identity<T>) {
        if constexpr (IsText(KindOf<T>())) {
            // The text is appended, which is where TextOffset looks for it only if earlier texts
            // are already read and later ones are empty. Growing from 3 to 8 bytes stores the
            // length 5.
            const size_t start = texts_.size();
            if constexpr (std::is_same_v<T, Octets>) {
                stream.ReadBytesList(texts_);
            } else {
                stream.ReadShortString(texts_);
            }
            StorePlain(field, uint64_t{texts_.size() - start});
        } else if constexpr (CountNumbers<T>() == 0) {
            T value;
            OtherValue::Read(stream, value);
            Store(field, value);
        }
    });
}

void Record::CopyField(const Record& from, const FieldSpec& field) {
    // A text can begin at another offset in the other record, so it goes through StoreText. Other
    // values have the same position in both, provided the caller has checked the type.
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
    throw InvalidCastException(Format("The record has type {0}, not {1}.", type_->name, expected.name));
}

// The index can be past the last field, so the message gives no field name.
void Record::FailField(size_t index) const {
    throw InvalidCastException(
        Format("Field {0} of {1} is missing or holds another type of value.", index, type_->name));
}

}  // namespace tessary
