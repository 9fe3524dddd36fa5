#pragma once

#include <cstring>
#include <string>

#include "schema/record/entity_mapper.h"
#include "schema/record/record_type.h"

namespace tessary {

class InProtocolBitStream;
class OutProtocolBitStream;

/// The inline storage for the fixed-size values of a record. Only the part in use is cleared, copied and compared.
class RecordBlock {
public:
    static constexpr size_t Capacity = 240;  ///< the size that the largest type needs

    explicit RecordBlock(size_t size) : size_(size) { Clear(); }
    RecordBlock(const RecordBlock& other) { *this = other; }
    RecordBlock& operator=(const RecordBlock& other) {
        size_ = other.size_;
        WithSize([&](auto size) { std::memcpy(data_, other.data_, size); });
        return *this;
    }
    bool operator==(const RecordBlock& other) const {
        return size_ == other.size_ && std::memcmp(data_, other.data_, size_) == 0;
    }
    void Clear() {
        WithSize([&](auto size) { std::memset(data_, 0, size); });
    }
    std::byte* Data() { return data_; }
    const std::byte* Data() const { return data_; }

private:
    /// Calls use(size) with a constant size for most records, because the compiler then inlines the library call.
    template <class Use>
    void WithSize(Use use) {
        size_ <= 32 ? use(std::integral_constant<size_t, 32>()) : use(size_);
    }

    size_t size_;
    alignas(8) std::byte data_[Capacity];
};

/// The base class of component and command records. It contains a type and a value for each of the type's fields. The
/// values are stored in one block that has the layout of the packed record. Strings and byte arrays are concatenated in
/// a separate string, and the block contains their lengths. A record of any type therefore moves as a whole, and
/// allocates only for long strings.
class Record {
public:
    uint32_t GetComponentType() const { return type_->id; }
    std::span<const FieldSpec> Fields() const { return type_->fields; }
    uint32_t PackedSize() const { return type_->packedSize; }
    /// Throws an InvalidCastException if the record has another type.
    void CheckType(const RecordType* type) const {
        if (type != type_) FailType(*type);
    }

    /// Returns a value. Throws if the field belongs to another type. Texts and byte arrays are views into the record.
    template <class T>
    T Get(FieldRef<T> field) const {
        CheckType(field.type);
        return Load<T>(field.Spec());
    }
    /// Finds a field at run time. Throws if there is none, or if it has another type of value.
    template <class T>
    FieldRef<T> FieldAt(size_t index) const {
        if (index >= type_->fields.size() || type_->fields[index].kind != KindOf<T>()) FailField(index);
        return {type_, static_cast<uint32_t>(index)};
    }

    bool HasRefFields() const { return type_->hasEntities; }
    /// Calls visit(Entity) for every field that refers to an entity, valid or not.
    template <class Visit>
    void VisitEntityRefs(Visit&& visit) const {
        if (!type_->hasEntities) return;
        for (const FieldSpec& field : type_->fields)
            if (field.kind == KindOf<Entity>()) visit(Load<Entity>(field));
    }

    /// Whether type and values are the same, bit for bit.
    bool operator==(const Record& other) const = default;

protected:
    explicit Record(const RecordType& type) : type_(&type), block_(type.blockSize) {}
    ~Record() = default;
    Record(const Record&) = default;
    Record& operator=(const Record&) = default;
    /// Moved-from records have zero values, because the lengths in the block must match the texts.
    Record(Record&& other) noexcept : type_(other.type_), block_(other.block_) {
        if (!other.texts_.empty()) texts_ = std::move(other.texts_);
        other.ClearValues();
    }
    Record& operator=(Record&& other) noexcept {
        if (this == &other) return *this;
        type_ = other.type_;
        block_ = other.block_;
        texts_.swap(other.texts_);
        other.ClearValues();
        return *this;
    }
    /// Sets the type and makes all values zero. Keeps the memory of long texts.
    void ResetValues(const RecordType& type);

