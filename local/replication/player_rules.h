#pragma once

#include <memory>

#include "foundation/clock.h"
#include "local/replication/participant.h"

namespace tessary::local {

/// The rules that keep one player from spoiling the game for the others. They apply permanently once a simulator or
/// host creates a player service in the room. Every other client is then a player: it may have a trainer and queries,
/// and it pays for its commands and entities from an allowance. The room checks the rules before it acts.
class PlayerRules {
public:
    static constexpr size_t MaxEntities = 8;  ///< that one player may create; the game needs three
    static constexpr double AllowancePerSecond = 40, AllowanceAtOnce = 200, CostOfEntity = 10;

    PlayerRules(const Definition& definition, std::shared_ptr<const IDateTimeProvider> clock);

    /// Returns true if the rules apply from these changes on. The room then removes the entities that `Tolerates`
    /// refuses.
    bool BeginWith(const Participant& sender, const ComponentChanges& changes);
    /// Whether an entity created before the rules began may stay. `keptOfMaker` counts its creator's kept entities.
    bool Tolerates(const WorldEntity& entity, size_t keptOfMaker) const;

    /// Takes the cost from a player's allowance. A player who overdraws is disconnected, and the result is false.
    bool Charge(Participant& sender, double cost);
    /// Whether the client may create an entity. Charges a player for it.
    bool AdmitEntity(Participant& maker);
    /// Drops the changes that the owner may not make.
    void Filter(Participant& owner, const WorldEntity& entity, ComponentChanges& changes) const;
    bool MayTransfer(const Participant& sender, const WorldEntity& entity, ClientID newOwner) const;
    bool MaySend(const Participant& sender, const WorldEntity& target, const CommandRecord& command) const;
    /// Applies to authority requests and to their refusals.
    bool MayNegotiateAuthority(const Participant& sender, const Participant& receiver) const;

    /// Disconnects the client that is to blame for the receiver's full queue, if there is one. This applies in any
    /// room. `count` is the number of commands that the loudest sender had in the queue.
    static void HandleFullQueue(Participant& receiver, Participant& loudest, size_t count);

private:
    bool IsPlayer(const Participant& client) const { return isWorldOfPlayers_ && !client.isSimulatorOrHost; }

    bool IsAllowed(const ComponentRecord& record) const;
    bool MakesPlayerService(const ComponentChanges& changes) const;

    const std::string_view template_;  ///< of the objects that players may create
    const int32_t templateId_, serviceId_;
    const bool hasService_;  ///< without one, an object without an id would have the same number as the service
    std::shared_ptr<const IDateTimeProvider> clock_;
    bool isWorldOfPlayers_ = false;
};

}  // namespace tessary::local
