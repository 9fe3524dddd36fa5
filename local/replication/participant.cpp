#include "local/replication/participant.h"

#include <limits>
#include <map>

#include "local/replication/room.h"
#include "schema/registry.h"

namespace tessary::local {
namespace {

constexpr auto worldPosition = FindField<Vector3>("WorldPosition", "value");
constexpr size_t maxWaitingCommands = 5000;  // for one client; much more than a network outage piles up
constexpr size_t maxPushedCommands = 256;    // about what a packet can carry
constexpr int32_t emptyPacketSize = 45;
constexpr size_t maxWaitingMessages = 2000;  // of one client, for entities that have not come yet

/// Components that only the server reads.
bool IsRelayed(const ComponentRecord& record) {
    const ComponentType* kept[] = {&FindComponent("Scene"), &FindComponent("WorldPositionQuery"),
                                   &FindComponent("TagQuery"), &FindComponent("GlobalQuery")};
    return std::ranges::find(kept, &record.Type()) == std::end(kept);
}

Vector3 ToFloat(const Vector3d& value) {
    const auto convert = [](double x) {
        constexpr double largest = std::numeric_limits<float>::max();
        return static_cast<float>(std::clamp(x, -largest, largest));
    };
    return {convert(value.x), convert(value.y), convert(value.z)};
}

/// Takes out what would make every other client's connection complain.
void Clean(ComponentChanges& components) {
    components.Drop(FindComponent("Connection").id);  // nobody makes or changes connections but the server
    if (const ComponentRecord* position = components.Find(FindComponent("WorldPosition").id)) {
        const Vector3 value = position->Get(worldPosition);
        if (!Vector3d(value.x, value.y, value.z).IsWithinRange(std::numeric_limits<float>::max()))
            components.DropUpdate(FindComponent("WorldPosition").id);
    }
    for (ComponentRecord& record : components.Updates())
        if (record.GetMinSimulationFrame() == AbsoluteSimulationFrame(0))
            record.ResetFrame(AbsoluteSimulationFrame::Invalid);
}

}  // namespace

Participant::Participant(Room& room, std::unique_ptr<ClientConnection> connection,
                         std::shared_ptr<IDateTimeProvider> clock, const Logger& logger)
    : room_(room),
      connection_(std::move(connection)),
      clock_(std::move(clock)),
      logger_(logger.With<Participant>().WithArg("client", connection_->ClientID())),
      warningLimiter_(1, 20, clock_->UtcNow()),
      changeNames_(names_, [this](Entity entity) { return room_.Find(entity) != nullptr; }),
      commandNames_(names_, [this](Entity entity) { return Sees(entity); }),
      // Both halves log what is wrong with the data, which clients could use to fill the log.
      in_(known_, *this, nullptr, clock_, Logger()),
      out_(
          *connection_, [this](EntityMeta& meta) { DescribeEntity(meta); }, nullptr, Logger()) {
    in_.SetMaximumTransmissionUnit(ClientConnection::PacketSize);
    connection_->onDelivery = [this](const DeliveryInfo& info) { out_.OnDeliveryInfo(info); };
    out_.OnConnected();
    packetSent_ = out_.OnPacketSent.Subscribe([this](const PacketSentDebugInfo& packet) {
        if (packet.TotalChanges == 0) return;
        const int32_t size = std::max(packet.OctetCount - emptyPacketSize, 1);
        changesPerPacket_ = static_cast<size_t>(ClientConnection::PacketSize * packet.TotalChanges / size);
    });
}

void Participant::WarnThrottled(Warning warning, std::string_view text, Logger::Args args) {
    if (warningLimiter_.Take(clock_->UtcNow())) logger_.Warning(warning, text, args);
}

// What the client says.

void Participant::HandlePacket(PooledInStream packet) {
    payloads_.clear();
    connection_->HandlePacket(std::move(packet), payloads_);
    HandlePayloads(payloads_);
}

void Participant::HandlePayloads(std::vector<PooledInStream>& payloads) {
    for (const PooledInStream& payload : payloads) {
        if (connection_->Ended()) return;
        try {
            in_.ProcessIncomingPacket(*payload);
            AdoptFloatingOrigin(in_.ReceivedFloatingOrigin());
        } catch (...) {
            connection_->Fail(*payload, *CurrentException());
        }
        if (in_.WaitingCount() > maxWaitingMessages) connection_->End(ConnectionCloseReason::InvalidData);
    }
}

/// What refers to an entity that never comes is held back for a while, not for ever.
void Participant::StopWaitingForMissing() {
    lastMissingCheck_ = clock_->UtcNow();
    EntitySet missing;
    for (const Entity entity : in_.MissingEntities()) {
        if (missing_.Contains(entity)) {
            known_.Add(entity);
        } else {
            missing.Add(entity);
        }
    }
    missing_ = std::move(missing);
    in_.Flush();
}

/// An entity gets its place in the room when its client first names it, even if only another one refers to it.
void Participant::Announce(Entity clientId) {
    if (!clientId.IsClientCreated() || names_.ToRoom(clientId).IsValid()) return;
    const WorldEntity* entity = room_.Create(ClientID());
    if (!entity) return;
    names_.Add(clientId, entity->id);
    known_.Add(clientId);
    visible_.Set(entity->id, {entity, 0});
    announced_.Add(clientId);
}

void Participant::HandleEntityUpdate(IncomingEntityUpdate& update) {
    const Entity clientId = update.Entity();
    const bool isCreate = update.Meta.Operation == EntityOperation::Create;
    if (isCreate) Announce(clientId);
    for (ComponentRecord& record : update.Components.Updates()) {
        // An unknown one comes with this very packet, else the update would still wait for it.
        record.VisitEntityRefs([&](Entity reference) {
            if (!known_.Contains(reference)) Announce(reference);
        });
        record.MapToAbsolute(changeNames_);
    }
    Clean(update.Components);
    const Entity entity = names_.ToRoom(clientId);
    if (update.Meta.IsDestroyed()) {
        room_.HandleDestroy(*this, entity);
    } else if (isCreate && announced_.Remove(clientId)) {
        room_.HandleCreate(*this, entity, update.Components, in_.ReceivedFloatingOrigin());
    } else if (entity.IsValid()) {
        room_.HandleUpdate(*this, entity, update.Components, in_.ReceivedFloatingOrigin());
    } else if (isCreate) {
        // Refused: there are too many entities.
        known_.Add(clientId);
        out_.Peer().Add(clientId);
        out_.DestroyEntity(clientId, DestroyReason::MaxEntitiesReached);
    }
}

void Participant::HandleCommand(CommandRecord& command) {
    command.MapToAbsolute(commandNames_);
    command.Sender = ClientID().value;
    room_.HandleCommand(*this, command);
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
            record.SetUnmarked(worldPosition, ToFloat(Vector3d(old.x, old.y, old.z) + shift),
                               record.GetFrame(worldPosition));
        }
    });
    origin_ = origin;
    in_.SetFloatingOrigin(origin);
    out_.SetFloatingOrigin(origin);
}

