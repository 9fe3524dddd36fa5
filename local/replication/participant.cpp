#include "local/replication/participant.h"

#include "local/replication/room.h"
#include "schema/registry.h"

namespace tessary::local {
namespace {

constexpr auto worldPosition = FindField<Vector3>("WorldPosition", "value");
constexpr size_t maxWaitingCommands = 10'000;

/// Entities that have gone meanwhile are nobody to the client: it would wait for them.
template <class Record, class Replace>
void DropDeadReferences(const Room& room, const Record& record, Replace replace) {
    record.VisitEntityRefs([&](Entity entity) {
        if (entity.IsValid() && !room.Find(entity)) replace(entity);
    });
}

}  // namespace

Participant::Participant(Room& room, std::unique_ptr<ClientConnection> connection,
                         std::shared_ptr<IDateTimeProvider> clock, const Logger& logger)
    : room_(room),
      connection_(std::move(connection)),
      logger_(logger.With<Participant>().WithArg("client", connection_->ClientID())),
      in_(known_, *this, nullptr, std::move(clock), logger_),
      out_(
          *connection_, [this](EntityMeta& meta) { DescribeEntity(meta); }, nullptr, logger_) {
    in_.SetMaximumTransmissionUnit(ClientConnection::PacketSize);
    connection_->OnDelivery = [this](const DeliveryInfo& info) { out_.OnDeliveryInfo(info); };
    out_.OnConnected();
}

void Participant::HandlePacket(PooledInStream packet) {
    if (ended_) return;
    payloads_.clear();
    try {
        connection_->HandlePacket(std::move(packet), payloads_);
    } catch (...) {
        return Fail(nullptr, *CurrentException());
    }
    HandlePayloads(payloads_);
}

void Participant::HandlePayloads(std::vector<PooledInStream>& payloads) {
    for (const PooledInStream& payload : payloads) {
        if (ended_) return;
        try {
            in_.ProcessIncomingPacket(*payload);
            AdoptFloatingOrigin(in_.ReceivedFloatingOrigin());
        } catch (...) {
            Fail(payload.Get(), *CurrentException());
        }
    }
}

void Participant::Fail(const InOctetStream* payload, const Exception& exception) {
    // Never the contents: a command may carry a password.
    logger_.Error(Error::ServerTransportIncomingPacket, "A packet cannot be read. The client is disconnected.",
                  {{"position", payload ? payload->Position() : 0},
                   {"length", payload ? payload->Length() : 0},
                   {"exception", exception}});
    ended_ = ConnectionCloseReason::InvalidData;
}

void Participant::Update(AbsoluteSimulationFrame frame) {
    SendWaitingCommands();
    try {
        out_.Update(frame);
    } catch (...) {
        logger_.Error(Error::ReplicationManagerOutConnectionFailedToSendMessage,
                      "A change cannot be written and is dropped.", {{"exception", *CurrentException()}});
    }
    connection_->Update();
}

void Participant::HandleEntityUpdate(IncomingEntityUpdate& update) {
    const Entity clientId = update.Entity();
    const Entity entity = names_.ToRoom(clientId);
    for (ComponentRecord& record : update.Components.Updates()) record.MapToAbsolute(names_);
    if (update.Meta.IsDestroyed()) {
        room_.HandleDestroy(*this, entity);
    } else if (clientId.IsClientCreated() && !entity.IsValid()) {
        room_.HandleCreate(*this, clientId, update.Components, in_.ReceivedFloatingOrigin());
    } else {
        room_.HandleUpdate(*this, entity, update.Components, in_.ReceivedFloatingOrigin());
    }
}

void Participant::HandleCommand(CommandRecord& command) {
    command.MapToAbsolute(names_);
    room_.HandleCommand(*this, command);
}

void Participant::DescribeEntity(EntityMeta& meta) const {
    const WorldEntity* entity = room_.Find(names_.ToRoom(meta.EntityId));
    if (!entity) return;
    meta.HasStateAuthority = entity->StateHolder == ClientID();
    meta.HasInputAuthority = entity->InputHolder == ClientID();
    meta.IsOrphan = entity->IsOrphan;
}

ComponentRecord Participant::ForClient(const ComponentRecord& record, const WorldEntity& entity) {
    ComponentRecord own = record.Clone();
    DropDeadReferences(room_, record, [&](Entity dead) { own.ReplaceReferences(dead, Entity::InvalidAbsolute); });
    own.MapToRelative(names_);
    if (&record.Type() == &FindComponent("WorldPosition") && !entity.HasParent()) {
        const Vector3d position = entity.Position - origin_;
        own.SetUnmarked(worldPosition, Vector3(position.x, position.y, position.z), record.GetFrame(worldPosition));
    }
    return own;
}

void Participant::AdoptFloatingOrigin(const Vector3d& origin) {
    if (origin == origin_) return;
    // What waits or may have to be sent again counts from the old origin.
    const Vector3d shift = origin_ - origin;
    out_.Changes().VisitUpdates([&](Entity clientId, ComponentChanges& changes) {
        const WorldEntity* entity = room_.Find(names_.ToRoom(clientId));
        if (!entity || entity->HasParent()) return;
        for (ComponentRecord& record : changes.Updates()) {
            if (&record.Type() != &FindComponent("WorldPosition")) continue;
            const Vector3 old = record.Get(worldPosition);
            record.SetUnmarked(worldPosition, Vector3(old.x + shift.x, old.y + shift.y, old.z + shift.z),
                               record.GetFrame(worldPosition));
        }
    });
    origin_ = origin;
    in_.SetFloatingOrigin(origin);
    out_.SetFloatingOrigin(origin);
}

void Participant::AddOwn(Entity clientId, Entity entity) {
    names_.Add(clientId, entity);
    known_.Add(clientId);
    visible_.Add(entity);
}

void Participant::RememberComponents(Entity entity, const ComponentChanges& changes) {
    const Entity clientId = names_.ToClient(entity);
    out_.Peer().Add(clientId);
    for (const ComponentRecord& record : changes.Updates()) out_.Peer().Add(clientId, record.GetComponentType());
    for (const uint32_t type : changes.Destroys()) out_.Peer().Remove(clientId, type);
}

bool Participant::Show(const WorldEntity& entity) {
    const Entity clientId = names_.ToClient(entity.Id);
    if (out_.Changes().HasChangesFor(clientId)) return false;
    known_.Add(clientId);
    visible_.Add(entity.Id);
    records_.clear();
    for (const ComponentRecord& record : entity.State.Updates()) records_.push_back(ForClient(record, entity));
    out_.CreateEntity(clientId, records_);
    return true;
}

void Participant::Update(const WorldEntity& entity, const ComponentChanges& changes) {
    const Entity clientId = names_.ToClient(entity.Id);
    records_.clear();
    for (const ComponentRecord& record : changes.Updates()) records_.push_back(ForClient(record, entity));
    if (!records_.empty()) out_.UpdateEntity(clientId, records_);
    if (!changes.Destroys().empty()) out_.RemoveComponents(clientId, changes.Destroys());
}

void Participant::UpdateMeta(const WorldEntity& entity) {
    out_.UpdateEntity(names_.ToClient(entity.Id), {});
}

void Participant::Hide(Entity entity, DestroyReason reason) {
    const Entity clientId = names_.ToClient(entity);
    visible_.Remove(entity);
    known_.Remove(clientId);
    names_.Forget(entity);
    out_.DestroyEntity(clientId, reason);
}

void Participant::ForgetDestroyed(Entity entity) {
    const Entity clientId = names_.ToClient(entity);
    visible_.Remove(entity);
    known_.Remove(clientId);
    names_.Forget(entity);
    out_.ForgetEntity(clientId);
}

void Participant::Reject(Entity clientId, DestroyReason reason) {
    out_.Peer().Add(clientId);
    out_.DestroyEntity(clientId, reason);
}

void Participant::SendCommand(const CommandRecord& command) {
    CommandRecord own = command.Clone();
    DropDeadReferences(room_, command, [&](Entity dead) { own.NullEntityRefs(dead); });
    own.MapToRelative(names_);
    commands_.push_back(std::move(own));
    if (commands_.size() > maxWaitingCommands) ended_ = ConnectionCloseReason::ServerHighLoad;
}

void Participant::SendWaitingCommands() {
    // A client blocks its ordered commands for an entity that it does not know, so each waits here for the entity's
    // acknowledgement, and those behind it in the same channel too.
    bool isOrderedBlocked = false;
    std::erase_if(commands_, [&](const CommandRecord& command) {
        const bool isOrdered = command.ChannelID == ChannelID::Ordered;
        if (!known_.Contains(command.Entity)) return true;  // the entity has gone
        if (!out_.Peer().Knows(command.Entity) || (isOrdered && isOrderedBlocked)) {
            isOrderedBlocked |= isOrdered;
            return false;
        }
        out_.PushCommand(command);
        return true;
    });
}

bool Participant::HasReceivedAll() const {
    for (size_t i = 0; i < visible_.Count(); ++i)
        if (!out_.Peer().Knows(names_.ToClient(visible_.At(i)))) return false;
    return true;
}

}  // namespace tessary::local