    template <class T>
    T Load(const FieldSpec& field) const {
        if constexpr (std::is_same_v<T, std::string_view>) {
            return {texts_.data() + TextOffset(field), LoadPlain<uint64_t>(field)};
        } else if constexpr (std::is_same_v<T, Octets>) {
            const auto text = Load<std::string_view>(field);
            return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
        } else {
            return LoadPlain<T>(field);
        }
    }
    template <class T>
    void Store(const FieldSpec& field, const T& value) {
        if constexpr (std::is_same_v<T, std::string_view>) {
            StoreText(field, value);
        } else if constexpr (std::is_same_v<T, Octets>) {
            StoreText(field, {reinterpret_cast<const char*>(value.data()), value.size()});
        } else {
            StorePlain(field, value);
        }
    }

    /// Calls map(entity, mapped) for each entity, replaces it by the mapped one and stops at the first failure.
    template <class Map>
    IEntityMapper::Error MapEntities(Map&& map) {
        for (const FieldSpec& field : type_->fields) {
            if (field.kind != KindOf<Entity>()) continue;
            Entity mapped;
            if (const auto error = map(Load<Entity>(field), mapped); error != IEntityMapper::Error::None) return error;
            Store(field, mapped);
        }
        return IEntityMapper::Error::None;
    }

    /// Copies one value from a record of the same type.
    void CopyField(const Record& from, const FieldSpec& field);
    /// Appends a value as text.
    void AppendValue(std::string& out, const FieldSpec& field) const;

    // These write and read one value. Numbers are inlined into the loops over the fields, because most fields are
    // numbers. The streams are template arguments, because their header is too large to include here.

    template <class OutStream>
    void WriteField(OutStream& stream, const FieldSpec& field) const {
        if (field.numberCount == 0) return WriteOtherField(stream, field);
        for (uint32_t i = 0; i < field.numberCount; ++i) {
            const uint32_t bits = LoadNumber(field, i);
            const int64_t value = field.kind == KindOf<int32_t>() ? int64_t{static_cast<int32_t>(bits)} : int64_t{bits};
            const int64_t clamped = value < field.min ? field.min : value > field.max ? field.max : value;
            stream.WriteBits(static_cast<uint32_t>(clamped - field.offset), field.bits);
        }
    }
    /// Reads a field. Fields must be read in their order, into a record without texts.
    template <class InStream>
    void ReadField(InStream& stream, const FieldSpec& field) {
        if (field.numberCount == 0) return ReadOtherField(stream, field);
        for (uint32_t i = 0; i < field.numberCount; ++i)
            StoreNumber(field, i, stream.ReadBits(field.bits) + static_cast<uint32_t>(field.offset));
    }

    const RecordType* type_;
    RecordBlock block_;

private:
    void ClearValues() {
        block_.Clear();
        texts_.clear();
    }
    /// Returns the value, or one of its equal parts.
    template <class T>
    T LoadPlain(const FieldSpec& field, size_t part = 0) const {
        T value;
        std::memcpy(&value, block_.Data() + field.position + part * sizeof(T), sizeof(T));
        return value;
    }
    template <class T>
    void StorePlain(const FieldSpec& field, const T& value, size_t part = 0) {
        std::memcpy(block_.Data() + field.position + part * sizeof(T), &value, sizeof(T));
    }
    uint32_t LoadNumber(const FieldSpec& field, uint32_t i) const {
        if (field.size == 1) return LoadPlain<uint8_t>(field);
        if (field.size == 2) return LoadPlain<uint16_t>(field);
        return LoadPlain<uint32_t>(field, i);
    }
    void StoreNumber(const FieldSpec& field, uint32_t i, uint32_t value) {
        if (field.size == 1) return StorePlain(field, static_cast<uint8_t>(value));
        if (field.size == 2) return StorePlain(field, static_cast<uint16_t>(value));
        StorePlain(field, value, i);
    }
    void WriteOtherField(OutProtocolBitStream& stream, const FieldSpec& field) const;
    void ReadOtherField(InProtocolBitStream& stream, const FieldSpec& field);
    /// Returns where a text begins in texts_, which is after the texts of earlier fields.
    size_t TextOffset(const FieldSpec& field) const;
    void StoreText(const FieldSpec& field, std::string_view text);
    [[noreturn]] void FailType(const RecordType& expected) const;
    [[noreturn]] void FailField(size_t index) const;

    std::string texts_;
};

}  // namespace tessary
