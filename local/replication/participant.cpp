#include "local/replication/participant.h"

#include <limits>
#include <ranges>

#include "local/replication/room.h"
#include "schema/registry.h"

namespace tessary::local {
namespace {

constexpr auto receivedPosition = FindField<Vector3>("WorldPosition", "value");
constexpr size_t maxWaitingMessages = 2000;  // from one client, for entities that have not arrived yet

/// Removes data that every other client's connection would report as an error.
void Clean(ComponentChanges& components) {
    components.Drop(FindComponent("Connection").id);  // only the server creates or changes connections
    if (const auto position = components.TryGet(receivedPosition);
        position && !Vector3d(*position).IsWithinRange(std::numeric_limits<float>::max()))
        components.DropUpdate(receivedPosition.type->id);
    for (ComponentRecord& record : components.Updates())
        if (const auto* frame = record.GetMinSimulationFrame(); frame && frame->Frame == 0)
            record.ResetFrame(AbsoluteSimulationFrame::Invalid);
}

bool IsRefusal(const CommandRecord& command) {
    const auto transfer = Definition::TryGetAuthorityTransferCommand(command);
    return transfer && !transfer->accepted;
}

bool ChangesAuthority(const CommandRecord& command) {
    return &command.Type() == &FindCommand("AuthorityTransfer") || &command.Type() == &FindCommand("AdoptOrphan");
}

}  // namespace

Participant::Participant(Room& room, std::unique_ptr<ClientConnection> connection,
                         std::shared_ptr<IDateTimeProvider> clock)
    : room_(room),
      connection_(std::move(connection)),
      clock_(std::move(clock)),
      view_(room_, *connection_, clock_),
      // No logger, because this logs invalid data, which clients could use to fill the log.
      in_(room_.Definition(), view_.known, *this, nullptr, clock_, Logger()) {
    in_.SetMaximumTransmissionUnit(ClientConnection::PacketSize);
}

void Participant::HandlePacket(PooledInStream packet) {
    payloads_.clear();
    connection_->HandlePacket(std::move(packet), payloads_);
    HandlePayloads(payloads_);
}

void Participant::HandlePayloads(std::vector<PooledInStream>& payloads) {
    for (const PooledInStream& payload : payloads) {
        try {
            in_.ProcessIncomingPacket(*payload);
            ChangeAuthority();
            if (const Vector3d& origin = in_.ReceivedFloatingOrigin(); origin != view_.FloatingOrigin()) {
                view_.SetFloatingOrigin(origin);
                in_.SetFloatingOrigin(origin);
            }
        } catch (...) {
            connection_->Fail(*payload, *CurrentException());
        }
        if (in_.WaitingCount() > maxWaitingMessages) connection_->End(ConnectionCloseReason::InvalidData);
    }
}

/// Releases messages that refer to a missing entity, if it was already missing at the last check.
void Participant::StopWaitingForMissing() {
    lastMissingCheck_ = clock_->UtcNow();
    EntitySet missing;
    for (const Entity entity : in_.MissingEntities()) {
        if (missing_.Contains(entity)) {
            view_.known.Add(entity);
        } else {
            missing.Add(entity);
        }
    }
    missing_ = std::move(missing);
}

/// Creates the room's entity when the client first uses its id, even if only another entity refers to it.
void Participant::Announce(Entity clientId) {
    if (!clientId.IsClientCreated() || view_.Names().ToRoom(clientId).IsValid()) return;
    const WorldEntity* entity = room_.Create(*this);
    if (!entity) return;
    view_.Add(clientId, *entity);
    announced_.Add(clientId);
}

void Participant::HandleEntityUpdate(IncomingEntityUpdate& update) {
    const Entity clientId = update.Entity();
    if (update.Meta.IsDestroyed()) return room_.HandleDestroy(*this, view_.Names().ToRoom(clientId));
    const bool isCreate = update.Meta.Operation == EntityOperation::Create;
    if (isCreate) Announce(clientId);
    for (ComponentRecord& record : update.Components.Updates()) {
        // An unknown entity is created in the same packet. Otherwise, the update would have been held back.
        record.VisitEntityRefs([&](Entity reference) {
            if (!view_.known.Contains(reference)) Announce(reference);
        });
        record.MapToAbsolute(view_.Translator());
    }
    Clean(update.Components);
    const Entity entity = view_.Names().ToRoom(clientId);
    if (isCreate && announced_.Remove(clientId)) {
        room_.HandleCreate(*this, entity, update.Components, in_.OriginOf(update.Components));
    } else if (entity.IsValid()) {
        room_.HandleUpdate(*this, entity, update.Components, in_.OriginOf(update.Components));
    } else if (isCreate) {
        view_.Refuse(clientId);
    }
}

void Participant::HandleCommand(CommandRecord& command) {
    command.MapToAbsolute(view_.Translator());
    command.Sender = ClientID().value;
    // The unordered commands of a packet come newest first. Requests are handled last, because the client may have just
    // given the entity away. So are refusals, because it may have refused a request and then accepted a second one.
    if (Definition::TryGetAuthorityRequestCommand(command) || IsRefusal(command))
        return authorityRequests_.push_back(std::move(command));
    if (command.ChannelID == ChannelID::Ordered) {
        ChangeAuthority();  // the command may be for the new owner
    } else if (ChangesAuthority(command)) {
        return authorityChanges_.push_back(std::move(command));
    }
    room_.HandleCommand(*this, command);
}

/// Handles the transfers and adoptions of a packet in the order in which the client sent them.
void Participant::ChangeAuthority() {
    for (CommandRecord& change : std::exchange(authorityChanges_, {}) | std::views::reverse)
        room_.HandleCommand(*this, change);
}

void Participant::Update(AbsoluteSimulationFrame frame) {
    if (clock_->UtcNow() - lastMissingCheck_ >= ExpirableMessage::TimeToLive) StopWaitingForMissing();
    if (in_.WaitingCount() > 0 && connection_->CanSend()) in_.Flush();  // a waiting message may have expired
    ChangeAuthority();
    for (CommandRecord& request : std::exchange(authorityRequests_, {})) room_.HandleCommand(*this, request);
    view_.Update(frame);
    connection_->Update();
}

}  // namespace tessary::local
