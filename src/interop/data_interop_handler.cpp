/*
 * Converts between the packed records of the native core and the typed records of the game, guided
 * by a schema definition. Incoming data is checked for its type and size before any field is read,
 * then unpacked field by field. Outgoing records are looked up and checked the same way, then
 * packed into a local buffer that lives just for the call to the native core. Inputs are rejected
 * in both directions.
 */
#include "interop/data_interop_handler.h"

#include "foundation/errors.h"

namespace tessary {
namespace {

// Values are copied octet by octet without swapping, so a big-endian machine would read wrong
// numbers.
static_assert(std::endian::native == std::endian::little, "packed records are little-endian");

// Copies instead of casting the pointer, because a packed field need not be aligned for its type.
template <class T>
T ReadPacked(const uint8_t* data) {
    T value;
    std::memcpy(&value, data, sizeof(T));
    return value;
}

/// Returns the octets of a text or byte array. Only the low half of the length counts.
Octets Content(const ByteArray& array) {
    // The cast keeps the low 32 bits: a Length of 0x100000003 counts as 3, and one whose low half
    // is 0x80000000 becomes negative and is rejected below.
    const auto length = static_cast<int32_t>(array.Length);
    if (length < 0) throw ArgumentOutOfRangeException("data", Format("A length can't be negative: {0}", length));
    // A null pointer is accepted for an empty array only.
    if (!array.Data && length > 0) throw ArgumentNullException("data");
    return {array.Data, static_cast<size_t>(length)};
}

/// One field of a packed record.
template <class T>
auto UnpackField(const uint8_t* data) {
    if constexpr (std::is_same_v<T, bool>) {
        // Any octet but 0 means true. Copying a value such as 2 straight into a bool would be
        // undefined behaviour.
        return *data != 0;
    } else if constexpr (std::is_same_v<T, Entity>) {
        // Takes four octets. For example, 05 01 02 00 gives 261, 2 and false.
        return Entity(ReadPacked<uint16_t>(data), data[2], data[3] != 0);
    } else if constexpr (std::is_same_v<T, Octets>) {
        // The result is a view of the sender's memory, not a copy.
        return Content(ReadPacked<ByteArray>(data));
    } else if constexpr (std::is_same_v<T, std::string_view>) {
        const auto text = ReadPacked<ByteArray>(data);
        // A text without data is empty whatever its length says, whereas a byte array with a
        // positive length would throw.
        if (!text.Data) return std::string();
        const Octets octets = Content(text);
        return ToValidUtf8({reinterpret_cast<const char*>(octets.data()), octets.size()});
    } else {
        return ReadPacked<T>(data);
    }
}

// Must run before Unpack, which reads at the field positions without checking any bounds.
void CheckSize(const RecordType& type, std::string_view kind, const uint8_t* data, int32_t dataSize) {
    // Compares by value across signed and unsigned types, so a negative size can't pass as a huge
    // one.
    if (std::cmp_not_equal(dataSize, type.packedSize))
        throw Exception(Format("Given data size is not equal to the struct size. ({0} != {1}) for {2} with ID {3}",
                               dataSize, type.packedSize, kind, type.id));
    if (!data && dataSize > 0) throw ArgumentNullException("data");
}

/// Calls store(field, value) for each field.
template <class Store>
void Unpack(const Record& record, const uint8_t* data, Store&& store) {
    for (size_t i = 0; i < record.Fields().size(); ++i) {
        const FieldSpec& field = record.Fields()[i];
        // Turns the field's kind, known only at run time, into the type T with which both the
        // record and the data are accessed.
        WithFieldType(field.kind, [&]<class T>(std::type_identity<T>) {
            store(record.FieldAt<T>(i), UnpackField<T>(data + field.position));
        });
    }
}

// Holds the packed form of a record. Texts and byte arrays are stored as pointers into the record,
// so the record must outlive this object.
class PackedRecord {
public:
    explicit PackedRecord(const Record& record) : size_(record.PackedSize()) {
        for (size_t i = 0; i < record.Fields().size(); ++i)
            WithFieldType(record.Fields()[i].kind, [&]<class T>(std::type_identity<T>) {
                Pack(record.Fields()[i], record.Get(record.FieldAt<T>(i)));
            });
    }
    Octets View() const { return {octets_, size_}; }

private:
    template <class T>
    void Pack(const FieldSpec& field, const T& value) {
        // Also the last step for texts and arrays: a text becomes octets, these become a
        // ByteArray, and that is copied here.
        std::memcpy(octets_ + field.position, &value, sizeof(T));
    }
    void Pack(const FieldSpec& field, std::string_view text) {
        Pack(field, Octets(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
    }
    void Pack(const FieldSpec& field, Octets octets) {
        // An empty value is sent as a null pointer with length 0, which Content and UnpackField
        // accept.
        Pack(field, ByteArray{octets.empty() ? nullptr : octets.data(), static_cast<int64_t>(octets.size())});
    }

    size_t size_;
    // Zeroed first, so gaps between the fields never carry stray memory to the native core.
    uint8_t octets_[RecordBlock::Capacity]{};
};

}  // namespace

ComponentRecord DataInteropHandler::GetComponent(const Definition& definition, uint32_t type, const uint8_t* data,
                                                 int32_t dataSize, const InteropAbsoluteSimulationFrame* simFrames,
                                                 int32_t simFramesCount) {
    const ComponentType* componentType = definition.FindComponentType(type);
    if (!componentType) throw ArgumentException(Format("Unkown component type {0}", type), "type");
    CheckSize(*componentType, "component", data, dataSize);
    // Either every field has a frame or none has, so Cairn's child position needs one and other
    // components of the game need 0.
    const size_t frameCount = componentType->traits.frames ? componentType->fields.size() : 0;
    if (std::cmp_not_equal(simFramesCount, frameCount))
        throw Exception(
            Format("Given simFrames size is not equal to the expected length. ({0} != {1}) for component with ID {2}",
                   simFramesCount, frameCount, type));
    if (!simFrames && frameCount > 0) throw ArgumentNullException("simFrames");

    ComponentRecord record(*componentType);
    Unpack(record, data, [&](auto field, const auto& value) {
        // Fields of a type without frames get frame 0, and simFrames is not touched, so it may be
        // null then.
        record.SetUnmarked(field, value, field.index < frameCount ? simFrames[field.index].Into() : 0);
    });
    return record;
}

void DataInteropHandler::UpdateComponent(const Definition& definition, INativeCoreComponentUpdater& updater,
                                         InteropEntity entity, const ComponentRecord& component) {
    const uint32_t type = component.GetComponentType();
    const ComponentType* componentType = definition.FindComponentType(type);
    if (!componentType) throw NotSupportedException(Format("Failed to update a component with type {0}.", type));
    // The id alone does not show that the record was built from this definition's type, so the two
    // are compared before packing.
    component.CheckType(componentType);
    // The temporary lives until the call returns, so the updater can read the view only during the
    // call.
    updater.UpdateComponent(entity, type, PackedRecord(component).View(), component.FieldsMask, component.StoppedMask,
                            component.GetSimulationFrames());
}

// Works like GetComponent, but commands carry no simulation frames.
CommandRecord DataInteropHandler::GetCommand(const Definition& definition, uint32_t type, const uint8_t* data,
                                             int32_t dataSize) {
    const CommandType* commandType = definition.FindCommandType(type);
    if (!commandType) throw ArgumentException(Format("Unkown command type {0}", type), "type");
    CheckSize(*commandType, "command", data, dataSize);
    CommandRecord command(*commandType);
    Unpack(command, data, [&](auto field, const auto& value) { command.Set(field, value); });
    return command;
}

// Returns what the sender reports. An unknown type throws instead of returning false.
bool DataInteropHandler::SendCommand(const Definition& definition, INativeCoreCommandSender& sender,
                                     InteropEntity entity, MessageTarget target, const CommandRecord& command) {
    const uint32_t type = command.GetComponentType();
    const CommandType* commandType = definition.FindCommandType(type);
    if (!commandType) throw NotSupportedException(Format("Failed to send a command with type {0}.", type));
    command.CheckType(commandType);
    return sender.SendCommand(entity, target, type, PackedRecord(command).View());
}

// The schema defines no inputs, so every type is unknown here, and SendInput refuses them
// likewise.
InputData DataInteropHandler::GetInput(uint32_t type, const uint8_t*, int32_t) {
    throw ArgumentException(Format("Unknown input type {0}", type), "type");
}

void DataInteropHandler::SendInput(INativeCoreInputSender&, InteropEntity, int64_t, const InputData& input) {
    throw NotSupportedException(Format("Failed to send an input with type {0}.", input.GetComponentType()));
}

}  // namespace tessary
