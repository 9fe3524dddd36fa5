#include "schema/record/record.h"

#include "schema/record/field_codec.h"

namespace tessary {
namespace {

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
    block_.fill({});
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

void Record::CopyField(const Record& from, const FieldSpec& field) {
    if (IsText(field.kind)) {
        StoreText(field, from.Load<std::string_view>(field));
    } else {
        std::memcpy(block_.data() + field.position, from.block_.data() + field.position, field.size);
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
