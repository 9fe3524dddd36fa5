/*
 * Writes the floating origin, channel ids and end marks, and tells how much room is left for the
 * messages between them. A mark is written first and checked for overflow afterwards.
 * HasEnoughBits counts the marks that must still follow, so that they have room when their turn
 * comes. WriteFloatingOrigin records the size of an empty packet, on which LargestMessageBits
 * depends.
 */
#include "core/payload/payload_writer.h"

#include "wire/streams/field_streams.h"

namespace tessary {

void PayloadWriter::WriteFloatingOrigin(const Vector3d& origin) {
    StartSection("FloatOrigin");
    OutProtocolBitStream(stream_, logger_).WriteVector3d(origin);
    EndSection();
    emptyPacketBits_ = stream_.RemainingBitCount();
}

void PayloadWriter::WriteChannelID(ChannelID id) {
    if (!id.IsValid())
        throw Exception(Format("Invalid ChannelID {0}, only channels {1}-{2} are supported", id, ChannelID::MinValue,
                               ChannelID::MaxValue));
    stream_.WriteBits(id.value, ChannelIDBitCount);
    RequireRoom("Failed to write ChannelID, not enough space left");
}

void PayloadWriter::WriteEndOfMessages() {
    WriteMessageType(MessageType::EndOfMessages);
    RequireRoom("Failed to write EndOfMessages, not enough space left for marker");
}

void PayloadWriter::WriteEndOfChannels() {
    stream_.WriteBits(ChannelID::EndOfChannels, ChannelIDBitCount);
    RequireRoom("Failed to write EndOfChannels, not enough space left");
}

void PayloadWriter::RequireRoom(std::string_view failure) const {
    if (stream_.OverflowBitCount() > 0) throw Exception(std::string(failure));
}

// Without tags or reserved space, asking for the 3 bits that end the entities needs 3 + 12 = 15
// free bits.
bool PayloadWriter::HasEnoughBits(uint32_t count) const {
    return !stream_.IsFull() && stream_.RemainingBitCount() >= count + EndOfPacketBits() + keptBits_ + leftBits_;
}

uint32_t PayloadWriter::RemainingBitBudget() const {
    const uint32_t remaining = stream_.RemainingBitCount(), reserved = EndOfPacketBits() + keptBits_ + leftBits_;
    return remaining > reserved ? remaining - reserved : 0;
}

// Ignores the space kept for other messages, as the packet is taken to contain this one alone.
// Without tags, 9600 empty bits leave 9600 - 12 - 4 = 9584.
uint32_t PayloadWriter::LargestMessageBits() const {
    const uint32_t reserved = EndOfPacketBits() + SizeOf(ChannelIDBitCount, 1);
    return emptyPacketBits_ > reserved ? emptyPacketBits_ - reserved : 0;
}

// Copies the position out of the writer, so that it outlives the writer and the text behind its
// views. Without a component name, the message names the section.
SerializerException::SerializerException(const PayloadWriter& writer, const ExceptionRef& inner)
    : Exception(Format("{0} of entity {1} cannot be sent",
                       writer.ComponentName.empty() ? writer.Section : writer.ComponentName, writer.EntityId),
                inner),
      Section(writer.Section),
      EntityId(writer.EntityId),
      ComponentId(writer.ComponentId) {}

std::string SerializerException::ToStringEx(std::string_view entityName) const {
    std::string text = "SerializerException: [PacketSection=" + Section;
    if (EntityId.IsValid()) text += Format(", Entity=({0}, '{1}')", EntityId, entityName.empty() ? "?" : entityName);
    if (ComponentId != PayloadWriter::NoComponent) text += Format(", Component={0}", ComponentId);
    text += ']';
    if (Inner()) text += " ---> " + Inner()->ToString();
    return text;
}

}  // namespace tessary
