#include "local/replication/player_rules.h"

#include <functional>

#include "schema/network_id.h"
#include "schema/registry.h"

namespace tessary::local {
namespace {

constexpr auto assetId = FindField<int32_t>("AssetId", "value");
constexpr auto isGroupChild = FindField<bool>("AssetId", "isFromGroup");
constexpr auto ownScale = FindField<Vector3>("GenericScale", "value");

/// Whether a player may remove the component. The game removes no others, and each remote copy would log a warning.
/// A player who puts down a lent thing removes its parent. The positions that follow are relative to the world.
bool IsRemovableByPlayers(uint32_t type, bool isLent) {
    if (isLent) return type == FindComponent("ConnectedEntity").id;
    return type == FindComponent("Tag").id || type == FindComponent("TagQuery").id;
}

void DropComponent(Participant& sender, ComponentChanges& changes, uint32_t type, std::string_view why) {
    changes.Drop(type);
    sender.Connection().WarnThrottled(Warning::ReplicationManagerInPacketReaderInvalidRouting, why,
                                      {{"component", type}});
}

}  // namespace

PlayerRules::PlayerRules(const Definition& definition, std::shared_ptr<const IDateTimeProvider> clock)
    : template_(definition.playerTemplate),
      templateId_(NetworkIdOf(definition.playerTemplate)),
      serviceId_(NetworkIdOf(definition.playerService)),
      hasService_(!definition.playerService.empty()),
      clock_(std::move(clock)) {}

bool PlayerRules::IsAllowed(const ComponentRecord& record) const {
    const ComponentType& type = record.Type();
    if (&type == assetId.type)
        return record.TryGet(assetId).value_or(templateId_) == templateId_ && !record.Get(isGroupChild);
    if (&type == ownScale.type) return record.TryGet(ownScale).value_or(Vector3(1)) == Vector3(1);
    return type.traits.forPlayers || (!template_.empty() && TemplateOf(type.name) == template_);
}

bool PlayerRules::MakesPlayerService(const ComponentChanges& changes) const {
    return hasService_ && changes.TryGet(assetId) == serviceId_;
}

bool PlayerRules::BeginWith(const Participant& sender, const ComponentChanges& changes) {
    if (isWorldOfPlayers_ || !sender.isSimulatorOrHost) return false;
    isWorldOfPlayers_ = MakesPlayerService(changes);
    return isWorldOfPlayers_;
}

bool PlayerRules::Tolerates(const WorldEntity& entity, size_t keptOfMaker) const {
    if (entity.isOfSimulatorOrHost) return true;
    return (entity.isConnection || keptOfMaker < MaxEntities) &&
           entity.AuthorityOf(entity.maker) == AuthorityType::Full &&
           std::ranges::all_of(entity.State().Updates(), std::bind_front(&PlayerRules::IsAllowed, this));
}

bool PlayerRules::Charge(Participant& sender, double cost) {
    if (!IsPlayer(sender)) return true;
    const DateTime now = clock_->UtcNow();
    if (!sender.allowance) sender.allowance.emplace(AllowancePerSecond, AllowanceAtOnce, now);
    if (sender.allowance->Take(now, cost)) return true;
    sender.Connection().End(ConnectionCloseReason::ReceiveFrequencyExceeded);
    return false;
}

bool PlayerRules::AdmitEntity(Participant& maker) {
    return !IsPlayer(maker) || (Charge(maker, CostOfEntity) && maker.madeCount < MaxEntities);
}

void PlayerRules::Filter(Participant& owner, const WorldEntity& entity, ComponentChanges& changes) const {
    // This applies in any room, because trainers send their passwords to any entity with this template.
    if (!owner.isSimulatorOrHost && MakesPlayerService(changes))
        DropComponent(owner, changes, assetId.type->id,
                      "The client may not create a player service. The asset id is dropped.");
    if (!IsPlayer(owner)) return;

    const bool isLent = entity.maker != owner.ClientID();
    for (size_t i = changes.Destroys().size(); i-- > 0;)
        if (const uint32_t type = changes.Destroys()[i]; !IsRemovableByPlayers(type, isLent))
            DropComponent(owner, changes, type, "A player may not remove this component. It stays.");
    if (isLent) return;
    for (size_t i = changes.Updates().size(); i-- > 0;)
        if (const ComponentRecord& record = changes.Updates()[i]; !IsAllowed(record))
            DropComponent(owner, changes, record.GetComponentType(),
                          "A player may not use this component. It is dropped.");
}

bool PlayerRules::MayTransfer(const Participant& sender, const WorldEntity& entity, ClientID newOwner) const {
    // A player who disconnects abandons persistent entities, too. The input authority alone is not theirs to abandon.
    const bool isAbandoned = newOwner == ClientID::Server && entity.stateOwner == sender.ClientID() &&
                             entity.State().Contains(FindComponent("Persistence").id);
    return !IsPlayer(sender) || newOwner == entity.maker || isAbandoned;
}

bool PlayerRules::MaySend(const Participant& sender, const WorldEntity& target, const CommandRecord& command) const {
    if (!IsPlayer(sender)) return true;
    const CommandType& type = command.Type();
    if (type.sentBy == SentBy::Anybody) return &type != &FindCommand("GenericCommand");
    // Any other receiver would log a warning each time.
    return command.Routing == MessageTarget::AuthorityOnly &&
           target.State().TryGet(assetId) == NetworkIdOf(TemplateOf(type.name));
}

bool PlayerRules::MayNegotiateAuthority(const Participant& sender, const Participant& receiver) const {
    return !IsPlayer(sender) || !IsPlayer(receiver);
}

void PlayerRules::HandleFullQueue(Participant& receiver, Participant& loudest, size_t count) {
    if (loudest.isSimulatorOrHost && !receiver.isSimulatorOrHost) {
        // A client can request many responses from the game server and read them slowly.
        receiver.Connection().End(ConnectionCloseReason::ReceiveFrequencyExceeded);
    } else if (count > CommandQueue::Capacity / 2 && receiver.Connection().IsAcknowledging()) {
        // No sender is to blame if many have filled the queue together, or if the receiver has stopped reading.
        loudest.Connection().End(ConnectionCloseReason::ReceiveFrequencyExceeded);
    }
}

}  // namespace tessary::local
