#pragma once

#include "engine/scene_object.h"

namespace tessary::game {

class MPlayerController;

/// The trainer's authority over its companion, which the game server usually has. It owns the attempts to request and
/// to abandon it, because a new one replaces the last. They are sequences of the trainer, so they end with the sign-in.
class CompanionAuthority {
public:
    explicit CompanionAuthority(MPlayerController& trainer) : trainer_(trainer) {}
    CompanionAuthority(const CompanionAuthority&) = delete;

    /// Whether this client has authority over the companion.
    bool IsHeld() const;
    void Request();
    void Abandon();
    /// Ignores the answer to a request that is still under way.
    void Forget() { answer_.Reset(); }

    /// Teleports the companion back when it strays while this client has authority over it. Runs as long as the trainer
    /// exists.
    engine::Routine CheckCompanionIntegrity();

private:
    engine::Routine Try(bool isRequest);
    void OnGained();
    bool HasStrayed() const;

    MPlayerController& trainer_;
    engine::RoutineHandle attempts_;
    Subscription answer_;
};

}  // namespace tessary::game
