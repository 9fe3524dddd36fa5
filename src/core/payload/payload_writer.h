#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "foundation/log/log.h"
#include "foundation/net/entity.h"
#include "foundation/net/ids.h"
#include "foundation/vectors.h"
#include "wire/streams/bit_streams.h"

namespace tessary {

/// Writes the bit-packed part of a payload: the floating origin, the channels with their messages, and the end marks.
/// It reserves space for the marks that must still follow, and tracks its position so that an error can report it.
class PayloadWriter {
public:
    static constexpr uint32_t NoComponent = UINT32_MAX;

    PayloadWriter(OutBitStream& stream, const Logger& logger) : stream_(stream), logger_(logger) {}

    OutBitStream& Stream() { return stream_; }
    const Logger& Log() const { return logger_; }

    /// Must be called first. The space that remains afterwards is what an empty packet offers.
    void WriteFloatingOrigin(const Vector3d& origin);
    void WriteChannelID(ChannelID id);
    void WriteMessageType(MessageType type) { stream_.WriteBits(static_cast<uint32_t>(type), MessageTypeBitCount); }
    void WriteEndOfMessages();
    void WriteEndOfChannels();

    /// Reserves space for a later channel with messages of this size, or none for 0.
    void KeepRoomFor(uint32_t messageBits) { keptBits_ = messageBits ? messageBits + EndOfPacketBits() : 0; }
    /// Reserves space for later messages of this channel.
    void LeaveFree(uint32_t bits) { leftBits_ = bits; }
    /// Whether this number of bits still fits, besides the end marks and the reserved space.
    bool HasEnoughBits(uint32_t count) const;
    uint32_t RemainingBitBudget() const;
    /// Returns the maximum size of a message, including its type, in a packet that contains nothing else.
    uint32_t LargestMessageBits() const;
    /// Returns the size of `writes` values with `bits` bits in total, including their tags if the stream has any.
    uint32_t SizeOf(uint32_t bits, uint32_t writes) const {
        return bits + (stream_.IsTagged() ? DebugBitsSize(writes) : 0);
    }

    // The current position, for error messages.
    void StartSection(std::string_view name) {
        Section = name;
        SetEntity(Entity::InvalidRelative);
    }
    void EndSection() { StartSection({}); }
    void SetEntity(Entity entity) {
        EntityId = entity;
        SetComponent(NoComponent, {});
    }
    void SetComponent(uint32_t component, std::string_view name) {
        ComponentId = component;
        ComponentName = name;
    }
    std::string_view Section;  ///< empty outside a section
    Entity EntityId;
    uint32_t ComponentId = NoComponent;
    std::string_view ComponentName;

private:
    static constexpr uint32_t MessageTypeBitCount = 8, ChannelIDBitCount = 4;
    uint32_t EndOfPacketBits() const { return SizeOf(MessageTypeBitCount + ChannelIDBitCount, 2); }
    void RequireRoom(std::string_view failure) const;

    OutBitStream& stream_;
    const Logger& logger_;
    uint32_t emptyPacketBits_ = 0;
    uint32_t keptBits_ = 0, leftBits_ = 0;
};

/// Thrown if a packet cannot be written. Contains the section, the entity and the component.
class SerializerException : public Exception {
public:
    SerializerException(const PayloadWriter& writer, const ExceptionRef& inner);

    std::string Section;
    Entity EntityId;
    uint32_t ComponentId;

    /// Returns the full text, with the name of the entity's scene object.
    std::string ToStringEx(std::string_view entityName) const;
};

}  // namespace tessary
