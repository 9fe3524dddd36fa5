/*
 * Serialises each command once into its own bit string, which is then copied into packets, and
 * reads ordered commands back. WriteMessages puts one count before a group of messages, while
 * WriteOrderedCommands puts a type and an id difference before each. Both take messages from the
 * front until one does not fit and return how many they wrote, so the caller knows which ones
 * remain.
 */
#include "core/payload/entity_messages.h"

#include <array>

#include "core/payload/run_length.h"
#include "schema/definition.h"
#include "wire/streams/field_streams.h"

namespace tessary {
namespace {

// The count limit of 255 is the largest number that fits into messageCountBits.
constexpr size_t maxSerializedMessageBytes = 1024, maxMessageCount = 255;
constexpr uint32_t messageTypeBits = 8, messageCountBits = 8, targetBits = 2, commandTypeBits = 16;

void CopyBits(const SerializedEntityMessage& message, PayloadWriter& writer) {
    // Set before the copy, so that a failure can be traced to this entity.
    writer.SetEntity(message.TargetEntity);
    writer.Stream().WriteBytesUnaligned(message.Octets, message.BitCount);
}

}  // namespace

size_t BitCountOf(std::span<const SerializedEntityMessage> messages) {
    size_t count = 0;
    for (const SerializedEntityMessage& message : messages) count += message.BitCount;
    return count;
}

SerializedEntityMessage SerializeMessage(const CommandRecord& command, bool isTagged, uint32_t maxBits,
                                         const Logger& logger) {
    std::array<uint8_t, maxSerializedMessageBytes> buffer;
    OutOctetStream octets{std::span(buffer)};
    OutBitStream stream(octets, isTagged);
    OutProtocolBitStream fields(stream, logger);
    fields.WriteEntity(command.Entity);
    stream.WriteBits(static_cast<uint32_t>(command.Routing), targetBits);
    stream.WriteBits(command.GetComponentType(), commandTypeBits);
    command.Serialize(fields);
    // The buffer and the packet limit are both checked. The limit itself is excluded: with maxBits
    // 8000, a command of 7999 bits passes and one of 8000 throws.
    if (stream.IsFull() || stream.Position() >= maxBits)
        throw Exception(Format("{0} is too large and will not be sent to {1}.", MessageType::Command, command.Routing));
    stream.Flush();
    const Octets written = octets.Written();
    return {command.Entity, {written.begin(), written.end()}, stream.Position()};
}

size_t WriteMessages(MessageType type, std::span<const SerializedEntityMessage> messages, PayloadWriter& writer) {
    const uint32_t budget = writer.RemainingBitBudget();
    // The count precedes the messages, so the fit is worked out before writing. With a budget of
    // 1000, a header of 16 and messages of 500, 400 and 100 bits, the total reaches 916, and the
    // third would make 1016, so two are written.
    uint32_t total = writer.SizeOf(messageTypeBits + messageCountBits, 2);
    size_t count = 0;
    while (count < std::min(messages.size(), maxMessageCount) && total + messages[count].BitCount < budget)
        total += messages[count++].BitCount;
    if (count == 0) return 0;

    writer.StartSection(AsString(type));
    writer.WriteMessageType(type);
    writer.Stream().WriteBits(static_cast<uint32_t>(count), messageCountBits);
    for (const SerializedEntityMessage& message : messages.first(count)) CopyBits(message, writer);
    writer.EndSection();
    return count;
}

size_t WriteOrderedCommands(std::span<const OrderedMessage> messages, PayloadWriter& writer) {
    writer.StartSection("OrderedCommands");
    size_t count = 0;
    int32_t lastId = 0;
    for (const auto& [id, message] : messages) {
        const uint32_t start = writer.Stream().Position();
        writer.WriteMessageType(MessageType::Command);
        // Ids 5, 6 and 9 are written as 5, 1 and 3, the first relative to 0. An id lower than the
        // one before gives a negative difference.
        WriteDelta(writer.Stream(), id.Value() - lastId);
        CopyBits(*message, writer);
        // Checks after writing whether the budget still holds, and if not, takes back the whole
        // message, including its type and id.
        if (!writer.HasEnoughBits(0)) {
            writer.Stream().Seek(start);
            break;
        }
        lastId = id.Value();
        ++count;
    }
    writer.EndSection();
    return count;
}

bool ReadMessageType(InBitStream& stream, MessageType& type) {
    // A stream with too few bits left for a type ends the list just as the end marker does.
    if (stream.RemainingBits() < messageTypeBits) return false;
    type = static_cast<MessageType>(stream.ReadBits(messageTypeBits));
    return type != MessageType::EndOfMessages;
}

void ReadOrderedCommands(const Definition& definition, InBitStream& stream,
                         const std::function<void(MessageID, CommandRecord&&)>& handle) {
    int32_t lastId = 0;
    for (MessageType type; ReadMessageType(stream, type);) {
        if (type != MessageType::Command) throw Exception(Format("Unexpected message type '{0}'", type));
        const auto magnitude = static_cast<int32_t>(ReadRle(stream));
        // A sign bit of 1 means plus, so the differences 5, 1 and 3 give the ids 5, 6 and 9 again.
        lastId += stream.ReadBits(1) != 0 ? magnitude : -magnitude;
        // Checked before the cast to uint16_t, which would turn a number out of range into a
        // different id.
        if (lastId < 0 || lastId > MessageID::MaxValue)
            throw ArgumentException(Format("Invalid MessageID: {0}", lastId));
        // Each command is handed over as soon as it is read, so those before a malformed one have
        // already been handled when this throws.
        handle(MessageID(static_cast<uint16_t>(lastId)), definition.ReadCommand(stream));
    }
}

}  // namespace tessary
