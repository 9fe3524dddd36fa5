/*
 * Moves the network authority over a trainer's companion to this client or gives it up, and brings
 * back a companion that has strayed. Request and Abandon share one polling routine, so the later
 * call replaces the earlier one. A gained authority arrives through a subscription, which then
 * sets the companion up to follow. The integrity check is a separate endless loop that acts only
 * while the authority is held.
 */
#include "game/trainer/companion_authority.h"

#include "foundation/log/console.h"
#include "game/creatures/grovlin_controller.h"
#include "game/find.h"
#include "game/trainer/requests.h"
#include "game/trainer/trainer.h"
#include "packages/animals/animal_controller.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {

using engine::Ref;

bool CompanionAuthority::IsHeld() const {
    const Ref<TessarySync> sync = PartOf<TessarySync>(trainer_.companion);
    return sync && sync->HasStateAuthority();
}

void CompanionAuthority::Request() {
    attempts_.Stop();
    attempts_ = trainer_.StartSequence(Try(/*isRequest*/ true));
}

void CompanionAuthority::Abandon() {
    attempts_.Stop();
    attempts_ = trainer_.StartSequence(Try(/*isRequest*/ false));
}

engine::Routine CompanionAuthority::Try(bool isRequest) {
    // Polls once a second for up to 60 attempts, because the companion may not exist yet or the
    // authority may still be in the wrong state. After that it ends without a report.
    for (int attempt = 0; attempt < 60; ++attempt) {
        if (trainer_.companion)
            EngineConsole::Log(Format("trying {0} companion authority...", isRequest ? "Requesting" : "Abandoning"));
        const Ref<TessarySync> sync = PartOf<TessarySync>(trainer_.companion);
        if (sync && isRequest && !sync->HasStateAuthority()) {
            // Subscribes before the request, so that even an immediate answer reaches OnGained.
            answer_ = sync->OnStateAuthority.Subscribe([this] { OnGained(); });
            sync->RequestAuthority(AuthorityType::State);
            co_return;
        }
        if (sync && !isRequest && sync->HasStateAuthority()) {
            AskService<&PlayerHandler::AbandonCompanionAuthority>(trainer_.GetEngine(), trainer_.Sync(), sync);
            co_return;
        }
        co_await engine::Seconds(1);
    }
}

void CompanionAuthority::OnGained() {
    answer_.Reset();
    if (const auto creature = PartOf<GrovlinController>(trainer_.companion)) creature->player = trainer_.GetObject();
    if (const auto animal = PartOf<engine::AnimalController>(trainer_.companion)) animal->Reset();
    trainer_.OrderFollowPlayer();
}

engine::Routine CompanionAuthority::CheckCompanionIntegrity() {
    for (;;) {
        co_await engine::Seconds(2);
        if (!HasStrayed()) continue;
        EngineConsole::Log("[local] companion not grounded or far in Y: relocating...");
        // HasStrayed has just found both components, so they are used without another test.
        trainer_.companion->Get<GrovlinController>()->StopMoving();
        trainer_.companion->Get<engine::AnimalController>()->Teleport(
            FreePlaceNear(trainer_.GetObject(), trainer_.GetTransform().Position(), companionOffset));
        co_await engine::Seconds(0.5);
        trainer_.OrderFollowPlayer();
    }
}

/// Whether the companion must be teleported back. False for one that this client does not own, because the game server
/// checks that.
bool CompanionAuthority::HasStrayed() const {
    const auto trainer = trainer_.GetObject().Get<engine::AnimalController>();
    if (trainer_.isInBattle() || !IsHeld() || !trainer || !trainer->Grounded()) return false;
    const Ref<GrovlinController> creature = trainer_.companion->Get<GrovlinController>();
    const Ref<engine::AnimalController> animal = trainer_.companion->Get<engine::AnimalController>();
    if (!creature || !animal || animal->ActiveState().empty() || animal->IsDead()) return false;
    const Vector3 apart = glm::abs(creature->GetTransform().Position() - trainer_.GetTransform().Position());
    // A creature in battle may be up to 50 units higher or lower. With apart.y = 8 it counts as
    // strayed outside a battle, but not while BattleState is set. With apart.x = 60 it has strayed
    // in either case.
    return (apart.y > 5 || !animal->Grounded() || apart.x > 50) &&
           (apart.x > 50 || apart.y > 50 || !creature->BattleState);
}

}  // namespace tessary::game
