#pragma once

#include <deque>

#include "core/incoming/receive_buffer.h"
#include "core/sequence_buffer.h"
#include "core/stats.h"
#include "foundation/epoch.h"
#include "schema/definition.h"
#include "wire/streams/bit_streams.h"

namespace tessary {

/// Receives the data that the incoming side delivers. Any call may reset the incoming side, which then stops
/// delivering.
class IReceivedDataHandler {
public:
    virtual ~IReceivedDataHandler() = default;
    /// Receives the sender's simulation frame, before the other data of each payload.
    virtual void HandleSimulationFrame(AbsoluteSimulationFrame frame) = 0;
    virtual void HandleEntityUpdate(IncomingEntityUpdate& update) = 0;
    virtual void HandleCommand(CommandRecord& command) = 0;
    /// Called after a payload has been processed completely.
    virtual void HandlePacketProcessed(uint32_t octetCount) = 0;
};

/// One incoming channel. It reads its section of each payload, then delivers the data that can be applied.
class IInNetworkChannel {
public:
    virtual ~IInNetworkChannel() = default;
    /// Returns whether the section held entity updates.
    virtual bool Deserialize(InBitStream& stream, AbsoluteSimulationFrame frame,
                             const Vector3& floatingOriginDelta) = 0;
    virtual void CollectReferences(ReferenceResolver&) {}
    /// Adjusts waiting updates after the receiver's floating origin has moved by this vector.
    virtual void ShiftOrigin(const Vector3&) {}
    virtual void FlushBuffer(const ReferenceResolver& resolver, IReceivedDataHandler& handler) = 0;
    /// Returns how many updates and commands are waiting to be released.
    virtual size_t WaitingCount() const = 0;
    virtual void Clear() = 0;
};

/// The channel for entity updates and unordered commands.
class InNetworkChannel final : public IInNetworkChannel {
public:
    InNetworkChannel(const Definition& definition, std::shared_ptr<Stats> stats,
                     std::shared_ptr<IDateTimeProvider> clock, const Logger& logger);
    ~InNetworkChannel() override;

    bool Deserialize(InBitStream& stream, AbsoluteSimulationFrame frame, const Vector3& floatingOriginDelta) override;
    void CollectReferences(ReferenceResolver& resolver) override { buffer_.CollectReferences(resolver); }
    void ShiftOrigin(const Vector3& shift) override {
        buffer_.ShiftOrigin(shift);
        originShift_ = originShift_ + Vector3d(shift);
    }
    void FlushBuffer(const ReferenceResolver& resolver, IReceivedDataHandler& handler) override;
    size_t WaitingCount() const override { return buffer_.Count(); }
    void Clear() override;

private:
    const Definition definition_;
    std::shared_ptr<Pool<IncomingEntityUpdate>> pool_;
    ReceiveChangeBuffer buffer_;
    std::vector<IncomingUpdateHandle> updates_;  // scratch
    std::vector<CommandRecord> commands_;        // scratch
    Vector3d originShift_;                       // total movement of the receiver's origin
    std::shared_ptr<Stats> stats_;
    std::shared_ptr<IDateTimeProvider> clock_;
    Logger logger_;
    Epoch epoch_;
};

/// The channel that delivers commands in exactly the order in which they were sent. The first command blocks the others
/// until its entity exists, but for at most five seconds, and not at all if the entity has been destroyed.
class InOrderedNetworkChannel final : public IInNetworkChannel {
public:
    static constexpr int SequenceBufferSize = 512;

    InOrderedNetworkChannel(const Definition& definition, std::shared_ptr<IDateTimeProvider> clock);
    ~InOrderedNetworkChannel() override;

    bool Deserialize(InBitStream& stream, AbsoluteSimulationFrame frame, const Vector3& floatingOriginDelta) override;
    void FlushBuffer(const ReferenceResolver& resolver, IReceivedDataHandler& handler) override;
    size_t WaitingCount() const override { return received_.size(); }
    void Clear() override;

private:
    const Definition definition_;
    SequenceBuffer<CommandRecord> window_;
    MessageID nextID_;                       // the next command to leave the window
    std::deque<ExpirableMessage> received_;  // in order, waiting for their entities
    std::vector<CommandRecord> released_;    // scratch
    std::shared_ptr<IDateTimeProvider> clock_;
    Epoch epoch_;
};

}  // namespace tessary
