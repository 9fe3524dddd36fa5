#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "core/incoming/in_connection.h"
#include "core/outgoing/out_connection.h"
#include "local/harness/settable_clock.h"
#include "tests/support/records.h"
#include "wire/control_messages.h"
#include "wire/ombry.h"

namespace tessary {

/// A game with many texts. Together with the built-in ones, they fill more than a packet.
namespace songs {
inline constexpr auto line = Fields(Field<std::string_view>("text"));
inline constexpr auto components = GameTypes([] {
    std::array<ComponentType, 20> lines;
    for (size_t i = 0; i < lines.size(); ++i) lines[i] = {std::string_view("ABCDEFGHIJKLMNOPQRST").substr(i, 1), line};
    return lines;
}());
inline constexpr Definition definition{.components = components};
}  // namespace songs

/// One end of a connection for tests: the core's sending and receiving halves on top of the connection's headers,
/// without sockets. It stores what it receives. A test also uses it to act as the server for a client.
class Peer final : public IOutConnection, private IReceivedDataHandler {
public:
    explicit Peer(std::shared_ptr<SettableClock> clock, const Logger& logger = Logger());
    ~Peer() override;

    // The test's network takes packets from Sent, and passes packets to Receive.
    std::deque<std::vector<uint8_t>> Sent;
    void Receive(const std::vector<uint8_t>& packet);
    /// Runs one send slot. If there is nothing to send, an Ack carries the acknowledgements. While too many packets are
    /// unacknowledged, the last one is sent again.
    void Update(AbsoluteSimulationFrame frame);
    void SendControl(const OobMessage& message);
    /// Sends a payload that the test has composed.
    void SendPayload(Octets payload);

    bool CanSend() const override { return ombry_.CanSend() && !isBlocked; }
    bool UseDebugStreams() const override { return isTagged; }
    OutPacket CreatePacket(bool) override;
    void Send(OutPacket packet) override;

    bool isBlocked = false, isTagged = false, failsToSend = false;
    std::function<void(IncomingEntityUpdate&)> onUpdate;
    EntityMap<AuthorityType> Authority;  ///< the authority that is sent to the other side
    uint32_t LOD = 0;                    ///< the level of detail that is sent for every entity

    // Received from the other side.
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
