#include "local/replication/client_view.h"

#include "local/replication/room.h"
#include "schema/registry.h"

namespace tessary::local {
namespace {

constexpr auto worldPosition = FindField<Vector3>("WorldPosition", "value");
constexpr size_t packetBits = size_t{8} * ClientConnection::PacketSize;

/// The client's clock follows the frames of the payloads, so it needs one even if nothing happens. Otherwise clients
/// whose clocks are paused until the others go on could wait for each other for ever.
constexpr auto longestSilence = std::chrono::seconds(1);

/// Whether the component is sent to other clients. The others are only for the server.
bool IsRelayed(const ComponentRecord& record) {
    const ComponentType* kept[] = {&FindComponent("Scene"), &FindComponent("WorldPositionQuery"),
                                   &FindComponent("TagQuery"), &FindComponent("GlobalQuery")};
    return std::ranges::find(kept, &record.Type()) == std::end(kept);
}

bool IsPlacement(const ComponentRecord& record) {
    const ComponentType* parts[] = {&FindComponent("WorldPosition"), &FindComponent("WorldOrientation"),
                                    &FindComponent("GenericScale")};
    return std::ranges::find(parts, &record.Type()) != std::end(parts);
}

}  // namespace

ClientView::ClientView(const Room& room, ClientConnection& connection, std::shared_ptr<const IDateTimeProvider> clock)
    : room_(room),
      connection_(connection),
      clock_(std::move(clock)),
      translator_(names_, [this](Entity entity) { return Sees(entity); }),
      // No logger, because this logs invalid data, which clients could use to fill the log.
      out_(
          connection_, [this](EntityMeta& meta) { DescribeEntity(meta); }, nullptr, Logger()) {
    connection_.onDelivery = [this](const DeliveryInfo& info) { out_.OnDeliveryInfo(info); };
    out_.OnConnected();
    packetSent_ = out_.OnPacketSent.Subscribe([this](const PacketSentDebugInfo& packet) { OnPacketSent(packet); });
}

void ClientView::Add(Entity clientId, const WorldEntity& entity) {
    names_.Add(clientId, entity.id);
    known.Add(clientId);
    // An id returns after 16 versions of its index. References to the new entity wait for it only if the id is unknown.
    const uint8_t halfWay = (clientId.Version + Entity::MaxVersions / 2) % Entity::MaxVersions;
    known.Remove({clientId.Index, halfWay, Entity::Relative});
    visible_.Set(entity.id, {.entity = &entity, .authority = AuthorityType::Full, .isShown = true});
}

void ClientView::Refuse(Entity clientId) {
    known.Add(clientId);
    out_.Peer().Add(clientId);
    out_.DestroyEntity(clientId, DestroyReason::MaxEntitiesReached);
}

void ClientView::SetFloatingOrigin(const Vector3d& origin) {
    out_.Changes().ShiftPositions(origin_ - origin, [this](Entity clientId) {
        const WorldEntity* entity = room_.Find(names_.ToRoom(clientId));
        return entity && !entity->HasParent();
    });
    origin_ = origin;
    out_.SetFloatingOrigin(origin);
}

void ClientView::DescribeEntity(EntityMeta& meta) const {
    const Visible* visible = visible_.Find(names_.ToRoom(meta.EntityId));
    if (!visible) return;
    meta.HasStateAuthority = ControlsState(visible->authority);
    meta.HasInputAuthority = ControlsInput(visible->authority);
    meta.IsOrphan = visible->entity->isOrphan;
}

/// Adds a copy of the record to records_, with only these fields and with the client's ids and origin.
void ClientView::AddForClient(const ComponentRecord& record, uint32_t fields, const WorldEntity& entity) {
    if (!IsRelayed(record)) return;
    ComponentRecord& own = records_.emplace_back(record, fields);
    if (own.HasRefFields()) {
        own.VisitEntityRefs([this](Entity reference) { ShowFirst(reference); });
        own.MapToRelative(translator_);
    }
    if (&record.Type() == &FindComponent("WorldPosition") && !entity.HasParent())
        own.SetUnmarked(worldPosition, ClampToFloats(entity.position - origin_), record.GetFrame(worldPosition));
}

/// Adds the records that refer to a chosen entity. If the parent is chosen, also adds the placement, because a client
/// that has lost the parent has converted the placement.
void ClientView::AddReferences(const WorldEntity& entity, const std::function<bool(Entity)>& isChosen) {
    const bool addsPlacement = entity.Parent() && isChosen(entity.Parent()->id) && FindShown(entity.Parent()->id);
    for (const ComponentRecord& record : entity.State().Updates()) {
        bool isAdded = addsPlacement && IsPlacement(record);
        record.VisitEntityRefs([&](Entity reference) { isAdded |= reference.IsValid() && isChosen(reference); });
        if (isAdded) AddForClient(record, record.FieldsMask, entity);
    }
}

void ClientView::RememberComponents(const WorldEntity& entity, const ComponentChanges& changes, uint64_t lastChange) {
    Visible& visible = *visible_.Find(entity.id);
    if (visible.sentVersion == lastChange) visible.sentVersion = entity.LastChange();  // no other change was pending
    // The client still has an object, except perhaps for the child of a group that was destroyed with the scene.
    visible.isToShowAgain &= entity.IsFromGroup();
    out_.Peer().Add(names_.ToClient(entity.id), changes);
}

void ClientView::OnPacketSent(const PacketSentDebugInfo& packet) {
    lastPayload_ = clock_->UtcNow();
    const auto& records = *packet.ChangesSentPerChannel.front().second;
    const auto note = [&](Quota& quota, EntityOperation operation) {
        const auto sent =
            std::ranges::count_if(records, [&](const auto& entry) { return entry.value->Operation == operation; });
        quota.OnPacketSent(static_cast<size_t>(sent), out_.Changes().PendingCount(operation));
    };
    note(creates_, EntityOperation::Create);
    note(updates_, EntityOperation::Update);
}

ClientView::Visible* ClientView::FindShown(Entity entity) {
    Visible* visible = visible_.Find(entity);
    return visible && visible->isShown ? visible : nullptr;
}

/// Whether the client has received the entity. Also true if it will not be sent.
bool ClientView::HasArrived(Entity entity) const {
    const Visible* visible = visible_.Find(entity);
    return !visible || (visible->isShown && out_.Peer().Knows(names_.ToClient(entity)));
}

void ClientView::Show(const WorldEntity& entity) {
    visible_.Set(entity.id, {&entity});
    toShow_.Add(entity);
}

/// Moves an unsent entity to the front of the queue, because a message waits for it.
void ClientView::ShowFirst(Entity entity) {
    Visible* visible = visible_.Find(entity);
    if (visible && !visible->isShown && !std::exchange(visible->isHurried, true)) toShow_.AddInFront(*visible->entity);
}

void ClientView::ShowAllAgain() {
    std::vector<const WorldEntity*> entities;
    for (const auto& [id, visible] : visible_)
        if (!visible.entity->isConnection || visible.entity->HasParent()) entities.push_back(visible.entity);
    for (const WorldEntity* entity : entities) ShowAgain(*entity);
}

void ClientView::ShowAgain(const WorldEntity& entity) {
    Visible* visible = FindShown(entity.id);
    if (!visible) return;
    visible->isToShowAgain = ControlsState(visible->authority);
    if (visible->isToShowAgain) return;
    Hide(entity.id, DestroyReason::QueryMoved);
    Show(entity);
}

void ClientView::ShowWaiting() {
    for (size_t i = leaving_.Count(); i-- > 0;)
        if (!out_.Changes().HasChangesFor(leaving_.At(i).value)) leaving_.Remove(leaving_.At(i).entity);
    // A create must not overtake the destroy of the same entity, nor that of its parent, to whose old object it would
    // be attached.
    std::vector<const WorldEntity*> postponed;
    for (size_t free = creates_.Free(out_.Changes().PendingCount(EntityOperation::Create)); free > 0;) {
        const auto id = toShow_.Take();
        if (!id) break;
        Visible* visible = visible_.Find(*id);
        if (!visible || visible->isShown) continue;
        const WorldEntity& entity = *visible->entity;
        const Entity clientId = names_.ToClient(*id);
        // The client may have had the entity under its own id, and have received the room's id in a reference since.
        const bool isLeaving = leaving_.Contains(*id) || out_.Changes().HasChangesFor(clientId);
        if (isLeaving || (entity.Parent() && leaving_.Contains(entity.Parent()->id))) {
            postponed.push_back(&entity);
            continue;
        }
        --free;
        visible->isShown = true;
        visible->sentVersion = entity.LastChange();
        if (entity.isConnection)
            visible->authority = entity.AuthorityOf(connection_.ClientID());  // never had another owner
        if (visible->authority != entity.AuthorityOf(connection_.ClientID())) toGrant_.Add(*id);
        if (!known.Add(clientId) && entity.isReferenced) toRenew_.Add(*id);
        records_.clear();
        for (const ComponentRecord& record : entity.State().Updates()) AddForClient(record, record.FieldsMask, entity);
        out_.CreateEntity(clientId, records_);
    }
    for (const WorldEntity* entity : postponed) toShow_.AddInFront(*entity);
}

/// Prepares as many changes as the next packet can carry. Entities that have waited longest go first, with their
/// current values. So if there are more changes than packets can carry, most are never copied.
void ClientView::TakeChanges() {
    if (allSentVersion_ == room_.ChangeCount()) return;
    const size_t free = updates_.Free(out_.Changes().PendingCount(EntityOperation::Update));
    if (free == 0) return;
    changed_.clear();
    // Drops the most recently sent entities whenever there are too many. Most entities are then skipped without
    // accessing them.
    uint64_t newest = UINT64_MAX;
    const auto keepOldest = [&] {
        if (changed_.size() <= free) return;
        const auto end = changed_.begin() + static_cast<ptrdiff_t>(free);
        std::ranges::nth_element(changed_, end, {}, &Visible::sentVersion);
        newest = (*end)->sentVersion;
        changed_.resize(free);
    };
    for (auto& [id, visible] : visible_) {
        if (visible.sentVersion >= newest || !visible.isShown) continue;
        if (visible.entity->LastChange() <= visible.sentVersion || toGrant_.Contains(id) || toConfirm_.Contains(id))
            continue;
        changed_.push_back(&visible);
        if (changed_.size() > 2 * free) keepOldest();
    }
    keepOldest();
    for (Visible* visible : changed_) TakeChangesOf(*visible);
    if (changed_.size() < free && toGrant_.IsEmpty() && toConfirm_.IsEmpty()) allSentVersion_ = room_.ChangeCount();
}

void ClientView::TakeChangesOf(Visible& visible) {
    const WorldEntity& entity = *visible.entity;
    records_.clear();
    entity.VisitChanges(visible.sentVersion, connection_.ClientID(),
                        [&](const ComponentRecord& record, uint32_t fields) { AddForClient(record, fields, entity); });
    visible.sentVersion = entity.LastChange();
    if (!records_.empty()) out_.UpdateEntity(names_.ToClient(entity.id), records_);
}

void ClientView::TellAll(const WorldEntity& entity) {
    Visible* visible = FindShown(entity.id);
    if (!visible || ControlsState(visible->authority)) return;
    records_.clear();
    for (const ComponentRecord& record : entity.State().Updates()) AddForClient(record, record.FieldsMask, entity);
    visible->sentVersion = entity.LastChange();
    out_.UpdateEntity(names_.ToClient(entity.id), records_);
    toConfirm_.Add(entity.id);
}

void ClientView::RemoveComponents(Entity entity, std::span<const uint32_t> componentTypes) {
    if (FindShown(entity)) out_.RemoveComponents(names_.ToClient(entity), componentTypes);
}

void ClientView::UpdateMeta(const WorldEntity& entity) {
    Visible* visible = FindShown(entity.id);
    if (!visible) return;
    const AuthorityType held = entity.AuthorityOf(connection_.ClientID());
    const AuthorityType lost = Subtract(visible->authority, held);
    visible->authority = Subtract(visible->authority, lost);
    if (visible->isToShowAgain && !ControlsState(visible->authority)) {
        for (const Entity member : room_.GroupOf(entity)) ShowAgain(*room_.Find(member));
        return;
    }
    if (visible->authority != held) toGrant_.Add(entity.id);
    // If authority was only gained, GrantAuthority sends it, and would have to wait for this record.
    if (lost != AuthorityType::None || visible->authority == held) out_.UpdateEntity(names_.ToClient(entity.id), {});
}

void ClientView::AnswerTransfer(const WorldEntity& entity, AuthorityType given) {
    Visible* visible = FindShown(entity.id);
    if (!visible) return;
    visible->authority = Subtract(visible->authority, given);
    // While the client was the owner, it was not sent references to entities that were hidden and shown again.
    records_.clear();
    AddReferences(entity, [&](Entity) { return ControlsState(given); });
    out_.UpdateEntity(names_.ToClient(entity.id), records_);
    UpdateMeta(entity);
}

/// Sends gained authority once the client has acknowledged all changes of the entity. For input authority alone, new
/// changes wait until then, because otherwise some would always be in flight.
void ClientView::GrantAuthority() {
    for (size_t i = toGrant_.Count(); i-- > 0;) {
        Visible& visible = *visible_.Find(toGrant_.At(i));
        const WorldEntity& entity = *visible.entity;
        const Entity clientId = names_.ToClient(entity.id);
        const AuthorityType held = entity.AuthorityOf(connection_.ClientID());
        bool hasAll = true;
        if (ControlsState(held)) {
            TakeChangesOf(visible);
            entity.State().VisitReferences([&](Entity reference) { hasAll &= HasArrived(reference); });
        }
        if (!hasAll || out_.Changes().HasChangesFor(clientId)) continue;
        visible.authority = held;
        out_.UpdateEntity(clientId, {});
        toGrant_.Remove(entity.id);
    }
}

/// Also sends the destroy to the client that destroyed the entity, because records in flight to it may refer to the
/// entity and would wait for it there.
void ClientView::Hide(Entity entity, DestroyReason reason) {
    const Entity clientId = names_.ToClient(entity);
    if (visible_.Take(entity).entity->isReferenced) toRenew_.Add(entity);
    toGrant_.Remove(entity);
    toConfirm_.Remove(entity);
    if (!leaving_.Contains(entity)) leaving_.Set(entity, clientId);
    names_.Forget(entity);
    if (reason == DestroyReason::QueryMoved) known.Add(names_.ToClient(entity));  // to detect its return
    out_.DestroyEntity(clientId, reason);
}

/// Sends references again: cleared if their entity was hidden or destroyed, and restored if it is shown again. The
/// owner gets no such update, because its values are newer than the server's.
void ClientView::RenewReferences() {
    // A reference that overtakes the entity's update would find the old object, which may still be destroyed with the
    // group.
    for (size_t i = toConfirm_.Count(); i-- > 0;) {
        const Entity entity = toConfirm_.At(i);
        if (out_.Changes().HasChangesFor(names_.ToClient(entity))) continue;
        toConfirm_.Remove(entity);
        toRenew_.Add(entity);
    }
    if (toRenew_.IsEmpty()) return;
    for (const auto& [id, visible] : visible_) {
        if (!visible.isShown || ControlsState(visible.authority)) continue;
        records_.clear();
        AddReferences(*visible.entity, [this](Entity reference) { return toRenew_.Contains(reference); });
        if (!records_.empty()) out_.UpdateEntity(names_.ToClient(id), records_);
    }
    toRenew_.Clear();
}

void ClientView::StartSync() {
    if (awaited_) return;
    awaited_.emplace();
    for (const auto& [entity, visible] : visible_) awaited_->push_back(entity);
}

bool ClientView::IsSynced() {
    if (!awaited_) return false;
    while (!awaited_->empty() && HasArrived(awaited_->back())) awaited_->pop_back();
    return awaited_->empty();
}

// Commands.

bool ClientView::KnowsThatItHolds(Entity entity) {
    const Visible* visible = visible_.Find(entity);
    return visible && ControlsState(visible->authority) && !out_.Changes().HasChangesFor(names_.ToClient(entity));
}

AuthorityType ClientView::AuthorityOver(Entity entity) const {
    const Visible* visible = visible_.Find(entity);
    return visible ? visible->authority : AuthorityType::None;
}

/// Whether the client can execute the command at once. It would hold back a command for unknown entities, and all
/// ordered ones after it. It would drop a command for the owner if it did not know yet that it is the owner.
bool ClientView::IsReadyFor(const CommandRecord& command) {
    bool isReady = true;
    const auto need = [&](Entity entity) {
        ShowFirst(entity);
        isReady &= HasArrived(entity);
    };
    need(command.Entity);
    command.VisitEntityRefs(need);
    if (command.Routing != MessageTarget::AuthorityOnly) return isReady;
    return isReady && KnowsThatItHolds(command.Entity);
}

std::optional<uint32_t> ClientView::TrySend(const CommandRecord& command) {
    const Visible* target = visible_.Find(command.Entity);
    if (!target ||
        (command.Routing == MessageTarget::AuthorityOnly && target->entity->stateOwner != connection_.ClientID()))
        return 0;  // the entity was hidden, or has another owner
    if (!IsReadyFor(command)) return std::nullopt;
    CommandRecord own = command.Clone();
    own.MapToRelative(translator_);
    try {
        return out_.PushCommand(own);
    } catch (...) {
        connection_.WarnThrottled(Warning::SerializeTooBig, "A command cannot be forwarded and is dropped.",
                                  {{"command", command.GetComponentType()}, {"exception", *CurrentException()}});
        return 0;
    }
}

void ClientView::Update(AbsoluteSimulationFrame frame) {
    if (connection_.CanSend()) {
        ShowWaiting();
        RenewReferences();
        GrantAuthority();
        TakeChanges();
        if (!commands.IsEmpty())
            commands.Release(packetBits - std::min(packetBits, out_.WaitingCommandBits()), clock_->UtcNow(),
                             [this](const CommandRecord& command) { return TrySend(command); });
    }
    try {
        out_.Update(frame, clock_->UtcNow() - lastPayload_ >= longestSilence);
    } catch (...) {
        connection_.WarnThrottled(Warning::SerializeTooBig, "A change cannot be written and is dropped.",
                                  {{"exception", *CurrentException()}});
    }
}

}  // namespace tessary::local