// What the client hears of entities.

void Participant::DescribeEntity(EntityMeta& meta) const {
    const WorldEntity* entity = room_.Find(names_.ToRoom(meta.EntityId));
    if (!entity) return;
    meta.HasStateAuthority = entity->stateHolder == ClientID();
    meta.HasInputAuthority = entity->inputHolder == ClientID();
    meta.IsOrphan = entity->isOrphan;
}

/// Adds a copy of some of its fields, with the client's names and origin, to the records.
void Participant::AddForClient(const ComponentRecord& record, uint32_t fields, const WorldEntity& entity) {
    if (!IsRelayed(record)) return;
    ComponentRecord& own = records_.emplace_back(record.Clone());
    own.FieldsMask &= fields;
    own.StoppedMask &= fields;
    if (own.HasRefFields()) own.MapToRelative(changeNames_);
    if (&record.Type() == &FindComponent("WorldPosition") && !entity.HasParent())
        own.SetUnmarked(worldPosition, ToFloat(entity.position - origin_), record.GetFrame(worldPosition));
}

void Participant::RememberComponents(const WorldEntity& entity, const ComponentChanges& changes, uint64_t lastChange) {
    Visible& visible = *visible_.Find(entity.id);
    if (visible.toldAt == lastChange) visible.toldAt = entity.LastChange();  // nobody else has changed it meanwhile
    out_.Peer().Add(names_.ToClient(entity.id), changes);
}

void Participant::StartSlot() {
    const size_t pending = out_.Changes().PendingCount(), wanted = changesPerPacket_ + changesPerPacket_ / 8 + 1;
    free_ = wanted - std::min(wanted, pending);
}

bool Participant::Show(const WorldEntity& entity) {
    const Entity clientId = names_.ToClient(entity.id);
    if (free_ == 0 || out_.Changes().HasChangesFor(clientId)) return false;
    --free_;
    known_.Add(clientId);
    visible_.Set(entity.id, {&entity, entity.LastChange()});
    records_.clear();
    for (const ComponentRecord& record : entity.State().Updates()) AddForClient(record, record.FieldsMask, entity);
    out_.CreateEntity(clientId, records_);
    return true;
}

/// Hands as many changes over as the next packet can carry. Those of the entities that have waited longest go first,
/// each as it is now: where more changes than packets can carry, most of what happens need never be copied.
void Participant::TakeChanges() {
    changed_.clear();
    for (auto& [id, visible] : visible_)
        if (visible.entity->LastChange() > visible.toldAt) changed_.push_back(&visible);
    const size_t count = std::min(changed_.size(), std::max(free_, changesPerPacket_ / 4 + 1));
    std::ranges::nth_element(changed_, changed_.begin() + static_cast<ptrdiff_t>(count), {}, &Visible::toldAt);
    for (size_t i = 0; i < count; ++i) {
        const WorldEntity& entity = *changed_[i]->entity;
        records_.clear();
        entity.VisitChanges(changed_[i]->toldAt, ClientID(), [&](const ComponentRecord& record, uint32_t fields) {
            AddForClient(record, fields, entity);
        });
        changed_[i]->toldAt = entity.LastChange();
        if (!records_.empty()) out_.UpdateEntity(names_.ToClient(entity.id), records_);
    }
}

