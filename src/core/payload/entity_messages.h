#pragma once

#include <functional>
#include <span>
#include <vector>

#include "core/payload/payload_writer.h"
#include "schema/definition.h"
#include "wire/packet.h"

/// Reads and writes the commands in a payload. A command is serialised once, when it is queued; packets copy its bits.
namespace tessary {

struct SerializedEntityMessage {
    Entity TargetEntity;
    std::vector<uint8_t> Octets;
    uint32_t BitCount = 0;
};

size_t BitCountOf(std::span<const SerializedEntityMessage> messages);

/// Throws if the command needs 1024 octets or more, or more bits than a packet can contain.
SerializedEntityMessage SerializeMessage(const CommandRecord& command, bool isTagged, uint32_t maxBits,
                                         const Logger& logger);

/// Writes as many messages as fit, but at most 255, into one message of this type. Returns their number.
size_t WriteMessages(MessageType type, std::span<const SerializedEntityMessage> messages, PayloadWriter& writer);

struct OrderedMessage {
    MessageID id;
    const SerializedEntityMessage* message;
};
/// Returns the maximum size of the type and id before each ordered command.
inline uint32_t OrderedHeaderBits(const PayloadWriter& writer) { return writer.SizeOf(8 + 20, 6); }
/// Writes as many ordered commands as fit, each with its id. Returns their number.
size_t WriteOrderedCommands(std::span<const OrderedMessage> messages, PayloadWriter& writer);

/// Reads the type of a channel's next message. Returns false at the end of the messages.
bool ReadMessageType(InBitStream& stream, MessageType& type);
void ReadOrderedCommands(const Definition& definition, InBitStream& stream,
                         const std::function<void(MessageID, CommandRecord&&)>& handle);

}  // namespace tessary
