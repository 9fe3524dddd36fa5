/*
 * Packs the arguments of a command into a bit stream and a separate list of entity ids, and
 * unpacks them on the receiving side. Nothing in the stream tells types or counts, so the reader
 * walks the parameters of its own method and must take exactly the bits that the writer put there.
 * Each argument is checked before it is packed, and all parameter types are checked before
 * anything is unpacked, because the steps in between use the type data without a null check. The
 * ids have to stay in argument order, since the reader takes them from the front.
 */
#include "bindings/generic_command_args.h"

#include "bindings/binding_owner.h"
#include "wire/streams/field_streams.h"

namespace tessary {
namespace {

using Args = GenericNetworkCommandArgs;
using engine::ValueType;

/// Reads or writes one value. Objects, texts and byte arrays begin with a flag that says whether they are absent.
struct PackedValue {
    using Out = OutProtocolBitStream;
    using In = InProtocolBitStream;

    // Both directions must use the same meta. A range of 0 to 1 in steps of 1/255 has 256 values,
    // so a channel fits in 8 bits.
    static FloatMeta ColorMeta() { return FloatMeta::ForFixedPoint(0, 1, 1.0 / 255); }

    // The branches must match those of Read one for one. There is no final else, so a type that
    // fits no branch compiles and writes nothing. A new field type therefore needs a branch in
    // both.
    template <class T>
    static void Write(Out& out, const T& value) {
        // This has to come before the integral branches, because bool is an integral type too and
        // would otherwise take 8 bits.
        if constexpr (std::same_as<T, bool>) {
            out.WriteBool(value);
        } else if constexpr (std::same_as<T, int32_t>) {
            // 32 bits counted from INT32_MIN cover every int32_t, so no value is cut off.
            out.WriteIntegerRange(value, 32, INT32_MIN);
        } else if constexpr (std::integral<T> && sizeof(T) == 8) {
            // Signed values travel as their unsigned bit pattern: -1 becomes 2^64 - 1, and the
            // cast in Read turns it back into -1.
            out.WriteULong(static_cast<uint64_t>(value));
        } else if constexpr (std::integral<T>) {
            // The remaining integers use their full width, for example 16 bits for a type of two
            // bytes.
            out.Transfer(value, 8 * sizeof(T));
        } else if constexpr (std::same_as<T, float>) {
            out.WriteFloat(value, FloatMeta::NoCompression());
        } else if constexpr (std::same_as<T, double>) {
            out.WriteDouble(value);
        } else if constexpr (std::same_as<T, Vector2> || std::same_as<T, Vector3>) {
            layout::TransferVector(out, value, FloatMeta::NoCompression());
        } else if constexpr (std::same_as<T, Quaternion>) {
            out.WriteQuaternion(value, Args::QUATERNION_BITS_PER_COMPONENT);
        } else if constexpr (std::same_as<T, Color>) {
            out.WriteColor(value, ColorMeta());
        } else if constexpr (std::same_as<T, std::string>) {
            // A std::string cannot be null, so this side always says that the text is present. The
            // flag is still needed because Read expects it.
            out.WriteBool(false);
            out.WriteShortString(value);
        } else if constexpr (std::same_as<T, std::vector<uint8_t>>) {
            out.WriteBool(false);
            out.WriteBytesList(value);
        }
    }

