/*
 * Plays one end of a connection in memory, with byte vectors in place of sockets. New packets
 * start in MakePacket, which writes both headers ahead of the body, and end in Send, which copies
 * the bytes to Sent and registers the sequence number. Receive undoes this in the same order: the
 * delivery reports go to acks_ or Out, then the mode sends the rest to Control or to In, which
 * calls back into the Handle methods.
 */
#include "tests/core/peers.h"

namespace tessary {

Peer::Peer(std::shared_ptr<SettableClock> clock, const Logger& logger)
    : pool_(Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(1280); })
                .WithReturnAction(&OutOctetStream::Reset)
                .Build()),
      ombry_(logger),
      Out(
          *this, [this](EntityMeta& meta) { Describe(meta); }, nullptr, logger),
      In(songs::definition, Known, *this, nullptr, clock, logger) {
    ombry_.Connected = true;
    In.SetMaximumTransmissionUnit(1280);
}

Peer::~Peer() = default;

void Peer::Receive(const std::vector<uint8_t>& packet) {
    InOctetStream stream{Octets(packet)};
    OmbryHeader header;
    DeliveryReports reports;
    if (!ombry_.ReadHeader(stream, header, reports)) return;
    for (const DeliveryInfo& info : reports) {
        // acks_ lists, in sending order, the reliable packets that Out knows nothing about. Only
        // its front is compared, so reports have to come in that order too: with 5 and 7 in acks_,
        // reports for 5, 6 and 7 pop 5, pass 6 to Out and pop 7.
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

void Peer::Update(AbsoluteSimulationFrame frame) {
    // The repeat keeps its old headers and sequence number. It is pushed before the size is taken,
    // so it does not count as something Out has sent.
    if (!ombry_.CanSend()) Sent.push_back(last_);
    const size_t before = Sent.size();
    Out.Update(frame);
    if (Sent.size() > before || !CanSend()) return;
    SendControl(Ack{});
}

void Peer::SendControl(const OobMessage& message) {
    OutPacket packet = MakePacket(Mode::OobMode, IsReliable(message));
    SerializeOobMessage(*packet.Stream, message);
    if (packet.IsReliable) acks_.push_back(packet.SequenceId);
    Send(std::move(packet));
}

void Peer::SendPayload(Octets payload) {
    OutPacket packet = MakePacket(Mode::NormalMode, true);
    packet.Stream->WriteOctets(payload);
    acks_.push_back(packet.SequenceId);  // Out must not get its delivery report
    Send(std::move(packet));
}

OutPacket Peer::CreatePacket(bool) { return MakePacket(Mode::NormalMode, true); }

void Peer::Send(OutPacket packet) {
    const Octets octets = packet.Stream->Written();
    Sent.emplace_back(octets.begin(), octets.end());
    if (packet.IsReliable) last_ = Sent.back();
    ombry_.OnPacketSent(packet.SequenceId, packet.IsReliable);
    // The packet is already in Sent and registered when this throws, and the exchange limits the
    // failure to one packet.
    if (std::exchange(failsToSend, false)) throw Exception("the transport fails");
}

OutPacket Peer::MakePacket(Mode mode, bool reliable) {
    PooledOutStream stream = pool_->Rent();
    const OmbryHeader header = ombry_.WriteHeader(*stream, reliable);
    KestinHeader{mode}.Serialize(*stream);
    return {std::move(stream), header.packetId, reliable, mode == Mode::OobMode};
}

void Peer::Describe(EntityMeta& meta) {
    const AuthorityType authority = Authority[meta.EntityId];
    meta.HasStateAuthority = ControlsState(authority);
    meta.HasInputAuthority = ControlsInput(authority);
    meta.LOD = LOD;
}

void Peer::HandleEntityUpdate(IncomingEntityUpdate& update) {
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

void Peer::HandleCommand(CommandRecord& command) {
    CommandTypes.push_back(command.GetComponentType());
    // A command that holds no scene index is stored as -1.
    Commands.emplace_back(command.ChannelID, Definition::TryGetSceneIndexChangedCommand(command).value_or(-1));
}

}  // namespace tessary
