#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "core/incoming/in_connection.h"
#include "core/outgoing/out_connection.h"
#include "local/harness/settable_clock.h"
#include "schema/definition.h"
#include "tests/support/records.h"
#include "wire/control_messages.h"
#include "wire/ombry.h"

namespace tessary {

/// One end of a connection for tests: the core's sending and receiving halves on top of the connection's headers,
/// without sockets. It stores what it receives. A test also uses it to act as the server for a client.
class Peer final : public IOutConnection, private IReceivedDataHandler {
public:
    explicit Peer(std::shared_ptr<SettableClock> clock, const Logger& logger = Logger());
    ~Peer() override;

    // The network takes packets from here and brings them.
    std::deque<std::vector<uint8_t>> Sent;
    void Receive(const std::vector<uint8_t>& packet);
    /// One send slot. When nothing is to tell, an Ack carries the acknowledgements; while too many packets are
    /// unacknowledged, the last one goes again.
    void Update(AbsoluteSimulationFrame frame);
    void SendControl(const OobMessage& message);
    /// A payload that the test has put together.
    void SendPayload(Octets payload);

    bool CanSend() const override { return ombry_.CanSend() && !isBlocked; }
    bool UseDebugStreams() const override { return isTagged; }
    OutPacket CreatePacket(bool) override;
    void Send(OutPacket packet) override;

    bool isBlocked = false, isTagged = false, failsToSend = false;
    std::function<void(IncomingEntityUpdate&)> onUpdate;
    EntityMap<AuthorityType> Authority;  ///< what the other side is told that it holds
    uint32_t LOD = 0;                    ///< the level of detail that it is told, for every entity

    // What the other side said.
    std::vector<OobMessage> Control;
    std::vector<uint8_t> LastPayload;
    EntitySet Known;
    EntityMap<ComponentChanges> Entities;
    std::vector<std::pair<ChannelID, int32_t>> Commands;  ///< scene indices, which serve as numbers here
    std::vector<uint32_t> CommandTypes;
    std::vector<std::string> Log;

private:
    OutPacket MakePacket(Mode mode, bool reliable);
    void Describe(EntityMeta& meta);

    void HandleSimulationFrame(AbsoluteSimulationFrame) override {}
    void HandleEntityUpdate(IncomingEntityUpdate& update) override;
    void HandleCommand(CommandRecord& command) override;
    void HandlePacketProcessed(uint32_t) override {}

    std::shared_ptr<Pool<OutOctetStream>> pool_;
    std::vector<uint8_t> last_;
    std::deque<SequenceId> acks_;
    Ombry ombry_;

public:
    OutConnection Out;
    InConnection In;
};

}  // namespace tessary