    template <class T>
    static void Read(In& in, T& value) {
        if constexpr (std::same_as<T, bool>) {
            value = in.ReadBool();
        } else if constexpr (std::same_as<T, int32_t>) {
            value = in.ReadIntegerRange(32, INT32_MIN);
        } else if constexpr (std::integral<T> && sizeof(T) == 8) {
            value = static_cast<T>(in.ReadULong());
        } else if constexpr (std::integral<T>) {
            in.Transfer(value, 8 * sizeof(T));
        } else if constexpr (std::same_as<T, float>) {
            value = in.ReadFloat(FloatMeta::NoCompression());
        } else if constexpr (std::same_as<T, double>) {
            value = in.ReadDouble();
        } else if constexpr (std::same_as<T, Vector2> || std::same_as<T, Vector3>) {
            layout::TransferVector(in, value, FloatMeta::NoCompression());
        } else if constexpr (std::same_as<T, Quaternion>) {
            value = in.ReadQuaternion(Args::QUATERNION_BITS_PER_COMPONENT);
        } else if constexpr (std::same_as<T, Color>) {
            value = in.ReadColor(ColorMeta());
        } else if constexpr (std::same_as<T, std::string>) {
            // If the flag says that the text is absent, nothing more is read and the value keeps
            // what it held before.
            if (!in.ReadBool()) in.ReadShortString(value);
        } else if constexpr (std::same_as<T, std::vector<uint8_t>>) {
            if (!in.ReadBool()) value = in.ReadBytesList();
        }
    }
};

/// Whether a type can be an argument. An entity id can only be a member of a record.
bool IsPackable(const ValueType* type) {
    return TypeUtils::IsTypeSupported(type) && type != &engine::valueType<Entity>;
}

// Checks one argument before it is packed and logs why it is refused.
bool CheckPackable(const engine::Method& method, const engine::Argument& argument, const Logger& logger) {
    if (!IsPackable(argument.type)) {
        logger.Error(Error::ToolkitSyncCommandGenericUnsupportedArgType,
                     Format("Can't send {0} as parameter in Command.", argument.type->fullName()));
        return false;
    }
    // Only byte arrays have a length limit of their own here. The comparison also makes the cast
    // below valid.
    if (argument.type != &engine::valueType<std::vector<uint8_t>>) return true;
    const size_t length = static_cast<const std::vector<uint8_t>*>(argument.value)->size();
    // The limit is 511 - 2 = 509 bytes, so an array of 509 passes and one of 510 is refused.
    if (length <= Args::MAX_BYTE_ARRAY_LENGTH) return true;
    logger.Error(Error::ToolkitSyncCommandGenericByteArgTooLong,
                 Format("Byte array command argument for {0} is too long: {1} bytes. Max is {2} bytes.", method.name,
                        length, Args::MAX_BYTE_ARRAY_LENGTH));
    return false;
}

// Appends one argument that CheckPackable has accepted. Without that check, Find could return null
// below.
void PackArgument(OutProtocolBitStream& out, const engine::Argument& argument, const BindingOwner& owner,
                  std::vector<Entity>& entityIDs) {
    if (const ReferenceKind kind = TypeUtils::GetReferenceKind(argument.type); kind != ReferenceKind::None) {
        engine::Object* const target = argument.type->getTarget(argument.value);
        // A null reference is one set bit and adds no id. For the arguments A, null, B the flags
        // are 0, 1, 0 and the list is A, B.
        out.WriteBool(!target);
        if (target) entityIDs.push_back(owner.MapToEntityId(target, kind));
        return;
    }
    WithFieldType(TypeUtils::Find(argument.type)->kind, [&]<class T>(std::type_identity<T>) {
        PackedValue::Write(out, *static_cast<const MemberValue<T>*>(argument.value));
    });
}

/// Reads an argument. A reference takes its id from the front of the list. Returns false if the list is empty.
bool UnpackArgument(InProtocolBitStream& in, const ValueType& type, void* value, const BindingOwner& owner,
                    std::span<const Entity>& entityIDs) {
    if (const ReferenceKind kind = TypeUtils::GetReferenceKind(&type); kind != ReferenceKind::None) {
        // A null reference must not use up an id, or the references after it would get the wrong
        // objects.
        if (in.ReadBool()) return true;
        if (entityIDs.empty()) return false;
        type.setTarget(value, owner.MapToOrvelObject(entityIDs.front(), kind));
        // The span is passed by reference, so this moves the next reference argument on to the
        // next id.
        entityIDs = entityIDs.subspan(1);
        return true;
    }
    WithFieldType(TypeUtils::Find(&type)->kind,
                  [&]<class T>(std::type_identity<T>) { PackedValue::Read(in, *static_cast<MemberValue<T>*>(value)); });
    return true;
}

// Fills the values in parameter order. A stream that ends too early throws, and the handler turns
// this into the same false as a missing id. The values may then be partly filled, so the caller
// must drop them.
bool UnpackArguments(ArgumentValues& values, const BindingOwner& owner, Octets data,
                     std::span<const Entity> entityIDs) try {
    // The sender sends whole bytes, so the length in bits includes the padding after the last
    // argument.
    InBitStream bits(data, static_cast<uint32_t>(data.size() * 8));
    InProtocolBitStream in(bits);
    for (size_t i = 0; i < values.Arguments().size(); ++i)
        if (!UnpackArgument(in, *values.Arguments()[i].type, values.ValueAt(i), owner, entityIDs)) return false;
    return true;
} catch (const EndOfStreamException&) {
    return false;
}

}  // namespace

// The arguments must match the method's parameters in order and type, because the receiver decodes
// by those. The method itself only supplies a name for the log here.
std::optional<Args::Packed> Args::SerializeCommandArgs(const engine::Method& method, const BindingOwner& owner,
                                                       std::span<const engine::Argument> args, const Logger& logger) {
    std::array<uint8_t, OutProtocolBitStream::BytesListMaxLength> memory{};
    OutOctetStream octets(memory);
    OutBitStream bits(octets);
    OutProtocolBitStream out(bits, logger);
    Packed packed;
    for (const engine::Argument& argument : args) {
        if (!CheckPackable(method, argument, logger)) return std::nullopt;
        PackArgument(out, argument, owner, packed.entityIDs);
    }
    // Arguments that are each small enough can still exceed the buffer together, so the size is
    // checked once all have been written.
    if (bits.OverflowBitCount() > 0) {
        logger.Error(Error::ToolkitSyncCommandGenericArgsTooBig, {{"method", method.name}});
        return std::nullopt;
    }
    // The last byte may be only partly filled. It has to be flushed before Written is read, or the
    // final bits would be lost.
    bits.Flush();
    // The octets lie in a local array, so the result needs its own copy.
    packed.data.assign(octets.Written().begin(), octets.Written().end());
    return packed;
}

std::optional<ArgumentValues> Args::DeserializeCommandArgs(const engine::Method& method, const BindingOwner& owner,
                                                           Octets data, std::span<const Entity> entityIDs,
                                                           const Logger& logger) {
    // The types are checked first, so an unsupported parameter is reported as such and not as a
    // lack of data.
    for (const auto& [name, type] : method.parameters) {
        if (IsPackable(type)) continue;
        logger.Error(Error::ToolkitSyncCommandGenericUnsupportedArgType,
                     Format("Command can't call method with argument of type '{0}'.", type->fullName()));
        return std::nullopt;
    }
    ArgumentValues values(method);
    if (UnpackArguments(values, owner, data, entityIDs)) return values;
    logger.Error(Error::ToolkitSyncCommandArgCountMismatch,
                 Format("Received command {0} is too short for its {1} arguments. The method is not called.",
                        method.name, method.parameters.size()));
    return std::nullopt;
}

}  // namespace tessary