void Participant::RemoveComponents(Entity entity, std::span<const uint32_t> componentTypes) {
    out_.RemoveComponents(names_.ToClient(entity), componentTypes);
}

void Participant::UpdateMeta(const WorldEntity& entity) { out_.UpdateEntity(names_.ToClient(entity.id), {}); }

void Participant::Hide(Entity entity, DestroyReason reason) {
    const Entity clientId = names_.ToClient(entity);
    hidden_.Add(entity);
    visible_.Remove(entity);
    names_.Forget(entity);
    out_.DestroyEntity(clientId, reason);
}

/// What refers to an entity that has gone says so no longer: where the client does not know that one, it would hold the
/// other back for ever.
void Participant::DropLostReferences() {
    if (hidden_.IsEmpty()) return;
    for (const auto& [id, visible] : visible_) {
        const WorldEntity& entity = *visible.entity;
        if (entity.stateHolder == ClientID()) continue;
        records_.clear();
        for (const ComponentRecord& record : entity.State().Updates()) {
            bool isLost = false;
            record.VisitEntityRefs([&](Entity reference) { isLost |= hidden_.Contains(reference); });
            if (isLost) AddForClient(record, record.FieldsMask, entity);
        }
        if (!records_.empty()) out_.UpdateEntity(names_.ToClient(id), records_);
    }
    hidden_.Clear();
}

void Participant::ForgetDestroyed(Entity entity) {
    const Entity clientId = names_.ToClient(entity);
    hidden_.Add(entity);
    visible_.Remove(entity);
    names_.Forget(entity);
    out_.ForgetEntity(clientId);
}

void Participant::StartSync() {
    if (awaited_) return;
    awaited_.emplace();
    for (const auto& [entity, visible] : visible_) awaited_->push_back(entity);
}

bool Participant::IsSynced() {
    if (!awaited_) return false;
    std::erase_if(*awaited_, [&](Entity entity) {
        // An entity whose state fits into no packet never comes.
        const Entity clientId = names_.ToClient(entity);
        return !Sees(entity) || out_.Peer().Knows(clientId) || !out_.Changes().HasChangesFor(clientId);
    });
    return awaited_->empty();
}

// Commands.

bool Participant::SendCommand(const CommandRecord& command) {
    if (commands_.size() >= maxWaitingCommands) return false;
    commands_.push_back(command.Clone());
    return true;
}

ClientID Participant::DropLoudestSender() {
    std::map<uint32_t, size_t> counts;
    for (const CommandRecord& command : commands_) ++counts[command.Sender];
    const uint32_t loudest =
        std::ranges::max_element(counts, {}, [](const auto& entry) { return entry.second; })->first;
    std::erase_if(commands_, [&](const CommandRecord& command) { return command.Sender == loudest; });
    return tessary::ClientID(loudest);
}

/// The client holds a command back until it knows its entities, and all ordered ones behind it.
bool Participant::HasEntitiesOf(const CommandRecord& command) const {
    bool hasAll = out_.Peer().Knows(names_.ToClient(command.Entity));
    command.VisitEntityRefs([&](Entity reference) {
        if (Sees(reference)) hasAll &= out_.Peer().Knows(names_.ToClient(reference));
    });
    return hasAll;
}

void Participant::SendWaitingCommands() {
    bool isOrderedBlocked = false;
    std::erase_if(commands_, [&](const CommandRecord& command) {
        if (!Sees(command.Entity)) return true;  // it has gone
        const bool isOrdered = command.ChannelID == ChannelID::Ordered;
        const bool canGo = out_.WaitingCommandCount() < maxPushedCommands && !(isOrdered && isOrderedBlocked) &&
                           HasEntitiesOf(command);
        if (canGo) PushCommand(command);
        isOrderedBlocked |= isOrdered && !canGo;
        return canGo;
    });
}

void Participant::PushCommand(const CommandRecord& command) {
    CommandRecord own = command.Clone();
    own.MapToRelative(commandNames_);
    try {
        out_.PushCommand(own);
    } catch (...) {
        WarnThrottled(Warning::SerializeTooBig, "A command cannot be passed on and is dropped.",
                      {{"command", command.GetComponentType()}, {"exception", *CurrentException()}});
    }
}

void Participant::Update(AbsoluteSimulationFrame frame) {
    if (clock_->UtcNow() - lastMissingCheck_ >= ExpirableMessage::TimeToLive) StopWaitingForMissing();
    if (connection_->CanSend()) {
        DropLostReferences();
        TakeChanges();
        SendWaitingCommands();
    }
    try {
        out_.Update(frame);
    } catch (...) {
        WarnThrottled(Warning::SerializeTooBig, "A change cannot be written and is dropped.",
                      {{"exception", *CurrentException()}});
    }
    connection_->Update();
}

}  // namespace tessary::local
