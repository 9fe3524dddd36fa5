#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "core/incoming/in_connection.h"
#include "core/outgoing/out_connection.h"
#include "schema/definition.h"
#include "tests/core/records.h"
#include "tests/wire/transport_support.h"
#include "wire/control_messages.h"
#include "wire/ombry.h"

namespace tessary {

/// One end of a connection: the core's sending and receiving halves over the connection's headers, without sockets. It
/// keeps what it was told. Also the server that a test plays for a client.
class Peer final : public IOutConnection, private IReceivedDataHandler {
public:
    explicit Peer(std::shared_ptr<SettableClock> clock, const Logger& logger = Logger())
        : ombry_(logger),
          Out(
              *this, [this](EntityMeta& meta) { Describe(meta); }, nullptr, logger),
          In(Known, *this, nullptr, clock, logger) {
        ombry_.Connected = true;
        In.SetMaximumTransmissionUnit(1280);
    }

    // The network takes packets from here and brings them.
    std::deque<std::vector<uint8_t>> Sent;
    void Receive(const std::vector<uint8_t>& packet) {
        InOctetStream stream{Octets(packet)};
        OmbryHeader header;
        DeliveryReports reports;
        if (!ombry_.ReadHeader(stream, header, reports)) return;
        for (const DeliveryInfo& info : reports) {
            if (!acks_.empty() && acks_.front() == info.PacketSequenceId) {
                acks_.pop_front();
            } else {
                Out.OnDeliveryInfo(info);
            }
        }
        if (KestinHeader::Deserialize(stream).Mode == Mode::OobMode) {
            Control.push_back(DeserializeOobMessage(stream));
            return;
        }
        LastPayload.assign(stream.GetOffsetBuffer().begin(), stream.GetOffsetBuffer().end());
        In.ProcessIncomingPacket(stream);
    }
    /// One send slot. When nothing is to tell, an Ack carries the acknowledgements; while too many packets are
    /// unacknowledged, the last one goes again.
    void Update(AbsoluteSimulationFrame frame) {
        if (!ombry_.CanSend()) Sent.push_back(last_);
        const size_t before = Sent.size();
        Out.Update(frame);
        if (Sent.size() > before || !CanSend()) return;
        SendControl(Ack{});
    }
    void SendControl(const OobMessage& message) {
        OutPacket packet = MakePacket(Mode::OobMode, IsReliable(message));
        SerializeOobMessage(*packet.Stream, message);
        if (packet.IsReliable) acks_.push_back(packet.SequenceId);
        Send(std::move(packet));
    }
    /// A payload that the test has put together.
    void SendPayload(Octets payload) {
        OutPacket packet = MakePacket(Mode::NormalMode, true);
        packet.Stream->WriteOctets(payload);
        acks_.push_back(packet.SequenceId);  // nobody waits for its delivery
        Send(std::move(packet));
    }

    bool CanSend() const override { return ombry_.CanSend() && !isBlocked; }
    bool UseDebugStreams() const override { return isTagged; }
    OutPacket CreatePacket(bool) override { return MakePacket(Mode::NormalMode, true); }
    void Send(OutPacket packet) override {
        const Octets octets = packet.Stream->Written();
        Sent.emplace_back(octets.begin(), octets.end());
        if (packet.IsReliable) last_ = Sent.back();
        ombry_.OnPacketSent(packet.SequenceId, packet.IsReliable);
        if (std::exchange(failsToSend, false)) throw Exception("the transport fails");
    }

    bool isBlocked = false, isTagged = false, failsToSend = false;
    std::function<void(IncomingEntityUpdate&)> onUpdate;
    EntityMap<AuthorityType> Authority;  ///< what the other side is told that it holds

    // What the other side said.
    std::vector<OobMessage> Control;
    std::vector<uint8_t> LastPayload;
    EntitySet Known;
    EntityMap<ComponentChanges> Entities;
    std::vector<std::pair<ChannelID, int32_t>> Commands;  ///< scene indices, which serve as numbers here
    std::vector<uint32_t> CommandTypes;
    std::vector<std::string> Log;

private:
    OutPacket MakePacket(Mode mode, bool reliable) {
        PooledOutStream stream = pool_->Rent();
        const OmbryHeader header = ombry_.WriteHeader(*stream, reliable);
        KestinHeader{mode}.Serialize(*stream);
        return {std::move(stream), header.packetId, reliable, mode == Mode::OobMode};
    }
    void Describe(EntityMeta& meta) {
        const AuthorityType authority = Authority[meta.EntityId];
        meta.HasStateAuthority = ControlsState(authority);
        meta.HasInputAuthority = ControlsInput(authority);
    }

    void HandleSimulationFrame(AbsoluteSimulationFrame) override {}
    void HandleEntityUpdate(IncomingEntityUpdate& update) override {
        const Entity entity = update.Entity();
        Log.push_back(Format("{0} {1}", update.Meta.Operation, entity));
        if (onUpdate) onUpdate(update);
        if (update.Meta.IsDestroyed()) {
            Known.Remove(entity);
            Entities.Remove(entity);
            return;
        }
        Known.Add(entity);
        ComponentChanges& state = Entities[entity];
        for (const uint32_t type : update.Components.Destroys()) state.Drop(type);
        for (const ComponentRecord& record : update.Components.Updates()) state.Update(record);
    }
    void HandleCommand(CommandRecord& command) override {
        CommandTypes.push_back(command.GetComponentType());
        Commands.emplace_back(command.ChannelID, Definition::TryGetSceneIndexChangedCommand(command).value_or(-1));
    }
    void HandlePacketProcessed(uint32_t) override {}

    std::shared_ptr<Pool<OutOctetStream>> pool_ =
        Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(1280); })
            .WithReturnAction(&OutOctetStream::Reset)
            .Build();
    std::vector<uint8_t> last_;
    std::deque<SequenceId> acks_;
    Ombry ombry_;

public:
    OutConnection Out;
    InConnection In;
};

}  // namespace tessary
