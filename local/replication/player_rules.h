#pragma once

#include <memory>

#include "foundation/clock.h"
#include "local/replication/participant.h"

namespace tessary::local {

/// The rules that keep one player from spoiling the game for the others. They apply for good once a simulator or host
/// creates a player service in the room. Every other client is then a player: it may have a trainer and queries, and it
/// pays for its commands and entities from an allowance. The room checks the rules before it acts.
class PlayerRules {
public:
    static constexpr size_t MaxEntities = 8;  ///< that one player may create; the game needs three
    static constexpr double AllowancePerSecond = 40, AllowanceAtOnce = 200, CostOfEntity = 10;

    explicit PlayerRules(std::shared_ptr<const IDateTimeProvider> clock) : clock_(std::move(clock)) {}

    /// True when these changes make the room a world of players. The room then removes what `Tolerates` does not.
    bool BeginWith(const Participant& sender, const ComponentChanges& changes);
    /// Whether an entity created before the rules began may stay. `keptOfMaker` counts its creator's kept entities.
    static bool Tolerates(const WorldEntity& entity, size_t keptOfMaker);

    /// Takes the cost from a player's allowance. A player who overdraws is disconnected, and the result is false.
    bool Charge(Participant& sender, double cost);
    /// Also charges for the entity.
    bool AdmitEntity(Participant& maker);
    /// Drops the changes that the holder may not make.
    void Filter(Participant& holder, const WorldEntity& entity, ComponentChanges& changes) const;
    bool MayTransfer(const Participant& sender, const WorldEntity& entity, ClientID newHolder) const;
    bool MaySend(const Participant& sender, const WorldEntity& target, const CommandRecord& command) const;
    /// Applies to authority requests and to their refusals.
    bool MayNegotiateAuthority(const Participant& sender, const Participant& receiver) const;

    /// In any room: disconnects the client that is to blame for the receiver's full queue, if there is one. `count` is
    /// the number of commands that the loudest sender had in it.
    static void HandleFullQueue(Participant& receiver, Participant& loudest, size_t count);

private:
    bool IsPlayer(const Participant& client) const { return isWorldOfPlayers_ && !client.isSimulatorOrHost; }

    std::shared_ptr<const IDateTimeProvider> clock_;
    bool isWorldOfPlayers_ = false;
};

}  // namespace tessary::local
